// Clients open applications and units, read and write all properties, call methods and close everything again, in random order, beside a
// model of what they have to see. When memory is short or the disk fails, a call must return an error and change nothing.
#include "components/IAppServerExec.h"
#include "data/space/FlatBuffer.h"
#include "engine/support/RunningEngine.h"
#include "server/members/Members.h"
#include "server/properties/ValueCell.h"
#include "server/refs/KQRef.h"
#include "server/running/RunKQMethod.h"
#include "support/Disturbance.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "types/kinds/TestDatum.h"
#include <algorithm>
#include <fstream>
#include <map>
#include <set>

namespace {

// What a client gets for a property: its value as bytes, or an error.
struct Seen {
    MgErr err = kNoErr;
    std::string value;
    bool operator==(const Seen&) const = default;
};
// googletest uses this to print both sides of a comparison that fails.
std::ostream& operator<<(std::ostream& out, const Seen& seen) { return out << "err " << seen.err << ", " << testing::PrintToString(seen.value); }

// The model of a loaded unit. A new one starts with left 0 and right 2, so a first run without
// other values gives 2. The name is that of the file and tells the unit that adds from the one
// that counts its runs, whereas the key in m_units is the name that the loaded unit reports.
struct Unit {
    std::string name;
    int32_t left = 0, right = 2, total = 0;
    std::map<uint32_t, Seen> properties;
};

// Each step makes a real call, often with a disturbance, and lets the model in m_app, m_units and
// m_opened follow only what the call is allowed to do. Every random choice comes from m_sequence,
// which must be set before the first step.
class ClientSequences : public RunningEngine {
protected:
    void SetUp() override
    {
        RunningEngine::SetUp();
        for (const char* const file : {"sum.kq", "tally.kq"})
            Place(file);
        // The state before the first step: the number of references, to which the test must
        // return, and the properties with which the first write is compared.
        m_apps = gAppRefJar.Size();
        m_app = ReadAll(0, kClassApplication);
    }

    // Gives a number from 0 to below - 1, so it can serve as an index into a list of that size.
    uint32_t Draw(uint32_t below) { return m_sequence->Below(below); }
    // Returns whether the call was done. A failure must have a reason: a disturbance, or the expected error.
    template <class Call> bool Does(Call call, MgErr expected = kNoErr)
    {
        const auto [err, wasDisturbed] = CallDisturbed(*m_sequence, call);
        // A disturbed call may fail with any error, or succeed all the same. If an error is
        // expected, success is wrong even with a disturbance.
        EXPECT_TRUE(err == expected || (err && wasDisturbed)) << err << Lines();
        return !err;
    }

    // Reads or writes a single property as a list with one entry. The reference counts only for
    // units; for the application, callers pass 0.
    static MgErr Ask(uint32_t ref, int32_t classId, uint32_t id, void* value, bool reads)
    {
        JQObjParamRec entry;
        InitObjParamRec(&entry, id, value, reads, classId);
        VectorOutcome outcome{.mayWait = false};
        const MgErr err = classId == kClassApplication ? JQAppRefAttrVector(kLocalAppRef, {{&entry, 1}, kLocalCaller}, &outcome)
                                                       : KQRefAttrVector(ref, {{&entry, 1}, kLocalCaller}, &outcome);
        // The call as a whole can succeed although the property failed, so the property's own
        // error is returned in that case.
        return err ? err : outcome.error;
    }
    // Turns a value of any type into bytes, so that values can be kept in the model and compared
    // without regard to their type.
    static std::string Flat(const TDR& type, const void* data)
    {
        std::string flat(size_t(FlatSizeTDR(type, data, kThisVersion)), '\0');
        FlattenDataToBuffer(flat.data(), type, data, kThisVersion);
        return flat;
    }
    static Seen Read(uint32_t ref, int32_t classId, uint32_t id)
    {
        const TDR& type = FindProperty(classId, id).TypeFor(true);
        // A property that has no type for reading still needs a place for its output, so a number
        // stands in. Its value is then left empty.
        TestDatum datum(type ? type : GetuL());
        Seen seen{Ask(ref, classId, id, datum.Data(), true), {}};
        if (!seen.err && type)
            seen.value = Flat(type, datum.Data());
        return seen;
    }
    // Reads all properties, except those that change by themselves or open something.
    static std::map<uint32_t, Seen> ReadAll(uint32_t ref, int32_t classId)
    {
        static const std::set<uint32_t> kAlwaysNew{8, 28, 30, 104, 131, 144, 145, 205, 210, 504, 546, 547, 554, 557, 623, 641, 544, 664};
        const bool isApp = classId == kClassApplication;
        std::map<uint32_t, Seen> all;
        // Looks through the numbers 0 to 249 for the application and 500 to 689 for units, and
        // skips those that have no type for reading.
        for (uint32_t id = isApp ? 0 : 500; id < (isApp ? 250u : 690u); id++)
            if (FindProperty(classId, id).TypeFor(true) && !kAlwaysNew.contains(id))
                all[id] = Read(ref, classId, id);
        return all;
    }

    // Fills in a random value, which may be invalid.
    void Fill(const TDR& type, void* data)
    {
        // One text, path or number in four is unusual: empty, or from 70000 to 70009, which is
        // more than 16 bits can hold. Types without a branch below keep their default value.
        const ValueCell value(data);
        const std::string number = std::to_string(Draw(10));
        static const char* const kTexts[] = {"", "+*", "+pump*", "-valve", "no|pattern", "name"};
        if (type == GetBoolTD())
            value.PutBool(Draw(2));
        else if (type == GetStringTD())
            value.PutText(std::string_view(Draw(4) ? "name " + number : ""));
        else if (type == GetPathTD())
            value.PutPath(&static_cast<const PathRef&>(Draw(4) ? PathRef("/c/made/" + number, PathRef::kStringUnix) : PathRef()));
        else if (type == GetStr1DTD())
            value.PutTexts(std::vector<std::string>(Draw(3), kTexts[Draw(std::size(kTexts))]));
        else if (type == GetPath1DTD())
            value.PutPaths(std::vector<PathRef>(Draw(3), PathRef("/c/" + number, PathRef::kStringUnix)));
        else if (type.DataSize() == 4 && type.IsNumeric())
            value.PutNumber(Draw(4) ? Draw(10) : 70000 + Draw(10));
    }

    // Writes one property: it must have the new value or keep its old one, and all others must stay the same.
    void WriteOne(uint32_t ref, int32_t classId, std::map<uint32_t, Seen>* model)
    {
        // Access to units; a web server and a debugger, which answer later or are missing; a switch without effect; a setting of
        // hosts; and whether the unit has left its library.
        static const std::set<uint32_t> kNotHere{26, 46, 47, 48, 49, 50, 51, 151, 152, 170, 561, 582};
        static const std::set<uint32_t> kHeldUnsaved{98};             // holds until the engine ends if it can't be saved
        static const std::set<uint32_t> kAdjusted{40, 93, 148, 150};  // changed to the nearest possible value
        // Writing the first property may change those in its set as well. 93 and 32 may each
        // change the other, while 39 may change 40 but not the other way round.
        static const std::map<uint32_t, std::set<uint32_t>> kTogether{{234, {175, 193, 194, 217, 230}}, {39, {40}}, {93, {32}}, {32, {93}}};
        const auto at = std::next(model->begin(), Draw(uint32_t(model->size())));
        const uint32_t id = at->first;
        const TDR& type = FindProperty(classId, id).TypeFor(false);
        // The step then does nothing, as the property can't be written or isn't tested here.
        if (!type || kNotHere.contains(id))
            return;
        TestDatum datum(type);
        Fill(type, datum.Data());
        // The bytes are taken before the call, so the comparison below is with what was sent.
        const std::string written = Flat(type, datum.Data());
        m_sequence->Note("write " + std::to_string(id) + " " + testing::PrintToString(written));
        const MgErr err = CallDisturbed(*m_sequence, [&] { return Ask(ref, classId, id, datum.Data(), false); }).err;
        // Everything is read again after the disturbed call has ended, so a difference comes from
        // the write and not from the reading.
        const std::map<uint32_t, Seen> now = ReadAll(ref, classId);
        for (const auto& [other, seen] : now) {
            const auto together = kTogether.find(id);
            // After an error nothing may change, unless the property is in kHeldUnsaved. A
            // successful write of 234 may change 234 itself and 175, 193, 194, 217 and 230, and
            // nothing else.
            const bool mayChange = (!err || kHeldUnsaved.contains(id)) && (other == id || (together != kTogether.end() && together->second.contains(other)));
            if (!mayChange) {
                EXPECT_EQ(seen, (*model)[other]) << "property " << other << " after writing property " << id << ", error " << err;
            }
        }
        if (!err && !kAdjusted.contains(id)) {
            EXPECT_EQ(now.at(id).value, written) << "property " << id;
        }
        *model = now;
    }

    // -- Units

    struct Opened {
        // Several references may belong to the same unit, so m_opened can be longer than m_units.
        uint32_t ref;
        std::string unit;
    };
    void OpenOne()
    {
        static const char* const kFiles[] = {"sum.kq", "tally.kq"};
        const std::string file = kFiles[Draw(2)];
        uint32_t ref = 0;
        bool isOpen = false;
        // There are three ways to open a unit: by its path, by its name, or from the bytes of its
        // file.
        if (const uint32_t how = Draw(3); how == 0) {
            const PathRef path("/c/" + file, PathRef::kStringUnix);
            m_sequence->Note("open " + file);
            isOpen = Does([&] { return KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &ref); });
        } else if (how == 1) {
            const QualifiedName name(file);
            m_sequence->Note("open by name " + file);
            // A name finds only a unit that is already loaded. For one that isn't in the model,
            // error 1004 is the right answer.
            isOpen = Does([&] { return KQRefGetByName(kLocalAppRef, name, {.options = kKQRefTrusted}, &ref); },
                          m_units.contains(file) ? kNoErr : 1004);
        } else {
            std::ifstream in(std::string(UNIT_FILES) + "/" + file, std::ios::binary);
            LStrHandle bytes = nullptr;
            ValueCell(&bytes).PutText(std::string(std::istreambuf_iterator<char>(in), {}));
            // The first parameter is left empty. The bytes still belong to this method after the
            // call and are freed whether or not it succeeded.
            JQObjParamRec parameters[3];
            parameters[1].data = &ref, parameters[2].data = &bytes;
            m_sequence->Note("send " + file);
            isOpen = Does([&] { return JQAppRefDoMethod(kLocalAppRef, {.method = 2038, .count = 3, .parameters = parameters, .caller = kLocalCaller}); });
            DSDisposeHandle(bytes);
        }
        // A failed call must give no reference and leave no unit behind. ExpectUnits() waits until
        // the number of loaded units fits the model again.
        if (!isOpen) {
            EXPECT_EQ(ref, 0u);
            return ExpectUnits();
        }
        const std::string name = TargetKQ(ref)->m_identity.GetDelimitedName();
        m_opened.push_back({ref, name});
        // A unit that was already open keeps its model, as its values and properties must not
        // change when another reference to it is made.
        if (!m_units.contains(name))
            m_units[name] = {file, 0, 2, 0, ReadAll(ref, kClassUnit)};
    }
    // An earlier step may have set that the unit remains loaded; this ends that.
    static void LetGo(uint32_t ref)
    {
        uint8_t stays = 0;
        EXPECT_EQ(Ask(ref, kClassUnit, 597, &stays, false), kNoErr);
    }
    void CloseOne()
    {
        // The chosen reference changes places with the last one, so it can be removed without
        // moving the others.
        std::swap(m_opened[Draw(uint32_t(m_opened.size()))], m_opened.back());
        const Opened closed = m_opened.back();
        m_opened.pop_back();
        const bool isLast = std::ranges::count(m_opened, closed.unit, &Opened::unit) == 0;
        // This needs a valid reference, so it has to come before the release.
        if (isLast)
            LetGo(closed.ref);
        m_sequence->Note("close " + closed.unit);
        // Closing must succeed even with a disturbance, as a client can do nothing about an error
        // here. The second release must fail, because the reference has ended.
        EXPECT_EQ(CallDisturbed(*m_sequence, [&] { return KQRefRelease(closed.ref); }).err, kNoErr);
        EXPECT_EQ(KQRefRelease(closed.ref), kBadKQRefErr);
        if (!isLast)
            return;
        m_units.erase(closed.unit);
        // The unit goes with its last reference, but only while the engine runs.
        RunUntil([&] { return !Find(closed.unit); });
    }
    // A host removes the unit. All references to it end, and the next client that opens it gets a new one.
    void TakeAway(const Opened one)
    {
        // The argument is a copy, because it comes from m_opened, where its entry is erased below.
        // The name refers to that copy and remains valid.
        const std::string& name = one.unit;
        m_sequence->Note("a host removes " + name);
        LetGo(one.ref);
        RunIdleStep(true);  // events that were posted before are handled before a host's commands
        Gexon* const unit = Find(name);
        // This ends the references of all clients before the unit itself is purged. The loop below
        // checks that each of them is now refused.
        Component<IAppServerExec>::Get().DisposeKQRefList(unit);
        (void)CallDisturbed(*m_sequence, [=] { return unit->MarkAndPurge(0, 1); });
        for (const Opened& opened : m_opened)
            if (opened.unit == name) {
                EXPECT_EQ(KQRefRelease(opened.ref), kBadKQRefErr);
            }
        std::erase_if(m_opened, [&](const Opened& opened) { return opened.unit == name; });
        m_units.erase(name);
        ExpectUnits();
    }
    // Waits until exactly those units are loaded that clients have opened.
    void ExpectUnits()
    {
        RunUntil([this] {
            size_t count = 0;
            for (const Gexon* unit = GetMyComputerJQContext()->FirstKQ(); unit; unit = unit->m_testSet.next)
                count++;
            return count == m_units.size();
        });
    }
    static Gexon* Find(const std::string& name)
    {
        Gexon* unit = GetMyComputerJQContext()->FirstKQ();
        while (unit && unit->m_identity.GetDelimitedName() != name)
            unit = unit->m_testSet.next;
        return unit;
    }

    bool Value(uint32_t ref, const char* label, int32_t* number, bool reads)
    {
        JqVariant value, *place = &value;
        LStrHandle name = nullptr;
        ValueCell(&name).PutText(std::string_view(label));
        EXPECT_EQ(value.SetContents(number, GetiL()), kNoErr);
        JQObjParamRec parameters[3];
        // The label is the second parameter in both methods. 1052 returns the value in the first
        // one, and 1051 takes it in the third, which is why the counts are 2 and 3.
        parameters[reads ? 0 : 2].data = &place, parameters[1].data = &name;
        const bool isDone = Does([&] { return KQRefDoMethod(ref, {.method = reads ? 1052 : 1051, .count = reads ? 2 : 3, .parameters = parameters, .caller = kLocalCaller}); });
        DSDisposeHandle(name);
        if (isDone && reads) {
            EXPECT_EQ(value.GetI32(number), kNoErr);
        }
        return isDone;
    }
    void RunOne(const Opened& opened)
    {
        Unit& unit = m_units[opened.unit];
        const bool adds = unit.name == "sum.kq";
        m_sequence->Note("run " + opened.unit);
        if (adds)
            for (const auto& [label, value] : {std::pair("left", &unit.left), {"right", &unit.right}}) {
                int32_t number = int32_t(Draw(1000));
                // The model takes the new number only if the call was done. After a disturbance
                // the unit still has its old one.
                if (Value(opened.ref, label, &number, false))
                    *value = number;
            }
        // The call returns before the run has ended, so the unit can still be stopped, and
        // RunUntil() waits for its end.
        uint8_t waits = 0;
        JQObjParamRec parameters[2];
        parameters[1].data = &waits;
        if (!Does([&] { return KQRefDoMethod(opened.ref, {.method = kRunMethod, .count = 2, .parameters = parameters, .caller = kLocalCaller}); }))
            return;
        const bool isStopped = !Draw(4);
        if (isStopped) {
            constexpr int32_t kAbort = 1004;
            m_sequence->Note("stop it");
            (void)CallDisturbed(*m_sequence, [&] { return KQRefDoMethod(opened.ref, {.method = kAbort, .count = 0, .parameters = nullptr, .caller = kLocalCaller}); });
        }
        RunUntil([&] { return !IsActive(TargetKQ(opened.ref)); });
        // With 7 and 5 the total becomes 12, and a count of 3 becomes 4.
        const int32_t total = adds ? unit.left + unit.right : unit.total + 1;
        int32_t seen = total;
        // Reading may be disturbed as well, so it is repeated until it succeeds or the test has
        // failed. A run that wasn't stopped isn't read here, as CheckValues() does that after the
        // step.
        if (isStopped)  // the run may have ended before the stop
            while (!Value(opened.ref, adds ? "total" : "count", &seen, true) && !HasFailure());
        // A stopped run has either finished or changed nothing, and the model takes over whichever
        // it was.
        EXPECT_TRUE(seen == total || seen == unit.total) << seen;
        unit.total = seen;
    }
    void CheckValues()
    {
        for (const Opened& opened : m_opened) {
            int32_t total = -1;
            // A read that fails because of a disturbance is left out, and the next step checks the
            // value again.
            if (Value(opened.ref, m_units[opened.unit].name == "sum.kq" ? "total" : "count", &total, true)) {
                EXPECT_EQ(total, m_units[opened.unit].total) << opened.unit;
            }
        }
    }

    // Calls any method with any values. It must be answered, and change nothing that others see.
    void CallAny(const Opened* opened)
    {
        // These run, stop, open and close things, or wait for an answer; the last ones change settings.
        static const std::set<uint32_t> kOthers{1003, 1004, 1073, 1127, 1148, 2019, 2022, 2327, 2147, 2148, 2069};
        const int32_t classId = opened ? kClassUnit : kClassApplication;
        // Draws from 1000 to 1180 for units and from 2005 to 2398 for the application. Not every
        // number needs to have a method.
        const uint32_t number = opened ? 1000 + Draw(181) : 2005 + Draw(394);
        const MethodFacts method = FindMethod(classId, number);
        if (kOthers.contains(number))
            return;
        // The parameters only point to these values, so the values must live until the call has
        // returned.
        std::vector<std::unique_ptr<TestDatum>> values;
        // There is at least one entry, even for a number that has no parameters, so the pointer
        // passed below isn't null.
        std::vector<JQObjParamRec> parameters(std::max<size_t>(method.types.size(), 1));
        // Each input is filled in about half of the cases. Outputs and the other inputs are passed
        // without data, which the methods must cope with.
        for (size_t i = 0; i < method.types.size(); i++)
            if (const TDR& type = method.TypeOf(int32_t(i)); type && !method.IsOutput(int32_t(i)) && Draw(2)) {
                values.push_back(std::make_unique<TestDatum>(type));
                Fill(type, values.back()->Data());
                parameters[i].data = values.back()->Data();
            }
        m_sequence->Note("call " + std::to_string(number));
        const int32_t count = int32_t(parameters.size());
        const auto call = [&] {
            return opened ? KQRefDoMethod(opened->ref, {.method = int32_t(number), .count = count, .parameters = parameters.data(), .caller = kLocalCaller})
                          : JQAppRefDoMethod(kLocalAppRef, {.method = int32_t(number), .count = count, .parameters = parameters.data(), .caller = kLocalCaller});
        };
        // Any error will do except this one, which would mean that the answer is still to come,
        // while the values end with this method.
        EXPECT_NE(CallDisturbed(*m_sequence, call).err, kInProgressErr) << number;
    }

    void Step()
    {
        // Points into m_opened, so it must not be used after a step has added or removed a
        // reference.
        const Opened* const one = m_opened.empty() ? nullptr : &m_opened[Draw(uint32_t(m_opened.size()))];
        if (one && !Draw(20))
            return TakeAway(*one);
        switch (Draw(7)) {
        // With six references open, one is closed instead, which keeps the list short.
        case 0: return m_opened.size() < 6 ? OpenOne() : CloseOne();
        case 1: return one ? CloseOne() : OpenOne();
        case 2: return one ? RunOne(*one) : OpenOne();
        case 3: return WriteOne(0, kClassApplication, &m_app);
        case 4: return one ? WriteOne(one->ref, kClassUnit, &m_units[one->unit].properties) : OpenOne();
        case 5: return CallAny(nullptr);
        default: return CallAny(one);
        }
    }

    // Belongs to RunSequences() and is set anew for each sequence.
    Sequence* m_sequence = nullptr;
    std::map<uint32_t, Seen> m_app;
    std::map<std::string, Unit> m_units;
    std::vector<Opened> m_opened;
    uint32_t m_apps = 0;
};

TEST_F(ClientSequences, SeeWhatTheyHaveDone)
{
    RunSequences(2, [this](Sequence& sequence) {
        // The fixture isn't set up again between the sequences, so each of them must close
        // everything and leave the model without units for the next.
        m_sequence = &sequence;
        for (int32_t step = 0; step < 150 && !HasFailure(); step++) {
            Step();
            CheckValues();
        }
        while (!m_opened.empty())
            CloseOne();
        // References and units disappear only while the engine runs, so the test waits for both
        // before it counts the applications.
        RunUntil([] { return !gKQRefJar.Size() && !GetMyComputerJQContext()->FirstKQ(); });
        EXPECT_EQ(gAppRefJar.Size(), m_apps);
    });
}

}  // namespace

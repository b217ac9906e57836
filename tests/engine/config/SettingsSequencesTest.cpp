// Development hosts of two applications, a client and a program set the engine's settings in turns, while the disk fails and the engine is
// started again. A model knows the values that hold now, and those that may hold after the next start.
#include "engine/support/ScriptedEngine.h"
#include "context/ContextConfig.h"
#include "context/JQContext.h"
#include "core/ByteOrder.h"
#include "files/paths/PathFlatten.h"
#include "host/TalkingHost.h"
#include "host/connection/RTProtocol.h"
#include "server/AppRefCore.h"
#include "server/members/Members.h"
#include "server/properties/ValueCell.h"
#include "support/FailingFiles.h"
#include "support/Sequences.h"
#include "support/Texts.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include <algorithm>
#include <map>
#include <set>

namespace {

using TextList = std::vector<std::string>;

std::string Word(uint32_t word) { return Bytes(&word, sizeof word); }
std::string Flat(const TextList& texts)
{
    std::string strings;
    for (const std::string& text : texts)
        strings += char(text.size()) + text;
    return Word(uint32_t(strings.size())) + Word(uint32_t(texts.size())) + strings;
}
// The first call has no buffer and only yields the size; the second one fills the string that was
// made with that size.
std::string Flat(const PathRef& path)
{
    std::string flat(FFlattenPath(&path, nullptr), '\0');
    (void)FFlattenPath(&path, flat.data());
    return flat;
}

enum App { kMain, kSecond };
using Key = std::pair<App, uint32_t>;  // the host's application, and the preference's number

// Each step changes the engine through one of its three entrances (host, client property, text of
// a program) and makes the same change to the model. Run then asks the engine for everything and
// compares. The values a host sees are kept as the raw bytes of the protocol, so that all kinds of
// preference can be compared alike.
class SettingsOfTheEngine : public RestartedEngine {
protected:
    SettingsOfTheEngine() : RestartedEngine("AutoLaunchApps=/c/second.ini\n") {}

    void SetUp() override
    {
        // The temporary stream is closed at the end of this statement, so the file is complete
        // before the base class goes on. PlayHost finds the second application by the name given
        // here.
        std::ofstream(RootFolder() + "/c/second.ini") << "[jqrt]\nurl=Second\nRT_FPProtocol.Port=0\n";
        RestartedEngine::SetUp();
    }
    void Run(Sequence& sequence)
    {
        // The pointer is null only for the first sequence, for which the test framework has
        // already called SetUp.
        if (std::exchange(m_sequence, &sequence)) {  // each sequence begins with new settings: those of the last one may never have been saved
            TearDown();
            SetUp();
            m_texts.clear();
        }
        // The model starts from what the engine reports, not from assumed defaults. Each value
        // counts as saved at first, so its set has one member.
        m_now = AskHosts();
        m_kept.clear();
        for (const auto& [key, value] : m_now)
            m_kept[key] = {value};
        // Ends at the first failure, because model and engine may differ from then on and later
        // steps would only report the same again.
        for (int32_t step = 0; step < 25 && !HasFailure(); step++) {
            Step();
            EXPECT_EQ(AskHosts(), m_now);
            for (const auto& [name, value] : m_texts)
                EXPECT_EQ(ReadText(name), value) << name;
        }
    }
    // The disk has room again before the hosts ask, so that only the storing of this one setting
    // meets the full disk.
    void SetOnFullDisk(const Key& key, const std::string& value)
    {
        FileFaults::LimitDisk(0);
        SetAsHost(key, value);
        FileFaults::Stop();
        EXPECT_EQ(AskHosts()[key], value) << "a setting that can't be stored must still hold until the engine ends";
    }
    // An entry is the preference's number followed by two counted texts, here both the value.
    // AskHost reads entries of the same form and skips the second text.
    void SetAsHost(const Key& key, const std::string& value) { SendPreferences(key.first, 1, Word(key.second) + Counted(value) + Counted(value)); }
    static MgErr SetAsClient(int32_t property, const TextList& rules)
    {
        TestDatum list(GetStr1DTD());
        ValueCell(list.Data()).PutTexts(rules);
        JQObjParamRec entry;
        InitObjParamRec(&entry, uint32_t(property), list.Data(), false, kClassApplication);
        VectorOutcome outcome;
        const MgErr err = JQAppRefAttrVector(kLocalAppRef, {{&entry, 1}, kLocalCaller}, &outcome);
        // The call can succeed as a whole while the property is refused; that error is only in the
        // outcome.
        return err ? err : outcome.error;
    }
    // Takes the value through a stop and a start, so that it shows what was stored and not what
    // was held in memory. A preference the host doesn't report comes back as an empty text.
    std::string AfterNextStart(const Key& key)
    {
        StopEngine();
        StartEngine();
        return AskHosts()[key];
    }

private:
    enum Kind { kSwitch, kNumber, kHosts, kUnits, kPath };
    // Preferences from number 229 on belong to the whole engine, the others to one application.
    struct Preference {
        uint32_t index;
        Kind kind;
        int32_t property;  // the property by which clients and programs set it; 0: there is none
    };
    // The order matters: WriteProperty draws from entries 6 to 9, which are 214, 222, 238 and 246,
    // the ones that have a property. A new entry must not be put before or among them.
    static constexpr Preference kPreferences[] = {
        {207, kNumber, 0}, {209, kSwitch, 0}, {210, kSwitch, 0}, {211, kSwitch, 0}, {212, kSwitch, 0}, {220, kSwitch, 0}, {214, kHosts, 27},
        {222, kUnits, 26}, {238, kHosts, 52}, {246, kUnits, 53}, {254, kHosts, 0}, {263, kPath, 0}, {265, kPath, 0}, {266, kSwitch, 0}};

    void Step()
    {
        // Of eight draws, one starts the engine again, two write a text, two set a property and
        // three play a host.
        switch (m_sequence->Below(8)) {
        case 0: return StartAgain();
        case 1:
        case 2: return WriteText();
        case 3:
        case 4: return WriteProperty();
        default: return WriteAsHost();
        }
    }

    // -- The host

    template <class Script> void PlayHost(App app, Script script)
    {
        const JQContext* const context = app == kMain ? GetMyComputerJQContext() : GetMyComputerJQContext()->FindSibling(PText("Second"));
        RTProtocol* const protocol = context->GetRTProtocol();
        // The host lives only inside this script, so its connection ends with it, and the wait
        // below can come to an end.
        Play([&] {
            TalkingHost host(PortForHosts(app == kMain ? 1 : 0));
            script(host);
        });
        RunUntil([=] { return !protocol->ListedConnection(); });  // otherwise the next host is refused
    }
    // Asks both applications in turn, each over a connection of its own, and so gives the complete
    // state that m_now is compared with.
    std::map<Key, std::string> AskHosts()
    {
        std::map<Key, std::string> values;
        for (const App app : {kMain, kSecond})
            AskHost(app, &values);
        return values;
    }
    void AskHost(App app, std::map<Key, std::string>* values)
    {
        PlayHost(app, [&](TalkingHost& host) {
            host.Tell(kOpGetCfgInfo, "");
            (void)host.HearUntil(kOpGetCfgInfoAck);
            const char* at = host.tail.data();
            // Both readers move the position first and then read what lies behind it, so the calls
            // below must stay in the order of the message.
            const auto word = [&] { return at += 4, ReadBE32(at - 4); };
            const auto bytes = [&] { const uint32_t size = word(); return at += size, std::string(at - size, size); };
            // Of the four leading words only the third is needed, the number of entries; the
            // others are read just to get past them.
            word();
            word();
            const uint32_t count = word();
            word();
            for (uint32_t i = 0; i < count; i++) {
                const uint32_t index = word();
                (*values)[{app, index}] = bytes();
                // The second text of an entry isn't compared, but must be passed to reach the next
                // entry.
                bytes();
            }
        });
    }
    void SendPreferences(App app, uint32_t count, const std::string& entries)
    {
        PlayHost(app, [&](TalkingHost& host) {
            host.Tell(kOpSendCfgInfo, Word(1) + Word(1) + Word(count) + Counted(entries) + Counted("") + Word(0) + Counted(""));
            // The ping is sent behind the settings, and its answer is awaited so that the host
            // doesn't leave before the engine has got to them.
            host.Tell(kOpPing, "");
            (void)host.HearUntil(kOpPingAck);
        });
    }
    TextList SomeRules(Kind kind)
    {
        static constexpr const char* kHostRules[] = {"+*", "-10.0.0.1", "+192.168.*", "-*.plant"};
        static constexpr const char* kUnitRules[] = {"+*", "-Secret*", "+Pump 1.kq", "-Valve*"};
        TextList rules;
        // Gives none to three rules. The list may be empty and a rule may occur twice, both of
        // which the engine must store as they are.
        for (uint32_t left = m_sequence->Below(4); left; left--)
            rules.push_back(kind == kHosts ? m_sequence->OneOf(kHostRules) : m_sequence->OneOf(kUnitRules));
        return rules;
    }
    // Gives a value in the form of the preference's kind: a switch is 0 or 1, a number lies
    // between 1024 and 61023. The paths hold a blank, an equals sign, a semicolon and an
    // apostrophe, which could upset a settings file.
    std::string SomeValue(const Preference& preference)
    {
        static constexpr const char* kPaths[] = {"/c", "/c/a b", "/c/with=sign;", "/c/x's"};
        switch (preference.kind) {
        case kSwitch: return Word(m_sequence->Below(2));
        case kNumber: return Word(1024 + m_sequence->Below(60000));
        case kPath: return Flat(PathRef(m_sequence->OneOf(kPaths), PathRef::kStringUnix));
        default: break;
        }
        TextList rules = SomeRules(preference.kind);
        if (preference.index == 254)
            rules.push_back("+*");  // otherwise the host couldn't connect again
        return Flat(rules);
    }
    // Prefers settings that may not have been saved, because a user would set them again.
    const Preference& SomePreference(App app)
    {
        // More than one possible value means that the last write met a failing disk. Only the
        // first such preference in the table is found, and it's taken half of the time.
        const auto lost = std::ranges::find_if(kPreferences, [&](const Preference& each) { return m_kept[{app, each.index}].size() > 1; });
        return lost != std::end(kPreferences) && m_sequence->OneIn(2) ? *lost : m_sequence->OneOf(kPreferences);
    }
    void WriteAsHost()
    {
        std::string entries;
        std::map<uint32_t, std::string> written;
        const uint32_t count = 1 + m_sequence->Below(3);
        const App app = m_sequence->OneIn(2) ? kMain : kSecond;
        std::string note = app == kMain ? "the host sets" : "the second application's host sets";
        for (uint32_t i = 0; i < count; i++) {
            const Preference& preference = SomePreference(app);
            // Every third value is the one that already holds. Setting it again must save it if an
            // earlier attempt to do so failed.
            const std::string value = m_sequence->OneIn(3) ? m_now[{app, preference.index}] : SomeValue(preference);
            entries += Word(preference.index) + Counted(value) + Counted(value);
            // If a preference is drawn twice for one message, the later value replaces the earlier
            // one here, as it's expected to do in the engine.
            written[preference.index] = value;
            note += " " + std::to_string(preference.index) + "=" + testing::PrintToString(value);
        }
        m_sequence->Note(note);
        const bool isBad = SpoilDisk();
        SendPreferences(app, count, entries);
        FileFaults::Stop();
        // A fault concerns the message as a whole: which entry it struck isn't known, so all of
        // them count as possibly unsaved.
        for (const auto& [index, value] : written)
            Keep(app, index, value, isBad);
    }

    // -- Clients and programs

    void WriteProperty()
    {
        const Preference& preference = kPreferences[6 + m_sequence->Below(4)];
        TextList rules = SomeRules(preference.kind);
        // A text that begins with neither plus nor minus must make the engine refuse the whole
        // list. The model then stays as it is, so the comparison in Run shows whether the good
        // rules before it were taken nevertheless.
        const bool isWrong = m_sequence->OneIn(10);
        if (isWrong)
            rules.push_back("no rule");
        m_sequence->Note("a client sets " + std::to_string(preference.index) + "=" + testing::PrintToString(rules));
        const bool isBad = SpoilDisk();
        const MgErr err = SetAsClient(preference.property, rules);
        FileFaults::Stop();
        // The failing disk doesn't matter here: a list that can't be saved is still accepted
        // without an error.
        EXPECT_EQ(err, isWrong ? kArgErr : kNoErr);
        if (!isWrong)
            Keep(kMain, preference.index, Flat(rules), isBad);
    }
    // The first entry, which is for the method's result, stays empty; the name and the value
    // follow. The entries only point to the data, so nameText must live until the call returns.
    static MgErr AskApp(int32_t method, const std::string& name, void* value)
    {
        TestDatum nameText(GetStringTD());
        ValueCell(nameText.Data()).PutText(name);
        JQObjParamRec entries[3]{};
        entries[1].data = nameText.Data();
        entries[2].data = value;
        return JQAppRefDoMethod(kLocalAppRef, {.method = method, .count = 3, .parameters = entries, .caller = kLocalCaller});
    }
    // An error becomes a text too, so that a failed read shows up as a difference from the
    // expected text.
    static std::string ReadText(const std::string& name)
    {
        TestDatum value(GetStringTD());
        const MgErr err = AskApp(2083, name, value.Data());
        return err ? "error " + std::to_string(err) : std::string(TextOf(*static_cast<LStrHandle*>(value.Data())));
    }
    void WriteText()
    {
        static constexpr const char* kTexts[] = {"", "one", "a \"b\"", " blank ", "5", "x=y;z", "'"};
        const std::string name = "own" + std::to_string(m_sequence->Below(3)), text = m_sequence->OneOf(kTexts);
        m_sequence->Note("a client writes " + name + " = \"" + text + "\"");
        TestDatum value(GetStringTD());
        ValueCell(value.Data()).PutText(text);
        const bool isBad = SpoilDisk();
        const MgErr err = AskApp(2108, name, value.Data());
        FileFaults::Stop();
        EXPECT_TRUE(!err || isBad) << err;
        // Unlike the preferences, a text whose write fails must keep its old value. If the write
        // succeeds, the text must also be there after a start, so there is no set of possible
        // values for it.
        if (!err)
            m_texts[name] = text;
    }

    // -- The model

    bool SpoilDisk()
    {
        if (!m_sequence->OneIn(4))
            return false;
        // The work may need fewer steps with files than were drawn, and then nothing fails. That's
        // why a write on a spoiled disk may or may not have been saved.
        const int32_t step = int32_t(m_sequence->Below(20));
        m_sequence->Note("but the disk fails at step " + std::to_string(step));
        FileFaults::FailAfter(step, ENOSPC);
        return true;
    }
    // Notes a value that was set. It holds now, even if it couldn't be saved.
    void Keep(App app, uint32_t index, const std::string& value, bool isBad)
    {
        constexpr uint32_t kFirstShared = 229;
        // A preference from 229 on changes for both applications, whichever of them has set it.
        // For a lower number the other application is left out.
        for (const App each : {kMain, kSecond}) {
            if (each != app && index < kFirstShared)
                continue;
            const Key key{each, index};
            m_now[key] = value;
            // Only a write on a good disk rules out the older values. If A was saved and B met a
            // failing disk, the set is {A, B}; once C is written without a fault, it's {C}.
            if (!isBad)
                m_kept[key].clear();
            m_kept[key].insert(value);
        }
    }
    void StartAgain()
    {
        m_sequence->Note("start again");
        StopEngine();
        StartEngine();
        // After a start the engine's own answer becomes the model, because either the old or the
        // new value may have been stored. The former values serve only to check that no preference
        // was lost or added.
        const auto before = std::exchange(m_now, AskHosts());
        for (const auto& [key, value] : m_now) {
            EXPECT_TRUE(m_kept[key].contains(value)) << testing::PrintToString(key) << ": " << testing::PrintToString(value) << " was read, but expected one of "
                                                     << testing::PrintToString(m_kept[key]) << "\n" << GetPrefs();
            // What was just read is what is stored, so the other candidates are dropped.
            m_kept[key] = {value};
        }
        EXPECT_EQ(before.size(), m_now.size());
    }
    // The running sequence. Run also tells by it whether an earlier sequence has used the engine.
    Sequence* m_sequence = nullptr;
    std::map<Key, std::string> m_now;
    // For each preference, the values that may be read at the next start; more than one after a
    // write that met a failing disk.
    std::map<Key, std::set<std::string>> m_kept;
    std::map<std::string, std::string> m_texts;
};

// One preference of each kind: a number, a switch, a list and a path.
TEST_F(SettingsOfTheEngine, CanBeSavedOnceTheDiskHasRoomAgain)
{
    for (const auto& [index, value] : {std::pair(207u, Word(2000)), std::pair(209u, Word(0)), std::pair(214u, Flat(TextList{"+*", "-10.0.0.1"})),
                                       std::pair(263u, Flat(PathRef("/c/a b", PathRef::kStringUnix)))})
        for (const App app : {kMain, kSecond}) {
            const Key key{app, index};
            SCOPED_TRACE(testing::PrintToString(key));
            SetOnFullDisk(key, value);
            if (app == kMain) {  // a path that is saved for one application is saved for both
                EXPECT_NE(AfterNextStart(key), value);
            }
            // Now the value is set twice, first without room and then with it. The second time
            // nothing changes in memory, yet the engine must still write it to the file.
            SetOnFullDisk(key, value);
            SetAsHost(key, value);  // it has that value already
            EXPECT_EQ(AfterNextStart(key), value);
        }
}

TEST_F(SettingsOfTheEngine, SayWhoMayDebugAsAClientHasSetIt)
{
    constexpr int32_t kDebuggers = 153;
    const TextList rules{"-*", "+10.0.0.1"};
    GetMyComputerJQContext()->SetFlag(kRemoteDebugContextToo, true);
    ASSERT_EQ(SetAsClient(kDebuggers, rules), kNoErr);
    StopEngine();
    StartEngine();
    // Both the context and its configuration are fetched after the start, so the rules can only
    // have come from the stored settings.
    EXPECT_EQ(CPStrTexts(GetMyComputerJQContext()->Config().debug.patterns), rules);
}

TEST_F(SettingsOfTheEngine, AreThoseThatWereWrittenLast)
{
    RunSequences(1, [&](Sequence& sequence) { Run(sequence); });
}

}  // namespace

// Classes that change in random order while units use them: their data, their parents, which class has a method, and the method's
// terminals. The model knows what each calling unit was compiled for, and which units may run.
#include "classes/api/ClassMembersTesting.h"
#include "support/Disturbance.h"
#include "units/graph/BadRefs.h"
#include <map>
#include <optional>

namespace {

constexpr char kParent[] = "A.jqclass", kChild[] = "B.jqclass";

// What a class's file says. A change of the class's data gives the class another version.
struct ClassOnDisk {
    uint32_t version = 1;
    bool hasMethod = true, isPublic = true, inherits = false;
};
// A unit that uses a class. It depends on the terminals of the method that it calls, or on the layout of the data that it uses.
struct User {
    std::string cls;
    bool callsMethod;
    uint32_t compiledFor;  // terminals, or a version of the class
};

class ClassSequences : public ClassMembersTest {
protected:
    static TDR Terminal(uint32_t number)
    {
        const TDR terminals[] = {GetiL(), GetfD(), GetuB()};
        return terminals[number];
    }
    static std::string MethodOf(const std::string& cls) { return cls + ":draw.kq"; }

    // Keeps the object in memory, as a client does that has it open. Other objects are unloaded with a class that lacks memory to load.
    static void Hold(LinkObj* object) { object->AdjustPurgeability(false); }

    // -- Classes

    void Replace(Sequence& sequence)
    {
        const std::string name = sequence.OneIn(2) ? kParent : kChild;
        const ClassOnDisk cls{1 + sequence.Below(2), sequence.Below(3) > 0, sequence.Below(4) > 0, name == kChild && sequence.Below(3) > 0};
        sequence.Note(name + " becomes version " + std::to_string(cls.version) + (cls.hasMethod ? cls.isPublic ? ", with the method" : ", with the private method" : "") +
                      (cls.inherits ? ", below A" : ""));
        Put(name, cls);
    }
    void Put(const std::string& name, const ClassOnDisk& cls)
    {
        ClassFile file(name);
        file.parent = cls.inherits ? kParent : "";
        file.more = ClassFile::Property("FQ.Lib.Version", "Str", std::to_string(cls.version) + ".0.0.0");
        if (cls.hasMethod)
            file.members = {{"draw.kq", true, cls.isPublic ? 1 : 2}};
        file.Write();
        m_disk[name] = cls;
    }
    void OpenClass(Sequence& sequence, const std::string& name)
    {
        sequence.Note("open " + name);
        const LinkIdentity identity = Ident(name, "/c/" + name);
        LoadState load(identity, LoadStateFlags::kNoDialog | LoadStateFlags::kNoSearch);
        bool isThere = false, mayFail = false;
        {
            const Disturbance disturbance(sequence);
            isThere = LoadLibraryForRef(&m_err, identity, &load);
            mayFail = disturbance.HasHappened();
        }
        EXPECT_TRUE(isThere || mayFail) << m_err;
        EXPECT_EQ(FindClassLibraryLinkObj(Ident(name)) != nullptr, isThere);
        for (const char* const cls : {kParent, kChild})
            if (UDClassLibrary* const library = FindClassLibraryLinkObj(Ident(cls)); library && m_classes.try_emplace(cls, m_disk[cls]).second)
                Hold(library);
        if (isThere && m_disk[name].inherits && !m_classes.contains(kParent))  // the parent's file couldn't be read
            CloseClass(sequence, name);
    }
    // A parent stays loaded as long as its child.
    void CloseClass(Sequence& sequence, const std::string& name)
    {
        if (name == kParent && m_classes.contains(kChild) && m_classes[kChild].inherits)
            return;
        sequence.Note("close " + name);
        const AutoCloseOperation closing(AutoCloseOperation::kDirect);
        EXPECT_EQ(FindClassLibraryLinkObj(Ident(name))->RemoveNoRecurse(), kNoErr);
        m_classes.erase(name);
    }

    // -- Methods of the classes

    void ComeOrGo(Sequence& sequence, const std::string& cls)
    {
        const std::string name = MethodOf(cls);
        if (const auto unit = m_methods.find(cls); unit != m_methods.end()) {
            sequence.Note(name + " goes");
            Unload(m_units[name]);
            m_methods.erase(unit);
            return;
        }
        const uint32_t terminals = sequence.Below(3);
        sequence.Note(name + " comes with terminals " + std::to_string(terminals));
        m_units[name] = Unit(name, true, Terminal(terminals));
        Hold(m_units[name]->m_linkObj);
        m_methods[cls] = terminals;
    }

    // -- Units that use the classes

    void UseOrNot(Sequence& sequence, const std::string& name)
    {
        if (m_users.contains(name)) {
            sequence.Note(name + " goes");
            Unload(m_units[name]);
            m_users.erase(name);
            return;
        }
        const User user{sequence.OneIn(2) ? kParent : kChild, sequence.OneIn(2), sequence.Below(3)};
        sequence.Note(name + " comes, " + (user.callsMethod ? "calls the method of " : "uses the data of ") + user.cls + ", compiled for " + std::to_string(user.compiledFor));
        UDClassAPILinkCache cache;
        if (user.callsMethod)
            cache.functionType = MethodPane(Terminal(user.compiledFor), kTerminalDynamicDispatch);
        else if (user.compiledFor)  // 0: the unit doesn't know the version
            cache.version = {uint16_t(user.compiledFor), 0, 0, 0};
        Gexon* const unit = m_units[name] = Unit(name);
        Hold(unit->m_linkObj);
        const LinkIdentity api = ClassAPIIdentity(Ident(user.cls, "/c/" + user.cls), user.callsMethod ? kAPIMethod : kAPIPrivateData, user.callsMethod ? "draw.kq" : "");
        auto* const ref = new KQToUDClassAPILinkRef(api, ObjectOf(unit), cache);
        EXPECT_EQ(LinkRef::CompleteCreation(ref, nullptr, false), kNoErr);
        ref->SetFlags(kRefLoadTried);
        RecheckKQBaseRefs(unit, false);
        m_users[name] = user;
    }

    void Step(Sequence& sequence)
    {
        static const char* const kUsers[] = {"x.kq", "y.kq", "z.kq"};
        const std::string cls = sequence.OneIn(2) ? kParent : kChild;
        switch (sequence.Below(5)) {
        case 0: return Replace(sequence);
        case 1: return m_classes.contains(cls) ? CloseClass(sequence, cls) : OpenClass(sequence, cls);
        case 2: return ComeOrGo(sequence, cls);
        default: return UseOrNot(sequence, sequence.OneOf(kUsers));
        }
    }

    // -- Which units may run

    // Returns the class whose unit runs when the method is called.
    std::optional<std::string> HasMethod(const std::string& name) const
    {
        const auto cls = m_classes.find(name);
        if (cls == m_classes.end())
            return {};
        if (cls->second.hasMethod)
            return name;
        const auto parent = m_classes.find(kParent);
        return cls->second.inherits && parent->second.hasMethod ? std::optional<std::string>(kParent) : std::nullopt;
    }
    // Returns nothing while the method's unit isn't loaded: the engine can't tell then.
    std::optional<bool> MayRun(const User& user) const
    {
        if (!user.callsMethod)
            return m_classes.contains(user.cls) && (!user.compiledFor || user.compiledFor == m_classes.at(user.cls).version);
        const auto owner = HasMethod(user.cls);
        if (!owner)
            return false;
        const auto unit = m_methods.find(*owner);
        return unit == m_methods.end() ? std::nullopt : std::optional(unit->second == user.compiledFor && m_classes.at(*owner).isPublic);
    }
    void Compare()
    {
        std::map<std::string, bool> expected, seen;
        for (const auto& [name, user] : m_users)
            if (const std::optional<bool> may = MayRun(user)) {
                expected[name] = *may;
                seen[name] = !(m_units[name]->m_persistFlags1 & kKQBadSubKQLink);
            }
        EXPECT_EQ(seen, expected) << testing::PrintToString(m_lines.Take());
    }

    std::map<std::string, ClassOnDisk> m_disk, m_classes;  // as they were when they were loaded
    std::map<std::string, uint32_t> m_methods;             // methods whose units are in memory
    std::map<std::string, User> m_users;
    std::map<std::string, Gexon*> m_units;
};

TEST_F(ClassSequences, WhoUsesThemFitsOrMayNotRun)
{
    RunSequences(8, [&](Sequence& sequence) {
        Put(kParent, {});
        Put(kChild, {.inherits = true});
        for (int32_t i = 0; i < 60 && !HasFailure(); i++) {
            Step(sequence);
            Compare();
        }
        if (HasFailure())
            return;
        while (!m_users.empty())
            UseOrNot(sequence, m_users.begin()->first);
        while (!m_methods.empty())
            ComeOrGo(sequence, m_methods.begin()->first);
        for (const char* const cls : {kChild, kParent})
            if (m_classes.contains(cls))
                CloseClass(sequence, cls);
    });
}

}  // namespace

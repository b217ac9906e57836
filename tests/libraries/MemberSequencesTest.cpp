// Units that call each other move into libraries and out of them, in random order, while libraries are loaded, closed and read again.
// The model knows what each library lists, and which terminals each caller was compiled for. Sometimes a load lacks memory, or
// a file can't be read.
#include "libraries/LibraryTesting.h"
#include "support/Disturbance.h"
#include "support/Each.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "units/graph/BadRefs.h"
#include "units/graph/BrokenReasons.h"
#include "units/KQHealth.h"
#include "units/RenameUnit.h"
#include <map>
#include <optional>
#include <set>

namespace {

constexpr char kNobody[] = "";

struct Member {
    std::string library;                   // stays the same when the unit leaves the library's name space; kNobody: none
    bool isInside = false;                 // whether the unit is in the library's name space
    uint32_t pane = 0;
    std::map<std::string, uint32_t> uses;  // by the callee's letter; the pane that the unit was compiled for
};
using Scopes = std::map<std::string, LibraryItem::Scope>;

class MemberSequences : public LibraryTest {
protected:
    static constexpr const char *kLibraries[] = {"L1.jqlib", "L2.jqlib"}, *kUnits[] = {"a.kq", "b.kq", "c.kq", "d.kq"};

    static TDR Pane(uint32_t number)
    {
        const TDR terminals[] = {GetiL(), GetfD()};
        TDWFunction type(nullptr);
        type << terminals[number];
        EXPECT_EQ(type.AppendTerminalFlags(kTerminalPlain), kNoErr);
        return TDRFunction(type);
    }

    // -- Libraries

    static JQLibrary* FindLibrary(const std::string& name) { return static_cast<JQLibrary*>(LinkObjFindByName(Ident(name), JQLibrary::kType)); }
    static std::string TextOf(const Scopes& scopes)
    {
        std::string text;
        for (const auto& [unit, scope] : scopes)
            text += LibraryTest::Unit(unit, Property("FQ.LibItem.Scope", std::to_string(scope), "Int"));
        return File(text);
    }
    static Scopes AnyScopes(Sequence& sequence)
    {
        Scopes scopes;
        for (const char* const unit : kUnits)
            if (sequence.Below(3))
                scopes[unit] = sequence.Below(3) ? LibraryItem::kPublic : LibraryItem::kPrivate;
        return scopes;
    }
    static std::string Listed(const Scopes& scopes)
    {
        std::string text = " lists";
        for (const auto& [unit, scope] : scopes)
            text += " " + unit + (scope == LibraryItem::kPrivate ? " for itself" : "");
        return text;
    }
    void Open(Sequence& sequence, const std::string& name)
    {
        const Scopes scopes = AnyScopes(sequence);
        sequence.Note(name + Listed(scopes));
        Put("/c/" + name, TextOf(scopes));
        m_load.Get()->failedFiles.Clear();
        const LinkIdentity identity = Ident(name, "/c/" + name);
        bool isThere = false, mayFail = false;
        {
            const Disturbance disturbance(sequence);
            isThere = LoadLibraryForRef(&m_err, identity, m_load.Get());
            mayFail = disturbance.HasHappened();
        }
        EXPECT_TRUE(isThere || mayFail) << m_err;
        EXPECT_EQ(FindLibrary(name) != nullptr, isThere) << "a library that failed to load must not remain in memory";
        if (isThere)
            m_libraries[name] = scopes;
    }
    void ReadAgain(Sequence& sequence, const std::string& name)
    {
        const Scopes scopes = AnyScopes(sequence);
        sequence.Note("again, " + name + Listed(scopes));
        const auto letGo = [&](bool all) {
            for (const auto& [unit, member] : m_units)
                if (member.library == name && !scopes.contains(unit))
                    Find(unit)->m_linkObj->AdjustPurgeability(all);
        };
        letGo(false);  // units that the library no longer lists are closed, unless a client has them open
        EXPECT_EQ(LibraryTest::ReadAgain(FindLibrary(name), TextOf(scopes)), kNoErr);
        letGo(true);
        m_libraries[name] = scopes;
    }
    void Close(Sequence& sequence, const std::string& name)
    {
        sequence.Note("close " + name);
        EXPECT_EQ(FindLibrary(name)->RemoveNoRecurse(), kNoErr);
        m_libraries.erase(name);
    }

    // -- Units

    std::string NameOf(const std::string& unit) const
    {
        const Member& member = m_units.at(unit);
        return member.isInside ? member.library + ":" + unit : unit;
    }
    Gexon* Find(const std::string& unit) const { return GetKQFromLinkObj(LinkObjFindByName(Ident(NameOf(unit)), kAnyKQLinkObjType)); }
    // Returns whether a unit calls this one. While the callee isn't loaded, its callers only know it by its former name.
    bool IsWanted(const std::string& unit) const
    {
        return std::ranges::any_of(m_units, [&](const auto& other) { return other.second.uses.contains(unit); });
    }
    void Come(Sequence& sequence, const std::string& name)
    {
        Member unit{sequence.Below(3) ? sequence.OneOf(kLibraries) : kNobody, false, sequence.Below(2), {}};
        unit.isInside = !unit.library.empty();
        for (const auto& [other, callee] : m_units)
            if (other > name && sequence.OneIn(2))  // calls go one way only, so that there are no circles
                unit.uses[other] = sequence.OneIn(5) ? 1 - callee.pane : callee.pane;
        m_units[name] = unit;
        std::string text = NameOf(name) + " comes with pane " + std::to_string(unit.pane);
        for (const auto& [used, pane] : unit.uses)
            text += ", uses " + used + " " + std::to_string(pane);
        sequence.Note(text);
        Gexon* const made = CreateKQOfKind(kStandardKQ, Ident(NameOf(name)), nullptr);
        made->SetCPTM(Pane(unit.pane));
        ASSERT_TRUE(CreateKQLinkObj(&m_err, nullptr, made, kKQLinkObjType, made->m_identity, false)) << m_err;
        if (unit.isInside) {
            EXPECT_EQ(LinkRef::CompleteCreation(new KQToLibRef(Ident(unit.library), ObjectOf(made)), nullptr, false), kNoErr);
        }
        for (const auto& [used, pane] : unit.uses) {
            auto* const ref = new KQToKQLinkRef(Ident(NameOf(used)), ObjectOf(made), kCallRef, Pane(pane), {}, false, gNullJQGuid);
            EXPECT_EQ(LinkRef::CompleteCreation(ref, nullptr, false), kNoErr);
            ref->SetFlags(kRefLoadTried);
        }
        (void)SetOrClearBadKQLibrary(made, true, nullptr, nullptr);
        MarkBadKQRefs(made, made->m_linkObj, kLinkBaseType);
        EXPECT_EQ(made->m_linkObj->RecalculateGoodBadState(), kNoErr);
    }
    void Go(Sequence& sequence, const std::string& name)
    {
        sequence.Note(NameOf(name) + " goes");
        EXPECT_EQ(Find(name)->m_linkObj->RemoveNoRecurse(), kNoErr);
        m_units.erase(name);
    }
    // Does the same as a change of the property "In a library".
    void Move(Sequence& sequence, const std::string& name)
    {
        Member& unit = m_units.at(name);
        Gexon* const moved = Find(name);
        sequence.Note(NameOf(name) + (unit.isInside ? " leaves its library" : " comes back"));
        if (unit.isInside)
            ChangeKQName(moved, Ident(name), true, 0);
        else
            ChangeKQNameByName(moved, name, nullptr, true, 0);
        unit.isInside = !unit.isInside;
        EXPECT_EQ(moved->m_identity.GetDelimitedName(), NameOf(name));
    }

    void Step(Sequence& sequence)
    {
        const std::string library = sequence.OneOf(kLibraries), name = sequence.OneOf(kUnits);
        const auto unit = m_units.find(name);
        switch (sequence.Below(6)) {
        case 0:
        case 1:
            if (!m_libraries.contains(library))
                return Open(sequence, library);
            return sequence.OneIn(3) ? ReadAgain(sequence, library) : Close(sequence, library);
        case 2:
        case 3: return unit != m_units.end() && !unit->second.library.empty() ? Move(sequence, name) : void();
        default: return unit == m_units.end() ? Come(sequence, name) : IsWanted(name) ? void() : Go(sequence, name);
        }
    }

    // -- Which units may run

    std::optional<LibraryItem::Scope> ScopeOf(const std::string& name) const
    {
        const Member& unit = m_units.at(name);
        const auto library = m_libraries.find(unit.library);
        if (!unit.isInside || library == m_libraries.end())
            return {};
        const auto listed = library->second.find(name);
        return listed == library->second.end() ? std::nullopt : std::optional(listed->second);
    }
    bool MayCall(const std::string& caller, const std::string& callee) const
    {
        const Member &from = m_units.at(caller), &to = m_units.at(callee);
        return ScopeOf(callee) != LibraryItem::kPrivate || (from.isInside && from.library == to.library);
    }
    // A unit that belongs to a library can run only while the library lists it.
    bool IsGoodByItself(const std::string& name) const
    {
        const Member& unit = m_units.at(name);
        return (unit.library.empty() || ScopeOf(name)) && std::ranges::all_of(unit.uses, [&](const auto& use) {
                   return m_units.at(use.first).pane == use.second && MayCall(name, use.first);
               });
    }
    bool IsGood(const std::string& name) const
    {
        return IsGoodByItself(name) && std::ranges::all_of(m_units.at(name).uses, [&](const auto& use) { return IsGood(use.first); });
    }
    std::map<std::string, bool> Expected() const
    {
        std::map<std::string, bool> good;
        for (const auto& [name, unit] : m_units)
            good[NameOf(name)] = IsGood(name);
        return good;
    }
    std::map<std::string, bool> Seen() const
    {
        std::map<std::string, bool> good;
        for (const auto& [name, unit] : m_units)
            good[NameOf(name)] = Find(name) && !Find(name)->IsBad() && !Find(name)->m_linkObj->IsBad();
        return good;
    }

    std::string WhyBad() const
    {
        std::vector<std::string> reasons;
        for (const auto& [name, unit] : m_units)
            if (Find(name)) {
                reasons.push_back("\n" + NameOf(name) + ":");
                (void)GetKQBrokenReasons(Find(name), &reasons);  // the reasons that the engine has found
            }
        return testing::PrintToString(reasons);
    }

    std::map<std::string, Scopes> m_libraries;  // the libraries in memory
    std::map<std::string, Member> m_units;
};

TEST_F(MemberSequences, RunAsLongAsTheirLibraryListsThem)
{
    RunSequences(60 / kEach, [&](Sequence& sequence) {
        for (int32_t i = 0; i < 60 && !HasFailure(); i++) {
            Step(sequence);
            EXPECT_EQ(Seen(), Expected()) << WhyBad();
        }
        if (HasFailure())
            return;
        while (!m_units.empty())
            Go(sequence, m_units.begin()->first);
        while (!m_libraries.empty())
            Close(sequence, m_libraries.begin()->first);
        m_lines.Take();
    });
}

}  // namespace

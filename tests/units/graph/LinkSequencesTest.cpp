// Units and type definitions are loaded, changed, unloaded and renamed under their callers, in random order. The model knows what
// each unit was compiled for, and which units are good. Sometimes memory is short: a unit that can't be loaded is missing then, and
// all other units still learn of each change.
#include "support/Disturbance.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "units/graph/BadRefs.h"
#include "units/graph/LinkedUnits.h"
#include "units/RenameUnit.h"
#include <map>
#include <set>

namespace {

constexpr uint32_t kPanes = 5;

struct ModelUnit {
    bool isTypedef;
    uint32_t pane;
    std::map<std::string, uint32_t> uses;  // by name; with the pane that the unit was compiled for
};

class LinkSequences : public LinkedUnits {
protected:
    using Names = std::map<std::string, ModelUnit>;

    static TDR Pane(uint32_t number)
    {
        static const TDR kTerminals[kPanes] = {GetiL(), GetfD(), GetuB(), TDR(TDWUInt8(TDWEnum() << "off" << "on", nullptr)),
                                               TDR(TDWUInt8(TDWEnum() << "off" << "on" << "broken", nullptr))};  // the same enum with one more item
        TDWFunction type(nullptr);
        type << kTerminals[number];
        EXPECT_EQ(type.AppendTerminalFlags(kTerminalPlain), kNoErr);
        return TDRFunction(type);
    }
    static bool IsTypedef(const std::string& name) { return name[0] == 'T'; }
    std::string AnyName(Sequence& sequence)
    {
        static const char* const kNames[] = {"A", "B", "C", "D", "E", "T1", "T2"};
        return sequence.OneOf(kNames);
    }
    static Gexon* Find(const std::string& name) { return GetKQFromLinkObj(LinkObjFindByName(Ident(name), kAnyKQLinkObjType)); }

    // -- What happens

    void Come(Sequence& sequence, const std::string& name)
    {
        ModelUnit model{IsTypedef(name), sequence.Below(kPanes), {}};
        for (uint32_t left = model.isTypedef ? 0 : sequence.Below(4); left > 0; left--) {
            const std::string used = AnyName(sequence);
            const auto there = m_model.find(used);
            const bool fits = there != m_model.end() && !sequence.OneIn(6);
            model.uses.emplace(used, fits ? there->second.pane : sequence.Below(kPanes));
        }
        model.uses.erase(name);
        std::string text = name + " comes with pane " + std::to_string(model.pane);
        for (const auto& [used, pane] : model.uses)
            text += ", uses " + used + " " + std::to_string(pane);
        sequence.Note(text);
        Gexon* const unit = CreateKQOfKind(model.isTypedef ? kControlKQ : kStandardKQ, Ident(name), nullptr);
        unit->SetCPTM(Pane(model.pane));
        MgErr err = kNoErr;
        ASSERT_TRUE(CreateKQLinkObj(&err, nullptr, unit, model.isTypedef ? kControlKQLinkObjType : kKQLinkObjType, unit->m_identity, false)) << err;
        m_model[name] = model;
        std::vector<Use> uses;
        for (const auto& [used, pane] : model.uses)
            uses.push_back({Ident(used), IsTypedef(used) ? kControlRef : kCallRef, Pane(pane)});
        const DisturbedCall load = CallDisturbed(sequence, [&] { return CodeOf([&] { return LoadRefs(unit, uses); }); });
        EXPECT_TRUE(!load.err || load.wasDisturbed) << load.err;
        if (load.err)
            Go(sequence, name);
    }
    struct Use {
        LinkIdentity used;
        QuadChar kind;
        TDR compiledFor;
    };
    // Loads the references like a file does.
    static MgErr LoadRefs(Gexon* unit, const std::vector<Use>& uses)
    {
        for (const Use& use : uses) {
            auto* const ref = new KQToKQLinkRef(use.used, ObjectOf(unit), use.kind, use.compiledFor, {}, false, gNullJQGuid);
            if (const MgErr err = LinkRef::CompleteCreation(ref, nullptr, false))
                return err;
            ref->SetFlags(kRefLoadTried);
        }
        MarkBadKQRefs(unit, unit->m_linkObj, kLinkBaseType);
        return unit->m_linkObj->RecalculateGoodBadState();
    }
    void Go(Sequence& sequence, const std::string& name)
    {
        sequence.Note(name + " goes");
        LinkObj* const object = Find(name)->m_linkObj;
        EXPECT_EQ(CallDisturbed(sequence, [=] { return object->RemoveNoRecurse(); }).err, kNoErr);
        m_model.erase(name);
    }
    void Change(Sequence& sequence, const std::string& name)
    {
        ModelUnit& model = m_model.at(name);
        model.pane = sequence.Below(kPanes);
        sequence.Note(name + " changes to pane " + std::to_string(model.pane));
        Gexon* const unit = Find(name);
        unit->SetCPTM(Pane(model.pane));
        EXPECT_EQ(CallDisturbed(sequence, [=] { return unit->m_linkObj->TellRefersIChanged(); }).err, kNoErr);
    }
    void Step(Sequence& sequence)
    {
        const std::string name = AnyName(sequence);
        if (!m_model.contains(name))
            return Come(sequence, name);
        sequence.OneIn(3) ? Change(sequence, name) : Go(sequence, name);
    }

    // -- Which units are good

    static std::set<std::string> Below(const Names& all, const std::string& name)
    {
        std::set<std::string> below;
        for (std::vector<std::string> todo{name}; !todo.empty();) {
            const auto unit = all.find(todo.back());
            todo.pop_back();
            if (unit == all.end())
                continue;
            for (const auto& [used, pane] : unit->second.uses)
                if (below.insert(used).second)
                    todo.push_back(used);
        }
        return below;
    }
    static bool IsGoodByItself(const Names& all, const std::string& name)
    {
        const auto unit = all.find(name);
        return unit != all.end() && !Below(all, name).contains(name) &&  // the unit would wait for itself
               std::ranges::all_of(unit->second.uses, [&](const auto& use) {
                   const auto used = all.find(use.first);
                   return used != all.end() && used->second.pane == use.second;
               });
    }
    std::map<std::string, bool> Expected() const
    {
        std::map<std::string, bool> good;
        for (const auto& [name, unit] : m_model)
            good[name] = IsGoodByItself(m_model, name) && std::ranges::all_of(Below(m_model, name), [&](const auto& used) { return IsGoodByItself(m_model, used); });
        return good;
    }
    std::map<std::string, bool> Seen() const
    {
        std::map<std::string, bool> good;
        for (const auto& [name, unit] : m_model)
            good[name] = !Find(name)->IsBad() && !Find(name)->m_linkObj->IsBad();
        return good;
    }

    Names m_model;
};

TEST_F(LinkSequences, UnitsAreGoodWhileAllThatTheyUseIsThereAndFits)
{
    RunSequences(100, [&](Sequence& sequence) {
        for (int32_t i = 0; i < 60 && !HasFailure(); i++) {
            Step(sequence);
            EXPECT_EQ(Seen(), Expected());
        }
        while (!m_model.empty())
            Go(sequence, m_model.begin()->first);
    });
}

}  // namespace

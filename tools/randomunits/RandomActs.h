// Adds to random units what authors do with texts, arrays and clusters: copy and change them or their parts, and give them to outputs, calls
// and queues. Later acts use what earlier ones, and the calls before them, have left.
#pragma once
#include "randomunits/RandomUnits.h"

namespace randomunits {

// An array of a fixed size can't be null, so it is never given away.
inline bool HasFixedSize(const ValueType& type)
{
    return !type.sizes.empty() || std::ranges::any_of(type.parts, [](const Type& part) { return HasFixedSize(*part); });
}

class ActMaker {
public:
    ActMaker(uint32_t seed, const UnitSet& set, Unit* unit) : m_random(seed), m_set(set), m_unit(*unit) {}

    void Add()
    {
        for (Terminal& terminal : m_unit.terminals)
            if ((IsForActs(terminal) || (terminal.isChanged && !HasFixedSize(*terminal.type))) && OneIn(2))
                terminal.giver = int32_t(Below(uint32_t(m_unit.clumps.size())));
        for (m_clump = 0; m_clump < int32_t(m_unit.clumps.size()); m_clump++)
            AddTo(&m_unit.clumps[size_t(m_clump)]);
        for (size_t i = 0; i < m_unit.terminals.size(); i++)
            if (!m_unit.terminals[i].isInput && !m_given.contains(int32_t(i)))
                m_unit.terminals[i].giver = -1;
    }

private:
    uint32_t Below(uint32_t limit) { return uint32_t(m_random() % limit); }
    bool OneIn(uint32_t count) { return !Below(count); }
    template <class T> const T& OneOf(const std::vector<T>& all) { return all[Below(uint32_t(all.size()))]; }

    static bool IsForActs(const Terminal& terminal) { return !terminal.isInput && terminal.sharedInput < 0 && !terminal.isChart && !HasFixedSize(*terminal.type); }

    void AddTo(std::vector<Step>* steps)
    {
        m_values.clear();
        for (const Terminal& terminal : m_unit.terminals)
            if (terminal.isInput && !terminal.isChanged && !terminal.isView)
                AddValue(Part::kInput, "Get_" + terminal.name + "()", terminal.type);
            else if (terminal.isChanged && terminal.giver == m_clump)
                AddValue(Part::kCallers, PlaceOfInput(terminal), terminal.type);
        const bool repeats = std::ranges::all_of(*steps, [](const Step& step) { return step.kind == Step::kWait || step.kind == Step::kGiveWay; });
        const uint32_t acts = OneIn(3) ? 0 : 4 + Below(12);
        for (uint32_t i = 0; i < acts; i++)
            steps->insert(steps->begin() + Below(uint32_t(steps->size() + 1)), {Step::kAct});
        for (size_t i = 0; i < steps->size(); i++) {
            Step& step = (*steps)[i];
            m_place = Place(size_t(m_clump), i);
            if (step.kind == Step::kAct)
                step.act = AnyAct();
            else if (step.kind == Step::kGlobal)
                AddValue(Part::kKept, "g" + m_place, m_set.globals[size_t(step.value)].type);
            else if (step.unit >= 0)
                AddValuesOf(&step);
        }
        if (acts)
            steps->push_back({.kind = Step::kAct, .rounds = repeats ? 5 : 1, .act = {Act::kLook, {}, m_values}});
    }
    Part AddValue(Part::Owner owner, const std::string& name, const Type& type)
    {
        const Part value{owner, name, type, type};
        if (!HasFixedSize(*type))
            m_values.push_back(value);
        return value;
    }
    // Some of the call's inputs are parts of the clump's values, each of another one.
    void AddValuesOf(Step* step)
    {
        const Unit& unit = m_set.units[size_t(step->unit)];
        std::set<std::string> passed;
        step->parts.resize(unit.terminals.size());
        for (size_t i = 0; i < unit.terminals.size(); i++)
            if (unit.terminals[i].isInput && step->wired[i] && OneIn(2)) {
                step->parts[i] = Pick([&](const Part& part) { return part.owner == Part::kKept && IsOf(unit.terminals[i].type, part) && !passed.contains(part.value); });
                passed.insert(step->parts[i].value);
            }
        for (size_t i = 0; i < unit.terminals.size(); i++) {
            const Terminal& terminal = unit.terminals[i];
            const bool isInInput = terminal.sharedInput >= 0 && step->wired[size_t(terminal.sharedInput)];
            if (IsKept(*step, unit, i) || (step->kind == Step::kCall && !terminal.isInput && step->wired[i] && !isInInput))
                AddValue(IsKept(*step, unit, i) ? Part::kKept : Part::kResult, NameOfValue(*step, unit, i, m_place), terminal.type);
        }
    }

    static bool IsOf(const Type& type, const Part& part) { return part.type->code == type->code; }
    static bool IsWhole(const Part& part) { return part.path.empty(); }
    // Elements of arrays are parts only if the clump can add those that are missing.
    static void AddParts(const Part& part, std::vector<Part>* parts)
    {
        parts->push_back(part);
        const bool isArray = part.type->kind == ValueType::kArray;
        if (isArray && (!part.CanChange() || part.type->dimensions > 1))
            return;
        for (size_t i = 0; i < (isArray ? 2 : part.type->parts.size()); i++) {
            Part inner = part;
            inner.type = part.type->parts[isArray ? 0 : i];
            inner.path.push_back(int32_t(i));
            inner.isInArray |= isArray;
            AddParts(inner, parts);
        }
    }
    // Returns any part that fits, or one without a value.
    template <class Fits> Part Pick(Fits fits)
    {
        std::vector<Part> parts, fitting;
        for (const Part& value : m_values)
            AddParts(value, &parts);
        std::ranges::copy_if(parts, std::back_inserter(fitting), fits);
        return fitting.empty() ? Part() : OneOf(fitting);
    }
    Part PickKept(auto fits)
    {
        return Pick([&](const Part& part) { return part.owner == Part::kKept && fits(part); });
    }
    Part PickToChange(auto fits)
    {
        return Pick([&](const Part& part) { return part.CanChange() && fits(part); });
    }
    // Outputs take over whole values and fields, but no elements of arrays.
    Part PickForOutput(const Type& type, const std::string& without = "")
    {
        return Pick([&](const Part& part) { return !part.isInArray && IsOf(type, part) && (!part.IsTakenOver() || part.value != without); });
    }

    // Returns an output that this clump may set: several may set those that get another value at the end of the run.
    int32_t AnyOutput(auto fits)
    {
        std::vector<int32_t> fitting;
        for (size_t i = 0; i < m_unit.terminals.size(); i++) {
            const Terminal& terminal = m_unit.terminals[i];
            if (IsForActs(terminal) && (terminal.giver == m_clump || (terminal.giver < 0 && !terminal.isConditional)) && fits(terminal))
                fitting.push_back(int32_t(i));
        }
        return fitting.empty() ? -1 : OneOf(fitting);
    }
    // A type that an output has, or that has a part of such a type.
    Type UsefulType()
    {
        const int32_t output = AnyOutput([](const Terminal&) { return true; });
        std::vector<Type> types = m_set.clusters;
        if (output >= 0) {
            types.assign(3, m_unit.terminals[size_t(output)].type);
            for (const Type& cluster : m_set.clusters)
                if (std::ranges::any_of(cluster->parts, [&](const Type& part) { return part->code == types[0]->code; }))
                    types.push_back(cluster);
        }
        const Type type = OneOf(types);
        return OneIn(4) && type->kind != ValueType::kArray ? ArrayOf(type, 1) : type;
    }

    Act AnyAct()
    {
        for (int32_t tries = 0; tries < 10; tries++)
            if (Act act{Act::Kind(1 + Below(Act::kQueue))}; Complete(&act))
                return act;
        return {Act::kLook, {}, m_values};
    }
    // Returns false if the clump lacks the values for the act.
    bool Complete(Act* act)
    {
        const auto isText = [](const Part& part) { return part.type->kind == ValueType::kText; };
        switch (act->kind) {
        case Act::kLook: break;
        case Act::kDraw: {
            const Type type = UsefulType();
            act->to = OneIn(3) ? PickKept(IsWhole) : HasFixedSize(*type) ? Part() : AddValue(Part::kKept, "p" + m_place, type);
            break;
        }
        case Act::kCopy:
            if (act->to = PickToChange([](const Part&) { return true; }); act->to.IsGiven())
                act->from = {Pick([&](const Part& part) { return IsOf(act->to.type, part); })};
            break;
        case Act::kWriteText:
        case Act::kAddText:
            act->to = PickToChange(isText);
            act->from = {OneIn(4) ? act->to : Pick(isText)};
            break;
        case Act::kAddValue:
            act->to = PickToChange(isText);
            act->from = {PickKept([&](const Part& part) { return isText(part) && IsWhole(part); })};
            break;
        case Act::kResize:
            act->to = PickToChange([](const Part& part) { return part.type->kind == ValueType::kArray && part.type->dimensions == 1; });
            act->number = int32_t(Below(4));
            break;
        case Act::kChangeNumber: act->to = PickToChange([](const Part& part) { return part.type->kind < ValueType::kText; }); break;
        case Act::kQueue:
            if (act->from = {Pick(&Part::IsTakenOver)}; act->from[0].IsGiven() && !m_unit.IsSubroutine())
                act->to = AddValue(Part::kKept, "p" + m_place, act->from[0].type);
            break;
        default: return Give(act);
        }
        return act->kind == Act::kLook || (act->to.IsGiven() && std::ranges::all_of(act->from, &Part::IsGiven));
    }
    bool Give(Act* act)
    {
        act->output = AnyOutput([&](const Terminal& terminal) { return act->kind == Act::kGive || terminal.type->kind == ValueType::kCluster; });
        if (act->output < 0)
            return false;
        const Type& type = m_unit.terminals[size_t(act->output)].type;
        if (act->kind == Act::kGiveMade)
            for (const Type& field : type->parts)
                act->from.push_back(PickForOutput(field));
        else
            act->from = {PickForOutput(type)};
        if (act->kind == Act::kGiveChanged) {
            act->number = int32_t(Below(uint32_t(type->parts.size())));
            act->from.push_back(PickForOutput(type->parts[size_t(act->number)], act->from[0].value));
        }
        const bool isPossible = act->kind == Act::kGiveMade || std::ranges::all_of(act->from, &Part::IsGiven);  // fields may be left out
        if (isPossible)
            m_given.insert(act->output);
        return isPossible;
    }

    std::mt19937 m_random;
    const UnitSet& m_set;
    Unit& m_unit;
    std::vector<Part> m_values;  // those that the clump has at the present step
    std::set<int32_t> m_given;   // outputs that acts set
    std::string m_place;
    int32_t m_clump = 0;
};

inline UnitSet MakeUnits(uint32_t seed)
{
    UnitSet set = SetMaker(seed).Make();
    for (Unit& unit : set.units)
        ActMaker(seed * kUnitCount + uint32_t(unit.number), set, &unit).Add();
    return set;
}

}  // namespace randomunits

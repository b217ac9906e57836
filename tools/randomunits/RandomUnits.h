// Generates random program units from a seed: their terminals, how values are passed, which other units each
// one calls, and how. The tool randomunits writes them as descriptions and C code. Tests generate the same
// units to know the expected results.
#pragma once
#include <algorithm>
#include <cstdint>
#include <memory>
#include <random>
#include <set>
#include <string>
#include <vector>

namespace randomunits {

struct ValueType;
using Type = std::shared_ptr<const ValueType>;
struct ValueType {
    enum Kind { kInteger, kReal, kBoolean, kMode, kComplex, kMoment, kExtended, kText, kPath, kVariant, kArray, kCluster } kind;
    std::string name;   // name in descriptions
    std::string code;   // name in C functions
    std::string cType;
    int32_t size = 0;        // size in bytes of an integer or real number
    int32_t dimensions = 0;  // only for arrays
    std::vector<Type> parts = {};  // the element type of an array, or the field types of a cluster
    std::vector<int32_t> sizes = {};  // of an array of a fixed size

    bool IsFlat() const { return kind < kText || (kind == kCluster && std::ranges::all_of(parts, [](const Type& part) { return part->IsFlat(); })); }
};

inline Type New(ValueType type) { return std::make_shared<const ValueType>(std::move(type)); }
inline Type ArrayOf(const Type& item, int32_t dimensions)
{
    const std::string number = dimensions == 1 ? "" : std::to_string(dimensions);
    return New({ValueType::kArray, item->name + "[" + std::string(size_t(dimensions - 1), ',') + "]", item->code + "Array" + number,
                "struct " + item->code + "Array" + number + "**", 0, dimensions, {item}});
}

struct Terminal {
    std::string name;
    Type type;
    bool isInput;
    std::string value = {};      // default value as text; empty for the type's default
    bool isChanged = false;      // the unit changes this input in the caller's memory
    int32_t sharedInput = -1;    // index of the input whose memory the output shares; -1 if none
    bool isCopied = false, isConditional = false, isLocal = false, isSynchronous = false;
    bool isView = false, hasHooks = false, isCopiedByCode = false, isChart = false;
    std::string ways = {};  // further words for the line "panel"
    int32_t giver = -1;     // the clump whose acts set the output or change the input; -1 if that happens at the end of the run
    bool getsKept = false;  // the output gets a kept value, and with it the input whose memory it shares
};

// A value that a clump uses, or a part of one, or none.
struct Part {
    enum Owner { kKept, kResult, kInput, kCallers } owner = kKept;  // kCallers: an input that the unit changes in the caller's memory
    std::string value = {};          // what the code calls the whole value
    Type whole = {}, type = {};      // the types of the value, and of its part
    std::vector<int32_t> path = {};  // numbers of fields, and of elements of arrays
    bool isInArray = false;

    bool IsGiven() const { return whole != nullptr; }
    bool CanChange() const { return owner == kKept || owner == kCallers; }
    bool IsTakenOver() const { return owner == kKept || owner == kResult; }  // by outputs and queues
};

// What a clump does with values. Afterwards it adds those in "to" and "from" to its checksum, as a whole.
struct Act {
    enum Kind { kLook, kDraw, kCopy, kWriteText, kAddText, kAddValue, kResize, kChangeNumber, kGive, kGiveMade, kGiveChanged, kQueue } kind = kLook;
    Part to = {};
    std::vector<Part> from = {};
    int32_t output = -1;  // index of the terminal that gets a value
    int32_t number = 0;   // of elements, or of the field that is changed
};

enum class UnitKind { kPlain, kReentrant, kPool, kSubroutine, kReentrantSubroutine };

struct Step {
    enum Kind { kCall, kCallByReference, kWait, kGiveWay, kGlobal, kNode, kSend, kReceive, kAct } kind;
    int32_t unit = -1;         // index of the called unit
    std::vector<bool> wired = {};  // for each terminal of the called unit, whether it is wired
    bool isReady = false;
    bool isCopied = false;     // came with the code of an inlined unit
    int32_t rounds = 1;        // of the call; or of all steps, if it is the clump's last act
    bool givesWay = false;     // gives way to other clumps between rounds
    int32_t value = 0;         // index of the value in the global unit
    std::vector<Part> parts = {};  // for each terminal, what is passed in place of a value that only this call uses
    Act act = {};
};

// By which one clump of a unit passes values to another one that was started behind it: a queue, or an occurrence that announces a
// single kept value.
struct Pipe {
    Type type = {};
    size_t from = 0, to = 0;
    int32_t count = 0;  // 0: the unit has no pipe
    int32_t room = 0;
    bool isQueue = true;
};

struct Unit {
    int32_t number;
    std::string name;
    UnitKind kind;
    int32_t priority = 1, system = -1;
    bool counts = false;  // counts its runs, and its outputs depend on the count
    std::vector<Terminal> terminals = {};
    std::vector<std::vector<Step>> clumps = {};  // the steps of each clump, in order
    int32_t work = 1;     // number of unit runs in one run of this unit, including those that it calls
    bool isBound = false;  // its outputs depend on which of its instances runs
    Pipe pipe = {};
    bool hasNode = false;
    bool isInlined = false;  // callers contain a copy of its code
    int32_t inlined = -1;    // index of the unit whose code this one contains; -1 if none
    int32_t preparation = -1;  // how often the code that prepares a run gives way; -1 if there is none
    std::string lines = {};  // of the description, about things that change no result

    bool IsSubroutine() const { return kind >= UnitKind::kSubroutine; }
    bool HasInstances() const { return kind != UnitKind::kPlain && kind != UnitKind::kSubroutine; }
};

// Returns the initial value of the checksum that a clump computes.
inline uint32_t FirstSum(const Unit& unit, int32_t clump) { return 2166136261u + 77u * uint32_t(unit.number) + 1000u * uint32_t(clump); }

// Returns whether a call by reference wires the terminal. An output that shares an input's memory can only be
// wired together with that input.
inline bool IsWiredByReference(const Step& step, const Unit& unit, size_t i)
{
    const int32_t shared = unit.terminals[i].sharedInput;
    return step.wired[i] && (shared < 0 || step.wired[size_t(shared)]);
}
// Returns whether the caller reads the value after the call. It reads outputs, and inputs that the unit has
// changed in the caller's memory.
inline bool IsRead(const Step& step, const Unit& unit, size_t i)
{
    const Terminal& terminal = unit.terminals[i];
    if (terminal.isInput)
        return step.wired[i] && terminal.isChanged && (step.kind == Step::kCallByReference || !terminal.type->IsFlat());
    return step.kind == Step::kCallByReference ? IsWiredByReference(step, unit, i) : step.wired[i];
}

// -- What the code calls values

inline std::string FieldName(const ValueType& cluster, size_t i) { return "f" + cluster.code + std::to_string(i); }
inline std::string Place(size_t clump, size_t step) { return std::to_string(clump) + "_" + std::to_string(step); }
inline std::string PlaceOfInput(const Terminal& input) { return "(*Place_" + input.name + "())"; }
// Returns the code for the part, or for what the first steps of its path lead to.
inline std::string CodeOf(const Part& part, size_t steps)
{
    std::string code = part.value;
    Type type = part.whole;
    for (size_t i = 0; i < steps; i++) {
        const size_t number = size_t(part.path[i]);
        const bool isArray = type->kind == ValueType::kArray;
        code = isArray ? "(*" + code + ")->items[" + std::to_string(number) + "]" : code + "." + FieldName(*type, number);
        type = type->parts[isArray ? 0 : number];
    }
    return code;
}
inline std::string CodeOf(const Part& part) { return CodeOf(part, part.path.size()); }
inline bool HasPart(const Step& step, size_t terminal) { return terminal < step.parts.size() && step.parts[terminal].IsGiven(); }
// Returns whether the caller has a kept value for the terminal. A call by reference needs one for each
// wired terminal, except for outputs that share an input's memory.
inline bool IsKept(const Step& step, const Unit& unit, size_t i)
{
    const Terminal& terminal = unit.terminals[i];
    return step.wired[i] && !HasPart(step, i) && (terminal.isInput || (step.kind == Step::kCallByReference && terminal.sharedInput < 0));
}
inline std::string NameOfValue(const Step& step, const Unit& unit, size_t i, const std::string& place)
{
    const Terminal& terminal = unit.terminals[i];
    if (HasPart(step, i))
        return CodeOf(step.parts[i]);
    if (terminal.isInput || IsKept(step, unit, i))
        return "k" + place + terminal.name;
    const bool isInInput = step.kind == Step::kCallByReference && terminal.sharedInput >= 0;
    return isInInput ? NameOfValue(step, unit, size_t(terminal.sharedInput), place) : "C" + place + "_" + terminal.name;
}

struct UnitSet {
    std::vector<Type> clusters;
    std::vector<Terminal> globals;  // the values of the global unit
    std::vector<Unit> units;
};

constexpr int32_t kUnitCount = 24, kGlobalValues = 5;
inline std::string UnitName(int32_t i) { return "random" + std::to_string(i); }
constexpr const char* kGlobalUnit = "randomvalues";

class SetMaker {
public:
    explicit SetMaker(uint32_t seed) : m_random(seed) {}

    UnitSet Make()
    {
        for (const char* const name : {"Pair", "Group"})
            MakeCluster(name);
        for (int32_t i = 0; i < kGlobalValues; i++)
            m_set.globals.push_back(NewTerminal("v" + std::to_string(i), true));
        for (int32_t i = 0; i < kUnitCount; i++)
            m_set.units.push_back(MakeUnit(i));
        return std::move(m_set);
    }

private:
    uint32_t Below(uint32_t limit) { return uint32_t(m_random() % limit); }
    bool OneIn(uint32_t count) { return !Below(count); }

    static inline const ValueType kText = {ValueType::kText, "String", "String", "struct LStr**"};
    Type AnyItem()
    {
        static const ValueType kTypes[] = {
            {ValueType::kInteger, "I8", "I8", "signed char", 1},   {ValueType::kInteger, "U8", "U8", "unsigned char", 1},
            {ValueType::kInteger, "I16", "I16", "short", 2},       {ValueType::kInteger, "U16", "U16", "unsigned short", 2},
            {ValueType::kInteger, "I32", "I32", "int", 4},         {ValueType::kInteger, "U32", "U32", "unsigned", 4},
            {ValueType::kInteger, "I64", "I64", "long long", 8},   {ValueType::kInteger, "U64", "U64", "unsigned long long", 8},
            {ValueType::kReal, "SGL", "SGL", "float", 4},          {ValueType::kReal, "DBL", "DBL", "double", 8},
            {ValueType::kBoolean, "Boolean", "Boolean", "unsigned char"}, {ValueType::kMode, "Mode", "Mode", "unsigned short"},
            {ValueType::kComplex, "ComplexDBL", "ComplexDBL", "struct ComplexDBL"}, {ValueType::kMoment, "TimeStamp", "TimeStamp", "struct TimeStamp"},
            {ValueType::kExtended, "EXT", "EXT", "double"},        {ValueType::kPath, "Path", "Path", "struct PathRef*"},
            {ValueType::kVariant, "Variant", "Variant", "struct JqVariant*"},
            kText, kText, kText,
        };
        return New(kTypes[Below(std::size(kTypes))]);
    }
    Type FixedArrayOf(const Type& item)
    {
        const int32_t rows = 1 + int32_t(Below(3)), columns = 1 + int32_t(Below(3));
        if (OneIn(2))
            return New({ValueType::kArray, item->name + "[" + std::to_string(rows) + "]", item->code + "Fixed" + std::to_string(rows),
                        "struct " + item->code + "Array**", 0, 1, {item}, {rows}});
        return New({ValueType::kArray, item->name + "[" + std::to_string(rows) + "," + std::to_string(columns) + "]",
                    item->code + "Fixed" + std::to_string(rows) + "x" + std::to_string(columns), "struct " + item->code + "Array2**", 0, 2, {item}, {rows, columns}});
    }
    Type AnyType()
    {
        const Type item = m_set.clusters.empty() || !OneIn(3) ? AnyItem() : m_set.clusters[Below(uint32_t(m_set.clusters.size()))];
        if (OneIn(15))
            return FixedArrayOf(item);
        return OneIn(3) ? ArrayOf(item, OneIn(3) ? 2 + int32_t(Below(2)) : 1) : item;
    }
    void MakeCluster(const std::string& name)
    {
        std::vector<Type> fields;
        fields.push_back(m_set.clusters.empty() ? New(kText) : m_set.clusters[0]);
        for (uint32_t i = 1 + Below(3); i > 0; i--)
            fields.push_back(AnyType());
        m_set.clusters.push_back(New({ValueType::kCluster, name, name, "struct " + name, 0, 0, fields}));
    }

    std::string AnyDefault(const ValueType& type)
    {
        switch (type.kind) {
        case ValueType::kInteger: return std::to_string(Below(100));
        case ValueType::kReal: return std::to_string(Below(100)) + ".25";
        case ValueType::kBoolean: return "true";
        case ValueType::kText: {
            const size_t length = 1 + Below(5);
            return std::string(length, char('A' + Below(26)));
        }
        default: return {};
        }
    }
    Terminal NewTerminal(const std::string& name, bool isInput)
    {
        Terminal terminal{name, AnyType(), isInput};
        if (OneIn(2))
            terminal.value = AnyDefault(*terminal.type);
        return terminal;
    }
    void SetWays(Terminal* terminal)
    {
        terminal->hasHooks = OneIn(12);
        terminal->isCopiedByCode = OneIn(12);
        terminal->ways = OneIn(8) ? " apart" : OneIn(12) ? " saves all" : "";
    }
    Terminal AnyInput(int32_t i)
    {
        Terminal input = NewTerminal("in" + std::to_string(i), true);
        input.isChanged = OneIn(4);
        input.isLocal = !input.isChanged && input.type->kind <= ValueType::kBoolean && OneIn(6);
        input.isSynchronous = OneIn(12);
        input.isView = !input.isChanged && input.type->kind == ValueType::kArray && OneIn(4);
        SetWays(&input);
        input.ways += OneIn(10) ? " kept" : "";
        return input;
    }
    Terminal AnyOutput(int32_t i)
    {
        Terminal output = NewTerminal("out" + std::to_string(i), false);
        output.isCopied = OneIn(3);
        output.isConditional = output.isCopied && OneIn(2);
        output.isSynchronous = OneIn(12);
        output.isChart = !output.isCopied && (output.type->kind == ValueType::kInteger || output.type->kind == ValueType::kReal) && OneIn(4);
        SetWays(&output);
        output.ways += !output.isCopied && OneIn(8) ? " always" : "";
        return output;
    }
    // Adds outputs that share the memory of inputs which the unit changes.
    void ShareOutputs(std::vector<Terminal>* terminals)
    {
        for (size_t i = 0, count = terminals->size(); i < count; i++)
            if ((*terminals)[i].isChanged && OneIn(2)) {
                Terminal output{"same" + std::to_string(i), (*terminals)[i].type, false};
                output.sharedInput = int32_t(i);
                output.getsKept = OneIn(2);
                terminals->push_back(output);
            }
    }

    // Returns true if the unit is only called by one caller at a time. Units that count their runs need this,
    // so that tests know the count.
    bool IsInOrder(int32_t i) const { return i % 2; }

    std::vector<bool> AnyWires(const Unit& unit)
    {
        const uint32_t most = 1 + Below(4);  // some calls wire nearly all terminals, others only a few
        std::vector<bool> wired;
        for (size_t i = 0; i < unit.terminals.size(); i++)
            wired.push_back(Below(4) < most);
        return wired;
    }
    Step AnyCall(const Unit& caller, int32_t self, int32_t mostWork)
    {
        for (int32_t tries = 0; self > 1 && tries < 20; tries++) {
            const int32_t i = int32_t(Below(uint32_t(self)));
            const Unit& unit = m_set.units[size_t(i)];
            if (IsInOrder(i) != IsInOrder(self) || (caller.IsSubroutine() && !unit.IsSubroutine()) || unit.isInlined)
                continue;
            Step step{Step::kCall, i, AnyWires(unit)};
            step.rounds = OneIn(2) ? 1 + int32_t(Below(4)) : 1;
            if (step.rounds * unit.work > mostWork)
                continue;
            if (unit.isBound && caller.kind == UnitKind::kPool)
                continue;
            // The engine takes a reference from one reentrant unit to another for recursion if the first also calls the second.
            const bool mayRefer = !caller.IsSubroutine() && !unit.isBound && !(caller.HasInstances() && unit.HasInstances());
            if (mayRefer && OneIn(3))
                step.kind = Step::kCallByReference;
            else
                step.isReady = (unit.kind == UnitKind::kReentrant || unit.kind == UnitKind::kPool) && OneIn(3);
            step.givesWay = !caller.IsSubroutine() && OneIn(2);
            return step;
        }
        return {caller.IsSubroutine() ? Step::kGlobal : Step::kGiveWay};
    }
    Step AnyStep(const Unit& caller, int32_t self, int32_t mostWork)
    {
        const uint32_t kind = Below(8);
        if (kind == 0 && !caller.IsSubroutine())
            return {Step::kWait};
        if (kind <= 1 && IsInOrder(self)) {
            Step step{Step::kGlobal};
            step.value = int32_t(Below(kGlobalValues));
            return step;
        }
        return AnyCall(caller, self, mostWork);
    }
    std::vector<Step> AnySteps(Unit* unit, int32_t self)
    {
        std::vector<Step> steps;
        for (uint32_t i = Below(4); i > 0; i--) {
            Step step = AnyStep(*unit, self, kMostWork - unit->work);
            if (step.kind == Step::kGlobal && !IsInOrder(self))
                continue;  // other units may write global values at the same time
            if (step.unit >= 0) {
                unit->work += step.rounds * m_set.units[size_t(step.unit)].work;
                unit->isBound |= m_set.units[size_t(step.unit)].isBound && unit->HasInstances();
            }
            steps.push_back(std::move(step));
        }
        return steps;
    }
    static constexpr int32_t kMostWork = 40;  // unit runs in one run of a unit
    bool IsPlainCall(const Step& step) const { return step.kind == Step::kCall && !m_set.units[size_t(step.unit)].HasInstances(); }
    void AddCall(Unit* unit, Step step)
    {
        unit->work += step.rounds * m_set.units[size_t(step.unit)].work;
        unit->clumps[0].push_back(std::move(step));
    }
    void AddPlainCall(Unit* unit)
    {
        for (int32_t tries = 0; tries < 20; tries++)
            if (Step step = AnyCall(*unit, unit->number, kMostWork - unit->work); IsPlainCall(step))
                return AddCall(unit, std::move(step));
    }
    // The unit contains the code of an inlined one, and with it the calls that this makes.
    void AddInlined(Unit* unit)
    {
        std::vector<int32_t> fitting;
        for (const Unit& other : m_set.units)
            if (other.isInlined && IsInOrder(other.number) == IsInOrder(unit->number))
                fitting.push_back(other.number);
        if (fitting.empty())
            return;
        unit->inlined = fitting[Below(uint32_t(fitting.size()))];
        for (Step step : m_set.units[size_t(unit->inlined)].clumps[0]) {
            if (!IsPlainCall(step) || unit->work + step.rounds * m_set.units[size_t(step.unit)].work > kMostWork)
                continue;
            step.isCopied = true;
            AddCall(unit, std::move(step));
        }
    }
    void AddPipe(Unit* unit)
    {
        const size_t clumps = unit->clumps.size(), from = Below(uint32_t(clumps - 1));
        const bool isQueue = !OneIn(3);
        unit->pipe = {AnyType(), from, from + 1 + Below(uint32_t(clumps - 1 - from)), isQueue ? 1 + int32_t(Below(4)) : 1, OneIn(2) ? -1 : 1 + int32_t(Below(2)), isQueue};
        for (const auto& [clump, kind] : {std::pair(unit->pipe.from, Step::kSend), std::pair(unit->pipe.to, Step::kReceive)}) {
            std::vector<Step>& steps = unit->clumps[clump];
            steps.insert(steps.begin() + Below(uint32_t(steps.size() + 1)), {kind});
        }
    }
    // What compilers also write into files. No result depends on it.
    void AddLines(Unit* unit)
    {
        static constexpr const char* kLines[] = {"numbers\n", "paired\n", "signature\n", "numbered\n", "option cleared\n", "spare notes String\n",
                                                 "kind statechart\n", "kind ladder\n", "kind subsystem\n"};
        for (const char* const line : kLines)
            if (OneIn(8) && (!std::string(line).starts_with("kind") || (!unit->IsSubroutine() && unit->lines.find("kind") == std::string::npos)))
                unit->lines += line;
        if (unit->kind == UnitKind::kReentrant && unit->lines.find("kind") == std::string::npos && OneIn(4))
            unit->lines += "kind facade\n";
        for (const char* const way : {"entire", "told", "plain", "entering"})
            if (OneIn(3))
                unit->lines += std::string("written ") + way + "\n";
    }
    Unit MakeUnit(int32_t i)
    {
        Unit unit{i, UnitName(i), UnitKind(Below(5))};
        if (OneIn(4) && !unit.IsSubroutine())
            unit.priority = int32_t(Below(5));
        if (OneIn(6) && !unit.IsSubroutine())
            unit.system = 1 + int32_t(Below(5));
        unit.counts = IsInOrder(i) && unit.kind != UnitKind::kPool && OneIn(2);
        unit.isBound = unit.counts && unit.HasInstances();
        for (int32_t inputs = int32_t(Below(5)); inputs > 0; inputs--)
            unit.terminals.push_back(AnyInput(inputs));
        for (int32_t outputs = 1 + int32_t(Below(4)); outputs > 0; outputs--)
            unit.terminals.push_back(AnyOutput(outputs));
        ShareOutputs(&unit.terminals);
        unit.hasNode = !unit.IsSubroutine() && OneIn(5);
        const uint32_t clumps = unit.IsSubroutine() || IsInOrder(i) ? 1 : 1 + Below(3);
        for (uint32_t clump = 0; clump < clumps; clump++)
            unit.clumps.push_back(AnySteps(&unit, i));
        unit.isInlined = unit.kind == UnitKind::kPlain && OneIn(2);
        if (unit.isInlined)
            AddPlainCall(&unit);
        if (!unit.IsSubroutine() && OneIn(2))
            AddInlined(&unit);
        if (!unit.IsSubroutine() && OneIn(4))
            unit.preparation = OneIn(3) ? 0 : int32_t(Below(40));
        if (unit.hasNode)
            unit.clumps[0].push_back({Step::kNode});
        if (clumps > 1 && OneIn(2))
            AddPipe(&unit);
        AddLines(&unit);
        return unit;
    }

    std::mt19937 m_random;
    UnitSet m_set;
};

}  // namespace randomunits

// randomunits SEED_FILE FOLDER: writes the units of that seed into the folder, as descriptions and C code.
#include "randomunits/RandomActs.h"
#include <cstdio>
#include <fstream>
#include <set>

using namespace randomunits;

namespace {

// Turns the plan that MakeUnits draws from a seed into text: for each unit a description and a C
// source, and one more unit for the global values. A UnitWriter writes both texts of a unit, and
// they depend on each other through names: what the description declares with "keep", "call" or
// "refer" is used under the same name by the code. In the generated code, a clump is a chain of
// functions from Begin_ over its Step_ functions to End_, each naming the next one. The clumps mix
// the values they meet into sums of their own, which End_ joins in total. The clump that ends last
// calls Finish, which draws outputs from that total.
std::string N(int64_t number) { return std::to_string(number); }

// The global unit and the other units start with this same text, so a type has the same definition
// in each description.
std::string DescriptionOfTypes(const UnitSet& set)
{
    std::string text = "enum Mode U16 Off Slow Very_fast\n";
    for (const Type& cluster : set.clusters) {
        text += "cluster " + cluster->name;
        // Field names and types alternate on the line of the cluster, in the order of its parts.
        for (size_t i = 0; i < cluster->parts.size(); i++)
            text += " " + FieldName(*cluster, i) + " " + cluster->parts[i]->name;
        text += "\n";
    }
    return text;
}

// Keeps references, so the set and the unit must outlive it. The methods append to m_text, which
// makes the order of their calls the order of the text.
class UnitWriter {
public:
    UnitWriter(const UnitSet& set, const Unit& unit) : m_set(set), m_unit(unit) {}

    std::string Description()
    {
        // Indexed by the unit's kind. The first kind needs no line, and the last one needs two.
        static constexpr const char* kKinds[] = {"", "reentrant\n", "reentrant pool\n", "subroutine\n", "reentrant\nsubroutine\n"};
        static constexpr const char* kPriorities[] = {"background", "normal", "high", "highest", "critical"};
        // Assigns instead of appending, so whatever m_text held before is dropped. Code does the
        // same.
        m_text = DescriptionOfTypes(m_set) + kKinds[size_t(m_unit.kind)] + m_unit.lines;
        // Index 1 is "normal", which is left unsaid.
        if (m_unit.priority != 1)
            m_text += std::string("priority ") + kPriorities[m_unit.priority] + "\n";
        if (m_unit.system >= 0)
            m_text += "system " + N(m_unit.system) + "\n";
        for (const Terminal& terminal : m_unit.terminals)
            m_text += (terminal.isInput ? "input " : terminal.isChart ? "chart " : "output ") + terminal.name + " " + terminal.type->name + " " + terminal.value + "\n";
        for (const Terminal& terminal : m_unit.terminals)
            DescribeWays(terminal);
        for (const Terminal& terminal : m_unit.terminals)
            if (terminal.getsKept)
                m_text += "keep own_" + terminal.name + " " + terminal.type->name + "\n";
        // total joins the sums of the clumps, busy counts the clumps that have not ended yet, and
        // ran goes up by one with each run.
        m_text += "keep total U32\nkeep busy I32\nkeep running I32\nkeep ran I32\nkeep anEXT EXT\nkeep aPath Path\nkeep aVariant Variant\nkeep aBoolean Boolean\n";
        // pipe holds a queue or an occurrence, depending on what Main creates. For a queue, sender
        // and taker hold the waits of its two ends, which End_ disposes of.
        if (m_unit.pipe.count)
            m_text += "keep pipe U32\nkeep sent " + m_unit.pipe.type->name + "\nkeep taken " + m_unit.pipe.type->name +
                      "\nkeep sender U32\nkeep taker U32\nkeep sentCount I32\nkeep takenCount I32\n";
        if (m_unit.hasNode)
            m_text += "node Spot\n";
        if (m_unit.preparation >= 0)
            m_text += "keep prepared I32\nkeep preparing I32\nonce Prepare\n";
        if (m_unit.isInlined)
            m_text += "option inlined\n";
        if (m_unit.inlined >= 0)
            m_text += "call Inlined " + m_set.units[size_t(m_unit.inlined)].name + "\n";
        for (size_t clump = 0; clump < m_unit.clumps.size(); clump++) {
            // Each clump has its own sum and round counter, such as sum_0 and round_0, so clumps
            // that run at the same time don't disturb each other.
            for (const char* const kept : {"sum_", "round_"})
                m_text += "keep " + (kept + N(int64_t(clump))) + " U32\n";
            for (size_t i = 0; i < m_unit.clumps[clump].size(); i++)
                DescribeStep(m_unit.clumps[clump][i], Place(clump, i));
        }
        // Must come after the steps, because DescribeStep finds out whether one of them uses a
        // global value.
        if (m_usesGlobals)
            m_text += std::string("global Values ") + kGlobalUnit + "\n";
        for (size_t clump = 0; clump < m_unit.clumps.size(); clump++)
            m_text += "clump " + ClumpName(clump) + "\n";
        return m_text;
    }

    // The order matters to the C compiler: the types come first because the functions below use
    // their Count_ and Draw_ functions, Finish comes before the clumps because End_ calls it, and
    // Main comes last because it calls Begin_0. A second call on the same writer would leave out
    // the types, since m_defined still has them.
    std::string Code()
    {
        m_text = "#include \"randomunits/RandomCode.h\"\n#include \"" + m_unit.name + ".h\"\n\nFLATTENED_TYPES\n";
        for (const Terminal& terminal : m_unit.terminals)
            DefineType(terminal.type);
        if (m_unit.pipe.count)
            DefineType(m_unit.pipe.type);
        for (const Terminal& terminal : m_unit.terminals)
            WritePanelRoutines(terminal);
        for (const std::vector<Step>& steps : m_unit.clumps)
            for (const Step& step : steps)
                DefineTypesOf(step);
        if (m_unit.preparation >= 0)
            WritePreparation();
        WriteFinish();
        for (size_t clump = 0; clump < m_unit.clumps.size(); clump++)
            WriteClump(clump);
        WriteMain();
        return m_text;
    }

private:
    // Clump 0 is the unit's Main, while clump 2 is called Clump2.
    static std::string ClumpName(size_t clump) { return clump ? "Clump" + N(int64_t(clump)) : "Main"; }
    // For steps that call a unit. A negative step.unit, which means none, must be ruled out
    // before.
    const Unit& Called(const Step& step) const { return m_set.units[size_t(step.unit)]; }
    void DescribeWays(const Terminal& terminal)
    {
        if (terminal.isChanged)
            m_text += "changes " + terminal.name + "\n";
        // sharedInput is an index into the unit's terminals, and a negative one means that nothing
        // is shared.
        if (terminal.sharedInput >= 0)
            m_text += "shares " + terminal.name + " " + m_unit.terminals[size_t(terminal.sharedInput)].name + "\n";
        if (terminal.isCopied)
            m_text += "copied " + terminal.name + (terminal.isConditional ? " sometimes\n" : "\n");
        if (terminal.isLocal)
            m_text += "local " + terminal.name + "\n";
        if (terminal.isSynchronous)
            m_text += "synchronous " + terminal.name + "\n";
        // Each piece brings its own leading space, because the pieces follow the name directly.
        // terminal.ways must therefore start with a space too, unless it is empty.
        const std::string ways = terminal.ways + (terminal.isView ? " view" : "") + (terminal.hasHooks ? " hooks" : "") + (terminal.isCopiedByCode ? " own" : "");
        if (!ways.empty())
            m_text += "panel " + terminal.name + ways + "\n";
    }
    void DescribeStep(const Step& step, const std::string& place)
    {
        // The step keeps a copy of the global value under its own name, for example g0_2, to write
        // it from there and read it back.
        if (step.kind == Step::kGlobal) {
            m_text += "keep g" + place + " " + m_set.globals[size_t(step.value)].type->name + "\n";
            m_usesGlobals = true;
        }
        // Declared here if the act's target is the step's own value. Other targets are not this
        // step's to declare.
        if (step.act.to.value == "p" + place)
            m_text += "keep p" + place + " " + step.act.to.type->name + "\n";
        // The queue must outlast the function that passes it on: Passed_ disposes of it later.
        if (step.act.kind == Act::kQueue)
            m_text += "keep q" + place + " U32\n";
        // What follows describes the called unit, so steps without one end here.
        if (step.unit < 0)
            return;
        const Unit& unit = Called(step);
        std::string unwired;
        for (size_t i = 0; i < unit.terminals.size(); i++) {
            // The name joins the step's place and the terminal's name, so two steps that call the
            // same unit have separate values.
            if (IsKept(step, unit, i))
                m_text += "keep k" + place + unit.terminals[i].name + " " + unit.terminals[i].type->name + "\n";
            // Collects the terminals that the call leaves open, for the word "without" at the end
            // of the line. WriteCall leaves them out of the arguments.
            if (!step.wired[i])
                unwired += " " + unit.terminals[i].name;
        }
        if (step.kind == Step::kCallByReference)
            m_text += "refer R" + place + " " + unit.name + " call\n";
        else
            m_text += "call C" + place + " " + unit.name + (step.isReady ? " ready" : "") + (step.isCopied ? " copied" : "") + (unwired.empty() ? "" : " without" + unwired) + "\n";
    }

    // -- Code

    void DefineType(const Type& type)
    {
        // Kinds before kArray have no parts and need no definition here. The insertion fails if
        // the type has been written already, which keeps a type used by several terminals from
        // being defined twice.
        if (type->kind < ValueType::kArray || !m_defined.insert(type->code).second)
            return;
        // Parts first, because the functions of a cluster call those of its fields.
        for (const Type& part : type->parts)
            DefineType(part);
        if (type->kind == ValueType::kArray) {
            const ValueType& item = *type->parts[0];
            // The number of dimensions is added from two on: items with the code I32 give I32Array
            // for one dimension and I32Array2 for two.
            const std::string array = item.code + "Array" + (type->dimensions == 1 ? "" : N(type->dimensions));
            // A type with fixed sizes takes another macro, which gets one more argument for each
            // size.
            m_text += (type->sizes.empty() ? "ARRAY_TYPE(" : "FIXED_ARRAY_TYPE(") + type->code + ", " + array + ", " + item.code + ", " + item.cType + ", " + N(type->dimensions);
            for (const int32_t size : type->sizes)
                m_text += ", " + N(size);
            m_text += ")\n";
            return;
        }
        const std::string parameters[] = {"Count_" + type->code + "(unsigned* sum, const " + type->cType + "* value)",
                                          "Draw_" + type->code + "(unsigned* seed, " + type->cType + "* value)"};
        for (const std::string& function : parameters) {
            // Compares addresses, so it is true for the first of the two strings, the Count_
            // function. This needs the loop variable to be a reference, not a copy.
            const bool counts = &function == parameters;
            m_text += "static inline void " + function + "\n{\n";
            for (size_t i = 0; i < type->parts.size(); i++)
                m_text += std::string("    ") + (counts ? "Count_" : "Draw_") + type->parts[i]->code + (counts ? "(sum" : "(seed") + ", &value->" + FieldName(*type, i) + ");\n";
            m_text += "}\n";
        }
    }
    void DefineTypesOf(const Step& step)
    {
        if (step.kind == Step::kGlobal)
            DefineType(m_set.globals[size_t(step.value)].type);
        if (step.unit >= 0)
            for (const Terminal& terminal : Called(step).terminals)
                DefineType(terminal.type);
        // Defines the whole value and not just the part that the act changes, because WriteAct
        // counts the whole. The part's type follows as one of its parts.
        if (step.act.to.IsGiven())
            DefineType(step.act.to.whole);
    }

    // They change nothing.
    void WritePanelRoutines(const Terminal& terminal)
    {
        const std::string &name = terminal.name, &type = terminal.type->cType;
        // The same flag adds "hooks" to the panel line of the description, so the two routines
        // exist exactly when they are announced.
        if (terminal.hasHooks)
            for (const char* const hook : {"ToPanel_", "FromPanel_"})
                m_text += std::string("int ") + hook + name + "(struct DSHeader* dataSpace, " + type + "* value) { return 0; }\n";
        if (terminal.isCopiedByCode)
            m_text += "int Copy_" + name + "(struct DSHeader* dataSpace, void* element, " + type + " const* from, " + type +
                      "* to) { return CopyDataDSTM(dataSpace->typeMap, TypeOf_" + name + ", from, to, 0); }\n";
    }

    // Code that no clump overtakes, also if the run before was stopped in the middle of it.
    void WritePreparation()
    {
        // Prepare returns itself as often as the plan says. With 2, the calls find preparing at 0,
        // 1 and 2: the first two come back, and the third sets prepared. The counter is kept
        // between runs, so it is cleared at both ends, also after a stop. A stopped preparation
        // leaves prepared at 0, which Main counts.
        m_text += "\nResumePoint Prepare(struct QElement* element)\n{\n    prepared = 0;\n    if (IsStopped()) {\n        preparing = 0;\n        return RunIsDone();\n    }\n    if (preparing++ < " +
                  N(m_unit.preparation) + ")\n        return Prepare;\n    preparing = 0;\n    prepared = 1;\n    return RunIsDone();\n}\n";
    }
    void WriteFinish()
    {
        m_text += "\nstatic void Finish(void)\n{\n    unsigned seed = total;\n";
        // Changed inputs are renewed first, because an output that shares one of them is set from
        // its place further down and must get the new value.
        for (const Terminal& terminal : m_unit.terminals)
            if (terminal.isChanged && terminal.giver < 0)
                m_text += "    RENEW(" + terminal.name + ", " + terminal.type->code + ", &seed, Place_" + terminal.name + "())\n";
        // A terminal with a giver is left out by the last branch, and so is a plain input.
        for (size_t i = 0; i < m_unit.terminals.size(); i++) {
            const Terminal& terminal = m_unit.terminals[i];
            if (terminal.getsKept)
                m_text += "    RENEW(own_" + terminal.name + ", " + terminal.type->code + ", &seed, &own_" + terminal.name + ")\n    Set_" + terminal.name + "(own_" + terminal.name + ");\n";
            else if (terminal.sharedInput >= 0)
                m_text += "    Set_" + terminal.name + "(*Place_" + m_unit.terminals[size_t(terminal.sharedInput)].name + "());\n";
            else if (!terminal.isInput && terminal.giver < 0)
                m_text += "    " + (terminal.isConditional ? "if (total >> " + N(int64_t(i)) + " & 1) " : "") + "{\n        " + terminal.type->cType +
                          " value = {0};\n        Draw_" + terminal.type->code + "(&seed, &value);\n        " + (terminal.isChart ? "Draw_" : "Set_") + terminal.name + "(value);\n    }\n";
        }
        // By now no clump uses the queue any more, since Finish runs after the last one has
        // reached its end.
        m_text += m_unit.pipe.count && m_unit.pipe.isQueue ? "    DisposeQueue(pipe);\n}\n" : "}\n";
    }

    // The clump's own waits.
    std::string EndOfPipe(size_t clump) const
    {
        std::string text;
        // One clump may hold either end of the queue, or none, in which case the text stays empty.
        // The variable is cleared because it is kept beyond the run and must not name a wait that
        // is gone.
        if (m_unit.pipe.count && m_unit.pipe.isQueue)
            for (const auto& [end, wait] : {std::pair(m_unit.pipe.from, "sender"), std::pair(m_unit.pipe.to, "taker")})
                if (end == clump)
                    text += std::string("    DisposeQueueWait((struct QueueWait*)") + wait + ");\n    " + wait + " = 0;\n";
        return text;
    }
    void WriteClump(size_t clump)
    {
        const std::vector<Step>& steps = m_unit.clumps[clump];
        const std::string number = N(int64_t(clump)), sum = "sum_" + number;
        // The waits go first, before Finish can dispose of their queue. Joining by exclusive or
        // makes total independent of the order in which clumps end. The sum must be joined before
        // busy goes down: whoever brings busy to 0 sees the sums of the others and alone calls
        // Finish.
        m_text += "\nstatic ResumePoint End_" + number + "(struct QElement* element)\n{\n" + EndOfPipe(clump) + "    __atomic_xor_fetch(&total, " + sum +
                  ", __ATOMIC_ACQ_REL);\n    if (!__atomic_sub_fetch(&busy, 1, __ATOMIC_ACQ_REL))\n        Finish();\n    return " +
                  (m_unit.clumps.size() > 1 ? "ClumpIsDone(&running)" : "RunIsDone()") + ";\n}\n";
        // Again_ may go back to the first step, which is written after it, so that step is
        // declared in advance.
        if (!steps.empty())
            m_text += "static ResumePoint Step_" + Place(clump, 0) + "(struct QElement* element);\n";
        // Writes the last step first, so that the function each step goes on to is already
        // defined. The condition counts down before the body runs, so a clump without steps writes
        // nothing here.
        for (size_t i = steps.size(); i-- > 0;) {
            const std::string next = i + 1 < steps.size() ? "Step_" + Place(clump, i + 1) : "End_" + number;
            WriteStep(steps[i], Place(clump, i), sum, "round_" + number, next, "End_" + number);
        }
        // The round counter is kept between runs, so each run has to start it at 0.
        m_text += "static ResumePoint Begin_" + number + "(struct QElement* element)\n{\n    round_" + number + " = 0;\n    return " + (steps.empty() ? "End_" + number : "Step_" + Place(clump, 0)) + "(element);\n}\n";
        // Clump 0 has no such function, because WriteMain writes Main, which prepares the run
        // before it calls Begin_0.
        if (clump)
            m_text += "ResumePoint " + ClumpName(clump) + "(struct QElement* element) { return Begin_" + number + "(element); }\n";
    }
    void WriteStep(const Step& step, const std::string& place, const std::string& sum, const std::string& round, const std::string& next,
                   const std::string& end)
    {
        // A stopped run goes to End_ instead of simply returning. Otherwise busy would never reach
        // 0 and Finish would not be called.
        const std::string begin = "static ResumePoint Step_" + place + "(struct QElement* element)\n{\n    if (IsStopped())\n        return " + end + "(element);\n";
        if (step.kind == Step::kWait) {
            m_text += begin + "    return WaitFor(0, 1, " + next + ");\n}\n";
        } else if (step.kind == Step::kGiveWay) {
            // Returns the next function instead of calling it, so control goes back to the engine
            // between the two steps.
            m_text += begin + "    return " + next + ";\n}\n";
        } else if (step.kind == Step::kNode) {
            // In_ is what runs inside the node. It comes before the step, which passes its name to
            // At_Spot.
            m_text += "static ResumePoint In_" + place + "(struct QElement* element)\n{\n    return IsStopped() ? " + end + "(element) : After_Spot(" + next + ");\n}\n" +
                      begin + "    return At_Spot(In_" + place + ");\n}\n";
        } else if (step.kind == Step::kSend) {
            // Both ends choose by the same flag and get the same type and count, so SEND always
            // meets RECEIVE, and ANNOUNCE meets AWAIT.
            m_text += m_unit.pipe.isQueue ? "SEND(" : "ANNOUNCE(";
            m_text += place + ", " + sum + ", " + m_unit.pipe.type->code + ", " + N(m_unit.pipe.count) + ", " + next + ", " + end + ")\n";
        } else if (step.kind == Step::kReceive) {
            m_text += m_unit.pipe.isQueue ? "RECEIVE(" : "AWAIT(";
            m_text += place + ", " + sum + ", " + m_unit.pipe.type->code + ", " + N(m_unit.pipe.count) + ", " + next + ", " + end + ")\n";
        } else if (step.kind == Step::kAct) {
            // Repeats the clump from its first step up to this act, not the act alone: for place
            // 2_5 it goes back to Step_2_0. With 3 rounds, the counter reaches 1 and 2, which go
            // back, and then 3, which goes on.
            if (step.rounds > 1)
                m_text += "static ResumePoint Again_" + place + "(struct QElement* element)\n{\n    if (++" + round + " < " + N(step.rounds) +
                          ")\n        return Step_" + place.substr(0, place.find('_')) + "_0(element);\n    " + round + " = 0;\n    return " + next + "(element);\n}\n";
            WriteAct(step.act, place, sum, step.rounds > 1 ? "Again_" + place : next, end);
        } else if (step.kind == Step::kGlobal) {
            const Terminal& value = m_set.globals[size_t(step.value)];
            const std::string kept = "g" + place, &type = value.type->code;
            // Counts what was read back, not what was drawn, so the sum also depends on the way
            // through the global value. Flat values are passed directly and others by address.
            m_text += begin + "    RENEW(" + kept + ", " + type + ", &" + sum + ", &" + kept + ")\n    Write_Values_" + value.name + "(" + (value.type->IsFlat() ? "" : "&") + kept + ");\n" +
                      (value.type->IsFlat() ? "    " + kept + " = Read_Values_" + value.name + "();\n" : "    Read_Values_" + value.name + "(&" + kept + ");\n") +
                      "    COUNT(" + type + ", &" + sum + ", " + kept + ")\n    return " + next + "(element);\n}\n";
        } else {
            // Back_ is written first because the step names it, but it may return to the step for
            // another round. Hence the declaration.
            m_text += "static ResumePoint Step_" + place + "(struct QElement* element);\n";
            WriteBack(step, place, sum, round, next, end);
            m_text += begin;
            WriteCall(step, place, sum);
            m_text += "}\n";
        }
    }
    // Gives arrays the elements that the part lies in.
    void WriteReach(const Part& part)
    {
        Type type = part.whole;
        // Goes from the outside in, since an inner array lies in an element that the outer one
        // must have first. With the path 1, 4 through a cluster whose field 1 is an array, the
        // first pass writes nothing and the second asks for element 4 of that field.
        for (size_t i = 0; i < part.path.size(); i++) {
            const bool isArray = type->kind == ValueType::kArray;
            if (isArray)
                m_text += "    REACH(" + CodeOf(part, i) + ", " + N(part.path[i]) + ")\n";
            // An array has a single part, the type of its items, whatever the index is. In a
            // cluster the number chooses the field.
            type = type->parts[isArray ? 0 : size_t(part.path[i])];
        }
    }
    std::string CodeOfAct(const Act& act, const std::string& sum) const
    {
        // A value that is not given becomes an empty string. The kinds that need it must come with
        // it given.
        const std::string to = act.to.IsGiven() ? CodeOf(act.to) : "", from = act.from.empty() || !act.from[0].IsGiven() ? "" : CodeOf(act.from[0]);
        const Terminal* const output = act.output < 0 ? nullptr : &m_unit.terminals[size_t(act.output)];
        std::string fields;
        switch (act.kind) {
        case Act::kLook:
        // Looking has no code of its own, because WriteAct counts the value anyway. For a queue,
        // PASS does the work.
        case Act::kQueue: return "";
        case Act::kDraw: return "RENEW(" + to + ", " + act.to.type->code + ", &" + sum + ", &" + to + ")";
        case Act::kCopy: return "CopyValue(" + to + ", " + from + ");";
        case Act::kWriteText: return "SetText(&" + to + ", " + from + ");";
        case Act::kAddText: return "ADD(" + to + ", " + from + ", AddText(&" + to + ", " + from + "))";
        case Act::kAddValue: return "ADD(" + to + ", " + from + ", AddValue(&" + to + ", \"%s\", " + from + "))";
        case Act::kResize: return "ResizeArray(&" + to + ", " + N(act.number) + ");";
        case Act::kChangeNumber: return "Draw_" + act.to.type->code + "(&" + sum + ", &" + to + ");";
        case Act::kGive: return "Set_" + output->name + "(" + from + ");";
        // Names just the fields that are given. C sets the others of such a literal to zero.
        case Act::kGiveMade:
            for (size_t i = 0; i < act.from.size(); i++)
                if (act.from[i].IsGiven())
                    fields += (fields.empty() ? "." : ", .") + FieldName(*output->type, i) + " = " + CodeOf(act.from[i]);
            return "Set_" + output->name + "((" + output->type->cType + "){" + fields + "});";
        // Changes one field in a copy of the cluster, so the value that it comes from keeps its
        // own field. act.number is the field's index.
        case Act::kGiveChanged:
            return "{\n        " + output->type->cType + " changed = " + from + ";\n        changed." + FieldName(*output->type, size_t(act.number)) + " = " +
                   CodeOf(act.from[1]) + ";\n        Set_" + output->name + "(changed);\n    }";
        }
        return "";
    }
    void WriteAct(const Act& act, const std::string& place, const std::string& sum, const std::string& next, const std::string& end)
    {
        const bool isQueue = act.kind == Act::kQueue;
        // For a queue, this is the function that runs after the value has passed. It disposes of
        // the queue before it looks for a stop, so a stopped run doesn't leave the queue behind.
        m_text += std::string("static ResumePoint ") + (isQueue ? "Passed_" : "Step_") + place + "(struct QElement* element)\n{\n" +
                  (isQueue ? "    DisposeQueue(q" + place + ");\n" : "") + "    if (IsStopped())\n        return " + end + "(element);\n";
        std::vector<Part> parts = act.from;
        if (act.to.IsGiven())
            parts.push_back(act.to);
        // The elements must exist before the act uses them. A queue act has done this already in
        // its Step_ function, written below.
        if (!isQueue)
            for (const Part& part : parts)
                WriteReach(part);
        if (const std::string code = CodeOfAct(act, sum); !code.empty())
            m_text += "    " + code + "\n";
        // Counts whole values and not just the parts that were used, so a change next to the part
        // also shows in the sum.
        for (const Part& part : parts)
            if (part.IsGiven())
                m_text += "    COUNT(" + part.whole->code + ", &" + sum + ", " + part.value + ")\n";
        m_text += "    return " + next + "(element);\n}\n";
        if (!isQueue)
            return;
        // PASS stands between the two functions because Step_ calls Pass_. The value's elements
        // are reached before that call.
        m_text += "PASS(" + place + ", " + CodeOf(act.from[0]) + ")\nstatic ResumePoint Step_" + place + "(struct QElement* element)\n{\n    if (IsStopped())\n        return " + end + "(element);\n";
        WriteReach(act.from[0]);
        m_text += "    return Pass_" + place + "(element);\n}\n";
    }
    void WriteBack(const Step& step, const std::string& place, const std::string& sum, const std::string& round, const std::string& next, const std::string& end)
    {
        const Unit& unit = Called(step);
        m_text += "static ResumePoint Back_" + place + "(struct QElement* element)\n{\n    if (IsStopped())\n        return " + end + "(element);\n";
        // The error of a call by reference goes into the sum as well, so a call that fails changes
        // the result.
        if (step.kind == Step::kCallByReference)
            m_text += "    COUNT(I32, &" + sum + ", (int)ReferenceError())\n";
        for (size_t i = 0; i < unit.terminals.size(); i++)
            if (IsRead(step, unit, i))
                m_text += "    COUNT(" + unit.terminals[i].type->code + ", &" + sum + ", " + NameOfValue(step, unit, i, place) + ")\n";
        // Repeats this call alone, unlike the rounds of an act. If the step gives way, it returns
        // the function to the engine, otherwise it calls it directly.
        if (step.rounds > 1)
            m_text += "    if (++" + round + " < " + N(step.rounds) + ")\n        return Step_" + place + (step.givesWay ? "" : "(element)") + ";\n    " + round + " = 0;\n";
        m_text += "    return " + next + "(element);\n}\n";
    }
    void WriteCall(const Step& step, const std::string& place, const std::string& sum)
    {
        const Unit& unit = Called(step);
        std::string arguments;
        for (size_t i = 0; i < unit.terminals.size(); i++) {
            const Terminal& terminal = unit.terminals[i];
            const std::string name = NameOfValue(step, unit, i, place);
            // An input that takes part of another value uses it as it is. Other wired inputs get a
            // newly drawn value, which the step keeps for the called unit.
            if (HasPart(step, i))
                WriteReach(step.parts[i]);
            else if (terminal.isInput && step.wired[i])
                m_text += "    RENEW(" + name + ", " + terminal.type->code + ", &" + sum + ", &" + name + ")\n";
            // A call by reference has a place for each terminal, and 0 marks one that isn't wired.
            // A direct call lists just its wired inputs, each followed by a comma, because Back_
            // comes after them in any case.
            if (step.kind == Step::kCallByReference)
                arguments += (arguments.empty() ? "" : ", ") + (IsWiredByReference(step, unit, i) ? "&" + name : std::string("0"));
            else if (terminal.isInput && step.wired[i])
                arguments += (terminal.type->IsFlat() ? "" : "&") + name + ", ";
        }
        if (step.kind == Step::kCallByReference)
            m_text += "    return CallUnit(R" + place + ", TERMINALS(" + arguments + "), Back_" + place + ");\n";
        else
            m_text += "    return Call_C" + place + "(" + arguments + "Back_" + place + ");\n";
    }

    void WriteMain()
    {
        const std::string clumps = N(int64_t(m_unit.clumps.size()));
        // busy and running must be set before a clump is started, since it could end at once and
        // count them down.
        m_text += "ResumePoint Main(struct QElement* element)\n{\n    total = 0;\n    busy = running = " + clumps + ";\n    ran++;\n    sum_0 = " + N(FirstSum(m_unit, 0)) + "u;\n";
        // ran survives from run to run, so the results of such a unit depend on how often it has
        // run.
        if (m_unit.counts)
            m_text += "    COUNT(I32, &sum_0, ran)\n";
        if (m_unit.preparation >= 0)
            m_text += "    COUNT(I32, &sum_0, prepared)\n";
        // Views are asked for first, because they are counted through another macro, with the type
        // of their items and the number of dimensions.
        for (const Terminal& terminal : m_unit.terminals)
            if (terminal.isView)
                m_text += "    COUNT_VIEW(" + terminal.type->parts[0]->code + ", " + N(terminal.type->dimensions) + ", &sum_0, Get_" + terminal.name + "())\n";
            else if (terminal.isInput)
                m_text += "    COUNT(" + terminal.type->code + ", &sum_0, " + (terminal.isLocal ? "Local_" : "Get_") + terminal.name + "())\n";
        // Created before the other clumps start, because either end may use it immediately.
        if (m_unit.pipe.count)
            m_text += m_unit.pipe.isQueue ? "    pipe = NewQueue(TypeOf_sent, " + N(m_unit.pipe.room) + ");\n    sentCount = takenCount = 0;\n" : "    pipe = NewOccurrence();\n";
        // Derived when everything has been counted into sum_0, so the inputs affect each clump.
        // The number added keeps the sums apart: if sum_0 is 100, clump 2 starts with 102.
        for (size_t clump = 1; clump < m_unit.clumps.size(); clump++)
            m_text += "    sum_" + N(int64_t(clump)) + " = sum_0 + " + N(int64_t(clump)) + ";\n";
        for (size_t clump = 1; clump < m_unit.clumps.size(); clump++)
            m_text += "    Start_" + ClumpName(clump) + "();\n";
        // Clump 0 runs as part of Main, so it has no Start_ call.
        m_text += "    return Begin_0(element);\n}\n";
    }

    const UnitSet& m_set;
    const Unit& m_unit;
    std::string m_text;
    // Codes of the types that are in the text already.
    std::set<std::string> m_defined;
    bool m_usesGlobals = false;
};

void WriteFile(const std::string& path, const std::string& text)
{
    // Flushes before the check, because an error that appears when the destructor closes the file
    // would go unnoticed.
    if (!std::ofstream(path).write(text.data(), std::streamsize(text.size())).flush())
        throw std::runtime_error("cannot write " + path);
}

// The folder must exist, since opening a file does not create it. Files of the same names are
// overwritten.
void WriteAll(uint32_t seed, const std::string& folder)
{
    const UnitSet set = MakeUnits(seed);
    // The global unit lists its values as inputs. It has no code of its own, so its C file
    // consists of the include line.
    std::string values = DescriptionOfTypes(set) + "kind global\n";
    for (const Terminal& value : set.globals)
        values += "input " + value.name + " " + value.type->name + " " + value.value + "\n";
    WriteFile(folder + "/" + kGlobalUnit + ".unit", values);
    WriteFile(folder + "/" + kGlobalUnit + ".c", std::string("#include \"") + kGlobalUnit + ".h\"\n");
    for (const Unit& unit : set.units) {
        // Each unit gets a new writer, because the defined types and the use of globals must not
        // carry over.
        UnitWriter writer(set, unit);
        WriteFile(folder + "/" + unit.name + ".unit", writer.Description());
        WriteFile(folder + "/" + unit.name + ".c", writer.Code());
    }
}

}  // namespace

int main(int argc, char** argv)
{
    uint32_t seed = 0;
    // The file is opened only if the number of arguments is right. A file that is missing, holds
    // no number or holds one beyond 32 bits also leads to the usage text.
    if (argc != 3 || !(std::ifstream(argv[1]) >> seed)) {
        std::fprintf(stderr, "usage: randomunits SEED_FILE FOLDER\n");
        return 1;
    }
    try {
        WriteAll(seed, argv[2]);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "randomunits: %s\n", error.what());
        return 1;
    }
    return 0;
}

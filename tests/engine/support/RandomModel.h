// Computes what random units do from their descriptions alone. Values are flattened. randomunits/RandomCode.h does the same in the units.
#pragma once
#include "randomunits/RandomActs.h"
#include <cstring>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

// Predicts the outputs and changed inputs of generated units by interpreting their steps on
// flattened values. Run gives each clump a checksum that starts from the unit's inputs; steps fold
// values into it, and it is also the seed of the next draw, so one difference spreads to later
// results. Steps that call units lead from Do back into Run, and Finish derives the remaining
// terminals from the joined checksums. The numbers of runs last from one call to the next, so the
// model must be called as often as the units run, and in the same order.
class RandomModel {
public:
    using Values = std::vector<std::string>;                // of all terminals
    using Given = std::vector<std::optional<std::string>>;  // terminals without a value have their defaults

    explicit RandomModel(uint32_t seed) : m_set(randomunits::MakeUnits(seed)) {}
    const randomunits::Unit& Unit(int32_t i) const { return m_set.units[size_t(i)]; }

    // Each number drawn advances the seed, so both the count and the order of draws belong to the
    // result.
    static std::string Draw(const randomunits::ValueType& type, uint32_t* seed)
    {
        using randomunits::ValueType;
        switch (type.kind) {
        case ValueType::kInteger: {
            // 24 bits less 0x800000 give -8388608 to 8388607. Eight-byte integers are multiplied
            // and can exceed 32 bits: 5 becomes 5000015. Shorter ones keep just their low bytes.
            const int32_t drawn = int32_t(DrawNumber(seed)) - 0x800000;
            return Bytes(type.size == 8 ? drawn * 1000003ll : drawn, type.size);
        }
        case ValueType::kReal: return DrawReal(type.size, seed);
        case ValueType::kBoolean: return Bytes(DrawNumber(seed) & 1, 1);
        case ValueType::kMode: return Bytes(DrawNumber(seed) % 3, 2);
        case ValueType::kComplex: {
            // The first half is drawn in a statement of its own, because C++ doesn't fix which
            // operand of + is evaluated first.
            const std::string real = DrawReal(8, seed);
            return real + DrawReal(8, seed);
        }
        case ValueType::kMoment: {
            const std::string seconds = Bytes(DrawNumber(seed), 8);
            return seconds + Bytes(DrawNumber(seed), 8);
        }
        case ValueType::kExtended: return Extended((int32_t(DrawNumber(seed) & 0xFFFF) - 0x8000) / 4.0);
        case ValueType::kPath: {
            std::string name(2, ' ');
            for (char& letter : name)
                letter = char('a' + DrawNumber(seed) % 26);
            // The number after PTH0 counts the bytes behind it: 4 + 2 + 3 = 9, which makes 17 in
            // all. The length 15 must be given, since the literal contains zeros.
            return std::string("PTH0\0\0\0\x9\0\0\0\2\1c\2", 15) + name;
        }
        case ValueType::kVariant: return Variant(Bytes(DrawNumber(seed) & 1, 1));
        case ValueType::kText: {
            std::string text(DrawNumber(seed) % 6, ' ');
            for (char& letter : text)
                letter = char('a' + DrawNumber(seed) % 26);
            return Bytes(int64_t(text.size()), 4) + text;
        }
        case ValueType::kArray: return DrawArray(type, seed);
        case ValueType::kCluster: break;
        }
        std::string fields;
        for (const randomunits::Type& field : type.parts)
            fields += Draw(*field, seed);
        return fields;
    }
    static std::string DefaultOf(const randomunits::Terminal& terminal)
    {
        using randomunits::ValueType;
        const ValueType& type = *terminal.type;
        const std::string& text = terminal.value;
        // Without a text the default is the type's empty value. Otherwise kinds other than text,
        // Boolean and real are read as integers, and std::stoll throws if the text isn't a number.
        if (text.empty())
            return Empty(type);
        if (type.kind == ValueType::kText)
            return Bytes(int64_t(text.size()), 4) + text;
        if (type.kind == ValueType::kBoolean)
            return Bytes(text == "true", 1);
        return type.kind == ValueType::kReal ? Real(std::stod(text), type.size) : Bytes(std::stoll(text), type.size);
    }

    // Returns the outputs, and the inputs as the unit has changed them.
    Values Run(int32_t i, const Given& given) { return Run(i, given, Unit(i).name); }
    // The same for a caller outside programs. It has an instance of its own, which only exists during the call.
    Values RunForOutsideCaller(int32_t i, const Given& given)
    {
        // A unit without instances has one count under its name for all callers, so this call adds
        // to it lastingly.
        const std::string instance = Unit(i).HasInstances() ? "outside" : Unit(i).name;
        const Values values = Run(i, given, instance);
        // Instances of called units, such as outside/x, begin with the same word and go, too. No
        // unit's name may begin with it.
        std::erase_if(m_runs, [](const auto& runs) { return runs.first.starts_with("outside"); });
        return values;
    }

    // Whether the unit uses the other one, or is the same.
    bool Uses(int32_t i, int32_t other) const
    {
        std::set<std::string> names;
        AddUsed(i, &names);
        return names.contains(Unit(other).name);
    }
    // The engine forgets how often a unit ran when no open unit uses it any more.
    void KeepOnly(const std::set<int32_t>& open)
    {
        std::set<std::string> names;
        for (const int32_t i : open)
            AddUsed(i, &names);
        // An instance belongs to the unit before the first slash: A/x/y stays as long as A is
        // used. Without a slash, find returns npos and substr keeps the whole name.
        std::erase_if(m_runs, [&](const auto& runs) { return !names.contains(runs.first.substr(0, runs.first.find('/'))); });
    }

private:
    static std::string Bytes(int64_t value, int32_t size)
    {
        std::string bytes;
        // Writes the highest byte first and drops what doesn't fit: 300 gives 1 and 44 in two
        // bytes, but only 44 in one. The size may be at most 8.
        while (size-- > 0)
            bytes += char(value >> 8 * size);
        return bytes;
    }
    static std::string Real(double value, int32_t size)
    {
        const float single = float(value);
        std::string bytes(size_t(size), '\0');
        // Copies the bytes as they lie in memory, which agrees with the order in Bytes only on a
        // big-endian machine.
        std::memcpy(bytes.data(), size == 4 ? static_cast<const void*>(&single) : &value, size_t(size));
        return bytes;
    }
    // A linear congruential generator modulo 2^32. Its low bits repeat soonest, and the lowest 8
    // are dropped, so results range from 0 to 0xFFFFFF.
    static uint32_t DrawNumber(uint32_t* seed)
    {
        *seed = *seed * 1664525u + 1013904223u;
        return *seed >> 8;
    }
    // Returns an extended number, which has 16 bytes.
    static std::string Extended(double value)
    {
        uint64_t bits = 0;
        std::memcpy(&bits, &value, sizeof bits);
        const uint64_t exponent = bits >> 52 & 0x7FF, fraction = bits & ((1ull << 52) - 1);
        // The exponent's bias changes from 0x3FF to 0x3FFF, and the fraction grows from 52 to 112
        // bits: its upper 48 go into this half, the last 4 into the top of the other. So 1.0
        // begins with 0x3FFF, and the rest is zero. Zero itself must keep the exponent 0.
        const uint64_t high = (bits >> 63 << 63) | (exponent ? (exponent + 0x3FFF - 0x3FF) << 48 : 0) | fraction >> 4;
        return Bytes(int64_t(high), 8) + Bytes(int64_t(fraction << 60), 8);
    }
    // Returns a variant that holds a Boolean, or nothing if the value is empty.
    static std::string Variant(const std::string& value)
    {
        const std::string isBoolean = value.empty() ? std::string(1, '\0') : "\x21";
        // Byte 11 tells whether there is a value, and LengthAt relies on it. The result has 20
        // bytes when empty and 21 with a Boolean.
        return std::string("\x10\0\x80\0\0\0\0\1\0\4\0", 11) + isBoolean + std::string("\0\1\0\0", 4) + value + std::string(4, '\0');
    }
    // Gives quarters from -8192 to 8191.75, which float and double both hold exactly.
    static std::string DrawReal(int32_t size, uint32_t* seed) { return Real((int32_t(DrawNumber(seed) & 0xFFFF) - 0x8000) / 4.0, size); }
    static std::string DrawArray(const randomunits::ValueType& type, uint32_t* seed)
    {
        std::string bytes;
        int32_t count = 1;
        // About one in four arrays of free size is empty. For a fixed one the test stops before
        // DrawNumber, so it takes no number from the seed.
        if (type.sizes.empty() && DrawNumber(seed) % 4 == 0)
            return Empty(type);
        for (int32_t i = 0; i < type.dimensions; i++) {
            // All sizes come before the elements: 2 and 3 give 8 bytes, then six elements.
            const int32_t size = type.sizes.empty() ? 1 + int32_t(DrawNumber(seed) % 3) : type.sizes[size_t(i)];
            bytes += Bytes(size, 4);
            count *= size;
        }
        for (; count > 0; count--)
            bytes += Draw(*type.parts[0], seed);
        return bytes;
    }
    static std::string Empty(const randomunits::ValueType& type)
    {
        using randomunits::ValueType;
        std::string fields;
        switch (type.kind) {
        // An empty array of free size still has a zero for each dimension, while a fixed one keeps
        // its sizes and elements.
        case ValueType::kArray: return type.sizes.empty() ? std::string(4 * size_t(type.dimensions), '\0') : EmptyFixed(type);
        case ValueType::kPath: return std::string("PTH0\0\0\0\4\0\0\0\0", 12);
        case ValueType::kVariant: return Variant("");
        case ValueType::kText: return std::string(4, '\0');
        case ValueType::kMode: return std::string(2, '\0');
        case ValueType::kBoolean: return std::string(1, '\0');
        case ValueType::kExtended:
        case ValueType::kComplex:
        case ValueType::kMoment: return std::string(16, '\0');
        case ValueType::kCluster:
            for (const randomunits::Type& field : type.parts)
                fields += Empty(*field);
            return fields;
        default: return std::string(size_t(type.size), '\0');
        }
    }
    static std::string EmptyFixed(const randomunits::ValueType& array)
    {
        std::string bytes;
        int32_t count = 1;
        for (const int32_t size : array.sizes) {
            bytes += Bytes(size, 4);
            count *= size;
        }
        // Sizes 2 and 3 with two-byte elements give 8 + 12 = 20 bytes.
        for (; count > 0; count--)
            bytes += Empty(*array.parts[0]);
        return bytes;
    }
    static void Count(uint32_t* sum, const std::string& value)
    {
        // This is the step of FNV-1a. Without the cast, a byte from 0x80 up could be negative and
        // flip the upper bits as well. An empty value leaves the sum as it is.
        for (const char byte : value)
            *sum = (*sum ^ uint8_t(byte)) * 16777619u;
    }

    void AddUsed(int32_t i, std::set<std::string>* names) const
    {
        names->insert(Unit(i).name);
        // Follows inlined and called units to any depth. It doesn't look for circles, so units
        // must not use each other in turn.
        if (Unit(i).inlined >= 0)
            AddUsed(Unit(i).inlined, names);
        for (const std::vector<randomunits::Step>& steps : Unit(i).clumps)
            for (const randomunits::Step& step : steps)
                if (step.unit >= 0)
                    AddUsed(step.unit, names);
    }

    // -- Values with parts

    static uint32_t NumberAt(const std::string& bytes, size_t at)
    {
        // Reads what Bytes writes with size 4. Beyond the end, at throws.
        uint32_t number = 0;
        for (size_t i = 0; i < 4; i++)
            number = number << 8 | uint8_t(bytes.at(at + i));
        return number;
    }
    // Returns the length of the flattened value that begins there.
    static size_t LengthAt(const randomunits::ValueType& type, const std::string& bytes, size_t at)
    {
        using randomunits::ValueType;
        size_t length = 0;
        switch (type.kind) {
        case ValueType::kText: return 4 + NumberAt(bytes, at);
        case ValueType::kPath: return 8 + NumberAt(bytes, at + 4);
        // Builds a variant of the same shape just to learn its length.
        case ValueType::kVariant: return Variant(std::string(bytes[at + 11] ? 1 : 0, '\0')).size();
        case ValueType::kArray: return PlaceOfItem(type, bytes, at, CountAt(type, bytes, at)) - at;
        case ValueType::kCluster:
            // A field begins where the one before it ends, so the lengths are added up from the
            // first.
            for (const randomunits::Type& field : type.parts)
                length += LengthAt(*field, bytes, at + length);
            return length;
        default: return Empty(type).size();
        }
    }
    static uint32_t CountAt(const randomunits::ValueType& array, const std::string& bytes, size_t at)
    {
        uint32_t count = 1;
        // A single size of 0 makes the whole array empty.
        for (size_t i = 0; i < size_t(array.dimensions); i++)
            count *= NumberAt(bytes, at + 4 * i);
        return count;
    }
    static size_t PlaceOfItem(const randomunits::ValueType& array, const std::string& bytes, size_t at, uint32_t item)
    {
        // Elements can differ in length, so the way leads over all those before. An item equal to
        // the count gives the array's end.
        at += 4 * size_t(array.dimensions);
        for (; item > 0; item--)
            at += LengthAt(*array.parts[0], bytes, at);
        return at;
    }
    static void Resize(const randomunits::ValueType& array, uint32_t count, std::string* bytes, size_t at)
    {
        // The array must have one dimension, as only its first size is written.
        const uint32_t former = CountAt(array, *bytes, at);
        // This is where the remaining elements end. When 3 four-byte elements become 1, it lies 4
        // + 4 = 8 bytes after the start, and the 8 bytes behind it go. When they become 5, nothing
        // goes, and two empty elements are inserted there.
        const size_t end = PlaceOfItem(array, *bytes, at, std::min(count, former));
        bytes->erase(end, at + LengthAt(array, *bytes, at) - end);
        for (uint32_t i = former; i < count; i++)
            bytes->insert(end, Empty(*array.parts[0]));
        // The size changes last, because the lengths above are computed with the former one.
        bytes->replace(at, 4, Bytes(count, 4));
    }

    // What a clump does.
    struct Clump {
        const randomunits::Unit& unit;
        // The instances of called units are named after this one.
        std::string instance;
        Values* pipe;     // the values that one clump of the unit passes to another one
        Values* outputs;
        // Checksum of what the clump has met so far, and the seed of its next draw.
        uint32_t sum;
        std::map<std::string, std::string> values = {};  // by their names in the code

        // Returns where the part begins, and gives arrays the elements that it lies in.
        size_t Reach(const randomunits::Part& part)
        {
            std::string& bytes = values.at(part.value);
            randomunits::Type type = part.whole;
            size_t at = 0;
            for (const int32_t number : part.path) {
                const bool isArray = type->kind == randomunits::ValueType::kArray;
                // Element 2 of an empty array makes it three elements long.
                if (isArray && CountAt(*type, bytes, at) <= uint32_t(number))
                    Resize(*type, uint32_t(number) + 1, &bytes, at);
                if (isArray)
                    at = PlaceOfItem(*type, bytes, at, uint32_t(number));
                // Fields have no fixed places, so the earlier ones are skipped one by one.
                for (int32_t i = 0; !isArray && i < number; i++)
                    at += LengthAt(*type->parts[size_t(i)], bytes, at);
                type = type->parts[isArray ? 0 : size_t(number)];
            }
            return at;
        }
        // Even reading can lengthen arrays in the stored value, because Reach does.
        std::string Get(const randomunits::Part& part)
        {
            const size_t at = Reach(part);
            const std::string& bytes = values.at(part.value);
            return bytes.substr(at, LengthAt(*part.type, bytes, at));
        }
        void Put(const randomunits::Part& part, const std::string& value)
        {
            const size_t at = Reach(part);
            std::string& bytes = values.at(part.value);
            // The new value may have another length, so places found before may no longer be
            // right.
            bytes.replace(at, LengthAt(*part.type, bytes, at), value);
        }
        // Returns the value, and leaves only its numbers: whoever gets it takes over its texts and arrays. Inputs remain as they are.
        std::string Take(const randomunits::Part& part)
        {
            const std::string value = Get(part);
            if (part.IsTakenOver())
                Put(part, WithoutHandles(*part.type, value, 0));
            return value;
        }
    };
    static std::string WithoutHandles(const randomunits::ValueType& type, const std::string& bytes, size_t at)
    {
        if (type.IsFlat())
            return bytes.substr(at, LengthAt(type, bytes, at));
        // Texts and arrays become empty, but a cluster is treated field by field: 7 and "ab"
        // become 7 and an empty text.
        if (type.kind != randomunits::ValueType::kCluster)
            return Empty(type);
        std::string fields;
        for (const randomunits::Type& field : type.parts) {
            fields += WithoutHandles(*field, bytes, at);
            // Moves on by the length in the old bytes, not by that of the emptied field.
            at += LengthAt(*field, bytes, at);
        }
        return fields;
    }
    // Joined values with more bytes become empty, which keeps them from growing without limit over
    // many rounds.
    static constexpr size_t kLongest = 100;
    static std::string Text(const std::string& characters) { return Bytes(int64_t(characters.size()), 4) + characters; }

    static void Do(const randomunits::Act& act, Clump* clump)
    {
        using randomunits::Act;
        std::vector<randomunits::Part> parts = act.from;
        if (act.to.IsGiven())
            parts.push_back(act.to);
        std::erase_if(parts, [](const randomunits::Part& part) { return !part.IsGiven(); });
        // The target may be new, and Reach throws for a name that isn't in values, so an empty
        // value must be there first.
        clump->values.try_emplace(act.to.value, act.to.IsGiven() ? Empty(*act.to.whole) : "");
        // Arrays are lengthened before the act reads anything, so all parts of one value find it
        // at the same size.
        for (const randomunits::Part& part : parts)
            (void)clump->Reach(part);
        std::string* const output = act.output < 0 ? nullptr : &(*clump->outputs)[size_t(act.output)];
        std::string value;
        switch (act.kind) {
        case Act::kLook: break;
        case Act::kDraw:
        // The sum is the seed here, so drawing changes it, too.
        case Act::kChangeNumber: clump->Put(act.to, Draw(*act.to.type, &clump->sum)); break;
        case Act::kCopy:
        case Act::kWriteText: clump->Put(act.to, clump->Get(act.from[0])); break;
        case Act::kAddText:
        case Act::kAddValue:
            // Joins what follows the two lengths and counts it anew: "ab" and "cd" give 4 and
            // "abcd". 100 bytes remain, 101 become an empty text.
            value = clump->Get(act.to).substr(4) + clump->Get(act.from[0]).substr(4);
            clump->Put(act.to, Text(value.size() > kLongest ? "" : value));
            break;
        case Act::kResize:
            value = clump->Get(act.to);
            Resize(*act.to.type, uint32_t(act.number), &value, 0);
            clump->Put(act.to, value);
            break;
        case Act::kQueue: clump->Put(act.to, clump->Take(act.from[0])); break;
        case Act::kGive: *output = clump->Take(act.from[0]); break;
        case Act::kGiveMade:
            output->clear();
            // Fields without a part get empty values, so that the cluster is complete.
            for (size_t i = 0; i < act.from.size(); i++)
                *output += act.from[i].IsGiven() ? clump->Get(act.from[i]) : Empty(*clump->unit.terminals[size_t(act.output)].type->parts[i]);
            for (const randomunits::Part& part : parts)  // not before, since two fields can get the same text
                (void)clump->Take(part);
            break;
        case Act::kGiveChanged: {
            randomunits::Part field = act.from[0];
            field.path.push_back(act.number);
            field.type = field.type->parts[size_t(act.number)];
            // The old field is read before Take, which can empty parts.
            const std::string left = clump->Get(field), given = clump->Take(act.from[1]);
            clump->Put(field, given);
            *output = clump->Take(act.from[0]);
            // The output has the new field, but the source gets its old one back: if "xy" is given
            // to 1 and "ab", the output is 1 and "xy", and the source has "ab" again.
            clump->Put(field, left);
            break;
        }
        }
        // Counts whole values after the act, not just the parts used, so the sum also shows what
        // Take has emptied. A value with two parts counts twice.
        for (const randomunits::Part& part : parts)
            Count(&clump->sum, clump->values.at(part.value));
    }

    void Do(const randomunits::Step& step, const std::string& place, Clump* clump)
    {
        using randomunits::Step;
        uint32_t* const sum = &clump->sum;
        // Clumps are computed one after the other, so a sender must come before its receiver in
        // the unit, or the pipe is still empty.
        for (int32_t i = 0; step.kind == Step::kSend && i < clump->unit.pipe.count; i++)
            clump->pipe->push_back(Draw(*clump->unit.pipe.type, sum));
        if (step.kind == Step::kReceive)
            for (const std::string& value : *clump->pipe)
                Count(sum, value);
        // Draw advances the sum first, then the drawn value is counted into it.
        if (step.kind == Step::kGlobal)
            Count(sum, clump->values["g" + place] = Draw(*m_set.globals[size_t(step.value)].type, sum));
        if (step.kind == Step::kAct)
            Do(step.act, clump);
        if (step.unit < 0)
            return;
        const randomunits::Unit& unit = Unit(step.unit);
        // Each round calls from the same place, so an instance goes on counting its runs.
        for (int32_t round = 0; round < step.rounds; round++) {
            Given given(unit.terminals.size());
            // Terminals that get neither a part nor a drawn value stay without one, and Run takes
            // their defaults.
            for (size_t i = 0; i < given.size(); i++)
                if (HasPart(step, i))
                    given[i] = clump->Get(step.parts[i]);
                else if (unit.terminals[i].isInput && step.wired[i])
                    given[i] = clump->values[NameOfValue(step, unit, i, place)] = Draw(*unit.terminals[i].type, sum);
            // A unit with instances has one for each place in its caller's instance.
            const Values values = Run(step.unit, given, unit.HasInstances() ? clump->instance + "/" + place : unit.name);
            // Zeros change the sum as well: the exclusive or does nothing, but the multiplication
            // does.
            if (step.kind == Step::kCallByReference)
                Count(sum, Bytes(0, 4));
            for (size_t i = 0; i < given.size(); i++)
                if (IsRead(step, unit, i)) {
                    // Results go back into the parts that were passed, so the next round starts
                    // with them.
                    Count(sum, values[i]);
                    if (HasPart(step, i))
                        clump->Put(step.parts[i], values[i]);
                    else
                        clump->values[NameOfValue(step, unit, i, place)] = values[i];
                }
        }
    }

    Values Run(int32_t i, const Given& given, const std::string& instance)
    {
        const randomunits::Unit& unit = Unit(i);
        // A new entry starts with 0, so the first run has the number 1. Runs are counted even if
        // the unit makes no use of it.
        const int32_t runs = ++m_runs[instance];
        uint32_t first = FirstSum(unit, 0), total = 0;
        if (unit.counts)
            Count(&first, Bytes(runs, 4));
        if (unit.preparation >= 0)
            Count(&first, Bytes(1, 4));
        Values values(unit.terminals.size());
        // Outputs begin with their defaults, too, and keep them if nothing is given or drawn for
        // them. Only inputs enter the sum.
        for (size_t terminal = 0; terminal < values.size(); terminal++) {
            values[terminal] = given[terminal] ? *given[terminal] : DefaultOf(unit.terminals[terminal]);
            if (unit.terminals[terminal].isInput)
                Count(&first, values[terminal]);
        }
        Values pipe;
        for (size_t clump = 0; clump < unit.clumps.size(); clump++) {
            // The clump's number is added so that clumps of one unit start from different sums.
            Clump run{unit, instance, &pipe, &values, first + uint32_t(clump)};
            // The clump changes copies under these two names. It starts with what earlier clumps
            // have left in values.
            for (size_t terminal = 0; terminal < values.size(); terminal++)
                run.values["Get_" + unit.terminals[terminal].name + "()"] = run.values[PlaceOfInput(unit.terminals[terminal])] = values[terminal];
            const std::vector<randomunits::Step>& steps = unit.clumps[clump];
            // An act as the last step sets how often the whole clump repeats. The test for
            // emptiness comes first, as back needs an element.
            const int32_t rounds = !steps.empty() && steps.back().kind == randomunits::Step::kAct ? steps.back().rounds : 1;
            // Three steps and two rounds give 0, 1, 2, 0, 1, 2. The places repeat, too, so the
            // same instances and names are used again.
            for (size_t step = 0; step < rounds * steps.size(); step++)
                Do(steps[step % steps.size()], randomunits::Place(clump, step % steps.size()), &run);
            // Only the clump that is the giver decides what an input becomes; changes in the
            // copies of others are lost.
            for (size_t terminal = 0; terminal < values.size(); terminal++)
                if (unit.terminals[terminal].isInput && unit.terminals[terminal].giver == int32_t(clump))
                    values[terminal] = run.values[PlaceOfInput(unit.terminals[terminal])];
            // The exclusive or gives the same total in whatever order clumps are joined.
            total ^= run.sum;
        }
        Finish(unit, total, &values);
        return values;
    }
    static void Finish(const randomunits::Unit& unit, uint32_t total, Values* values)
    {
        // A copy, since the bits of the total are still needed below while the seed moves on.
        uint32_t seed = total;
        // Changed inputs are drawn first, because outputs that share them copy the results below.
        for (size_t i = 0; i < values->size(); i++)
            if (unit.terminals[i].isChanged && unit.terminals[i].giver < 0)
                (*values)[i] = Draw(*unit.terminals[i].type, &seed);
        for (size_t i = 0; i < values->size(); i++) {
            const randomunits::Terminal& terminal = unit.terminals[i];
            // A kept value is drawn once for both the output and its input. A conditional output
            // is drawn only if its bit in the total is set: with 5, terminals 0 and 2 are drawn,
            // while 1 keeps its default and takes nothing from the seed.
            if (terminal.getsKept)
                (*values)[size_t(terminal.sharedInput)] = (*values)[i] = Draw(*terminal.type, &seed);
            else if (terminal.sharedInput >= 0)
                (*values)[i] = (*values)[size_t(terminal.sharedInput)];
            else if (!terminal.isInput && terminal.giver < 0 && (!terminal.isConditional || (total >> i & 1)))
                (*values)[i] = Draw(*terminal.type, &seed);
        }
    }

    const randomunits::UnitSet m_set;
    std::map<std::string, int32_t> m_runs;  // of each instance
};

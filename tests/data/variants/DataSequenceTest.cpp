// Data and variants of some types, written, read, converted and compared in random order, and compared with a plain model. Sometimes
// memory is short: then the call fails, and the value that it was to change stays or is empty.
#include "core/memory/MemoryManager.h"
#include "data/SomeMap.h"
#include "data/space/CompareData.h"
#include "data/space/FlatString.h"
#include "data/variants/VariantPrimitives.h"
#include "data/xml/XMLDataReader.h"
#include "data/xml/XMLDataWriter.h"
#include "support/DebugLines.h"
#include "support/Disturbance.h"
#include "support/Texts.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/flat/OldTypeForm.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"
#include <bit>
#include <map>
#include <memory>

namespace {

// The value as a user sees it: numbers and texts, in the order that the type's shape gives them.
struct Value {
    // A table is stored row by row, so three rows are six numbers. Records have one number and one
    // text each; their boolean is not stored, as it follows from the number.
    std::vector<int32_t> numbers;
    std::vector<std::string> texts;
    auto operator<=>(const Value&) const = default;
};

// The order matters: shapes from kRecord on start each item with a boolean. kShapes is the number
// of shapes and also marks a variant without content.
enum Shape { kNumber, kText, kList, kTable, kRecord, kRecords, kShapes };
constexpr uint32_t kColumns = 2;

struct Number {
    // A function instead of a descriptor, so that the table can be constexpr and the descriptor is
    // fetched only when TypeOf runs.
    const TDR& (*type)();
    uint32_t size;
    bool isReal;
};
// The size is the number's length in flat data and must agree with its descriptor, because Flat
// builds the expected bytes from it.
constexpr Number kNumbers[] = {{GetiB, 1, false}, {GetuW, 2, false}, {GetiL, 4, false}, {GetuQ, 8, false}, {GetfS, 4, true}, {GetfD, 8, true}};

struct Kind {
    Shape shape = kShapes;
    uint32_t number = 0;  // index in kNumbers
    bool operator==(const Kind&) const = default;
};

// The default case stands for kRecords, but a kind without a shape would land there too. Callers
// therefore skip empty variants or compare shapes first.
TDR TypeOf(const Kind& kind)
{
    const TDR& number = kNumbers[kind.number].type();
    const auto record = [&] { return TDR(TDRCluster(TDWCluster(nullptr) << GetBoolTD() << number << GetStringTD())); };
    switch (kind.shape) {
    case kNumber: return number;
    case kText: return GetStringTD();
    case kList: return TDRArray(1, number);
    case kTable: return TDRArray(2, number);
    case kRecord: return record();
    default: return TDRArray(1, record());
    }
}

// Writes the low bytes of the value, highest first. The size is reduced before each shift, so
// Word(0x1234, 2) shifts by 8 and then by 0 and gives 12 34.
std::string Word(uint64_t value, uint32_t size)
{
    std::string bytes;
    while (size--)
        bytes += char(value >> 8 * size);
    return bytes;
}

// Returns the value's bytes in files and in messages to other engines.
std::string Flat(const Kind& kind, const Value& value)
{
    const auto [type, size, isReal] = kNumbers[kind.number];
    // Real numbers go out as their bit pattern: 1 with a size of 4 becomes 3F800000.
    const auto number = [size = size, isReal = isReal](int32_t n) {
        return Word(!isReal ? uint64_t(n) : size == 4 ? std::bit_cast<uint32_t>(float(n)) : std::bit_cast<uint64_t>(double(n)), size);
    };
    std::string flat;
    if (kind.shape == kList || kind.shape == kRecords)
        flat = Word(value.numbers.size(), 4);
    // A table has two counts, rows and columns. An empty one has zero for both, not zero rows of
    // two columns.
    if (kind.shape == kTable)
        flat = Word(value.numbers.size() / kColumns, 4) + Word(value.numbers.empty() ? 0 : kColumns, 4);
    // Lists have only numbers and a text has only a text, so the loop runs to the longer of the
    // two. A record with the number 7 as GetiL and the text "ab" gives 01, 00000007, 00000002,
    // 6162.
    for (size_t i = 0; i < std::max(value.numbers.size(), value.texts.size()); i++) {
        if (kind.shape >= kRecord)
            flat += char(value.numbers[i] % 2);
        if (i < value.numbers.size())
            flat += number(value.numbers[i]);
        if (i < value.texts.size())
            flat += Word(value.texts[i].size(), 4) + value.texts[i];
    }
    return flat;
}

Value Nothing(Shape shape)
{
    // The comparisons serve as lengths: a number, a text and a record always have one item, zero
    // or empty, while lists, tables and arrays of records start with none.
    return {std::vector<int32_t>(shape == kNumber || shape == kRecord), std::vector<std::string>(shape == kText || shape == kRecord)};
}

// A typed value of the code under test, next to the value that the model expects in it. The
// members are initialized in the order of their declaration, and the datum and the map need the
// type, so that order has to stay. The kind is constant; another kind takes a new Variable.
struct Variable {
    explicit Variable(const Kind& k) : kind(k), type(TypeOf(k)), datum(type), map{type}, value(Nothing(k.shape)) {}
    std::string Read() const
    {
        LText flat;
        // This byte order puts the high byte first, as Word does, so the result can be compared
        // directly with Flat.
        EXPECT_EQ(FlattenInLStrCore(&flat.h, type, const_cast<TestDatum&>(datum).Data(), kFlatDataVersion, 0, GetNonSwappingEndianizer()), kNoErr);
        return flat.Str();
    }

    const Kind kind;
    const TDR type;
    TestDatum datum;
    const SomeMap map;
    Value value;
};

// A variant of the code under test with its expected content and attributes. It owns the pointer,
// so it must not be copied: two destructors would destroy the same variant.
struct Variant {
    struct Attribute {
        Kind kind;
        Value value;
        bool operator==(const Attribute&) const = default;
    };
    ~Variant() { JqVariantDestroy(variant); }
    bool operator==(const Variant& other) const
    {
        // The pointers are left out, and the kinds count: the same number in two number types
        // makes two different variants.
        return content == other.content && attributes == other.attributes;
    }

    JqVariant* variant = nullptr;
    Attribute content;  // without a shape, the variant is empty
    std::map<std::string, Attribute> attributes;
};

class DataSequence : public testing::Test {
public:
    // Installs the procedures for old type descriptors; the destructor takes them out again, so
    // they do not stay set for later tests.
    DataSequence()
    {
        SetReadOldTDProc(DoReadOldTD);
        SetWriteOldTDProc(DoWriteOldTD);
    }
    ~DataSequence()
    {
        SetReadOldTDProc(nullptr);
        SetWriteOldTDProc(nullptr);
    }

    void BeginAnew(Sequence& sequence)
    {
        // Has to come first, because SomeKind already draws from the sequence. The fixture lives
        // through all sequences, so everything left by the one before is replaced here.
        m_sequence = &sequence;
        for (std::unique_ptr<Variable>& variable : m_variables)
            variable = std::make_unique<Variable>(SomeKind());
        for (Variant& variant : m_variants) {
            JqVariantDestroy(std::exchange(variant.variant, nullptr));
            variant.content = {};
            variant.attributes.clear();
        }
    }
    uint32_t Below(uint32_t limit) { return m_sequence->Below(limit); }
    // Returns whether the call succeeded. It may fail only with the expected error, or because an allocation failed.
    template <class Call> bool Does(Call call, MgErr expected = kNoErr)
    {
        const auto [err, wasDisturbed] = CallDisturbed(*m_sequence, call);
        // When an error is expected, success is a failure of the test as well, even if the call
        // was disturbed.
        EXPECT_TRUE(err == expected || (err && wasDisturbed)) << err;
        return !err;
    }
    // After a failed call: parts of the new value may have been read already.
    static void Reset(Variable& variable)
    {
        // Runs outside CallDisturbed and must therefore succeed. It brings the datum and the model
        // back to the same known state.
        EXPECT_EQ(variable.type.ResetToDefaultData(variable.datum.Data()), kNoErr);
        variable.value = Nothing(variable.kind.shape);
    }
    Kind SomeKind()
    {
        const Shape shape = Shape(Below(kShapes));
        // Texts have no number type; a fixed index lets two text kinds compare equal.
        return {shape, shape == kText ? 0 : Below(std::size(kNumbers))};
    }
    Value SomeValue(Shape shape)
    {
        Value value = Nothing(shape);
        // Up to three items, and none in one case of four, so empty arrays are common.
        const uint32_t count = Below(4);
        if (shape == kList || shape == kRecords)
            value.numbers.resize(count);
        if (shape == kTable)
            value.numbers.resize(count * kColumns);
        if (shape == kRecords)
            value.texts.resize(count);
        // 0 to 99 fits into each of the number types exactly, so conversions between them lose
        // nothing and the model needs no rounding.
        for (int32_t& number : value.numbers)
            number = int32_t(Below(100));
        // One character, repeated up to five times. Some of them matter to XML: markup, white
        // space and a byte outside ASCII.
        for (std::string& text : value.texts)
            text = std::string(Below(6), "a<&\xE4 \n"[Below(6)]);
        return value;
    }
    Variable& SomeVariable() { return *m_variables[Below(std::size(m_variables))]; }
    Variant& SomeVariant() { return m_variants[Below(std::size(m_variants))]; }
    std::string SomeName() { return {char('a' + Below(3))}; }

    // After a failed call: the variant has its old value, or is empty.
    static void ExpectOldOrEmpty(Variant& variant)
    {
        // Whatever has vanished from the variant is removed from the model too. What is still
        // there has to be the old value, which ExpectAsModel then checks.
        if (JqVariantGetType(variant.variant)->IsVoid())
            variant.content = {};
        if (!variant.variant || variant.variant->GetAttributes().empty())
            variant.attributes.clear();
    }

    void Replace() { m_variables[Below(std::size(m_variables))] = std::make_unique<Variable>(SomeKind()); }
    void Write()
    {
        Variable& to = SomeVariable();
        // The model changes before the call; if the call fails, Reset sets both sides back to the
        // default.
        to.value = SomeValue(to.kind.shape);
        const LText flat(Flat(to.kind, to.value));
        if (!Does([&] { return UnFlattenFromLStr(flat.h, to.type, to.datum.Data(), nullptr, kFlatDataVersion, true, GetNonSwappingEndianizer(), nullptr, false); }))
            Reset(to);
    }
    void WriteTooLittle()
    {
        Variable& to = SomeVariable();
        const std::string flat = Flat(to.kind, SomeValue(to.kind.shape));
        // At least one byte is missing, as Below stays under its limit. The limit is not zero,
        // because even the smallest value has one byte.
        const LText cut(flat.substr(0, Below(flat.size())));
        (void)Does([&] { return UnFlattenFromLStr(cut.h, to.type, to.datum.Data(), nullptr, kFlatDataVersion, true, GetNonSwappingEndianizer(), nullptr, false); },
                   kFlattenedDataErr);
        Reset(to);
    }
    void ThroughAString()
    {
        Variable& variable = SomeVariable();
        const uint32_t version = Below(2) ? kFlatDataVersion : kOldFlatDataVersion;
        const Endianizer* const order = Below(2) ? GetNonSwappingEndianizer() : GetSwappingEndianizer();
        LText flat;
        TestDatum read(variable.type);
        // Both calls must use the same version and byte order. The data is read into a second
        // datum, so a failure in either call leaves the variable as it was.
        if (!Does([&] { return FlattenInLStrCore(&flat.h, variable.type, variable.datum.Data(), version, 0, order); }) ||
            !Does([&] { return UnFlattenFromLStr(flat.h, variable.type, read.Data(), nullptr, version, true, order, nullptr, false); }))
            return;
        EXPECT_EQ(CompareDataTDR(variable.type, read.Data(), variable.datum.Data(), false, false), 0);
        // The copy goes back into the variable, so that ExpectAsModel also checks what was read.
        // The model's value does not change.
        if (!Does([&] { return variable.type.CopyData(read.Data(), variable.datum.Data(), nullptr, 0); }))
            Reset(variable);
    }
    void ThroughXML()
    {
        Variable& variable = SomeVariable();
        LText text;
        // Writing only reads the variable, so a failure there needs no reset. Reading back goes
        // into the variable itself and may stop halfway.
        if (Does([&] { return FlattenJQXML(&text.h, variable.type, variable.datum.Data()); }) &&
            !Does([&] { return UnFlattenJQXML(text.h, variable.type, variable.datum.Data(), nullptr, nullptr); }))
            Reset(variable);
    }
    void Compare()
    {
        const Variable &a = SomeVariable(), &b = SomeVariable();
        // Only data of one type can be compared. Both may be the same variable, which then has to
        // equal itself.
        if (a.kind.shape != b.kind.shape || TDR(a.type) != TDR(b.type))
            return;
        const auto data = [](const Variable& variable) { return const_cast<TestDatum&>(variable.datum).Data(); };
        const int32_t order = CompareDataTDR(a.type, data(a), data(b), false, false);
        EXPECT_EQ(order == 0, a.value == b.value);
        const int32_t reverse = CompareDataTDR(a.type, data(b), data(a), false, false);
        // Swapping the operands has to turn the sign around, though the size of the result is left
        // open.
        EXPECT_EQ(order < 0, reverse > 0);
    }

    // A new value removes the variant's attributes.
    void IntoVariant()
    {
        Variable& from = SomeVariable();
        Variant& to = SomeVariant();
        if (!Does([&] { return ConvertGDataToJqVariantExec(from.datum.Data(), &from.map, 0, &to.variant); }))
            return ExpectOldOrEmpty(to);
        to.content = {from.kind, from.value};
        to.attributes.clear();
    }
    // Numbers are converted to the type of the variable, also inside other data. All other types have to be equal.
    void OutOfVariant()
    {
        Variant& from = SomeVariant();
        Variable& to = SomeVariable();
        // Does would not fit here, since any error is right when the shapes differ. That includes
        // an empty variant, whose shape no variable has.
        const auto [err, wasDisturbed] = CallDisturbed(*m_sequence, [&] { return ConvertJqVariantToGDataExec(from.variant, to.datum.Data(), &to.map, 0); });
        EXPECT_TRUE(wasDisturbed || !err == (from.content.kind.shape == to.kind.shape)) << err;
        // There is no Reset here: after an error the call itself must have left the default value,
        // and ExpectAsModel checks that.
        to.value = err ? Nothing(to.kind.shape) : from.content.value;
    }
    void Exchange()
    {
        Variable& variable = SomeVariable();
        Variant& variant = SomeVariant();
        // The types must be the same, number type included, as nothing is converted. An empty
        // variant fails the first test, so TypeOf is not called for it.
        if (variant.content.kind.shape != variable.kind.shape || TypeOf(variant.content.kind) != variable.type)
            return;
        if (!Does([&] { return SwapGDataWithJqVariant(variable.datum.Data(), &variable.map, 0, &variant.variant); }))
            return ExpectOldOrEmpty(variant);
        std::swap(variable.value, variant.content.value);
        variant.attributes.clear();
    }
    void SetAttribute()
    {
        Variable& from = SomeVariable();
        Variant& to = SomeVariant();
        const std::string name = SomeName();
        bool replaced = false;
        const LText key(name);
        // Nothing is updated on failure: the variant must keep its content and all its attributes,
        // even the one that was to be replaced. An empty variant may get attributes and still has
        // no content.
        if (!Does([&] { return JqVariantSetAttribute(&to.variant, key.h, from.datum.Data(), &from.map, 0, &replaced); }))
            return;
        EXPECT_EQ(replaced, to.attributes.contains(name));
        to.attributes[name] = {from.kind, from.value};
    }
    void GetAttribute()
    {
        Variant& from = SomeVariant();
        Variable& to = SomeVariable();
        const std::string name = SomeName();
        const auto attribute = from.attributes.find(name);
        // Other shapes are left out, but another number type is allowed and is converted.
        if (attribute != from.attributes.end() && attribute->second.kind.shape != to.kind.shape)
            return;
        bool found = false;
        const LText key(name);
        const bool isThere = attribute != from.attributes.end();
        // A missing attribute must give kNoAttributeErr and leave the variable alone. If one that
        // is there cannot be read for lack of memory, the variable may hold its old value or the
        // default, so the model looks which it is.
        if (Does([&] { return JqVariantGetAttribute(&from.variant, key.h, to.datum.Data(), &to.map, 0, &found); }, isThere ? kNoErr : kNoAttributeErr))
            to.value = attribute->second.value;
        else if (isThere && to.Read() == Flat(to.kind, Nothing(to.kind.shape)))  // otherwise the old value stays
            to.value = Nothing(to.kind.shape);
    }
    void DeleteAttribute()
    {
        Variant& from = SomeVariant();
        const std::string name = SomeName();
        bool found = false;
        const LText key(name);
        if (Does([&] { return JqVariantAttributeDestroy(&from.variant, key.h, &found); }, from.attributes.contains(name) ? kNoErr : kNoAttributeErr)) {
            // The erase takes the attribute out of the model and also proves that it was there.
            EXPECT_TRUE(found && from.attributes.erase(name));
        }
    }
    void CopyVariant()
    {
        // Both may be the same variant, so copying onto itself is covered as well.
        Variant &from = SomeVariant(), &to = SomeVariant();
        if (!Does([&] { return JqVariantCopy(from.variant, &to.variant); }))
            return ExpectOldOrEmpty(to);
        to.content = from.content;
        to.attributes = std::map(from.attributes);
    }
    void VariantThroughAString()
    {
        Variant &from = SomeVariant(), &to = SomeVariant();
        const uint32_t version = Below(2) ? kThisVersion : kLastOldTDVersion;
        LText flat;
        // If flattening fails, the target has not been touched, and ExpectOldOrEmpty then finds
        // nothing to remove from the model.
        if (!Does([&] { return JqVariantFlattenExp(from.variant, &flat.h, version); }) ||
            !Does([&] { return JqVariantUnFlattenExp(&to.variant, (*flat.h)->str, uint32_t((*flat.h)->cnt), version, 0); }))
            return ExpectOldOrEmpty(to);
        to.content = from.content;
        to.attributes = std::map(from.attributes);
    }

    void ExpectAsModel()
    {
        // An ASSERT leaves only this function; the loop over the steps ends because it asks
        // HasFailure.
        for (const auto& variable : m_variables)
            ASSERT_EQ(variable->Read(), Flat(variable->kind, variable->value));
        for (const Variant& variant : m_variants) {
            // A variant that has attributes but no content does not count as empty.
            ASSERT_EQ(bool(JqVariantIsEmpty(variant.variant)), variant.content.kind.shape == kShapes && variant.attributes.empty());
            if (variant.content.kind.shape == kShapes)
                continue;
            // A new variable of the same kind takes the content, so no conversion can hide a wrong
            // type or value.
            Variable content(variant.content.kind);
            ASSERT_EQ(ConvertJqVariantToGDataExec(variant.variant, content.datum.Data(), &content.map, 0), kNoErr);
            ASSERT_EQ(content.Read(), Flat(variant.content.kind, variant.content.value));
        }
        // Equality includes the attributes, which the loop above does not read.
        EXPECT_EQ(JqVariantCompare(m_variants[0].variant, m_variants[1].variant) == 0, m_variants[0] == m_variants[1]);
    }

    // Declared first, so it is destroyed last, after the variables and variants that use the
    // types.
    AlignedTypes m_types;
    Sequence* m_sequence = nullptr;
    std::unique_ptr<Variable> m_variables[5];
    Variant m_variants[3];
};

}  // namespace

TEST_F(DataSequence, IsAsInTheModel)
{
    static constexpr struct {
        const char* name;
        // The steps are public because a test's class, derived from the fixture, may not form
        // &DataSequence::name for a protected member.
        void (DataSequence::*run)();
    } kSteps[] = {
#define STEP(name) {#name, &DataSequence::name}
        STEP(Replace), STEP(Write), STEP(Write), STEP(WriteTooLittle), STEP(ThroughAString), STEP(ThroughXML), STEP(Compare), STEP(IntoVariant),
        STEP(OutOfVariant), STEP(Exchange), STEP(SetAttribute), STEP(GetAttribute), STEP(DeleteAttribute), STEP(CopyVariant), STEP(VariantThroughAString),
#undef STEP
    };
    // Up to 300 steps for each of the ten sequences, ending at the first failure, since a model
    // that no longer agrees would only cause more. The list names Write twice, so it is drawn in 2
    // of 15 steps. Each name is noted before its step runs, so a step that fails is already on
    // record.
    RunSequences(10, [&](Sequence& sequence) {
        BeginAnew(sequence);
        for (int32_t i = 0; i < 300 && !HasFailure(); i++) {
            DebugLines lines;
            const auto& step = kSteps[Below(std::size(kSteps))];
            sequence.Note(step.name);
            (this->*step.run)();
            ExpectAsModel();
        }
    });
}

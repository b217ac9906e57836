/*
 * Checks objects that describe data types, through numbered table slots as well as through C++
 * methods. Each object is made by a factory from a type descriptor and gives up its last reference
 * at the end of its scope. Questions with a single out pointer go through a helper that also tries
 * a null pointer. The tests cover which interfaces a kind supports, comparison of types, elements
 * of clusters, items of enums, and the sizes of strings and arrays.
 */
#include "data/interfaces/TypeObjects.h"
#include "data/interfaces/ObjectSlots.h"
#include "support/DebugLines.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDSubArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"
#include <string>

namespace {
class TypeObjectsTest : public testing::Test {
    AlignedTypes m_types;
};

template <class I> class TypeObject : public TestObject<I> {
public:
    explicit TypeObject(const TDR& type) { EXPECT_EQ(JQTypeDescInterfaceFactory(type, reinterpret_cast<IJQTypeDescriptor**>(this->Out())), kNoErr); }
};

std::string TextOf(IJQString* string)
{
    const uint8_t* text;
    uint32_t length;
    EXPECT_EQ(string->Get(&text, &length), kNoErr);
    return std::string(reinterpret_cast<const char*>(text), length);
}

// T must be exactly the type that the slot writes. The table call checks nothing, and a T that is
// too small would let the slot write past answer. The second call checks that a null pointer gives
// kArgErr.
template <class T> T Ask(void* object, int slot)
{
    T answer{};
    EXPECT_EQ(CallSlot(object, slot, &answer), kNoErr);
    EXPECT_EQ(CallSlot(object, slot, nullptr), kArgErr);
    return answer;
}
}

TEST_F(TypeObjectsTest, EachKindAnswersItsInterface)
{
    const struct { TDR type; int16_t code; const _GUID& id; } cases[] = {
        {GetfX(), 0x0B, IID_IJQNumericTypeDescriptor},   {GetBoolTD(), 0x21, IID_IJQBooleanTypeDescriptor},
        {GetStringTD(), 0x30, IID_IJQStringTypeDescriptor}, {TDRArray(2, GetiL()), 0x40, IID_IJQArrayTypeDescriptor},
        {TDRSubArray(1, GetiL()), 0x4F, IID_IJQArrayTypeDescriptor}, {GetClust0TD(), 0x50, IID_IJQClusterTypeDescriptor},
    };
    for (const auto& c : cases) {
        TypeObject<IJQTypeDescriptor> object(c.type);
        EXPECT_EQ(Ask<int16_t>(object, 5), c.code);
        EXPECT_EQ(*Ask<TDR*>(object, 6), c.type);
        for (const auto& other : cases) {
            void* found = nullptr;
            // Matches by value as well as by address, because the array and the subarray rows name
            // the same interface and each must answer to the other's id.
            const bool has = &other.id == &c.id || other.id == c.id;
            EXPECT_EQ(CallSlot(object, 0, &other.id, &found), has ? 0 : kNoInterfaceResult);
            // The interface found must have the same address as the object itself, and null must
            // be stored when there is none.
            EXPECT_EQ(found, has ? static_cast<void*>(static_cast<IJQTypeDescriptor*>(object)) : nullptr);
            if (has)
                object->Release();
        }
        int32_t difference = -1;
        for (const auto& other : cases) {
            TypeObject<IJQTypeDescriptor> second(other.type);
            // The second object is a separate one even for the same type, so a difference of 0
            // shows that types are compared and not addresses.
            EXPECT_EQ(CallSlot(object, 3, static_cast<IJQTypeDescriptor*>(second), &difference), kNoErr);
            EXPECT_EQ(!difference, other.type == c.type) << c.code << " and " << second;
        }
        EXPECT_EQ(CallSlot(object, 3, nullptr, &difference), kArgErr);
        EXPECT_EQ(CallSlot(object, 0, &IID_IUnknown, nullptr), kArgErr);
    }
}

TEST_F(TypeObjectsTest, ClustersTellTheirElements)
{
    DebugLines lines;
    const TDR inner = TDRCluster(TDWCluster("pair") << TDWInt32("x") << TDWInt32("y"));
    TypeObject<IJQClusterTypeDescriptor> object(TDRCluster(TDWCluster("c") << TDWInt32("n") << inner << TDWBoolean(nullptr)));
    EXPECT_EQ(Ask<uint32_t>(object, 7), 3u);
    // Counts nested elements too: n, the inner cluster, its x and y, and the boolean make 5, while
    // slot 7 counts just the 3 direct ones.
    EXPECT_EQ(Ask<uint32_t>(object, 8), 5u);
    TestObject<IJQTypeDescriptor> element;
    EXPECT_EQ(CallSlot(object, 9, 1, element.Out()), kNoErr);
    EXPECT_EQ(*Ask<TDR*>(element, 6), inner);
    IJQTypeDescriptor* none;
    // Index 3 is one past the last element. The call fails, sets the pointer to null and leaves a
    // debug line, which is checked below. GetElementName answers the same index with kArgErr
    // instead.
    EXPECT_EQ(object->GetElementTypeDescriptor(3, &none), kNotImplementedErr);
    EXPECT_EQ(none, nullptr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{2, "JQTypeDescInterfaceFactory : Undefined Type Code = 255"}}));

    TestObject<IJQString> name, unlabelled;
    ASSERT_EQ(CallSlot(object, 10, 1, name.Out()), kNoErr);
    ASSERT_EQ(object->GetElementName(2, unlabelled.Out()), kNoErr);
    EXPECT_EQ(object->GetElementName(3, unlabelled.Out()), kArgErr);
    EXPECT_EQ(TextOf(name), "pair");
    EXPECT_EQ(TextOf(unlabelled), "");
    int32_t index;
    EXPECT_EQ(CallSlot(object, 11, static_cast<IJQString*>(name), &index), kNoErr);
    EXPECT_EQ(index, 1);
    // The empty name is looked up like any other and finds the boolean, which was declared without
    // a label.
    EXPECT_EQ(object->GetElementIndex(unlabelled, &index), kNoErr);
    EXPECT_EQ(index, 2);
    // Turns "pair" into "pairs", which must not be found, so a name that merely begins with an
    // element's name is no match.
    name->Append(reinterpret_cast<const uint8_t*>("s"), 1);
    EXPECT_EQ(object->GetElementIndex(name, &index), kFailureErr);
}

TEST_F(TypeObjectsTest, NumbersTellTheirItems)
{
    TypeObject<IJQNumericTypeDescriptor> object(TDRUInt8(TDREnum(TDWEnum() << "a" << "ab" << "abc"), "e")), plain(GetuB());
    // Starts at a value other than kNoNumericCode, to show that the failing call resets it. Ask
    // can't be used for the enum, as it expects success.
    NumericInterfaceCode code = NumericInterfaceCode(7);
    EXPECT_EQ(CallSlot(object, 7, &code), kArgErr);
    EXPECT_EQ(code, kNoNumericCode);
    EXPECT_EQ(Ask<int32_t>(plain, 7), 5);
    EXPECT_TRUE(CallSlot(object, 8));
    EXPECT_FALSE(CallSlot(plain, 8));
    EXPECT_EQ(Ask<uint32_t>(object, 9), 3u);

    const uint8_t* text;
    uint32_t length, number;
    EXPECT_EQ(CallSlot(object, 10, 1, &text, &length), kNoErr);
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(text), length), "ab");
    EXPECT_EQ(object->GetEnumElementName(3, &text, &length), kFailureErr);
    EXPECT_EQ(plain->GetEnumElementName(0, &text, &length), kFailureErr);
    TestObject<IJQString> name;
    ASSERT_EQ(CallSlot(object, 11, 2, name.Out()), kNoErr);
    EXPECT_EQ(TextOf(name), "abc");
    EXPECT_EQ(CallSlot(object, 13, static_cast<IJQString*>(name), &number), kNoErr);
    EXPECT_EQ(number, 2u);
    // The length decides how much of the name counts, and the whole item must match: "ab" finds
    // item 1 and neither "a" nor "abc". A name that isn't an item gives kFailureErr, while a null
    // name or a length of 0 gives kArgErr.
    const struct { const char* name; uint32_t length; MgErr err; uint32_t number; } cases[] = {
        {"ab", 2, kNoErr, 1}, {"abcd", 4, kFailureErr, 0}, {"b", 1, kFailureErr, 0}, {"a", 0, kArgErr, 0}, {nullptr, 1, kArgErr, 0},
    };
    for (const auto& c : cases) {
        number = c.number;
        EXPECT_EQ(CallSlot(object, 12, c.name, c.length, &number), c.err);
        EXPECT_EQ(number, c.number);
    }
}

TEST_F(TypeObjectsTest, StringsAndArraysTellTheirSizes)
{
    // One declared number selects among three kinds: -1 is variable with no limit, reported as
    // UINT32_MAX; 16 is bounded; FixedSize(16) is fixed. In each row just one of slots 7, 8 and 9
    // answers 1.
    const struct { int32_t declared; int32_t variable, bounded, fixed; uint32_t capacity; } cases[] = {
        {-1, 1, 0, 0, UINT32_MAX}, {16, 0, 1, 0, 16}, {FixedSize(16), 0, 0, 1, 16},
    };
    for (const auto& c : cases) {
        TypeObject<IJQStringTypeDescriptor> object(TDRString("s", c.declared));
        EXPECT_EQ(CallSlot(object, 7), c.variable);
        EXPECT_EQ(CallSlot(object, 8), c.bounded);
        EXPECT_EQ(CallSlot(object, 9), c.fixed);
        EXPECT_EQ(Ask<uint32_t>(object, 10), c.capacity);
    }
    TypeObject<IJQArrayTypeDescriptor> array(TDRArray(2, GetiL()));
    TestObject<IJQTypeDescriptor> element;
    EXPECT_EQ(Ask<uint32_t>(array, 8), 2u);
    ASSERT_EQ(CallSlot(array, 7, element.Out()), kNoErr);
    EXPECT_EQ(*Ask<TDR*>(element, 6), GetiL());
}

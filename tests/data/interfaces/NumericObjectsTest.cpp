/*
 * Tests objects that hold a single number, either in place in the caller's memory or as a copy of
 * their own. The numeric kinds run through one template, which sets and reads them by table
 * position in both forms. Further tests settle what counts as equal, how an enum reports its type
 * and what the factories refuse. A type descriptor written in the test stands in for one from
 * another library and shows which of its answers the engine relies on.
 */
#include "data/interfaces/NumericObjects.h"
#include "data/interfaces/ObjectSlots.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDPath.h"
#include <cmath>

namespace {
class NumericObjectsTest : public testing::Test {
    AlignedTypes m_types;
};

int32_t AreEqual(IJQData* a, IJQData* b)
{
    // Starting at -1 makes an answer that was never written differ from both 0 and 1.
    int32_t equal = -1;
    EXPECT_EQ(a->Equals(b, &equal), kNoErr);
    return equal;
}
}

TEST_F(NumericObjectsTest, WorkInTheDataSpaceOrOnACopy)
{
    int16_t datum = 5, other = 9;
    TestObject<IJQInt16> object(GetiW(), &datum), copy;
    ASSERT_EQ(object->Copy(copy.OutData()), kNoErr);
    EXPECT_EQ(object->Set(-2), kNoErr);
    EXPECT_EQ(datum, -2);
    // The object keeps no value of its own in this form: a write past it shows up in the next Get,
    // while the copy stays at 5.
    datum = 7;
    EXPECT_EQ(object->Get(), 7);
    EXPECT_EQ(copy->Get(), 5);
    EXPECT_EQ(AreEqual(object, copy), 0);
    copy->Set(7);
    EXPECT_EQ(AreEqual(object, copy), 1);

    void *base, *copyBase;
    ASSERT_EQ(object->QueryInterface(IID_JQDataInterfaceBase, &base), 0);
    ASSERT_EQ(copy->QueryInterface(IID_JQDataInterfaceBase, &copyBase), 0);
    EXPECT_EQ(static_cast<JQDataInterfaceBase*>(base)->SetInternalDataPtr(&other), kNoErr);
    EXPECT_EQ(object->Get(), 9);
    DebugLines lines;
    // A copy holds its number itself and has no pointer to move. The call is refused with a debug
    // line, and the value 7 stays.
    EXPECT_EQ(static_cast<JQDataInterfaceBase*>(copyBase)->SetInternalDataPtr(&other), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Invalid call to SetInternalDataPtr for non-pointer interface"}}));
    EXPECT_EQ(copy->Get(), 7);

    // The object has no place for its number now.
    static_cast<JQDataInterfaceBase*>(base)->SetInternalDataPtr(nullptr);
    int32_t equal;
    IJQData* none;
    // Get has no way to return an error, so it answers 0. The other calls report kArgErr, and Copy
    // also clears its result.
    EXPECT_EQ(object->Get(), 0);
    EXPECT_EQ(object->Set(1), kArgErr);
    EXPECT_EQ(object->Equals(copy, &equal), kArgErr);
    EXPECT_EQ(object->Copy(&none), kArgErr);
    EXPECT_EQ(none, nullptr);
}

// Each kind of number is set and read through its table of functions, in both forms. The value comes back, and the datum has its bytes.
template <class I> static void SetAndGetThroughTheTable(const TDR& type, const _GUID& interfaceId, const _GUID& classId, typename I::Value value)
{
    using V = typename I::Value;
    // The alignment of 8 suits the wide kinds, whatever V asks for by itself.
    alignas(8) V datum{};
    for (const DataObjectMode mode : {kReferToDatum, kCopyDatum}) {
        TestObject<I> object(type, &datum, mode);
        EXPECT_EQ(CallSlot(object, 7, value), kNoErr);
        const V got = CallSlot<V>(object, 6);
        // Comparing bytes shows a conversion or a lost part that a comparison of values might let
        // through.
        EXPECT_EQ(memcmp(&got, &value, sizeof value), 0) << type.GetTypeCode();
        void* found;
        for (const _GUID* id : {&interfaceId, &classId, &IID_IUnknown, &IID_IJQData}) {
            // Slot 0 queries and slot 2 releases. A successful query adds a reference, so the
            // count must be back at 1 after each release.
            EXPECT_EQ(CallSlot(object, 0, id, &found), 0);
            EXPECT_EQ(found, static_cast<I*>(object));
            EXPECT_EQ(CallSlot(object, 2), 1);
        }
        // An unknown interface and a missing place for the result have different error codes.
        EXPECT_EQ(CallSlot(object, 0, &IID_IJQArray, &found), kNoInterfaceResult);
        EXPECT_EQ(CallSlot(object, 0, &IID_IJQArray, nullptr), kBadArgumentResult);
    }
    // The first pass, which refers to the datum, wrote these bytes; the copy in the second pass
    // had its own.
    EXPECT_EQ(memcmp(&datum, &value, sizeof value), 0);
}

TEST_F(NumericObjectsTest, AllKindsAnswerThroughTheirTables)
{
// Each use takes the next type from the array below, so the two lists of kinds must have the same
// order, or an interface would meet the wrong type. Every byte of the value is 0xC1, so a byte
// left out on the way would show as a difference.
#define CHECK(Kind, Value, ...) \
    SetAndGetThroughTheTable<IJQ##Kind>(*types++, IID_IJQ##Kind, IID_CJQ##Kind, [] { Value v; memset(&v, 0xC1, sizeof v); return v; }());
#define TYPE(Kind, Get) Get(),
    const TDR all[] = {TD_BASIC_NUMERIC_KINDS(TYPE)};
    const TDR* types = all;
    JQ_NUMERIC_KINDS(CHECK)
    SetAndGetThroughTheTable<IJQBoolean>(GetBoolTD(), IID_IJQBoolean, IID_CJQBoolean, 0xC1);
}

TEST_F(NumericObjectsTest, AreEqualByTypeAndValue)
{
    // Both bytes count as true, yet the objects differ, because Booleans are compared by their
    // byte. A number with the same byte 1 differs as well, by its type.
    uint8_t one = 1, alsoTrue = 255;
    TestObject<IJQBoolean> a(GetBoolTD(), &one), b(GetBoolTD(), &alsoTrue), c(GetBoolTD(), &one, kCopyDatum);
    TestObject<IJQuInt8> number(GetuB(), &one);
    EXPECT_EQ(AreEqual(a, b), 0);
    EXPECT_EQ(AreEqual(a, c), 1);
    EXPECT_EQ(AreEqual(a, number), 0);

    // Unlike the == operator, Equals takes two NaNs as the same. Zero and minus zero are equal
    // here, but not as parts of a complex number.
    double nan = NAN, zero = 0.0, minusZero = -0.0;
    TestObject<IJQFloat64> x(GetfD(), &nan), y(GetfD(), &nan, kCopyDatum), z(GetfD(), &zero), minus(GetfD(), &minusZero);
    EXPECT_EQ(AreEqual(x, y), 1);
    EXPECT_EQ(AreEqual(x, z), 0);
    EXPECT_EQ(AreEqual(z, minus), 1);
    EXPECT_EQ(x->Equals(nullptr, nullptr), kArgErr);

    cmplx128 plain = {0.0, 0.0}, negative = {-0.0, 0.0};
    TestObject<IJQComplex128> p(GetcD(), &plain), n(GetcD(), &negative), q(GetcD(), &plain, kCopyDatum);
    EXPECT_EQ(AreEqual(p, n), 0) << "complex numbers must be compared byte by byte, so 0 and -0 differ";
    EXPECT_EQ(AreEqual(p, q), 1);
}

TEST_F(NumericObjectsTest, AnEnumIsANumberWithItsOwnType)
{
    uint16_t datum = 2;
    const TDR type = TDRUInt16(TDREnum(TDWEnum() << "a" << "b" << "c"), "e");
    TestObject<IJQuInt16> object(type, &datum);
    IJQTypeDescriptor *typeObject, *again;
    ASSERT_EQ(object->GetType(&typeObject), kNoErr);
    ASSERT_EQ(object->GetType(&again), kNoErr);
    // The type object is made once and kept, so a second request gives the same pointer. After
    // both references are returned, one remains.
    EXPECT_EQ(typeObject, again);
    int16_t code;
    EXPECT_EQ(typeObject->GetTypeCode(&code), kNoErr);
    // The type code tells the enum from a plain number, although its value is read as an ordinary
    // uint16_t.
    EXPECT_EQ(code, 0x16);
    EXPECT_EQ(object->Get(), 2);
    typeObject->Release();
    EXPECT_EQ(again->Release(), 1u);
}

namespace {
// A type from an outside library that claims to have any interface. The engine must not read the object that it hands out as a type.
struct ForeignType : IJQTypeDescriptor {
    // This agrees to one interface at most, and just when a test has switched it on.
    int32_t QueryInterface(const _GUID& id, void** object) override
    {
        if (!answersNumeric || id != IID_IJQNumericTypeDescriptor)
            return kNoInterfaceResult;
        *object = static_cast<IJQTypeDescriptor*>(this);
        return AddRef(), 0;
    }
    // The count is kept for checking and deletes nothing, since the object lives on the test's
    // stack.
    uint32_t AddRef() override { return ++references; }
    uint32_t Release() override { return --references; }
    MgErr Compare(IJQTypeDescriptor*, int32_t*) override { return kFailureErr; }
    MgErr CompareWithOptions(IJQTypeDescriptor*, int32_t, int32_t*) override { return kFailureErr; }
    MgErr GetTypeCode(int16_t* typeCode) override { return *typeCode = code, kNoErr; }
    // The call claims success but hands out 0x44, which isn't the address of a type. Code that
    // followed the pointer would most likely crash.
    MgErr GetInternalJQTypeDescriptor(void** type) override { return *type = reinterpret_cast<void*>(0x44), kNoErr; }

    int16_t code = 3;
    bool answersNumeric = false;
    uint32_t references = 1;
};
}

TEST_F(NumericObjectsTest, TypesFromOutsideAreAskedNotTrusted)
{
    ForeignType type;
    int32_t datum = 3;
    IJQData* object;
    // The type code alone isn't enough: even 3, a number's code, is refused while the type doesn't
    // answer for the numeric interface.
    for (const int16_t code : {0x03, 0x21, 0x30, 0x40, 0x50}) {
        type.code = code;
        EXPECT_EQ(JQDataInterfaceFactory(&type, &datum, kReferToDatum, false, &object), kFailureErr) << code;
    }
    type.code = 3;
    type.answersNumeric = true;
    ASSERT_EQ(JQDataInterfaceFactory(&type, &datum, kReferToDatum, false, &object), kNoErr);
    TestObject<IJQInt32> own(GetiL(), &datum);
    int32_t equal;
    // The foreign type can't be compared, so Equals passes on a failure instead of calling the
    // numbers different. It still writes 0 to its result.
    EXPECT_EQ(own->Equals(object, &equal), kFailureErr);
    EXPECT_EQ(equal, 0);
    EXPECT_EQ(object->Release(), 0u);
    // The object has returned every reference it took on its type; the one left is the initial
    // one.
    EXPECT_EQ(type.references, 1u);
}

TEST_F(NumericObjectsTest, FactoriesRefuseWhatTheyCannotMake)
{
    DebugLines lines;
    int32_t datum = 0;
    IJQData* object = nullptr;
    ForeignType type;
    // The code 0x0F is unsupported too, but the missing datum is noticed first, so the answer is
    // kArgErr and no debug line appears.
    EXPECT_EQ(JQNumericInterfaceFactory(0x0F, &type, nullptr, true, &object), kArgErr);
    EXPECT_EQ(JQNumericInterfaceFactory(3, &type, &datum, false, nullptr), kArgErr);
    EXPECT_EQ(lines.Take(), std::vector<DebugLine>());
    EXPECT_EQ(JQNumericInterfaceFactory(0x0F, &type, &datum, false, &object), kNotImplementedErr);
    EXPECT_EQ(JQNumericInterfaceFactory(-1, &type, &datum, false, &object), kNotImplementedErr);
    EXPECT_EQ(JQDataInterfaceFactory(GetPathTD(), &datum, kReferToDatum, false, &object), kNotImplementedErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{2, "JQNumericInterfaceFactory : Unable to Handle Type Code = 15"},
                                                    {2, "JQNumericInterfaceFactory : Unable to Handle Type Code = -1"},
                                                    {2, "JQTypeDescInterfaceFactory : Undefined Type Code = 50"}}));
    EXPECT_EQ(object, nullptr);
    const TDR& number = GetiL();
    ForEachFailingAllocation([&] {
        const MgErr err = JQDataInterfaceFactory(number, &datum, kCopyDatum, false, &object);
        // The factory must set its result to null when it fails, because the lambda judges by this
        // pointer. The run ends once an object was made and its single release gives 0.
        EXPECT_EQ(err, object ? kNoErr : kMemErr);
        return object && !object->Release();
    });
}

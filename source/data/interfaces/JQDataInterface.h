// Typed data wrapped in objects, for code that doesn't know how the engine lays out data: compiled programs and
// outside libraries. Every object has a reference count, and a type, which is an object itself.
//
// Outside callers call the functions by their position in the table, so the order must not change. No interface has a
// destructor: Release deletes an object. All functions except QueryInterface return an MgErr unless a comment says
// otherwise, and none throws. Reference counts change atomically; threads that share the data behind an object must
// not use it at the same time.
#pragma once
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/kinds/containers/JQDataInterfaceBase.h"

class TDR;
class IJQTypeDescriptor;
struct SubArray;

// The datum of a sub-array has the same layout: the address of the first element, then for each dimension its size
// and the distance in bytes between neighbours.
using ArraySpecifier = SubArray;

class IJQData : public IUnknown {
public:
    virtual MgErr GetType(IJQTypeDescriptor** type) = 0;  // adds a reference for the caller
    virtual MgErr Equals(IJQData* other, Bool32* equal) = 0;  // compares type and value
    virtual MgErr Copy(IJQData** copy) = 0;                    // the copy has its own datum

protected:
    ~IJQData() = default;
};

// In a list of indices, selects the whole dimension.
constexpr uint32_t kWholeDimension = UINT32_MAX;

// Sizes and indices are arrays with one word for each dimension.
class IJQArray : public IJQData {
public:
    virtual MgErr GetNumDimensions(uint32_t* count) = 0;
    virtual MgErr GetDimensions(uint32_t* sizes) = 0;
    virtual MgErr GetNumElements(uint32_t* count) = 0;
    virtual int32_t IsEmpty() = 0;
    virtual void Clear() = 0;
    virtual MgErr GetArraySpecifier(OrNull<ArraySpecifier*> specifier) = 0;
    // Unless makeCopy is set, the element object refers to the array's own data; release it before the array's size
    // changes.
    virtual MgErr GetElement(uint32_t* indices, Bool32 makeCopy, IJQData** element) = 0;
    virtual MgErr SetElement(uint32_t* indices, IJQData* value) = 0;
    virtual MgErr Resize(uint32_t* sizes) = 0;                        // elements keep their indices
    virtual MgErr Reshape(uint32_t* sizes) = 0;                       // elements keep their order
    virtual MgErr IndexArray(uint32_t* indicesOrAll, IJQArray** part) = 0;  // creates a new array

protected:
    ~IJQArray() = default;
};

class IJQCluster : public IJQData {
public:
    virtual MgErr GetElement(uint32_t index, Bool32 makeCopy, IJQData** element) = 0;
    virtual MgErr SetElement(uint32_t index, IJQData* value) = 0;
    virtual MgErr GetScalarElement(uint32_t index, uint32_t size, void* value) = 0;  // size must be exactly that of the element
    virtual MgErr SetScalarElement(uint32_t index, uint32_t size, void* value) = 0;  // size must be exactly that of the element

protected:
    ~IJQCluster() = default;
};

// Texts returned by a string belong to the string, and are valid until it changes.
class IJQString : public IJQData {
public:
    virtual MgErr Get(const uint8_t** text, uint32_t* length) = 0;
    virtual MgErr GetCStr(const uint8_t** text) = 0;
    virtual MgErr Set(OrNull<const uint8_t*> text, uint32_t length) = 0;
    virtual MgErr SetIJQString(const IJQString* text) = 0;
    virtual MgErr Append(OrNull<const uint8_t*> text, uint32_t length) = 0;
    virtual MgErr AppendIJQString(const IJQString* text) = 0;
    // length is at least 1.
    virtual MgErr Insert(uint32_t offset, const uint8_t* text, uint32_t length) = 0;
    virtual MgErr InsertIJQString(uint32_t offset, const IJQString* filledText) = 0;
    virtual MgErr Replace(uint32_t offset, const uint8_t* text, uint32_t length) = 0;
    virtual MgErr ReplaceIJQString(uint32_t offset, const IJQString* filledText) = 0;
    virtual MgErr Erase(uint32_t offset, uint32_t length) = 0;
    virtual MgErr Clear() = 0;
    virtual MgErr GetCapacity(uint32_t* capacity) = 0;
    virtual MgErr SetCapacity(uint32_t capacity) = 0;
    virtual int32_t IsEmpty() = 0;
    // The byte at offset must exist. A length beyond the end is reduced.
    virtual MgErr SubString(uint32_t offset, uint32_t length, IJQString** partInOut) = 0;
    virtual MgErr GetLength(uint32_t* length) = 0;
    virtual MgErr GetElement(uint32_t offset, uint8_t* byte) = 0;

protected:
    ~IJQString() = default;
};

// Numbers and booleans.
template <class T> class IJQScalar : public IJQData {
public:
    using Value = T;
    virtual T Get() = 0;
    virtual MgErr Set(T value) = 0;

protected:
    ~IJQScalar() = default;
};

class IJQBoolean : public IJQScalar<uint8_t> {};

struct cmplx64 { float real, imaginary; };
struct cmplx128 { double real, imaginary; };
using cmplxExt = cmplx128;  // in memory, extended numbers are doubles

// X(kind, value type, identifier of the interface, identifier of the class), in the order of the type codes from 1
// on.
#define JQ_NUMERIC_KINDS(X) \
    X(Int8, int8_t, "F3EE3676-1E8E-42C2-8355-E4C07D4EB769", "9F85A9A5-7A4E-4B7A-B442-144CFC117D80") \
    X(Int16, int16_t, "8567DFB4-0D6D-46D0-B87F-A5B680D3CD82", "7244B544-96B4-4C41-B713-8C87247393CD") \
    X(Int32, int32_t, "878FCD1E-C70F-4940-8E54-461A4D1BB5B3", "B1D20CFF-40F9-45DD-8480-94AB76BC8734") \
    X(Int64, int64_t, "0344D202-0F76-4EFB-AD02-DEEC0B480E47", "D95A0C82-D3C2-47F7-BDC8-66D6FDDD4460") \
    X(uInt8, uint8_t, "35CE47F1-7A7A-43C2-A663-A6340CD72EBB", "66253756-626E-45FB-9866-CAFE2660F537") \
    X(uInt16, uint16_t, "F1D1B174-CE67-4C6E-ADA6-064F3F49BA42", "7154F378-72EB-44F4-9593-3D250D359EF9") \
    X(uInt32, uint32_t, "EDFCFA65-5FE2-45B9-A372-467946433E84", "6AF5F634-FB90-4D0E-A0BC-CF731A70859E") \
    X(uInt64, uint64_t, "B173FE84-2CE5-4D23-B1B2-DA1F469E2C31", "781851B7-2580-4558-BD97-80B6DE55F6F1") \
    X(Float32, float, "947AB4F3-5A0C-491A-9F3E-1FFA6CA9B3AF", "64D04D6A-4CCA-45C6-B04D-B4927259542C") \
    X(Float64, double, "6BA720B2-7641-4657-9A88-E4805C07D953", "A3689718-E1C4-4C77-9D5D-FA02CD8BE7B9") \
    X(FloatExt, double, "35B495A1-EF73-4602-A91E-5307EA364870", "07B379CB-3679-4E5E-B59B-42D1B860AF41") \
    X(Complex64, cmplx64, "B34B09A6-E681-4B7B-B81F-27718A7AC22D", "968ACA8A-8B59-4B31-8120-6EB643B00B17") \
    X(Complex128, cmplx128, "29CF50FF-334A-416B-8E62-4305D724EA74", "78D3A1C1-43EC-4C8F-9BBB-4B8B1BD280AA") \
    X(ComplexExt, cmplxExt, "09B41F06-659B-4FB8-8C8C-6641FDE83303", "16DAB752-58F0-4B3E-853C-C30FAD3057A5")

#define JQ_DECLARE_NUMBER(Kind, Value, interfaceId, classId)     \
    class IJQ##Kind : public IJQScalar<Value> {};                \
    inline constexpr _GUID IID_IJQ##Kind = GuidOf(interfaceId); \
    inline constexpr _GUID IID_CJQ##Kind = GuidOf(classId);
JQ_NUMERIC_KINDS(JQ_DECLARE_NUMBER)
#undef JQ_DECLARE_NUMBER

// Types. Comparisons return 0 for equal types, otherwise bits of TDCompare.h.

class IJQTypeDescriptor : public IUnknown {
public:
    virtual MgErr Compare(IJQTypeDescriptor* other, int32_t* result) = 0;
    virtual MgErr CompareWithOptions(IJQTypeDescriptor* other, CmpFlags options, int32_t* result) = 0;
    virtual MgErr GetTypeCode(int16_t* code) = 0;
    virtual MgErr GetInternalJQTypeDescriptor(void** type) = 0;  // gives the address of a TDR, which belongs to the object

protected:
    ~IJQTypeDescriptor() = default;
};

class IJQArrayTypeDescriptor : public IJQTypeDescriptor {
public:
    virtual MgErr GetElementTypeDescriptor(IJQTypeDescriptor** type) = 0;
    virtual MgErr GetNumDimensions(uint32_t* count) = 0;

protected:
    ~IJQArrayTypeDescriptor() = default;
};

class IJQBooleanTypeDescriptor : public IJQTypeDescriptor {};

class IJQClusterTypeDescriptor : public IJQTypeDescriptor {
public:
    virtual MgErr GetNumElements(uint32_t* count) = 0;
    virtual MgErr GetNumElementsRecursive(uint32_t* count) = 0;  // includes the elements of nested clusters
    virtual MgErr GetElementTypeDescriptor(uint32_t index, IJQTypeDescriptor** type) = 0;
    virtual MgErr GetElementName(uint32_t index, IJQString** name) = 0;
    virtual MgErr GetElementIndex(IJQString* name, int32_t* index) = 0;  // returns kFailureErr if no element has that name

protected:
    ~IJQClusterTypeDescriptor() = default;
};

// Type code of a number that isn't an enum; 0: none.
enum NumericInterfaceCode : int32_t { kNoNumericCode = 0 };

// The functions about enum items return kFailureErr if the type isn't an enum or has no such item.
class IJQNumericTypeDescriptor : public IJQTypeDescriptor {
public:
    virtual MgErr GetNumericCode(NumericInterfaceCode* code) = 0;
    virtual int32_t IsEnum() = 0;
    virtual MgErr GetEnumNumElements(uint32_t* count) = 0;
    virtual MgErr GetEnumElementName(uint32_t index, const uint8_t** name, uint32_t* length) = 0;  // the text belongs to the type
    virtual MgErr GetEnumElementNameIJQString(uint32_t index, IJQString** name) = 0;
    virtual MgErr GetEnumElementNumber(const uint8_t* name, uint32_t length, uint32_t* index) = 0;
    virtual MgErr GetEnumElementNumberIJQString(IJQString* name, uint32_t* index) = 0;

protected:
    ~IJQNumericTypeDescriptor() = default;
};

class IJQStringTypeDescriptor : public IJQTypeDescriptor {
public:
    virtual int32_t IsVariableSize() = 0;
    virtual int32_t IsBoundedSize() = 0;
    virtual int32_t IsFixedSize() = 0;
    virtual MgErr GetCapacity(uint32_t* capacity) = 0;  // UINT32_MAX: no limit

protected:
    ~IJQStringTypeDescriptor() = default;
};

// Identifiers of interfaces and classes. The identifiers of classes are used to recognise the engine's own objects.
inline constexpr _GUID IID_IJQData = GuidOf("4A4264A2-D5D8-468D-9675-6F1DF777B295");
inline constexpr _GUID IID_IJQArray = GuidOf("5B5E5197-5580-431A-AD73-9AB7261D394D");
inline constexpr _GUID IID_IJQCluster = GuidOf("5377527D-A5AA-4819-8933-ADBF444E9FF4");
inline constexpr _GUID IID_IJQString = GuidOf("C021AE89-68D7-47E9-9ED7-69D9501C4F24");
inline constexpr _GUID IID_IJQBoolean = GuidOf("7AB091D1-4154-48E2-BF98-55CC20335184");
inline constexpr _GUID IID_IJQTypeDescriptor = GuidOf("09A66B9C-3683-4F5C-B4CE-B7E428FC3914");
inline constexpr _GUID IID_IJQArrayTypeDescriptor = GuidOf("C2D6F738-F5B3-4DB1-A1FA-5672FDEAF60F");
inline constexpr _GUID IID_IJQBooleanTypeDescriptor = GuidOf("234324FE-6E30-4CCA-98F0-155793F2C682");
inline constexpr _GUID IID_IJQClusterTypeDescriptor = GuidOf("FC873D27-AD8E-45DA-BD26-E3F42C3D8157");
inline constexpr _GUID IID_IJQNumericTypeDescriptor = GuidOf("DA09AD59-F1B8-46B3-ABA0-4B48C98A8AFB");
inline constexpr _GUID IID_IJQStringTypeDescriptor = GuidOf("7B4EF86E-E843-41F4-A4D8-88A2F2372365");
inline constexpr _GUID IID_CJQSubArray = GuidOf("A952AC0B-DF6C-4657-8D29-0D57BED60B82");
inline constexpr _GUID IID_CJQCluster = GuidOf("86456128-5D6D-4747-9821-F45DD0025E46");
inline constexpr _GUID IID_CJQBoolean = GuidOf("7AB091D1-4154-48E2-BF98-55CC20335184");
inline constexpr _GUID IID_CJQLStrString = GuidOf("55D9AA71-6E7E-4346-9849-70871BB390A3");

// Functions that create objects. The caller receives one reference to each.

enum DataObjectMode : int32_t {
    // Refers to the datum, which must outlive the object. May be null, except for clusters: the address is then set
    // later.
    kReferToDatum = 0,
    // Takes over the handle of a string or array, or a cluster. Refers to other data.
    kAdoptDatum = 1,
    kCopyDatum = 2,     // not possible for clusters, which gives kMemErr
};

// datum is the address of the handle for strings and arrays. resizable matters only for arrays. Returns
// kNotImplementedErr if there are no objects for this type, and kFailureErr if the type object isn't the engine's
// own.
[[nodiscard]] MgErr JQDataInterfaceFactory(IJQTypeDescriptor* type, OrNull<void*> datum, DataObjectMode mode, bool resizable,
                                           IJQData** object);
[[nodiscard]] MgErr JQDataInterfaceFactory(const TDR& type, OrNull<void*> datum, DataObjectMode mode, bool resizable, IJQData** object);
[[nodiscard]] MgErr JQTypeDescInterfaceFactory(const TDR& type, IJQTypeDescriptor** object);

// Gives the type that a type object represents. Returns kFailureErr for null or an object from outside code.
CPP_API [[nodiscard]] MgErr GetTDRFromTypeDescriptor(IJQTypeDescriptor* object, TDR* type);

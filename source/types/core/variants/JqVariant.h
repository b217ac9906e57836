// Variants: a value together with its type and with named attributes, whose values are variants again. A datum of the
// variant type is a JqVariant*, or null for the empty variant, which has the void type and no attributes. Functions
// here that leave a slot with an empty variant set it to null. Only one thread at a time may use a variant.
#pragma once
#include "core/Flags.h"
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDR.h"
#include "types/core/variants/IFlexData.h"
#include <atomic>
#include <map>
#include <memory>

class JQDataReader;
class JQDataWriter;

enum JqVariantOptions : int32_t {
    kVariantPlain = 0,
    kKeepAttributes = 0x1,
    // The caller gets the variant's former value if that had the same type, otherwise a default value.
    kExchangeData = 0x2,
};
FLAGS(JqVariantOptions)

// Inside the engine the owner deletes a variant. Outside modules count references, and the last Release deletes a
// variant that was allocated with new.
class JqVariant final : public IFlexData {
public:
    // A null pointer stands for an empty variant.
    using Attributes = std::map<std::string, std::unique_ptr<JqVariant>>;

    JqVariant();
    ~JqVariant() override;
    JqVariant(const JqVariant&) = delete;
    JqVariant& operator=(const JqVariant&) = delete;

    const TDR& GetType() const { return m_type; }
    void* GetData() const { return m_data; }  // null for types without data
    const Attributes& GetAttributes() const { return m_attributes; }
    bool IsEmpty() const { return m_type.IsVoid() && m_attributes.empty(); }

    // Returns how many levels of variants are nested in each other at the deepest point, including this one.
    int32_t GetLevels() const { return m_levels; }
    // Variants may be nested at most kMaxLevelsInVariant deep. All functions that set values or attributes return
    // kArgErr if one would be nested deeper.

    // Stores a copy of the datum, or the type's default value if `data` is null. Views are stored as strings and
    // arrays of their own. If a context is given, the stored type belongs to it. After a failure the variant has no
    // value.
    [[nodiscard]] MgErr SetContents(OrNull<const void*> data, const TDR& type, JqVariantOptions options = kVariantPlain, ConvertFlags flags = 0,
                                    OrNull<const JQContext*> context = nullptr);
    // Converts the value if the types allow it. If the value is a variant itself, the value inside is used. Returns
    // kMismatchedTypeErr if no conversion is possible.
    [[nodiscard]] MgErr GetContents(OrNull<void*> data, const TDR& type) const;
    // After a failure the variant is empty.
    [[nodiscard]] MgErr CopyFrom(const JqVariant& source, OrNull<const JQContext*> context = nullptr);
    void Swap(JqVariant& other);  // exchanges values and attributes, but not the reference counts

    // Attributes. A name may have any bytes, but not be empty. If the value is itself a variant, `data` points to its
    // slot. Return kNoAttributeErr if there is no attribute with that name.
    [[nodiscard]] MgErr SetAttribute(const std::string& name, const void* data, const TDR& type, OrNull<bool*> replaced = nullptr);
    // Without `data` only the type is checked.
    [[nodiscard]] MgErr GetAttribute(const std::string& name, OrNull<void*> data, const TDR& type) const;
    bool HasAttributeNamed(const std::string& name) const { return m_attributes.contains(name); }
    TDR GetAttributeType(const std::string& name) const;  // returns null if there is no such attribute
    [[nodiscard]] MgErr DeleteAttributeNamed(const std::string& name);
    void DeleteAllAttributes();

    // Access for the data exchange, which doesn't know descriptors. The variant keeps its type, and numbers are
    // converted to and from it. If the value is a variant itself, the value inside is used. Return kNoTypedAccessErr
    // if the value is of another kind.
    [[nodiscard]] MgErr SetI32(int32_t value) override;
    [[nodiscard]] MgErr SetUI32(uint32_t value) override;
    [[nodiscard]] MgErr SetI64(int64_t value) override;
    [[nodiscard]] MgErr SetUI64(uint64_t value) override;
    [[nodiscard]] MgErr SetF64(double value) override;
    [[nodiscard]] MgErr GetI32(int32_t* value) const override;
    [[nodiscard]] MgErr GetUI32(uint32_t* value) const override;
    [[nodiscard]] MgErr GetI64(int64_t* value) const override;
    [[nodiscard]] MgErr GetUI64(uint64_t* value) const override;
    [[nodiscard]] MgErr GetF64(double* value) const override;
    [[nodiscard]] MgErr SetC32(float real, float imaginary) override;
    [[nodiscard]] MgErr SetC64(double real, double imaginary) override;
    [[nodiscard]] MgErr GetC32(float* real, float* imaginary) const override;
    [[nodiscard]] MgErr GetC64(double* real, double* imaginary) const override;
    [[nodiscard]] MgErr SetBool(Bool32 value) override;
    [[nodiscard]] MgErr GetBool(uint8_t* value) const override;
    [[nodiscard]] MgErr GetBool(int32_t* value) const override;  // 0 or 1
    [[nodiscard]] MgErr GetPath(PathRef** newPath) const override;
    // SetFQStr and GetFQStr return kNoTypedAccessErr unless the value itself is a string; a variant that contains a
    // string is not enough. GetFQStr also returns errors of `text`.
    [[nodiscard]] MgErr SetFQStr(const IFQStr* text) override;
    [[nodiscard]] MgErr GetFQStr(IFQStr* text) const override;
    uint16_t GetTopType() const override;
    int32_t GetNumDims() const override;
    int32_t GetTotalEltCount() const override;
    int32_t GetDimSize(int32_t dimension) const override;

    // Copies another variant of the engine with its attributes. For any other implementation of IFlexData,
    // SetFlexData calls the source's GetFlexData.
    int32_t SetFlexData(const IFlexData* source) override;
    int32_t GetFlexData(IFlexData* destination) const override;
    // The packet has no attributes of the variant itself, only those of variants inside it. Reading a packet keeps
    // the existing attributes, unless the packet has some.
    int32_t SetFlexDataStr(const IFQBlob* packet) override;
    int32_t GetFlexDataStr(IFQBlob* packet) const override;

    int32_t QueryInterface(const _GUID& id, void** object) override { return kFailedResult; }
    uint32_t AddRef() override;
    uint32_t Release() override;
    int32_t BeginTransaction(int32_t unused) override;
    int32_t EndTransaction() override;

    // Not supported, as the data exchange doesn't use them: wide strings, bytes, streams, types, arrays and
    // attributes.
    int32_t SetFQWStr(const IFQWStr* text) override { return TextsOnly(); }
    int32_t GetFQWStr(IFQWStr* text) const override { return TextsOnly(); }
    int32_t SetFQBlob(const IFQBlob* bytes) override { return TextsOnly(); }
    int32_t GetFQBlob(IFQBlob* bytes) const override { return TextsOnly(); }
    int32_t Read(ISequentialStream* stream) override { return kArgErr; }
    int32_t Write(ISequentialStream* stream) const override { return kArgErr; }
    int32_t SetTopType(uint16_t type) override { return kArgErr; }
    int32_t SetType(IFlexData* type) override { return kArgErr; }
    int32_t SetScalarArray(uint16_t type, int32_t dimensions, const int32_t* sizes, int32_t count, const void* elements, int32_t unused,
                           int32_t unused2) override { return kArgErr; }
    int32_t GetScalarArray(uint16_t type, int32_t count, void* elements, int32_t unused, int32_t unused2) override { return kArgErr; }
    int32_t SetArrayShape(IFlexData* element, int32_t dimensions, int32_t* sizes) override { return kArgErr; }
    int32_t SetCluster(int32_t fields, IFlexData* type) override { return kArgErr; }
    int32_t GetFlexDataItr(IFlexDataItr** iterator) override { return kArgErr; }
    int32_t SetAttribute(const IFQStr* name, IFlexData* value) override { return kFailedResult; }
    int32_t HasAttribute(const IFQStr* name) const override { return 1; }
    int32_t DeleteAttribute(const IFQStr* name) override { return 0; }
    int32_t DeleteAttributes() override { return 0; }
    int32_t GetAttribute(int32_t attribute, IFlexData** value) override { return *value = nullptr, kFailedResult; }
    int32_t GetAttribute(const IFQStr* name, IFlexData** value) override { return *value = nullptr, kFailedResult; }
    int32_t GetAttributeItr(IFlexDataItr** iterator) override { return *iterator = nullptr, kFailedResult; }
    int32_t Reserved1(void* unused2, int32_t unused) override { return kNotImplementedResult; }
    int32_t Reserved2(void* unused2, int32_t unused) override { return kNotImplementedResult; }
    int32_t Reserved3(void* unused2, int32_t unused) override { return kNotImplementedResult; }
    int32_t Reserved4(void* unused2, int32_t unused) override { return kNotImplementedResult; }

    int32_t Verify(OrNull<const JQContext*> context) const;  // returns 0 if the value and all attributes are sound
    uint32_t Hash() const;
    // Counts this variant and all variants in its attributes, and the bytes that they take.
    void CountAndSize(int32_t* count, int32_t* bytes) const;
    // Releases the value and all attributes. Call before deleting the variant. Returns how many bytes the deletion
    // frees in all, the variant itself included.
    int32_t ReleaseAll();

    [[nodiscard]] MgErr Read(JQDataReader* reader);  // reads the flattened form; a failure leaves the variant unchanged

private:
    [[nodiscard]] MgErr ReadValue(JQDataReader* reader);
    [[nodiscard]] MgErr ReadAttributes(JQDataReader* reader);
    [[nodiscard]] MgErr SetNumber(const void* value, const TDR& type);
    [[nodiscard]] MgErr GetNumber(void* value, const TDR& type) const;
    template <class Part> [[nodiscard]] MgErr GetComplex(Part* real, Part* imaginary, const TDR& type) const;
    [[nodiscard]] MgErr SetNested(OrNull<const void*> value, const TDR& type);
    [[nodiscard]] MgErr GetNested(OrNull<void*> value, const TDR& type) const;
    int32_t TextsOnly() const;
    bool IsOfEngine(const IFlexData* flexData) const;
    const int32_t* GetDimSizes() const;  // null if the value isn't an array
    [[nodiscard]] MgErr MakeDefault(const TDR& type);  // call only on a variant without a value
    int32_t ReleaseValue();  // returns the number of bytes released
    void NoteLevels(int32_t levelsInside);
    void NoteRemoval();

    // Atomic because modules call Release on their own threads.
    std::atomic<uint32_t> m_references = 1;
    int32_t m_transactions = 0;
    TDR m_type;  // never null
    void* m_data = nullptr;
    Attributes m_attributes;
    int32_t m_valueLevels = 0;
    int32_t m_levels = 1;
};

// VisitJqVariant calls VisitData with the value of a variant and then of each variant in its attributes. VisitData
// returns kStopVisiting to end the walk.
class IJqVariantVisitor {
public:
    static constexpr int32_t kStopVisiting = 2;
    virtual int32_t VisitData(const TDR& type, OrNull<void*> data) = 0;

protected:
    ~IJqVariantVisitor() = default;
};
// Returns the result of the last VisitData, or 1 if there was no value.
int32_t VisitJqVariant(const JqVariant& variant, IJqVariantVisitor* visitor);

// Functions for slots, which hold a JqVariant* or null. Return kArgErr if there is no slot, kMemErr if memory is
// short.
void DropEmptyJqVariant(JqVariant** slot);
[[nodiscard]] MgErr SetJqVariantSlotContents(JqVariant** slot, OrNull<const void*> data, const TDR& type,
                                             JqVariantOptions options = kVariantPlain, ConvertFlags flags = 0);
[[nodiscard]] MgErr CopyJqVariant(OrNull<const JqVariant*> source, JqVariant** slot, OrNull<const JQContext*> context);
// Returns null if the source is empty, and after a failure.
std::unique_ptr<JqVariant> CloneJqVariant(OrNull<const JqVariant*> source, OrNull<MgErr*> err);
// After a failure `data` has a default value.
[[nodiscard]] MgErr JqVariantGetContentsAs(OrNull<const JqVariant*> variant, OrNull<void*> data, const TDR& type);
[[nodiscard]] MgErr JqVariantGetAttributeByName(JqVariant** slot, const std::string& name, OrNull<void*> data, const TDR& type);
[[nodiscard]] MgErr JqVariantSetAttributeByName(JqVariant** slot, const std::string& name, const void* data, const TDR& type,
                                                OrNull<bool*> replaced = nullptr);
// Return a negative number, 0 or a positive number; null is an empty variant. `crossContext` and `flat` are the
// options of gCompareDataTDRProc.
CPP_API int32_t JqVariantCompareIgnoringTypedefs(OrNull<const JqVariant*> a, OrNull<const JqVariant*> b);
int32_t JqVariantCompareWithOptions(OrNull<const JqVariant*> a, OrNull<const JqVariant*> b, bool crossContext, bool flat);

// The flattened form consists of the version, the type, the value and the attributes. A null pointer is written as an
// empty variant.
uint32_t WriteJqVariant(JQDataWriter* writer, OrNull<const JqVariant*> variant);  // returns the number of bytes written
// Returns the number of bytes that WriteJqVariant would write.
uint32_t MeasureJqVariant(JQDataWriter* writer, OrNull<const JqVariant*> variant);
[[nodiscard]] MgErr PassOverJqVariant(JQDataReader* reader);                // skips a flattened variant

// The type of a datum that holds a JqVariant*, or null for the empty variant.
const TDR& GetJqVariantTD();

// Variants: a value together with its type, and named attributes, whose values are variants again. A datum of the
// variant type is a JqVariant*, or null for the empty variant: the void type without attributes. Everything here
// that leaves an empty variant in such a slot puts null there. A variant belongs to one thread at a time.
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
    kExchangeData = 0x2,  // the caller gets what the variant held, if the type was the same, else a default value
};
FLAGS(JqVariantOptions)

// The engine's owners delete a variant; outside modules count it, and the last Release deletes one from the heap.
class JqVariant final : public IFlexData {
public:
    // Null values are empty variants.
    using Attributes = std::map<std::string, std::unique_ptr<JqVariant>>;

    JqVariant();
    ~JqVariant() override;
    JqVariant(const JqVariant&) = delete;
    JqVariant& operator=(const JqVariant&) = delete;

    const TDR& GetType() const { return m_type; }
    void* GetData() const { return m_data; }  // null for types without data
    const Attributes& GetAttributes() const { return m_attributes; }
    bool IsEmpty() const { return m_type.IsVoid() && m_attributes.empty(); }

    int32_t GetLevels() const { return m_levels; }  // of variants in each other, at most; this one counts
    // Nothing may lie deeper than kMaxLevelsInVariant: kArgErr, here and wherever variants get values and attributes.

    // Stores a copy of the datum; null: the type's default value. Views become texts and arrays of their own. With a
    // context, the stored type belongs to that context. After a failure the variant has no value.
    [[nodiscard]] MgErr SetContents(OrNull<const void*> data, const TDR& type, JqVariantOptions options = kVariantPlain, ConvertFlags flags = 0,
                                    OrNull<const JQContext*> context = nullptr);
    // Converts where the types allow it; a variant in the variant is asked in its place. kMismatchedTypeErr: impossible.
    [[nodiscard]] MgErr GetContents(OrNull<void*> data, const TDR& type) const;
    [[nodiscard]] MgErr CopyFrom(const JqVariant& source, OrNull<const JQContext*> context = nullptr);  // empty after a failure
    void Swap(JqVariant& other);  // values and attributes; references stay with the object

    // Names are bytes, at least one; a value may be a variant itself, whose slot is the datum. kNoAttributeErr: no such name
    [[nodiscard]] MgErr SetAttribute(const std::string& name, const void* data, const TDR& type, OrNull<bool*> replaced = nullptr);
    [[nodiscard]] MgErr GetAttribute(const std::string& name, OrNull<void*> data, const TDR& type) const;  // no data: only checks the type
    bool HasAttributeNamed(const std::string& name) const { return m_attributes.contains(name); }
    TDR GetAttributeType(const std::string& name) const;  // null without such an attribute
    [[nodiscard]] MgErr DeleteAttributeNamed(const std::string& name);
    void DeleteAllAttributes();

    // For the data exchange, which knows no descriptors. The value keeps its type: numbers are converted into it and out
    // of it, and a variant in the variant takes or gives the value in its place. kNoTypedAccessErr: a value of another kind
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
    // Strings only, not those of a variant in the variant. Or the error of the text that is written to.
    [[nodiscard]] MgErr SetFQStr(const IFQStr* text) override;
    [[nodiscard]] MgErr GetFQStr(IFQStr* text) const override;
    FLEXTYPE GetTopType() const override;
    int32_t GetNumDims() const override;
    int32_t GetTotalEltCount() const override;
    int32_t GetDimSize(int32_t dimension) const override;

    // Another variant of the engine is copied, with its attributes. Whatever else is there is asked in turn.
    int32_t SetFlexData(const IFlexData* source) override;
    int32_t GetFlexData(IFlexData* destination) const override;
    // Attributes of the variant itself do not travel, those of variants inside it do. Reading keeps the attributes,
    // unless the packet has them.
    int32_t SetFlexDataStr(const IFQBlob* packet) override;
    int32_t GetFlexDataStr(IFQBlob* packet) const override;

    int32_t QueryInterface(const _GUID& id, void** object) override { return kFailedResult; }
    uint32_t AddRef() override;
    uint32_t Release() override;
    int32_t BeginTransaction(int32_t unused) override;
    int32_t EndTransaction() override;

    // The data exchange does without these: wide texts and bytes, streams, types and arrays of its own, attributes.
    int32_t SetFQWStr(const IFQWStr* text) override { return TextsOnly(); }
    int32_t GetFQWStr(IFQWStr* text) const override { return TextsOnly(); }
    int32_t SetFQBlob(const IFQBlob* bytes) override { return TextsOnly(); }
    int32_t GetFQBlob(IFQBlob* bytes) const override { return TextsOnly(); }
    int32_t Read(ISequentialStream* stream) override { return kArgErr; }
    int32_t Write(ISequentialStream* stream) const override { return kArgErr; }
    int32_t SetTopType(FLEXTYPE type) override { return kArgErr; }
    int32_t SetType(IFlexData* type) override { return kArgErr; }
    int32_t SetScalarArray(FLEXTYPE type, int32_t dimensions, const int32_t* sizes, int32_t count, const void* elements, int32_t unused,
                           int32_t unused2) override { return kArgErr; }
    int32_t GetScalarArray(FLEXTYPE type, int32_t count, void* elements, int32_t unused, int32_t unused2) override { return kArgErr; }
    int32_t SetArrayShape(IFlexData* element, int32_t dimensions, int32_t* sizes) override { return kArgErr; }
    int32_t SetCluster(int32_t fields, IFlexData* type) override { return kArgErr; }
    int32_t GetFlexDataItr(IFlexDataItr** iterator) override { return kArgErr; }
    int32_t SetAttribute(const IFQStr* name, IFlexData* value) override { return kFailedResult; }
    int32_t HasAttribute(const IFQStr* name) const override { return 1; }
    int32_t DeleteAttribute(const IFQStr* name) override { return 0; }
    int32_t DeleteAttributes() override { return 0; }
    int32_t GetAttribute(FLEXATTR attribute, IFlexData** value) override { return *value = nullptr, kFailedResult; }
    int32_t GetAttribute(const IFQStr* name, IFlexData** value) override { return *value = nullptr, kFailedResult; }
    int32_t GetAttributeItr(IFlexDataItr** iterator) override { return *iterator = nullptr, kFailedResult; }
    int32_t Reserved1(void* unused2, int32_t unused) override { return kNotImplementedResult; }
    int32_t Reserved2(void* unused2, int32_t unused) override { return kNotImplementedResult; }
    int32_t Reserved3(void* unused2, int32_t unused) override { return kNotImplementedResult; }
    int32_t Reserved4(void* unused2, int32_t unused) override { return kNotImplementedResult; }

    int32_t Verify(OrNull<const JQContext*> context) const;  // 0: the value and all attributes are sound
    uint32_t Hash() const;
    // This and all variants in its attributes; the bytes they take.
    void CountAndSize(int32_t* count, int32_t* bytes) const;
    // Releases the value and all attributes, before the variant is deleted. Returns the bytes that are free then, with its own.
    int32_t ReleaseAll();

    [[nodiscard]] MgErr Read(JQDataReader* reader);  // the flattened form; unchanged after a failure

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
    const int32_t* GetDimSizes() const;  // null without an array
    [[nodiscard]] MgErr MakeDefault(const TDR& type);  // in a variant without a value
    int32_t ReleaseValue();  // the bytes released
    void NoteLevels(int32_t levelsInside);
    void NoteRemoval();

    // Modules release from their own threads.
    std::atomic<uint32_t> m_references = 1;
    int32_t m_transactions = 0;
    TDR m_type;  // never null
    void* m_data = nullptr;
    Attributes m_attributes;
    int32_t m_valueLevels = 0;
    int32_t m_levels = 1;
};

// Called with the value of a variant and of all in its attributes. kStopVisiting ends the walk.
class IJqVariantVisitor {
public:
    static constexpr int32_t kStopVisiting = 2;
    virtual int32_t VisitData(const TDR& type, OrNull<void*> data) = 0;

protected:
    ~IJqVariantVisitor() = default;
};
int32_t VisitJqVariant(const JqVariant& variant, IJqVariantVisitor* visitor);  // the last answer; 1 without a value

// Slots. kArgErr: there is none; kMemErr.
void DropEmptyJqVariant(JqVariant** slot);
[[nodiscard]] MgErr SetJqVariantSlotContents(JqVariant** slot, OrNull<const void*> data, const TDR& type,
                                             JqVariantOptions options = kVariantPlain, ConvertFlags flags = 0);
[[nodiscard]] MgErr CopyJqVariant(OrNull<const JqVariant*> source, JqVariant** slot, OrNull<const JQContext*> context);
std::unique_ptr<JqVariant> CloneJqVariant(OrNull<const JqVariant*> source, OrNull<MgErr*> err);  // null for an empty one and after a failure
[[nodiscard]] MgErr JqVariantGetContentsAs(OrNull<const JqVariant*> variant, OrNull<void*> data, const TDR& type);  // a default value after a failure
[[nodiscard]] MgErr JqVariantGetAttributeByName(JqVariant** slot, const std::string& name, OrNull<void*> data, const TDR& type);
[[nodiscard]] MgErr JqVariantSetAttributeByName(JqVariant** slot, const std::string& name, const void* data, const TDR& type,
                                                OrNull<bool*> replaced = nullptr);
// Negative, 0 or positive; null is an empty variant. The options are those of gCompareDataTDRProc.
OUTSIDE_API int32_t JqVariantCompareIgnoringTypedefs(OrNull<const JqVariant*> a, OrNull<const JqVariant*> b);
int32_t JqVariantCompareWithOptions(OrNull<const JqVariant*> a, OrNull<const JqVariant*> b, bool crossContext, bool flat);

// The flattened form: the version, the type, the value and the attributes. Null is an empty variant.
uint32_t WriteJqVariant(JQDataWriter* writer, OrNull<const JqVariant*> variant);  // the bytes written
uint32_t MeasureJqVariant(JQDataWriter* writer, OrNull<const JqVariant*> variant);  // what WriteJqVariant would write
[[nodiscard]] MgErr PassOverJqVariant(JQDataReader* reader);                // reads one that nobody wants

// The type of a datum that holds a JqVariant*, or null for the empty variant.
const TDR& GetJqVariantTD();

// The type of variants. A datum is a JqVariant*, or null for the empty variant.
#pragma once
#include "types/core/variants/JqVariant.h"
#include "types/core/descriptors/TDTypeFactory.h"

// Adapts variants to the common interface of type descriptors, so that code which knows only TDImp
// can compare, verify, copy, convert, read and write variant data. IsJqVariant links the
// implementation to its two wrappers, because TDWJQVariant and TDRJQVariant both name it as the
// test for their kind. Given a label, TDWJQVariant creates a new TDJQVariantImp, and TDRJQVariant
// is built from such a TDWJQVariant.
class TDJQVariantImp : public TDImp {
public:
    TDTypeCode GetTypeCode() const override { return kTCJqVariant; }
    TDImpPtr NewInstance() const override { return new TDJQVariantImp; }
    void Accept(ITDVisitor* visitor) override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
    int32_t CmpTDOverride(const TDImp* other, CmpFlags flags, CmpResult& result) const override;
    bool IsJqVariant() const override { return true; }

    int32_t VerifyData(const void* datum, OrNull<const JQContext*> context) const override;
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override;
    // The answer is 1 whatever shape is asked for.
    int32_t DataShape(ShapeType shape) const override { return 1; }
    MgErr InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const override;
    MgErr ResetToDefaultData(void* datum) const override;
    // Returns the number of bytes released, as ShrinkData does.
    MgErr DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const override;
    MgErr ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const override;
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override;
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    // Any datum can be converted to a variant, and the value of a variant to a datum.
    int32_t CopyDataConvertDestOverride(const TDImp* sourceTD, const void* source, void* destination, ConvertFlags flags,
                                        MgErr& err) const override;
    // Here the variant is the source, so the type passed in is that of the destination. In the
    // override above the roles are reversed.
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;
};

class TDWJQVariant : public TDWOfKind<TDW, &TDImp::IsJqVariant> {
public:
    using TDWOfKind::TDWOfKind;
    explicit TDWJQVariant(OrNull<const char*> label) : TDWOfKind(TDLabelled(new TDJQVariantImp, label)) {}
};

class TDRJQVariant : public TDROfKind<TDR, &TDImp::IsJqVariant> {
public:
    using TDROfKind::TDROfKind;
    explicit TDRJQVariant(OrNull<const char*> label) : TDROfKind(TDWJQVariant(label)) {}
};

using TDJQVariantFactory = TDFactoryOf<TDJQVariantImp, GetJqVariantTD>;
// Initialized at compile time, so initializers of globals in other source files can already use
// it. As an inline variable it is one object for the whole program.
inline constinit TDJQVariantFactory gJQVariantFactory;

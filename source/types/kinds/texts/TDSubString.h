// Views of text that belongs to another string. Copying a view copies no characters, and views are never released.
// They are written as strings and can't be read back. A datum is an SString (DataCopy.h).
#pragma once
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/texts/TDStringBase.h"

class TDRString;

class TDSubStringImp : public TDStringBaseImp {
public:
    explicit TDSubStringImp(DeclaredSize size = kVariableSize) : TDStringBaseImp(size) {}

    TDTypeCode GetTypeCode() const override { return kTCSubString; }
    TDImpPtr NewInstance() const override { return new TDSubStringImp; }
    void Accept(ITDVisitor* visitor) override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
    bool IsString() const override { return true; }
    bool IsSubStringOnly() const override { return true; }
    bool IsSubType() const override { return true; }

    int32_t VerifyData(const void* datum, OrNull<const JQContext*> context) const override;
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override;
    int32_t GetAlignment(OrNull<ITargetPlatformAlignment*> target) const override;
    MgErr InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const override;
    MgErr ResetToDefaultData(void* datum) const override;
    MgErr DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const override { return 0; }
    MgErr ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const override { return 0; }
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override;
    // Sets kArgErr: a flattened view is a string, so it must be read as a string.
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;

    // Cuts the view to the size that this type allows.
    MgErr StoreView(SString view, void* datum) const;
};

class TDWSubString : public TDWOfKind<TDWStringBase, &TDImp::IsSubStringOnly> {
public:
    using TDWOfKind::TDWOfKind;
    explicit TDWSubString(OrNull<const char*> label, DeclaredSize size = kVariableSize) : TDWOfKind(TDLabelled(new TDSubStringImp(size), label)) {}
};

class TDRSubString : public TDROfKind<TDRStringBase, &TDImp::IsSubStringOnly> {
public:
    using TDROfKind::TDROfKind;
    explicit TDRSubString(OrNull<const char*> label, DeclaredSize size = kVariableSize) : TDROfKind(TDWSubString(label, size)) {}
    explicit TDRSubString(const TDRString& string);  // makes the type of views into such strings
};

const TDR& GetSubStringTD();
// The record as a cluster, used to compute its layout on other targets.
const TDR& GetSubStringRecTD();
using TDSubStringFactory = TDFactoryOf<TDSubStringImp>;
inline constinit TDSubStringFactory gSubStringFactory;

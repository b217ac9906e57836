// Addresses that belong to external code. They are meaningless outside this process, so they are left out of
// flattened data and read as null.
#pragma once
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/numbers/PlainWord.h"

class TDPtrImp : public TDPlainWord<TDImp> {
public:
    TDTypeCode GetTypeCode() const override { return kTCPtr; }
    TDImpPtr NewInstance() const override { return new TDPtrImp; }
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override;
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override;
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;
    void Accept(ITDVisitor* visitor) override;
    bool IsPtr() const override { return true; }
};

class TDWPtr : public TDWOfKind<TDW, &TDImp::IsPtr> {
public:
    using TDWOfKind::TDWOfKind;
    explicit TDWPtr(OrNull<const char*> label) : TDWOfKind(TDLabelled(new TDPtrImp, label)) {}
};

class TDRPtr : public TDROfKind<TDR, &TDImp::IsPtr> {
public:
    using TDROfKind::TDROfKind;
    explicit TDRPtr(OrNull<const char*> label) : TDROfKind(TDWPtr(label)) {}
};

using TDPtrFactory = TDFactoryOf<TDPtrImp>;
inline constinit TDPtrFactory gPtrFactory;

// The type of nothing: of terminals without a wire, empty slots and the ends of type lists.
#pragma once
#include "types/core/descriptors/TDTypeFactory.h"

class TDVoidImp : public TDImp {
public:
    TDTypeCode GetTypeCode() const override { return kTCVoid; }
    TDImpPtr NewInstance() const override { return new TDVoidImp; }
    void ReadRun(JQDataReader* reader, OrNull<void*> data, int32_t count) const override {}  // there may be a billion of them
    void WriteRun(JQDataWriter* writer, OrNull<const void*> data, int32_t count) const override {}
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override { return 0; }
    int32_t DefinedType(Bool32 fallback) const override { return 0; }
    bool IsFlatDataFixedSize() const override { return true; }
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override
    {
        return kNoErr;
    }
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;
    void Accept(ITDVisitor* visitor) override;
    bool IsVoid() const override { return true; }
};

class TDWVoid : public TDWOfKind<TDW, &TDImp::IsVoid> {
public:
    using TDWOfKind::TDWOfKind;
    explicit TDWVoid(OrNull<const char*> label) : TDWOfKind(TDLabelled(new TDVoidImp, label)) {}
};

class TDRVoid : public TDROfKind<TDR, &TDImp::IsVoid> {
public:
    using TDROfKind::TDROfKind;
    explicit TDRVoid(OrNull<const char*> label) : TDROfKind(TDWVoid(label)) {}
};

// These hold nothing, for builders that have no type to give.
class TDRNull : public TDR {};
class TDWNull : public TDW {};

const TDR& GetVoidTD();
using TDVoidFactory = TDFactoryOf<TDVoidImp, GetVoidTD>;
inline constinit TDVoidFactory gVoidFactory;

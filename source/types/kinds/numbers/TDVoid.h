// The type without data, used for terminals without a wire, for empty slots and at the end of type lists.
#pragma once
#include "types/core/descriptors/TDTypeFactory.h"

class TDVoidImp : public TDImp {
public:
    TDTypeCode GetTypeCode() const override { return kTCVoid; }
    TDImpPtr NewInstance() const override { return new TDVoidImp; }
    // Does nothing, as there may be a billion of them.
    void ReadRun(JQDataReader* reader, OrNull<void*> data, int32_t count) const override {}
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

// References that are always null, for builders that have no type to pass.
class TDRNull : public TDR {};
class TDWNull : public TDW {};

const TDR& GetVoidTD();
using TDVoidFactory = TDFactoryOf<TDVoidImp, GetVoidTD>;
inline constinit TDVoidFactory gVoidFactory;

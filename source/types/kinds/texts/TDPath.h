// Paths. A datum is a Path, or null. The declared size is stored and compared, but doesn't limit the path.
#pragma once
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/texts/TDStringBase.h"

// Replaces the base class's data functions, because those expect a handle to an LStr. Saving,
// loading and cloning the declared size are inherited.
class TDPathImp : public TDStringBaseImp {
public:
    explicit TDPathImp(DeclaredSize size = kVariableSize) : TDStringBaseImp(size) {}

    TDTypeCode GetTypeCode() const override { return kTCPath; }
    // Starts with a variable size. The base class sets the real one later, in
    // MemberCloneOrCheckOut for a clone or in ConstructTD when the type is read.
    TDImpPtr NewInstance() const override { return new TDPathImp; }
    void Accept(ITDVisitor* visitor) override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
    // TDWPath and TDRPath use this as their kind test, and CopyDataConvertCore uses it to accept a
    // destination.
    bool IsPath() const override { return true; }

    int32_t VerifyData(const void* datum, OrNull<const JQContext*> context) const override;
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override { return 4; }
    // The default value is the empty path.
    MgErr InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const override;
    MgErr ResetToDefaultData(void* datum) const override;
    MgErr DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const override;
    MgErr ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const override;
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override;
    // The length depends on the path itself, so a fixed declared size, for which the base class
    // returns true, doesn't make it constant.
    bool IsFlatDataFixedSize() const override { return false; }
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;
};

class TDWPath : public TDWOfKind<TDWStringBase, &TDImp::IsPath> {
public:
    using TDWOfKind::TDWOfKind;
    explicit TDWPath(OrNull<const char*> label, DeclaredSize size = kVariableSize) : TDWOfKind(TDLabelled(new TDPathImp(size), label)) {}
};

class TDRPath : public TDROfKind<TDRStringBase, &TDImp::IsPath> {
public:
    using TDROfKind::TDROfKind;
    // Builds the type through the writable TDWPath, so that both constructors share one way of
    // creating and labelling it.
    explicit TDRPath(OrNull<const char*> label, DeclaredSize size = kVariableSize) : TDROfKind(TDWPath(label, size)) {}
};

const TDR& GetPathTD();
using TDPathFactory = TDFactoryOf<TDPathImp, GetPathTD>;
// Being inline, this is one object shared by all sources that include the header.
inline constinit TDPathFactory gPathFactory;

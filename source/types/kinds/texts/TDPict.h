// Pictures. Their data are stored like strings, but convert only to pictures.
#pragma once
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/texts/TDStringBase.h"

// The data functions are inherited unchanged. The limit on conversions comes from
// TDStringBaseImp::CopyDataConvertCore, which demands equal type codes except between strings and
// tags.
class TDPictImp : public TDStringBaseImp {
public:
    explicit TDPictImp(DeclaredSize size = kVariableSize) : TDStringBaseImp(size) {}

    TDTypeCode GetTypeCode() const override { return kTCPict; }
    // Starts with a variable size, so the declared size must be set on the new instance
    // afterwards.
    TDImpPtr NewInstance() const override { return new TDPictImp; }
    void Accept(ITDVisitor* visitor) override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
    // Distinguishes pictures from the other kinds that share the LStr layout; TDWPict and TDRPict
    // test it.
    bool IsPict() const override { return true; }
};

class TDWPict : public TDWOfKind<TDWStringBase, &TDImp::IsPict> {
public:
    using TDWOfKind::TDWOfKind;
    explicit TDWPict(OrNull<const char*> label, DeclaredSize size = kVariableSize) : TDWOfKind(TDLabelled(new TDPictImp(size), label)) {}
};

class TDRPict : public TDROfKind<TDRStringBase, &TDImp::IsPict> {
public:
    using TDROfKind::TDROfKind;
    explicit TDRPict(OrNull<const char*> label, DeclaredSize size = kVariableSize) : TDROfKind(TDWPict(label, size)) {}
};

const TDR& GetPictTD();
using TDPictFactory = TDFactoryOf<TDPictImp, GetPictTD>;
inline constinit TDPictFactory gPictFactory;

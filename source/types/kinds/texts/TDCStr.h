// Strings of external code: C strings and Pascal strings. A datum is the address of the string. It is copied, read
// and written as a plain word (PlainWord.h).
#pragma once
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/numbers/PlainWord.h"

class TDCStrImp : public TDPlainWord<TDImp> {
public:
    TDTypeCode GetTypeCode() const override { return kTCCStr; }
    TDImpPtr NewInstance() const override { return new TDCStrImp; }
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override { return 4; }
    int32_t DataShape(ShapeType shape) const override { return 2; }
    void Accept(ITDVisitor* visitor) override;
    bool IsCStr() const override { return true; }
};

class TDPStrImp : public TDPlainWord<TDImp> {
public:
    TDTypeCode GetTypeCode() const override { return kTCPStr; }
    TDImpPtr NewInstance() const override { return new TDPStrImp; }
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override { return 4; }
    int32_t DataShape(ShapeType shape) const override { return 2; }
    void Accept(ITDVisitor* visitor) override;
    bool IsPStr() const override { return true; }
};

class TDWCStr : public TDWOfKind<TDW, &TDImp::IsCStr> {
public:
    using TDWOfKind::TDWOfKind;
    explicit TDWCStr(OrNull<const char*> label) : TDWOfKind(TDLabelled(new TDCStrImp, label)) {}
};

class TDRCStr : public TDROfKind<TDR, &TDImp::IsCStr> {
public:
    using TDROfKind::TDROfKind;
    explicit TDRCStr(OrNull<const char*> label) : TDROfKind(TDWCStr(label)) {}
};

class TDWPStr : public TDWOfKind<TDW, &TDImp::IsPStr> {
public:
    using TDWOfKind::TDWOfKind;
    explicit TDWPStr(OrNull<const char*> label) : TDWOfKind(TDLabelled(new TDPStrImp, label)) {}
};

class TDRPStr : public TDROfKind<TDR, &TDImp::IsPStr> {
public:
    using TDROfKind::TDROfKind;
    explicit TDRPStr(OrNull<const char*> label) : TDROfKind(TDWPStr(label)) {}
};

using TDCStrFactory = TDFactoryOf<TDCStrImp>;
using TDPStrFactory = TDFactoryOf<TDPStrImp>;
inline constinit TDCStrFactory gCStrFactory;
inline constinit TDPStrFactory gPStrFactory;

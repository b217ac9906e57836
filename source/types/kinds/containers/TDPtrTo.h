// References to a datum of the element's type.
#pragma once
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/numbers/PlainWord.h"
#include "types/kinds/containers/TDContainer.h"

// The datum is one plain word, while the container base keeps the element's type. The element
// describes what is referred to and has no part in the size of the datum.
class TDPtrToImp : public TDPlainWord<TDSingleContainerImp> {
public:
    explicit TDPtrToImp(const TDImpPtr& elementOrNone = gNullImpPtr) : TDPlainWord(elementOrNone) {}

    TDTypeCode GetTypeCode() const override { return kTCPtrTo; }
    TDImpPtr NewInstance() const override { return new TDPtrToImp; }
    // The size is 4 for each target, whereas TDPtrImp asks the target for its pointer size.
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override { return 4; }
    void Accept(ITDVisitor* visitor) override;
    bool IsPtrTo() const override { return true; }
};

class TDWPtrTo : public TDWOfKind<TDWSingleContainer, &TDImp::IsPtrTo> {
public:
    using TDWOfKind::TDWOfKind;
    // A null elementOrNone hands on a null type, which gives a reference type without an element.
    TDWPtrTo(const TDR& elementOrNone, OrNull<const char*> label) : TDWOfKind(TDLabelled(new TDPtrToImp(elementOrNone.GetTDImpPtr()), label)) {}
};

class TDRPtrTo : public TDROfKind<TDRSingleContainer, &TDImp::IsPtrTo> {
public:
    using TDROfKind::TDROfKind;
    explicit TDRPtrTo(OrNull<const char*> label) : TDROfKind(TDWPtrTo(TDR(), label)) {}  // makes a reference type without an element
};

const TDR& GetPtrToTD();  // the type without an element
using TDPtrToFactory = TDFactoryOf<TDPtrToImp, GetPtrToTD>;
inline constinit TDPtrToFactory gPtrToFactory;

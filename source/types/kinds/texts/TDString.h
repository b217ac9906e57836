// Descriptors of strings.
#pragma once
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/texts/TDStringBase.h"

class TDRSubString;

class TDStringImp : public TDStringBaseImp {
public:
    explicit TDStringImp(DeclaredSize size = kVariableSize) : TDStringBaseImp(size) {}

    TDTypeCode GetTypeCode() const override { return kTCString; }
    TDImpPtr NewInstance() const override { return new TDStringImp; }
    // Also converts to a view of the string, and to the refnum of the object that the string names.
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;
    void Accept(ITDVisitor* visitor) override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
    bool IsString() const override { return true; }
    bool IsStringOnly() const override { return true; }
};

class TDWString : public TDWOfKind<TDWStringBase, &TDImp::IsStringOnly> {
public:
    using TDWOfKind::TDWOfKind;
    explicit TDWString(OrNull<const char*> label, DeclaredSize size = kVariableSize) : TDWOfKind(TDLabelled(new TDStringImp(size), label)) {}
};

class TDRString : public TDROfKind<TDRStringBase, &TDImp::IsStringOnly> {
public:
    using TDROfKind::TDROfKind;
    explicit TDRString(OrNull<const char*> label, DeclaredSize size = kVariableSize) : TDROfKind(TDWString(label, size)) {}
    explicit TDRString(const TDRSubString& view);  // makes the type of the strings that `view` points into
};

const TDR& GetStringTD();
using TDStringFactory = TDFactoryOf<TDStringImp, GetStringTD>;
inline constinit TDStringFactory gStringFactory;

// Refnums of automation objects, event registrations and event callbacks.
#pragma once
#include "types/kinds/refnums/TDAutoDAZu.h"
#include "types/kinds/refnums/TDEventRegDAZu.h"
#include "types/kinds/refnums/TDRefnum.h"
#include "types/kinds/refnums/TDSessionDAZu.h"

class TDAutoRefnumImp : public TDRefnumImp {
public:
    TDAutoRefnumImp() : TDRefnumImp(new TDAutoDAZuImp) {}
    explicit TDAutoRefnumImp(const TDOMIdImpPtr& daZu) : TDRefnumImp(daZu) {}
    // Returns 0 if no object can be opened.
    int32_t GetAutoField() const { return TDRAutoDAZu(GetDAZu()).GetNumbersFlag(); }
    TDImpPtr NewInstance() const override { return new TDAutoRefnumImp; }
    void Accept(ITDVisitor* visitor) override;
    uint32_t RefnumCmpTD(const TDRefnumImp* other, CmpFlags flags) const override;
    bool IsAutoRef() const override { return true; }
};

class TDEventRegRefnumImp : public TDRefnumImp {
public:
    TDEventRegRefnumImp() : TDRefnumImp(new TDEventRegDAZuImp) {}
    explicit TDEventRegRefnumImp(const TDOMIdImpPtr& daZu) : TDRefnumImp(daZu) {}
    TDImpPtr NewInstance() const override { return new TDEventRegRefnumImp; }
    void Accept(ITDVisitor* visitor) override;
    uint32_t RefnumCmpTD(const TDRefnumImp* other, CmpFlags flags) const override;
    bool IsEventRegRef() const override { return true; }
};

class TDCallbackRefnumImp : public TDRefnumImp {
public:
    TDCallbackRefnumImp() : TDRefnumImp(new TDIOOMIdImp(kRefCallback, "Event Callback")) {}
    explicit TDCallbackRefnumImp(const TDOMIdImpPtr& daZu) : TDRefnumImp(daZu) {}
    TDImpPtr NewInstance() const override { return new TDCallbackRefnumImp; }
    void Accept(ITDVisitor* visitor) override;
    uint32_t RefnumCmpTD(const TDRefnumImp* other, CmpFlags flags) const override { return CmpDAZuTD(*other, flags); }
    bool IsCallbackRef() const override { return true; }
};

class TDWAutoRefnum : public TDWOfKind<TDWRefnum, &TDImp::IsAutoRef> {
public:
    using TDWOfKind::TDWOfKind;
    TDWAutoDAZu GetAutoDAZu() const { return TDWAutoDAZu(GetDAZu()); }
};

class TDRAutoRefnum : public TDROfKind<TDRRefnum, &TDImp::IsAutoRef> {
public:
    using TDROfKind::TDROfKind;
    int32_t GetAutoField() const { return m_td ? static_cast<const TDAutoRefnumImp&>(*m_td).GetAutoField() : 0; }
};

class TDWEventRegRefnum : public TDWOfKind<TDWRefnum, &TDImp::IsEventRegRef> {
public:
    using TDWOfKind::TDWOfKind;
    // Makes a registration without events.
    explicit TDWEventRegRefnum(OrNull<const char*> label) : TDWOfKind(TDLabelled(new TDEventRegRefnumImp, label)) {}
};

class TDREventRegRefnum : public TDROfKind<TDRRefnum, &TDImp::IsEventRegRef> {
public:
    using TDROfKind::TDROfKind;
    explicit TDREventRegRefnum(OrNull<const char*> label) : TDROfKind(TDWEventRegRefnum(label)) {}
};

class TDWCallbackRefnum : public TDWOfKind<TDWRefnum, &TDImp::IsCallbackRef> {
public:
    using TDWOfKind::TDWOfKind;
};

class TDRCallbackRefnum : public TDROfKind<TDRRefnum, &TDImp::IsCallbackRef> {
public:
    using TDROfKind::TDROfKind;
};

using TDAutoRefnumFactory = TDRefnumFactoryOf<TDAutoRefnumImp>;
using TDEventRegRefnumFactory = TDRefnumFactoryOf<TDEventRegRefnumImp>;
using TDCallbackRefnumFactory = TDRefnumFactoryOf<TDCallbackRefnumImp>;
inline constinit TDAutoRefnumFactory gAutoRefnumFactory;
inline constinit TDEventRegRefnumFactory gEventRegRefnumFactory;
inline constinit TDCallbackRefnumFactory gCallbackRefnumFactory;

// Refnums that have no properties besides their kind.
#pragma once
#include "types/kinds/refnums/TDBasicDAZu.h"
#include "types/kinds/refnums/TDRefnum.h"

// Shared base of the kinds listed in TD_SIMPLE_REFNUMS. It adds no fields, so whatever tells two
// of these descriptors apart is held by TDRefnumImp and its id.
class TDSimpleRefnumImp : public TDRefnumImp {
protected:
    using TDRefnumImp::TDRefnumImp;
    // Creates a new id that holds just the kind, so a default-constructed descriptor of a simple
    // kind has an id from the start. The inherited constructors cover the other case, in which the
    // caller hands over an existing id.
    explicit TDSimpleRefnumImp(RefnumKind kind) : TDRefnumImp(new TDBasicDAZuImp(kind)) {}
};

// Adds no behaviour to TDRRefnum. It is the parent that TD_SIMPLE_REFNUM passes to TDROfKind,
// while the test for the single kind is passed beside it as a predicate.
class TDRSimpleRefnum : public TDRRefnum {
public:
    using TDRRefnum::TDRRefnum;
};

// Counterpart of TDRSimpleRefnum for the TDW references. The labelled TDR constructors build one
// of these first and convert it.
class TDWSimpleRefnum : public TDWRefnum {
public:
    using TDWRefnum::TDWRefnum;
};

// X(name, predicate), in the order of RefnumKind.
#define TD_SIMPLE_REFNUMS(X)                    \
    X(Generic, IsGenericRef)                    \
    X(ByteStream, IsByteStreamRef)              \
    X(Device, IsDeviceRef)                      \
    X(Occurrence, IsOccurrenceRef)              \
    X(TCPNetConn, IsTCPNetConnRef)              \
    X(Menu, IsMenuRef)                          \
    X(Feedlink, IsFeedlinkRef)                  \
    X(UDPNetConn, IsUDPNetConnRef)              \
    X(IrdaNetConn, IsIrdaNetConnRef)            \
    X(BlueTooth, IsBlueToothRef)                \
    X(VantrelFile, IsVantrelFileRef)

// Declares TDGenericRefnumImp with its references TDRGenericRefnum and TDWGenericRefnum and its factory, and the same
// for the other kinds.
#define TD_SIMPLE_REFNUM(name, isKind)                                                                                 \
    class TD##name##RefnumImp : public TDSimpleRefnumImp {                                                             \
    public:                                                                                                            \
        TD##name##RefnumImp() : TDSimpleRefnumImp(kRef##name) {}                                                       \
        explicit TD##name##RefnumImp(const TDOMIdImpPtr& daZu) : TDSimpleRefnumImp(daZu) {}                            \
        TDImpPtr NewInstance() const override { return new TD##name##RefnumImp; }                                      \
        void Accept(ITDVisitor* visitor) override;                                                                     \
        bool isKind() const override { return true; }                                                                  \
    };                                                                                                                 \
    class TDW##name##Refnum : public TDWOfKind<TDWSimpleRefnum, &TDImp::isKind> {                                      \
    public:                                                                                                            \
        using TDWOfKind::TDWOfKind;                                                                                    \
        explicit TDW##name##Refnum(const char* label) : TDWOfKind(TDLabelled(new TD##name##RefnumImp, label)) {}       \
    };                                                                                                                 \
    class TDR##name##Refnum : public TDROfKind<TDRSimpleRefnum, &TDImp::isKind> {                                      \
    public:                                                                                                            \
        using TDROfKind::TDROfKind;                                                                                    \
        explicit TDR##name##Refnum(const char* label) : TDROfKind(TDW##name##Refnum(label)) {}                         \
    };                                                                                                                 \
    using TD##name##RefnumFactory = TDRefnumFactoryOf<TD##name##RefnumImp>;                                            \
    inline constinit TD##name##RefnumFactory g##name##RefnumFactory;
// The row X(Menu, IsMenuRef) yields TDMenuRefnumImp with the kind kRefMenu, TDWMenuRefnum,
// TDRMenuRefnum, TDMenuRefnumFactory and the global gMenuRefnumFactory. A new row therefore needs
// a kRef constant and a virtual predicate of that name in TDImp, because the predicate is both
// overridden and used as &TDImp::isKind. Accept is just declared here; the source file expands the
// same list to define it.
TD_SIMPLE_REFNUMS(TD_SIMPLE_REFNUM)
#undef TD_SIMPLE_REFNUM

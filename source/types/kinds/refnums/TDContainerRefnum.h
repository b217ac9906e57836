// Refnums of containers with typed data, such as queues. The refnum's type contains the type of an element, if that
// is known.
#pragma once
#include "types/kinds/refnums/TDContainerDAZu.h"
#include "types/kinds/refnums/TDRefnum.h"

// The common base of the refnum types generated at the end of this file. GetContainedTD casts the
// id to TDContainerDAZuBaseImp without a check, so an id passed to a constructor must be of that
// class.
class TDContainerRefnumImp : public TDRefnumImp {
public:
    // Returns a copy if the type is writable. Null if the type isn't known.
    TDImpPtr GetContainedTD() const;

    // The fallback only reaches the element type's own DefinedType. Without an id, or with an id
    // that has no element type, the result is 0 even if fallback is set.
    int32_t DefinedType(Bool32 fallback) const override { return GetDAZu() ? GetDAZu()->DefinedType(fallback) : 0; }
    // Not symmetric: a refnum without an id differs from no other, but one with an id differs from
    // one without. The other refnum is cast without a check, so its kind must have been matched
    // before.
    uint32_t RefnumCmpTD(const TDRefnumImp* other, CmpFlags flags) const override;
    bool IsContainerRef() const override { return true; }
    // Depends on the kind alone, so it is true for a queue whose element type isn't known.
    bool IsRefnumWithSubType() const override { return !IsDataLogRef(); }
    // The kind has to be tested here, because the id's own method only asks whether its element
    // type is defined and would say yes for a queue of a defined type, too.
    bool IsDataLogFileRefType() const override { return IsDataLogRef() && GetDAZu() && GetDAZu()->IsDataLogFileRefType(); }
    // Only changes the record type of datalog files.
    int32_t MutateBooleanTD(TDImpPtr* tdInOut, Bool32 toU16) override;
    // Queues and notifiers can be shown as text in a probe: this needs kConvertForProbe, a string
    // as destination and an installed hook. Everything else is left to TDRefnumImp.
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;

protected:
    using TDRefnumImp::TDRefnumImp;
    // Creates the id directly, not through TDRContainerDAZu, which gives null for FIFOs. Without
    // an element type there is still an id, just one whose type isn't known.
    TDContainerRefnumImp(ContainerRefnumKind kind, const TDImpPtr& elementOrNone) : TDRefnumImp(new TDContainerDAZuImp(kind, elementOrNone)) {}
};

class TDRContainerRefnum : public TDROfKind<TDRRefnum, &TDImp::IsContainerRef> {
public:
    using TDROfKind::TDROfKind;
    // Also null if the reference itself is null, so the result doesn't tell the two cases apart.
    TDR GetContainedType() const;  // null if it isn't known
};

class TDWContainerRefnum : public TDWOfKind<TDWRefnum, &TDImp::IsContainerRef> {
public:
    using TDWOfKind::TDWOfKind;
    // Returns kFailureErr if this reference is null, kArgErr if `td` is null.
    [[nodiscard]] MgErr SetContainedType(const TDR& td);
};

// X(name, predicate), in the order of RefnumKind.
#define TD_CONTAINER_REFNUMS(X)       \
    X(DataLog, IsDataLogRef)          \
    X(Notifier, IsNotifierRef)        \
    X(Queue, IsQueueRef)              \
    X(UserEvent, IsUserEventRef)      \
    X(DataValue, IsDataValueRef)      \
    X(FIFO, IsFIFORef)

// Declares TDQueueRefnumImp with its references TDRQueueRefnum and TDWQueueRefnum and its factory, and the same for
// the other kinds.
#define TD_CONTAINER_REFNUM(name, isKind)                                                                                               \
    class TD##name##RefnumImp : public TDContainerRefnumImp {                                                                           \
    public:                                                                                                                             \
        explicit TD##name##RefnumImp(const TDImpPtr& element = gNullImpPtr) : TDContainerRefnumImp(kRef##name, element) {}              \
        explicit TD##name##RefnumImp(const TDOMIdImpPtr& daZu) : TDContainerRefnumImp(daZu) {}                                          \
        TDImpPtr NewInstance() const override { return new TD##name##RefnumImp; }                                                       \
        void Accept(ITDVisitor* visitor) override;                                                                                      \
        bool isKind() const override { return true; }                                                                                   \
    };                                                                                                                                  \
    class TDW##name##Refnum : public TDWOfKind<TDWContainerRefnum, &TDImp::isKind> {                                                    \
    public:                                                                                                                             \
        using TDWOfKind::TDWOfKind;                                                                                                     \
        TDW##name##Refnum(const TDR& element, const char* label)                                                                        \
            : TDWOfKind(TDLabelled(new TD##name##RefnumImp(element.GetTDImpPtr()), label))                                              \
        {                                                                                                                               \
        }                                                                                                                               \
    };                                                                                                                                  \
    class TDR##name##Refnum : public TDROfKind<TDRContainerRefnum, &TDImp::isKind> {                                                    \
    public:                                                                                                                             \
        using TDROfKind::TDROfKind;                                                                                                     \
        TDR##name##Refnum(const TDR& element, const char* label) : TDROfKind(TDW##name##Refnum(element, label)) {}                      \
    };                                                                                                                                  \
    using TD##name##RefnumFactory = TDRefnumFactoryOf<TD##name##RefnumImp>;                                                             \
    inline constinit TD##name##RefnumFactory g##name##RefnumFactory;
// A new row in the list needs a constant such as kRefQueue and a virtual predicate such as
// IsQueueRef in the base classes. The .cpp file defines Accept from the same list, but
// IsContainerKind has to be extended by hand if TDRContainerDAZu is to create ids of the new kind.
TD_CONTAINER_REFNUMS(TD_CONTAINER_REFNUM)
#undef TD_CONTAINER_REFNUM

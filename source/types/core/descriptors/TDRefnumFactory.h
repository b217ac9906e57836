// Makes the descriptors of refnums and their OM ids, by the kind of refnum.
#pragma once
#include "core/Types.h"
#include "types/core/descriptors/TDRefPtr.h"
#include <concepts>

enum RefnumKind : int16_t;

class JQContext;

// One object a kind, without state: any thread may use it. The context may be null.
class TDRefnumFactory {
public:
    // A new writable descriptor without label and typedef, on the OM id or, without one, on the kind's own.
    virtual TDImpPtr CreateNewInstance(TDOMIdImpPtr daZuOrNone, OrNull<const JQContext*> context) = 0;  // .NET needs one of the two

protected:
    ~TDRefnumFactory() = default;
};

class TDOMIdFactory {
public:
    // A new writable OM id, whose ConstructDAZu reads the rest.
    virtual TDOMIdImpPtr CreateNewInstance(RefnumKind kind, OrNull<const JQContext*> context) = 0;  // .NET needs a context

protected:
    ~TDOMIdFactory() = default;
};

// Imp can be made from an OM id, and without arguments.
//
//   using TDQueueRefnumFactory = TDRefnumFactoryOf<TDQueueRefnumImp>;
template <class Imp> class TDRefnumFactoryOf final : public TDRefnumFactory {
public:
    TDImpPtr CreateNewInstance(TDOMIdImpPtr daZuOrNone, OrNull<const JQContext*> context) override
    {
        return daZuOrNone ? new Imp(daZuOrNone) : new Imp;
    }
};

// Imp can be made from a kind, or, when it has only one, without arguments.
template <class Imp> class TDOMIdFactoryOf final : public TDOMIdFactory {
public:
    TDOMIdImpPtr CreateNewInstance(RefnumKind kind, OrNull<const JQContext*> context) override
    {
        if constexpr (std::constructible_from<Imp, RefnumKind>)
            return new Imp(kind);
        else
            return new Imp;
    }
};

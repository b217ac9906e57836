// Creates the descriptors of refnums and their OM ids, depending on the kind of refnum.
#pragma once
#include "core/Types.h"
#include "types/core/descriptors/TDRefPtr.h"
#include <concepts>

enum RefnumKind : int16_t;

class JQContext;

// There is one factory object for each kind. It has no state, so any thread may use it. The context may be null.
class TDRefnumFactory {
public:
    // Returns a new writable descriptor without label and typedef. It uses the given OM id, or the default one of the
    // kind. The factory for .NET refnums needs an OM id or a context.
    virtual TDImpPtr CreateNewInstance(TDOMIdImpPtr daZuOrNone, OrNull<const JQContext*> context) = 0;

protected:
    ~TDRefnumFactory() = default;
};

class TDOMIdFactory {
public:
    // Returns a new writable OM id. Its ConstructDAZu then reads the rest.
    virtual TDOMIdImpPtr CreateNewInstance(RefnumKind kind, OrNull<const JQContext*> context) = 0;  // .NET needs a context

protected:
    ~TDOMIdFactory() = default;
};

// The factory class of most refnums. Imp needs a constructor that takes an OM id, and one without arguments.
//
//   using TDQueueRefnumFactory = TDRefnumFactoryOf<TDQueueRefnumImp>;
template <class Imp> class TDRefnumFactoryOf final : public TDRefnumFactory {
public:
    TDImpPtr CreateNewInstance(TDOMIdImpPtr daZuOrNone, OrNull<const JQContext*> context) override
    {
        return daZuOrNone ? new Imp(daZuOrNone) : new Imp;
    }
};

// The factory class of most OM ids. Imp needs a constructor that takes a kind, or, if it has only one kind, a
// constructor without arguments.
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

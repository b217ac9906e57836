// What a lower folder asks of a component that lies in a higher one: it calls Component<IEditor>::Get(), and
// the start hands the real one over with Provide. Until then, and after it was taken back, the interface
// itself answers: each of its methods has a body that is right for an engine without that component.
#pragma once
#include "core/threads/Atomic.h"

template <class Interface> class Component {
public:
    static Interface& Get()
    {
        Interface* const provided = LoadFirst(s_provided);
        return provided ? *provided : s_neutral;
    }
    // Null takes it back. The component outlives every call that may still run.
    static void Provide(OrNull<Interface*> component) { s_provided.store(component, std::memory_order_release); }
    static bool IsProvided() { return s_provided.load(std::memory_order_relaxed); }

private:
    static inline constinit std::atomic<Interface*> s_provided = nullptr;
    static inline constinit Interface s_neutral{};
};

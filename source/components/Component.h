// Lets a lower folder call a component that lies in a higher one: Component<IEditor>::Get() returns the component
// that the start of the engine has handed over with Provide. Before that, and after the component was withdrawn,
// Get returns an object of the interface itself, whose methods do what is right for an engine without the
// component.
#pragma once
#include "core/threads/Atomic.h"

template <class Interface> class Component {
public:
    static Interface& Get()
    {
        Interface* const provided = LoadFirst(s_provided);
        return provided ? *provided : s_neutral;
    }
    // Null withdraws the component, which must outlive all calls still running.
    static void Provide(OrNull<Interface*> component) { s_provided.store(component, std::memory_order_release); }
    static bool IsProvided() { return s_provided.load(std::memory_order_relaxed); }

private:
    static inline constinit std::atomic<Interface*> s_provided = nullptr;
    static inline constinit Interface s_neutral{};
};

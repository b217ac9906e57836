// Registers how to destroy singletons that were built in static storage. The engine never runs these destructors:
// such objects live until the process ends, so code that runs late in the shutdown may still use them.
#pragma once
#include <new>

class MGPlacementDeletor {
public:
    MGPlacementDeletor() = default;
    virtual ~MGPlacementDeletor() = default;
    MGPlacementDeletor* Next() const { return m_next; }
    static void Register(MGPlacementDeletor* deletor);  // becomes the new head of the list

private:
    MGPlacementDeletor* m_next = nullptr;
};
extern MGPlacementDeletor* gPlacementDeletors;

template <class T> class MGPlacementDelete : public MGPlacementDeletor {
public:
    explicit MGPlacementDelete(T* object) : m_object(object) {}
    ~MGPlacementDelete() override { m_object->~T(); }

private:
    T* m_object;
};

template <class T> void MGRegisterPlacementDelete(T* object)
{
    MGPlacementDeletor::Register(new MGPlacementDelete<T>(object));
}

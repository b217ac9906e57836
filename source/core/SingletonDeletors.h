// How a singleton that was built in static storage would be destroyed. Nothing walks the chain: such
// objects live until the process ends, so code that runs late in the shutdown may still use them.
#pragma once
#include <new>

class MGPlacementDeletor {
public:
    MGPlacementDeletor() = default;
    virtual ~MGPlacementDeletor() = default;
    MGPlacementDeletor* Next() const { return m_next; }
    static void Register(MGPlacementDeletor* deletor);  // becomes the new head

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

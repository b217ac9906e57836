// Base classes for objects on the network transport, which are opened by its addresses: variables,
// containers and engines of several kinds.
#pragma once
#include "variables/objects/AddressedObject.h"

namespace fq::variable::dynamic {

class KavloObject : public AddressedObject {
protected:
    using AddressedObject::AddressedObject;

    // Returns the object's address. Call only after init. The cast is safe, because packs only open
    // addresses of their own scheme.
    const WSQ_URL& Address() const
    {
        JQStatus status;
        return static_cast<const WSQ_URL&>(*url(status));
    }
};

// Creates an object for the address. Returns null if the status has failed, or if url is null.
template <class Object> SmartPtr<IObject> NewObject(OrNull<const URL*> url, JQStatus& status)
{
    const SmartPtr<Object> object(new Object);
    return object->init(url, status) ? SmartPtr<IObject>(object.get()) : nullptr;
}

// A container that is also the engine for the variables of a machine. Both interfaces share one
// reference count.
template <class Container> class EngineOf : public Container, public IEngine {
public:
    void addRef() override { Container::addRef(); }
    void release() override { Container::release(); }
    const URL* url(JQStatus& status) const override { return Container::url(status); }
    void close(JQStatus& status) override {}
    SmartPtr<IObject> parent(JQStatus& status) const override { return nullptr; }
    const std::string& omEngineClassName(JQStatus& status) const override { return this->omClassName(status); }
    fq::variable::dynamic::IObject::GenericType omEngineGenericType(JQStatus& status) const override { return IObject::kVariableType; }
};

}  // namespace fq::variable::dynamic

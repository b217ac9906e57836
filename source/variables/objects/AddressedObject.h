// An object that stores the address by which it was opened. Its name is the last part of that
// address. Closing it does nothing.
#pragma once
#include "variables/addresses/URL.h"
#include "variables/objects/ObjectBase.h"

namespace fq::variable::dynamic {

class AddressedObject : public ObjectBase {
public:
    // kindToKeep names the class in reports. nameToKeepOrNone is the object's name if its address
    // has no path. Both texts must outlive the object.
    AddressedObject(const char* kindToKeep, const char* nameToKeepOrNone) : m_kind(kindToKeep), m_nameWithoutPath(nameToKeepOrNone) {}

    using ObjectBase::init;
    // Stores a copy of the address. If the status has failed, or url is null, returns false and
    // keeps the former address.
    virtual bool init(OrNull<const URL*> url, const char* className, JQStatus& status);
    fq::variable::dynamic::IObject::GenericType omGenericType(JQStatus& status) const override { return kVariableType; }
    const URL* url(JQStatus& status) const override { return m_url.get(); }
    void close(JQStatus& status) override {}

private:
    const char *m_kind, *m_nameWithoutPath;
    std::unique_ptr<URL> m_url;
};

}  // namespace fq::variable::dynamic

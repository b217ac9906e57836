// An object that keeps the address it was opened by, and is called after the last part of it. Nothing has to be closed.
#pragma once
#include "variables/addresses/URL.h"
#include "variables/objects/ObjectBase.h"

namespace fq::variable::dynamic {

class AddressedObject : public ObjectBase {
public:
    // The name of the class for reports, and of an object whose address has no path. Texts that stay.
    AddressedObject(const char* kindToKeep, const char* nameToKeepOrNone) : m_kind(kindToKeep), m_nameWithoutPath(nameToKeepOrNone) {}

    using ObjectBase::init;
    // With a copy of the address. False: the status has failed, or there is no address, and the former one stays.
    virtual bool init(OrNull<const URL*> url, const char* className, JQStatus& status);
    fq::variable::dynamic::IObject::GenericType omGenericType(JQStatus& status) const override { return kVariableType; }
    const URL* url(JQStatus& status) const override { return m_url.get(); }
    void close(JQStatus& status) override {}

private:
    const char *m_kind, *m_nameWithoutPath;
    std::unique_ptr<URL> m_url;
};

}  // namespace fq::variable::dynamic

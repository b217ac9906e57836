#include "variables/objects/AddressedObject.h"
#include "core/DebugStream.h"

namespace fq::variable::dynamic {

// Copies the new address before it replaces the former one, because it may be a part of that.
bool AddressedObject::init(OrNull<const URL*> url, const char* className, JQStatus& status)
{
    if (status.failed() || !url)
        return false;
    std::unique_ptr<URL> own = url->clone();
    const hyx::String name = url->pathKind() == URL::kNoPath ? hyx::String(m_nameWithoutPath) : hyx::String(url->lastSegment());
    ObjectBase::init(name.c_str(), className, status);
    if (m_url)
        DBG_REPORT(kDWarn, "Unexpected code path.  init() has been called twice on " << m_kind << "!");
    m_url = std::move(own);
    return true;
}

}  // namespace fq::variable::dynamic

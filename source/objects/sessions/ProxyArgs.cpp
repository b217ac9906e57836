#include "objects/sessions/ProxyArgs.h"
#include "core/DebugStream.h"

CProxyArgs ProxyArgs::ForCall() const
{
    CProxyArgs args = m_args;
    args.library = m_library.c_str();
    args.function = m_function.c_str();
    args.className = m_className.c_str();
    return args;
}

MgErr ProxyArgs::Describe(Purpose purpose, const OMRCGenTypeProps& props, OrNull<const OMClass*> cls)
{
    (void)props.GetLibraryPathNameRef().ToStringCore(&m_library, PathRef::kStringPlatformIndependent);
    m_function = props.Hook(purpose == kOpen ? kProcOpenWithContext : kProcClose).GetName();
    m_args.takesContext = purpose == kOpen && !m_function.empty();
    if (purpose == kOpen && m_function.empty())
        m_function = props.Hook(kProcOpen).GetName();
    m_args.callingConvention = props.GetCallingConvention();
    m_className = cls ? cls->GetDataName() : "";
    if (!m_library.empty() && !m_function.empty())
        return kNoErr;
    DBG_REPORT(kDWarnInternal, "Unable to determine proxy open library or function.");
    return kArgErr;
}

MgErr ProxyArgs::Find(Purpose purpose, OrNull<const OMClassMgr*> mgr, OrNull<const OMClass*> cls, int32_t index, int32_t lastIndex, void** proc,
                      const OMRCGenTypeProps** props)
{
    *proc = nullptr;
    m_args.index = index;
    m_args.lastIndex = lastIndex;
    for (const OMClass* current = cls;;) {
        *props = GMGetClassProps(mgr, current);
        if (!*props) {
            DBG_REPORT(kDWarnInternal, "There is not enough information to open a session");
            return kArgErr;
        }
        if (current == cls)
            if (const MgErr err = Describe(purpose, **props, cls))
                return err;
        const MgErr err = (*props)->Hook(purpose == kOpen ? kProcOpenWithContextProxy : kProcCloseProxy).Resolve(proc);
        if (err || *proc)
            return err;
        current = current ? current->GetFirstParent() : nullptr;
        if (!current) {
            DBG_REPORT(kDWarnInternal, "Unable to locate open function for proxied refnum");
            return kArgErr;
        }
    }
}

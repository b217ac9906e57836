#include "variables/io/IOObjects.h"
#include "types/core/descriptors/StaticTD.h"
#include "variables/Listing.h"
#include "variables/io/ScanEngineLibraries.h"
#include "variables/objects/VariableClasses.h"

namespace fq::variable::dynamic {

// -- Variables and containers

// An address without a scheme may also mean a variable of another kind, so the library may be missing.
static bool IsServedHere(const IO_URL& url) { return url.isLocalHost() && GetIORunTimeLibrary(false); }

bool IOVariableObject::init(OrNull<const URL*> url, const char* className, JQStatus& status)
{
    if (!AddressedObject::init(url, className, status))
        return false;
    const bool isLocal = url->isLocalHost();
    m_localRunTime = isLocal && !IOVRuntimeImplementation::ensureLoaded();
    m_host = isLocal ? hyx::WString(u"localhost") : url->hostText();
    return true;
}

const IO_URL& IOVariableObject::ioURL() const
{
    JQStatus unused;
    return static_cast<const IO_URL&>(*url(unused));
}

bool IOVariableObject::isServedHere(JQStatus& status) const
{
    if (!m_localRunTime)
        status.raise(ioURL().isLocalHost() ? int32_t(kNoIOLibraryErr) : kOnlyOnThisMachineErr);
    return m_localRunTime;
}

SmartPtr<IObject> IOVariableObject::parent(JQStatus& status) const
{
    const std::unique_ptr<URL> above = status.failed() ? nullptr : ioURL().parent();
    return above ? OpenIOObject(static_cast<const IO_URL&>(*above), ioVariableContainerClassName, status) : nullptr;
}

uint32_t IOVariableObject::getAllowedAccess(JQStatus& status) const
{
    if (!isServedHere(status) || status.failed())
        return 0;
    uint8_t readable = 0, writable = 0;
    status.merge(IOVRuntimeImplementation::checkReadWriteAccess(ioURL().kavloURLWStr(false), &readable, &writable), true);
    return (readable ? uint32_t(kReadAccess) : 0) | (writable ? uint32_t(kWriteAccess) : 0);
}

TDR IOVariableObject::getActualTDR(JQStatus& status) const
{
    TDR type = GNullTD();
    if (!status.failed() && isServedHere(status))
        status.guard([&] { status.merge(IOVRuntimeImplementation::getVarDatatype(ioURL().kavloURLWStr(false), &type), true); });
    return type;
}

// -- Opening. No open is ever pending

void IOVariableObject::open(uint32_t access, const TDR& type, bool readTimestamps, OrNull<uint32_t*> occurrence, OrNull<int32_t*> timeoutMs,
                            JQStatus& status)
{
    if (timeoutMs)
        *timeoutMs = 0;
    syncOpen(access, type, readTimestamps, occurrence, status);
}

void IOVariableObject::syncOpen(uint32_t access, const TDR& type, bool readTimestamps, uint32_t* occurrence, JQStatus& status)
{
    if (occurrence)
        *occurrence = 0;
    asyncOpen(access, type, readTimestamps, status);
}

void IOVariableObject::asyncOpen(uint32_t access, const TDR& type, bool readTimestamps, JQStatus& status)
{
    if (status.failed() || !isServedHere(status))
        return;
    int32_t isError = 0;
    int32_t code = m_runtime.setURL(ioURL().kavloURLStr(false), &isError);
    if (!code)
        code = m_runtime.openChecked(type, &isError);
    status.merge(code, isError);
    markOpened(access, type, readTimestamps, status);
    if (status.failed())
        close(status);  // also closes a channel that was open before
}

void IOVariableObject::close(JQStatus& status)
{
    m_runtime.close();
    ObjectBase::close(status);
}

// -- Channels

// Raises kNoIOLibraryErr without the module that forces channels, even if the program only reads.
bool IOVariable::init(OrNull<const URL*> url, const char* className, JQStatus& status)
{
    if (!IOVariableObject::init(url, className, status))
        return false;
    if (!GetScanEngineConfig())
        status.raise(kNoIOLibraryErr);
    return !status.failed();
}

void IOVariable::Read(void* data, OrNull<ATime128*> time, fq::variable::IOVRuntimeImplementation::Mode mode, JQStatus& status)
{
    status.ask([&](int32_t* isError) { return m_runtime.readVariable(data, time, mode, isError); });
}

void IOVariable::Write(const void* data, fq::variable::IOVRuntimeImplementation::Mode mode, JQStatus& status)
{
    status.ask([&](int32_t* isError) { return m_runtime.writeVariable(data, mode, isError); });
}

static void Force(const char16_t* address, bool forces, OrNull<JqVariant**> value, JQStatus& status)
{
    if (status.failed())
        return;
    const auto force = [&](const ScanEngineConfigEntries& module) { return module.forceVariable(nullptr, address, forces, value); };
    status.merge(CallIOModule(GetScanEngineConfig(), force), true);
}

void IOVariable::ForceVariable(const char16_t* address, JqVariant** value, JQStatus& status) { Force(address, true, value, status); }
void IOVariable::UnforceVariable(const char16_t* address, JQStatus& status) { Force(address, false, nullptr, status); }

// -- Containers

void IOVariableContainer::Read(void* data, OrNull<ATime128*> time, fq::variable::IOVRuntimeImplementation::Mode mode, JQStatus& status)
{
    status.ask([&](int32_t* isError) { return m_runtime.readContainer(getDataTDR(status), data, time, mode, isError); });
}

void IOVariableContainer::Write(const void* data, fq::variable::IOVRuntimeImplementation::Mode mode, JQStatus& status)
{
    status.ask([&](int32_t* isError) { return m_runtime.writeContainer(getDataTDR(status), data, mode, isError); });
}

void IOVariableContainer::children(std::vector<SmartPtr<IObject>>* objects, const std::string&, JQStatus& status) const
{
    if (status.failed() || !objects)
        return;
    if (!ioURL().isLocalHost())
        return status.raise(kOnlyOnThisMachineErr);
    std::vector<IOVRuntimeImplementation::Child> found;
    status.merge(IOVRuntimeImplementation::getChildren(ioURL().kavloURLWStr(false), &found), true);
    for (const IOVRuntimeImplementation::Child& child : found) {
        const std::unique_ptr<URL> url =
            ListedAddress(status, [&](JQStatus& ofAddress) { return createURLFromKavloText(child.address, ofAddress, IO_URL::scheme); });
        if (const SmartPtr<IObject> object = url ? OpenIOObject(static_cast<const IO_URL&>(*url), child.className, status) : nullptr)
            objects->push_back(object);
    }
}

// -- By address

template <class Object> static SmartPtr<IObject> Open(const IO_URL& url, const std::string& className, JQStatus& status)
{
    const SmartPtr<Object> object(new Object);
    return object->init(&url, className.c_str(), status) ? SmartPtr<IObject>(object.get()) : nullptr;
}

SmartPtr<IObject> OpenIOObject(const IO_URL& url, const std::string& className, JQStatus& status)
{
    if (status.failed())
        return nullptr;
    if (ClassNameIsKindOf(className, ioVariableClassName))
        return Open<IOVariable>(url, className, status);
    if (ClassNameIsKindOf(className, ioVariableContainerClassName))
        return Open<IOVariableContainer>(url, className, status);
    return Open<IOVariableObject>(url, className, status);
}

static void ResolveRoot(const IO_URL& url, bool isLocal, bool wantsEngine, std::string& urlText, std::string& leafClassName, JQStatus& status)
{
    if (!isLocal && !wantsEngine)
        return status.raise(kOnlyOnThisMachineErr);
    urlText = url.normalizedURLStr(false);
    leafClassName = wantsEngine ? ioVariableEngineClassName : ioVariableContainerClassName;
}

static void ResolveHere(const IO_URL& url, const std::string& className, std::string& urlText, std::string& leafClassName, JQStatus& status)
{
    status.merge(IOVRuntimeImplementation::resolveURLAndGetLeafClassName(url.kavloURLStr(false), className, &urlText, &leafClassName), true);
    if (status.failed())
        return;
    const std::unique_ptr<URL> resolved = createURLFromKavloText(urlText, status, IO_URL::scheme);
    if (resolved)
        urlText = resolved->normalizedURLStr(false);
}

void ResolveIOURL(const IO_URL& url, const std::string& classNameOrAny, std::string& urlText, std::string& leafClassName, bool& isProxied, JQStatus& status)
{
    if (status.failed())
        return;
    isProxied = false;
    const bool isLocal = IsServedHere(url);
    if (!url.segmentCount())
        return ResolveRoot(url, isLocal, AsksForKindOf(classNameOrAny, ioVariableEngineClassName), urlText, leafClassName, status);
    if (isLocal)
        return ResolveHere(url, classNameOrAny, urlText, leafClassName, status);
    if (AsksForKindOf(classNameOrAny, variableContainerClassName))
        return status.raise(kOnlyOnThisMachineErr);
    urlText = hyx::String(url.text()).c_str();
    leafClassName = ioVariableClassName;
}

}  // namespace fq::variable::dynamic

#include "objects/OMRCProps.h"
#include "context/IPaths.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "external/ExtFuncName.h"
#include "text/strings/StringUtils.h"

// The library

OMRCPropsLibraryResolver::~OMRCPropsLibraryResolver() { UnloadExternalLib(m_library); }

PathRef OMRCPropsLibraryResolver::GetLibraryPathNameRef() const
{
    PathRef path = m_libraryPath.IsValid() ? m_libraryPath : PathRef(PathRef::kRelative);
    return path.TryAppend(m_libraryName) ? PathRef() : path;
}

std::string OMRCPropsLibraryResolver::GetLibraryPathName() const
{
    std::string text;
    return GetLibraryPathNameRef().ToStringCore(&text, PathRef::kStringDisplay) ? std::string() : text;
}

// Loads the library by its name. A name that begins with a dot may also mean the file without the dot.
MgErr OMRCPropsLibraryResolver::LoadByName(ExtLib_t** library) const
{
    const std::string name = ReplaceWildcard(m_libraryName);
    const MgErr err = LoadExternalLib(name.c_str(), library);
    return err && name.starts_with('.') ? LoadExternalLib(name.c_str() + 1, library) : err;
}

MgErr OMRCPropsLibraryResolver::Load(ExtLib_t** library) const
{
    PathRef path = m_libraryPath.IsValid() ? m_libraryPath : PathRef(PathRef::kRelative);
    if (const MgErr err = path.TryAppend(ReplaceWildcard(m_libraryName)))
        return err;
    (void)Component<IPaths>::Get().PseudoPathToPath(&path, nullptr);
    return path.Depth() < 2 || LoadExternalLib(&path, library) ? LoadByName(library) : kNoErr;
}

MgErr OMRCPropsLibraryResolver::GetLibraryExtLib(ExtLib_t** library)
{
    if (!library)
        return kArgErr;
    *library = m_library;
    if (*library)
        return kNoErr;
    if (m_libraryName.empty())
        return kNotFoundErr;
    // Loads without holding a lock, because the library may call back at once.
    ExtLib_t* loaded = nullptr;
    if (const MgErr err = CodeOf([&] { return Load(&loaded); }))
        return err;
    if (!m_library.compare_exchange_strong(*library, loaded))
        return UnloadExternalLib(loaded), kNoErr;  // another thread has loaded it first
    *library = loaded;
    return kNoErr;
}

// Names of procedures

void MergeProcNames(OMRCProcNames& names, const OMRCProcNames& defaults)
{
    for (uint32_t i = 0; i < kProcSelections; i++)
        if (names[i].empty())
            names[i] = defaults[i];
}

static bool IsProcSelection(ProcSelection selection)
{
    if (selection < kProcSelections)
        return true;
    DBG_REPORT(kDWarn, "Invalid ProcSelection:" << selection);
    return false;
}

const std::string& ProcNameAt(const OMRCProcNames& names, ProcSelection selection)
{
    static const std::string none;
    return IsProcSelection(selection) ? names[selection] : none;
}

std::string& ProcNameAt(OMRCProcNames& names, ProcSelection selection) { return names[IsProcSelection(selection) ? size_t(selection) : 0]; }

ProcSelection ProcSelectionForPropFunction(int32_t function)
{
    if (function >= 0 && function <= 4)
        return ProcSelection(kProcPropGet + function);
    DBG_REPORT(kDWarnInternal, "Invalid PropFunction: " << function);
    return kProcPropGet;
}

ProcSelection ProcSelectionForFunction(int32_t function)
{
    static constexpr ProcSelection kNone = kProcSelections;
    static constexpr ProcSelection kSelections[] = {
        kProcUnflatten, kProcFlatten, kProcOpen,      kProcClose,           kProcCloseProxy,           kProcDuplicate, kNone,     kNone,
        kNone,          kProcEventFree, kProcOpenWithContext, kProcOpenWithContextProxy, kProcFlatten2, kProcOnLoad, kProcLeafClassForTag,
    };
    if (uint32_t(function) < std::size(kSelections) && kSelections[function] != kNone)
        return kSelections[function];
    DBG_REPORT(kDWarn, "No corresponding ProcSelection");
    return kProcCompareUserData;
}

// Procedures

void OMRCHook::Set(OMRCPropsLibraryResolver* owner, const std::string& nameOrNone)
{
    m_owner = owner;
    m_name = nameOrNone;
    m_address = nullptr;
}

MgErr OMRCHook::Resolve(void** address) const
{
    if (!address)
        return kNoErr;
    *address = m_address;
    if (*address || m_name.empty())
        return kNoErr;
    ExtLib_t* library = nullptr;
    if (const MgErr err = m_owner->GetLibraryExtLib(&library))
        return err;
    const MgErr err = LoadExternalFunc(m_name.c_str(), &library, address);
    m_address = *address;
    return err;
}

MgErr OMRCHook::Call(OrNull<void*> a, OrNull<void*> b, OrNull<void*> c, OrNull<void*> d, OrNull<void*> e, OrNull<bool*> flagInOut) const
{
    MgErr (*proc)(void*, void*, void*, void*, void*, uint8_t*) = nullptr;
    if (const MgErr err = Resolve(&proc); err || !proc)
        return err;
    uint8_t answer = 0;
    const OutsideCall scope;
    const int32_t token = TlsSetRTEHandle();
    const MgErr err = proc(a, b, c, d, e, &answer);
    TlsResetRTEHandle(token);
    if (answer && flagInOut)
        *flagInOut = true;
    return err;
}

// The record

void OMRCProps::Init(const std::string& libraryNameOrNone, const PathRef& libraryFolderOrNone, const OMRCProcNames& procNames,
                     int32_t callingConvention, const OMRCPropValues& values, OrNull<const OMRCAuxRecord*> auxRecord)
{
    SetLibraryName(libraryNameOrNone);
    SetLibraryPath(&libraryFolderOrNone);
    SetCallingConvention(callingConvention);
    for (uint32_t i = 0; i < kProcSelections; i++)
        m_hooks[i].Set(this, procNames[i]);
    m_values = values;
    m_auxRecord = auxRecord ? std::make_unique<const OMRCAuxRecord>(*auxRecord) : nullptr;
}

OMRCProcNames GetProcNames(const OMRCProps& props)
{
    OMRCProcNames names;
    for (uint32_t i = 0; i < kProcSelections; i++)
        names[i] = props.Hook(ProcSelection(i)).GetName();
    return names;
}

MgErr PathToUnixNameString(ConstPath path, std::string* text)
{
    std::string unixText;
    if (!path || !text || path->ToStringCore(&unixText, PathRef::kStringUnix))
        return kNoErr;
    const bool startsAtRoot = unixText.size() > 1 && unixText[0] == '/';
    return CopyStdString(text, startsAtRoot ? unixText.substr(1) : unixText);
}

// Describes how an outside library serves the sessions of a refnum type: where the library is, what its procedures
// are for, and how the type behaves. A class manager has such a record for all its classes, and each class may
// have its own.
#pragma once
#include "external/ExtCode.h"
#include "files/paths/PathRef.h"
#include "objects/sessions/SessionCleanup.h"
#include <array>
#include <atomic>
#include <string>

// Finds and loads the library. Any thread may load it; only the code that registers the type calls the setters.
class OMRCPropsLibraryResolver {
public:
    OMRCPropsLibraryResolver() = default;
    OMRCPropsLibraryResolver(const OMRCPropsLibraryResolver&) = delete;
    OMRCPropsLibraryResolver& operator=(const OMRCPropsLibraryResolver&) = delete;
    virtual ~OMRCPropsLibraryResolver();  // unloads the library

    // Loads the library if necessary; it belongs to this object. Returns kNotFoundErr without a name, or the
    // loader's error; the next call then tries again.
    [[nodiscard]] virtual MgErr GetLibraryExtLib(ExtLib_t** library);
    [[nodiscard]] MgErr Load(ExtLib_t** library) const;  // loads it again for the caller, who must unload it
    virtual PathRef GetLibraryPathNameRef() const;   // folder and name; "not a path" if it can't be made
    virtual std::string GetLibraryPathName() const;  // the same path as text
    // The calling convention is only stored: on this target there is one for all libraries.
    virtual int32_t GetCallingConvention() const { return m_callingConvention; }

    const PathRef& GetLibraryPath() const { return m_libraryPath; }  // the folder only
    const std::string& GetLibraryName() const { return m_libraryName; }  // "*" and the file ending are replaced by the platform's
    void SetLibraryPath(OrNull<ConstPath> folder) { m_libraryPath = PathRef(folder); }
    void SetLibraryName(const std::string& nameOrNone) { m_libraryName = nameOrNone; }
    void SetCallingConvention(int32_t callingConvention) { m_callingConvention = callingConvention; }

private:
    MgErr LoadByName(ExtLib_t** library) const;

    std::atomic<ExtLib_t*> m_library = nullptr;
    PathRef m_libraryPath;
    std::string m_libraryName;
    int32_t m_callingConvention = 1;
};

// Purposes of a library's procedures. Registrations pass the procedures' names in this order.
enum ProcSelection : uint32_t {
    kProcCompareUserData, kProcWidenUserData, kProcGetUserDataError, kProcGetRightClickMenuItems, kProcHandleRightClickMenuItem,
    kProcOpen, kProcClose, kProcCloseProxy, kProcFlatten, kProcUnflatten, kProcDuplicate, kProcClassInfo, kProcEventFree,
    kProcOpenWithContext, kProcOpenWithContextProxy, kProcFlatten2, kProcOnLoad, kProcLoadKQVersionChange, kProcLeafClassForTag,
    kProcPropGet, kProcPropSet, kProcPropReset, kProcPropBatch, kProcPropBatchProxy,
    kProcHasEmbeddedDataType, kProcGetEmbeddedDataType, kProcSetEmbeddedDataType,
    kProcSelections
};
static_assert(kProcSelections == 27);
using OMRCProcNames = std::array<std::string, kProcSelections>;

void MergeProcNames(OMRCProcNames& names, const OMRCProcNames& defaults);  // fills empty names from the defaults
// Unknown selections are reported; they give an empty text, or the first name for the writable form.
const std::string& ProcNameAt(const OMRCProcNames& names, ProcSelection selection);
std::string& ProcNameAt(OMRCProcNames& names, ProcSelection selection);
// Convert the numbers used in calls for properties, and in messages about sessions. Unknown numbers are reported,
// and give kProcPropGet or kProcCompareUserData.
//
// function: 0 reads a property, 1 writes it, 2 resets it; 3 and 4 handle several at once, 4 through another
// library.
ProcSelection ProcSelectionForPropFunction(int32_t function);
// function: 0 (kProcUnflatten) to 14 (kProcLeafClassForTag), without 6 to 8.
ProcSelection ProcSelectionForFunction(int32_t function);

// One procedure of a library. Any thread may resolve it.
class OMRCHook {
public:
    const std::string& GetName() const { return m_name; }  // empty if the library has no such procedure
    void Set(OMRCPropsLibraryResolver* owner, const std::string& nameOrNone);

    // Gives the procedure's address; null, without an error, if the library has none. After an error of the loader
    // the address is null.
    [[nodiscard]] MgErr Resolve(void** address) const;
    template <class Proc> [[nodiscard]] MgErr Resolve(Proc** proc) const
    {
        void* address = nullptr;
        const MgErr err = Resolve(&address);
        *proc = reinterpret_cast<Proc*>(address);
        return err;
    }
    // Calls the procedure, if there is one. If the procedure sets its flag, *flagInOut becomes true.
    [[nodiscard]] MgErr Call(OrNull<void*> a, OrNull<void*> b, OrNull<void*> c, OrNull<void*> d, OrNull<void*> e, OrNull<bool*> flagInOut) const;

private:
    OMRCPropsLibraryResolver* m_owner = nullptr;
    std::string m_name;
    mutable std::atomic<void*> m_address = nullptr;
};

// Further facts from a type's registration. Values without a comment only mean something to the library.
struct OMRCPropValues {
    int32_t inheritanceMode = 0;         // a ClassMatch; kMatchParents means strict inheritance
    int32_t cleanupMode = 0;             // when the sessions are closed: see RegisterSessionCleanup
    int32_t eventProcTakesArgument = 0;  // the procedure for events has a third parameter
    int32_t caseSensitiveNames = 0;      // object names are case-sensitive
    std::array<std::string, 5> texts;
    std::array<int32_t, 2> flags{};
    std::array<int32_t, 14> words{};
};

struct OMRCAuxRecord {
    std::array<std::string, 3> texts;
    PathRef path;
};

class OMRCProps : public OMRCPropsLibraryResolver {
public:
    void Init(const std::string& libraryNameOrNone, const PathRef& libraryFolderOrNone, const OMRCProcNames& procNames,
              int32_t callingConvention, const OMRCPropValues& values, OrNull<const OMRCAuxRecord*> auxRecord = nullptr);

    OMRCHook& Hook(ProcSelection selection) { return m_hooks[selection]; }
    const OMRCHook& Hook(ProcSelection selection) const { return m_hooks[selection]; }
    const OMRCHook& HookForPropFunction(int32_t function) const { return m_hooks[ProcSelectionForPropFunction(function)]; }

    const OMRCPropValues& Values() const { return m_values; }
    int32_t GetInheritanceMode() const { return m_values.inheritanceMode; }
    int32_t GetCleanupMode() const { return m_values.cleanupMode; }
    void SetCleanupMode(int32_t mode) { m_values.cleanupMode = mode; }

private:
    std::array<OMRCHook, kProcSelections> m_hooks;
    OMRCPropValues m_values;
    std::unique_ptr<const OMRCAuxRecord> m_auxRecord;
};

class OMRCGenTypeProps final : public OMRCProps {};  // for types that libraries register

OMRCProcNames GetProcNames(const OMRCProps& props);

// Converts a path to the text that names a library in flattened refnum data, without the first "/". If the path
// has no text, *text is unchanged.
[[nodiscard]] MgErr PathToUnixNameString(ConstPath path, std::string* text);

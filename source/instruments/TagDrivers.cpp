/*
 * Finds, loads and calls the external library that serves a class of tags. LoadTagDriver keeps one
 * entry for each class in gTagDrivers, loads its library, and has Bind look up the routines by
 * name; HasTagDriver gets there from the type registered for the class. The provider's methods go
 * through Ask, which fetches a routine's address under gLock and calls it without the lock. At the
 * end, AwaitTagDrivers has to come before UnloadAllTagDrivers, because a running call needs its
 * library.
 */
#include "instruments/TagDrivers.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/Lock.h"
#include "external/ExtCode.h"
#include "net/Errands.h"
#include "objects/OMIds.h"
#include "objects/OMRCProps.h"
#include "objects/sessions/GenClass.h"
#include "text/strings/PString.h"
#include "text/strings/StringUtils.h"
#include "types/kinds/refnums/TDSessionDAZu.h"
#include <array>
#include <atomic>
#include <mutex>
#include <vector>

namespace {

// The values index both kEntryPointNames and TagDriver::procs, so a new routine needs its name at
// the same position. kNames has to stay first, since Bind gives up there before it stores another
// routine; kEntryPoints has to stay last, since it is the count.
enum EntryPoint { kNames, kAttributes, kMenuItems, kHandleMenuItem, kInfo, kAction, kReleasingNameList, kReleasingAppRef, kEntryPoints };
constexpr const char* kEntryPointNames[] = {  // ORDER EntryPoint
    "GetIOControlNames", "GetIOControlAttributes",     "GetIOControlRtClickMenuItems", "HandleIOControlMenuItem", "GetInfo",
    "DoAction",          "ReleasingIOControlNameList", "ReleasingAppRef",
};
static_assert(std::size(kEntryPointNames) == kEntryPoints);

constexpr size_t kMaxTagClass = 31;
constexpr MgErr kNotLoadedErr = -1, kNoNamesErr = -2, kNoActionErr = 5;

// An entry stays in the list after a failed load, with a null library; this is how LoadTagDriver
// knows that the class was tried before.
struct TagDriver {
    std::string tagClass;
    ExtLib_t* library = nullptr;
    std::array<void*, kEntryPoints> procs{};
};
// Only the main thread changes the list. Another thread may find a driver's routines in it.
constinit std::vector<TagDriver> gTagDrivers;
constinit Lock<"tag drivers"> gLock;

// Takes no lock itself. The result points into the vector, so it is valid only until an entry is
// added or the list is cleared. Names are compared with their case.
TagDriver* FindDriver(OrNull<ConstPStr> tagClass)
{
    for (TagDriver& driver : gTagDrivers)
        if (tagClass && driver.tagClass == StdStringFromPStr(tagClass))
            return &driver;
    return nullptr;
}

TagDriver* FindOrAddDriver(OrNull<ConstPStr> tagClass, bool* isNew)
{
    *isNew = false;
    // The first byte of a Pascal string is its length: a class name of 31 characters is accepted,
    // one of 32 is refused.
    if (!tagClass || tagClass[0] > kMaxTagClass) {
        if (tagClass)
            DBG_REPORT(kDWarnInternal, "GetTagClassFunctionPtrsTableIndex: tagClass string too long!");
        return nullptr;
    }
    if (TagDriver* const known = FindDriver(tagClass)) {
        DBG_REPORT(kDPrintf, "GetTagClassFunctionPtrsTableIndex: found a matching index at " << (known - gTagDrivers.data()));
        return known;
    }
    *isNew = true;
    // Growing the vector can move the entries, which must not happen while FindRoutine reads them
    // on another thread.
    std::unique_lock guard(gLock);
    TagDriver& added = gTagDrivers.emplace_back(TagDriver{StdStringFromPStr(tagClass)});
    guard.unlock();
    DBG_REPORT(kDPrintf, "GetTagClassFunctionPtrsTableIndex: new element added at index " << (&added - gTagDrivers.data()) << " for tagClass "
                                                                                          << DbgFmtPStr(tagClass));
    return &added;
}

// Finds the driver's routines. Searches only its own library, because all drivers use the same names.
void Bind(TagDriver* driver, const std::string& prefix, const std::string& libraryName)
{
    for (size_t i = 0; i < kEntryPoints; i++) {
        const std::string name = prefix + kEntryPointNames[i];
        driver->procs[i] = FindExternalFunc(name.c_str(), driver->library);
        if (driver->procs[i])
            continue;
        DBG_REPORT(kDPrintf, (i == kNames ? "(Fatal)" : "(Non-fatal)") << name.c_str() << " not found in " << libraryName.c_str());
        // Without names the driver is of no use, and the caller unloads the library. Stopping here
        // leaves the other entries of procs null, so that none points into the unloaded library.
        if (i == kNames)
            return;
    }
}

// Loads the driver of a class of tags. Types of tags are registered with the library that serves them.
MgErr LoadDriverOf(ConstPStr tagClass, ConstPStr registeredAs, bool again)
{
    const OMRCGenTypeProps* const props =
        GMGetClassProps(TDROMId(TDRUserDefinedDAZu(kUserDefinedTagKind, StdStringFromPStr(registeredAs).c_str(), nullptr)));
    // A type that is unknown or names no library adds no entry to the list, so the next call looks
    // it up afresh.
    const bool isKnown = props && !props->GetLibraryName().empty();
    return isKnown ? LoadTagDriver(tagClass, *props, again) : kNotFoundErr;
}

void* FindRoutine(OrNull<ConstPStr> tagClass, EntryPoint entryPoint)
{
    // Guards just the search. The routine is called after the lock is released, so a driver that
    // waits for its device doesn't block other lookups.
    const std::lock_guard guard(gLock);
    const TagDriver* const driver = FindDriver(tagClass);
    return driver ? driver->procs[entryPoint] : nullptr;
}

// Calls the class's driver, or returns `otherwise` if it lacks the routine. Exceptions must not pass through the driver.
template <class... Args> MgErr Ask(OrNull<ConstPStr> tagClass, EntryPoint entryPoint, MgErr otherwise, Args... args)
{
    void* const routine = FindRoutine(tagClass, entryPoint);
    if (!routine)
        return otherwise;
    const OutsideCall scope;
    const int32_t token = TlsSetRTEHandle();
    // The signature is made from the types of the arguments, and nothing checks it against the
    // library. So each caller has to pass exactly the types, in the order, that the routine
    // expects.
    const MgErr err = reinterpret_cast<MgErr (*)(Args...)>(routine)(args...);
    TlsResetRTEHandle(token);
    return err;
}

constinit std::atomic<bool> gHasThread = false;  // whether drivers were ever asked on a thread of their own

class TagDriverNameProvider : public NameProvider {
public:
    MgErr GetIOControlNames(uint32_t appRef, ConstPStr tagClass, _LStrArray*** names, OrNull<JqVariantArray***> details,
                            OrNull<const JqVariant*> filter, int32_t flags, OrNull<void*> argument) override
    {
        return Ask(tagClass, kNames, kEndOfFileErr, appRef, tagClass, names, details, filter, flags, argument);
    }
    MgErr GetIOControlAttributes(uint32_t appRef, ConstPStr tagClass, OrNull<LStr**> name, _LStrArray*** attributes, OrNull<const JqVariant*> filter,
                                 OrNull<void*> argument) override
    {
        return Ask(tagClass, kAttributes, kNotSupportedErr, appRef, tagClass, name, attributes, filter, argument);
    }
    MgErr GetIOControlRtClickMenuItems(uint32_t appRef, OrNull<void*> object, uint32_t kind, ConstPStr tagClass, OrNull<const JqVariant*> tag,
                                       LStr** text, int32_t flags, JqVariantArray*** items) override
    {
        return Ask(tagClass, kMenuItems, kEndOfFileErr, appRef, kind, tagClass, tag, text, flags, items);
    }
    MgErr HandleIOControlMenuItem(uint32_t appRef, OrNull<void*> object, uint32_t kind, ConstPStr tagClass, OrNull<const JqVariant*> tag,
                                  LStr** item, int32_t flags, int32_t moreFlags) override
    {
        return Ask(tagClass, kHandleMenuItem, kNoErr, appRef, kind, tagClass, tag, item, flags, moreFlags);
    }
    MgErr GetInfo(uint32_t appRef, OrNull<void*> object, uint32_t kind, ConstPStr tagClass, OrNull<const JqVariant*> tag, int32_t flags,
                  OrNull<const JqVariant*> in, OrNull<JqVariant*> out) override
    {
        return Ask(tagClass, kInfo, kNotFoundErr, appRef, kind, tagClass, tag, flags, in, out);
    }
    MgErr DoAction(uint32_t appRef, OrNull<void*> object, uint32_t kind, ConstPStr tagClass, OrNull<const JqVariant*> tag, int32_t flags,
                   OrNull<const JqVariant*> in, OrNull<JqVariant*> out) override
    {
        return Ask(tagClass, kAction, kNoActionErr, appRef, kind, tagClass, tag, flags, in, out);
    }
    void ReleasingIOControlNameList(uint32_t appRef, ConstPStr tagClass, OrNull<void*> context) override
    {
        (void)Ask(tagClass, kReleasingNameList, kNoErr, appRef, tagClass, context);
    }
    void ReleasingAppRef(uint32_t appRefOrNone, ConstPStr tagClass, OrNull<void*> context) override
    {
        const auto release = [=](ConstPStr name) { (void)Ask(name, kReleasingAppRef, kNoErr, appRefOrNone, name, context); };
        // Before the first errand there is no query to wait for, so the driver is told directly.
        // Afterwards the release is sent the same way as the queries, and so comes after those
        // already sent.
        if (!gHasThread)
            return release(tagClass);
        // The driver may still be looking for names for the application.
        const auto releaseLater = [=, name = StdStringFromPStr(tagClass)] {
            // The closure holds a copy of the name, because the caller's string may be gone by
            // now. As a Pascal string it needs one length byte and up to 255 characters.
            uint8_t text[256];
            StdStringToPStr(name, text);
            release(text);
        };
        (void)CodeOf([&] { AskTagDriversLater(releaseLater, nullptr); });
    }
    void AddRef() override {}
    void ReleaseRef() override {}
};

}  // namespace

NameProvider* GetTagDriverNameProvider()
{
    static TagDriverNameProvider provider;
    return &provider;
}

MgErr LoadTagDriver(ConstPStr tagClass, const OMRCPropsLibraryResolver& library, bool again)
{
    return CodeOf([&]() -> MgErr {
        bool isNew = false;
        TagDriver* const driver = FindOrAddDriver(tagClass, &isNew);
        if (!driver)
            return kMemErr;
        if (driver->library)
            return kNoErr;
        // After a failed first try, further calls get -1 at once instead of loading again, even if
        // the first result was -2. Only `again` lets them through.
        if (!isNew && !again)
            return kNotLoadedErr;
        if (library.Load(&driver->library))
            return kNotLoadedErr;
        // The engine itself can serve several classes, so its routines have the class's name as a prefix.
        Bind(driver, library.GetLibraryName() == "Quormex" ? driver->tagClass + "_" : "", library.GetLibraryName());
        if (driver->procs[kNames])
            return kNoErr;
        // The null marks the class as not loaded, and keeps UnloadAllTagDrivers from unloading the
        // library a second time.
        UnloadExternalLib(std::exchange(driver->library, nullptr));
        return kNoNamesErr;
    });
}

bool HasTagDriver(ConstPStr tagClass)
{
    static constinit bool triedSampraTerminalOnce = false;
    static constexpr uint8_t kTerminal[] = "\012zbTerminal", kSampraTerminal[] = "\016SampraTerminal";
    MgErr err = LoadDriverOf(tagClass, tagClass, false);
    // The flag is set last in the condition, so other classes don't use up the single try. The
    // first attempt may have left an entry without a library, so `again` has to be true here. The
    // driver is still stored under the class asked for.
    if (err && !PStrCmp(tagClass, kTerminal) && !std::exchange(triedSampraTerminalOnce, true))
        err = LoadDriverOf(tagClass, kSampraTerminal, true);
    const TagDriver* const driver = FindDriver(tagClass);
    return driver && driver->library;  // another driver may serve the class by now
}

bool AcceptsTagClass(uint32_t appRef, ConstPStr tagClass)
{
    // An answer of kNotFoundErr also counts as consent, since Ask gives it for a driver without
    // GetInfo. It gives the same for a class without a driver, so HasTagDriver has to come first.
    const MgErr answer = GetTagDriverNameProvider()->GetInfo(appRef, nullptr, 0, tagClass, nullptr, 1, nullptr, nullptr);
    return !answer || answer == kNotFoundErr;
}

bool IsTagDriverTagClass(uint32_t appRef, OrNull<ConstPStr> tagClass)
{
    return tagClass && HasTagDriver(tagClass) && AcceptsTagClass(appRef, tagClass);
}

void UnloadAllTagDrivers()
{
    // From here until the list is empty, the entries hold addresses in unloaded libraries, so
    // nobody may ask a driver.
    for (const TagDriver& driver : gTagDrivers)
        UnloadExternalLib(driver.library);
    const std::lock_guard guard(gLock);
    gTagDrivers.clear();
}

void AskTagDriversLater(std::function<void()> ask, std::function<void()> afterwards)
{
    gHasThread = true;
    SendOnErrand(std::move(ask), std::move(afterwards), ErrandFor::kTagDrivers);
}

bool AwaitTagDrivers()
{
    constexpr int32_t kPatienceMs = 1000;
    return !gHasThread || AwaitErrandThreads(ErrandFor::kTagDrivers, kPatienceMs);
}

/*
 * Moves a refnum from the session of a class driver to that of the instrument's own driver.
 * IVIPrepareDowncastSesn finds the class driver's entry, asks that driver for the prefix of the
 * instrument's driver, and compares it with the name of the target class. Only if they match does
 * it ask for the specific session and attach it to the refnum.
 */
#include "instruments/ivi/IVIDowncast.h"
#include "instruments/ivi/IVIDriver.h"
#include "instruments/visa/VisaCalls.h"
#include "objects/InstrumentClassMgrs.h"
#include "objects/ObjManagers.h"
#include "objects/OMRCProps.h"
#include "text/strings/StringUtils.h"
#include "types/core/TypeAt.h"
#include "types/kinds/refnums/TDRefnum.h"

static const OMClass* ClassOf(const TDR& type) { return ObjManagers::GetClass(TDRRefnum(type).GetDAZu()); }

static std::string LibraryOf(const OMRCClass& cls)
{
    if (const OMRCPropsLibraryResolver* const props = cls.GetProps())
        return props->GetLibraryPathName();
    std::string text;
    (void)cls.GetPath().ToStringCore(&text, PathRef::kStringUnix);
    return text;
}

// Gets the prefix of the instrument's own driver; empty if it has none.
static int32_t GetSpecificPrefix(const IVISesnRecord::Entry& entry, std::string* prefix)
{
    constexpr uint32_t kSpecificPrefix = 1050302;
    AutoDSHandle<LStrHandle> text;
    const IVIStatus status = entry.driver->GetText({entry.session, "", kSpecificPrefix}, text.Slot());
    *prefix = StdStringFromLStr(text);
    return status.code;
}

static int32_t GetSpecificSession(RefObject* refnum, const IVISesnRecord::Entry& entry)
{
    uint32_t specific = 0;
    const int32_t status = entry.driver->GetSpecificSession(entry.session, &specific);
    if (status < 0)
        return status;
    // Declared before `hold`, so it is destroyed after the mutex is released: giving up the last
    // pointer unloads the driver, which mustn't happen under the lock.
    IVIDriverPtr driverBefore;
    const ThMutexHolder hold(gRefObjMutex);
    // The driver was called without the lock, so the refnum may have been closed or given another
    // class session meanwhile. Then `specific` belongs to an old session and is dropped.
    if (!RefObjLookupRefnum(refnum, kLockIsHeld) || !refnum->iviRecord || refnum->iviRecord->entries[kIVIClassSession].session != entry.session)
        return kVisaInvalidObject;
    driverBefore = IVIAttachSession(refnum, specific, kIVISpecificSession);
    return status;
}

// Gets the entry of the class's driver. A driver made here for the library behind all drivers isn't kept, because programs would have to
// name its functions.
static int32_t GetClassEntry(RefObject* refnum, const OMRCClass& cls, IVISesnRecord::Entry* entry)
{
    if (!IVIFindEntry(refnum, kIVIClassSession, entry))
        return kVisaInvalidObject;
    if (!entry->session)
        return kNoIVIClassErr;
    const std::string library = LibraryOf(cls);
    // After the library's final 0, the last zero byte is an empty get name and the string's own
    // terminator an empty set name. LoadEngine then treats both as optional; GetText needs
    // neither.
    const std::string names = cls.GetName() + '\0' + library + '\0' + '\0';
    if (library == "ivi.dll" && !entry->driver)
        return LoadIVIDriver(names.c_str(), &entry->driver);
    return IVIGetEntry(refnum, kIVIClassSession, names.c_str(), entry);
}

MgErr IVIPrepareDowncastSesn(RefObject* refnum, const DSTM* map, int32_t targetTypeIndex, int32_t sourceTypeIndex)
{
    const auto* const source = refnum ? dynamic_cast<const OMRCClass*>(ClassOf(TypeAt(map, sourceTypeIndex))) : nullptr;
    if (!source)
        return kNoIVIClassErr;
    IVISesnRecord::Entry entry;
    if (const int32_t status = GetClassEntry(refnum, *source, &entry))
        return status;
    std::string prefix;
    const int32_t status = GetSpecificPrefix(entry, &prefix);
    // Warnings end the work here, too. An empty prefix returns 0 without attaching a specific
    // session.
    if (status || prefix.empty())
        return status;
    const OMClass* const target = ClassOf(TypeAt(map, targetTypeIndex));
    return target && StdStringEqualNoCase(target->GetName(), prefix) ? GetSpecificSession(refnum, entry) : int32_t(kOtherIVIDriverErr);
}

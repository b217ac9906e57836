/*
 * Keeps the parse and format procs of each type in a map and runs them for the callers.
 * Registering, unregistering and converting all pass through InRegistry, which holds one mutex for
 * the whole call. WithType adds the lookup for conversions. The mutex also shows whether the
 * registry is running, so it must be created before the first registration.
 */
#include "config/ConfigTypeRegistry.h"
#include "core/JQExcept.h"
#include "core/threads/ThMutex.h"
#include <map>
#include <ranges>
#include <utility>

struct ConfigTypeFuncs {
    ConfigParseProc parse;
    ConfigFormatProc format;
};
static std::map<QuadChar, ConfigTypeFuncs> gConfigTypeRegistryMap;
static ThMutex gConfigTypeRegistryMutex;  // null while the service isn't running

// The check for null happens outside the lock, so starting and stopping must not overlap with
// other calls.
template <class Work> static MgErr InRegistry(Work work)
{
    if (!gConfigTypeRegistryMutex)
        return kFailureErr;
    ThMutexHolder holder(gConfigTypeRegistryMutex);
    return CodeOf(work);
}

// The lock is held while the proc runs, so no other thread can remove the entry that found points
// to.
template <class Work> static MgErr WithType(QuadChar type, Work work)
{
    return InRegistry([&]() -> MgErr {
        const auto found = gConfigTypeRegistryMap.find(type);
        return found == gConfigTypeRegistryMap.end() ? kConfigNoTypeErr : work(found->second);
    });
}

MgErr RegisterConfigType(QuadChar type, ConfigParseProc parse, ConfigFormatProc format)
{
    return InRegistry([&]() -> MgErr {
        return gConfigTypeRegistryMap.try_emplace(type, ConfigTypeFuncs{parse, format}).second ? kNoErr : kFailureErr;
    });
}

// Removing a type that isn't registered is no error; UnregisterConfigTypes relies on this for
// entries without an old number.
MgErr UnregisterConfigType(QuadChar type)
{
    return InRegistry([&]() -> MgErr {
        gConfigTypeRegistryMap.erase(type);
        return kNoErr;
    });
}

MgErr ConfigTypeValueFromString(QuadChar type, const std::string& text, void* value)
{
    const MgErr err = WithType(type, [&](const ConfigTypeFuncs& funcs) { return funcs.parse(text, value); });
    return err == kMemErr ? kConfigMemErr : err;
}

MgErr ConfigTypeValueToString(QuadChar type, const void* value, std::string* text)
{
    return WithType(type, [&](const ConfigTypeFuncs& funcs) { return funcs.format(value, text); });
}

MgErr InitConfigTypeRegistry() { return ThMutexCreate(&gConfigTypeRegistryMutex, "ConfigTypeRegistryMutex"); }

MgErr UninitConfigTypeRegistry()
{
    if (gConfigTypeRegistryMutex)
        gConfigTypeRegistryMap.clear();
    // The pointer becomes null before the mutex is destroyed, so later calls get kFailureErr.
    ThMutexDestroy(std::exchange(gConfigTypeRegistryMutex, nullptr));
    return kNoErr;
}

// Types that are already registered don't change.
void RegisterConfigTypes(std::span<const ConfigTypeEntry> types)
{
    for (const ConfigTypeEntry& type : types) {
        (void)RegisterConfigType(type.code, type.parse, type.format);
        // The same procs are stored under a second key: kCfgPath can also be found as 5.
        if (type.oldNumber != kNoOldNumber)
            (void)RegisterConfigType(type.oldNumber, type.parse, type.format);
    }
}

void UnregisterConfigTypes(std::span<const ConfigTypeEntry> types)
{
    for (const ConfigTypeEntry& type : types | std::views::reverse) {
        UnregisterConfigType(type.code);
        UnregisterConfigType(type.oldNumber);
    }
}

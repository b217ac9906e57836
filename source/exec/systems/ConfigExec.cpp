/*
 * Exchanges the thread counts of the standard execution systems with a caller's handle of 32-bit
 * words. One reader fills the handle from either the live systems or the stored settings,
 * depending on the function it is given. Writing only saves settings: the running systems keep
 * their threads, since the settings are read when the systems are set up.
 */
#include "config/CfgTokens.h"
#include "config/ConfigManager.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "exec/systems/ESysImports.h"
#include "exec/systems/ESystemTable.h"

constexpr int32_t kCount = 27;  // number of words after the first
constexpr int32_t kParallel = 26, kProcessors = 27;
constexpr uint32_t kSize = (kCount + 1) * sizeof(int32_t);

static int32_t Current(int32_t word)
{
    if (word == kParallel)
        return gFactDefaultsUsed ? kBuiltInRule : gNParallelExecs;
    const auto& system = gESystems[word].system;
    return system ? int32_t(system->Contexts().size()) - system->standIns : 0;
}

// Returns the name of a word's setting. The parallel count's setting comes before those of the systems.
static std::string TokenOf(int32_t word) { return CfgToken(kParallelToken + (word == kParallel ? 0 : word)); }

static int32_t FromSettings(int32_t word)
{
    int32_t value = kBuiltInRule;
    (void)CfgGetDefault(kCfgI32, TokenOf(word), &value);
    return value;
}

static MgErr Read(int32_t** handle, int32_t (*valueOf)(int32_t word))
{
    if (DSGetHandleSize(handle) != kSize)
        if (MgErr err = DSSetHandleSize(handle, kSize))
            return err;
    // Fetched only after the resize, which may move the block.
    int32_t* words = *handle;
    words[0] = kCount;
    for (int32_t word = 1; word <= kParallel; word++)
        words[word] = valueOf(word);
    words[kProcessors] = gNProcessors;
    return kNoErr;
}

static MgErr WriteSetting(int32_t word, int32_t value)
{
    return CfgSave(kCfgI32, TokenOf(word), &value, value == kBuiltInRule);
}

static MgErr Write(const int32_t* words)
{
    // A parallel count other than -1 holds for all systems, and replaces their own counts.
    const bool each = words[kParallel] == -1;
    // The first error ends the loop, and the words before it stay saved.
    for (int32_t word = 1; word < kParallel; word++)
        if (MgErr err = WriteSetting(word, each ? words[word] : kBuiltInRule))
            return err;
    return WriteSetting(kParallel, words[kParallel]);
}

MgErr ConfigExec(int32_t** handle, ConfigExecMode mode)
{
    if (!GetConfigManager())
        return kFailureErr;
    if (!handle)
        return kArgErr;
    return CodeOf([=]() -> MgErr {
        switch (mode) {
        case kConfigExecCurrent: return Read(handle, Current);
        case kConfigExecSettings: return Read(handle, FromSettings);
        // The size is tested first, so that a short handle's words are never read. The processor
        // count in the last word is ignored.
        case kConfigExecWrite: return DSGetHandleSize(handle) >= kSize && (*handle)[0] == kCount ? Write(*handle) : kArgErr;
        }
        return kArgErr;
    });
}

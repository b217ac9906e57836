#include "variables/feeds/FeedModule.h"
#include "core/ResultCodes.h"

constexpr int32_t kFirstErr = 18000, kLastErr = 19999;
constexpr uint32_t kOfEngine = 0x800A0000;

int32_t MgErrToFeedlinkHResult(MgErr err) { return err ? int32_t(uint32_t(err + kFirstErr) | kOfEngine) : 0; }

MgErr FeedlinkHResultToMgErr(int32_t result)
{
    const int32_t code = result & 0xFFFF;
    const bool isOfEngine = (uint32_t(result) & 0xFFFF0000) == kOfEngine && code > kFirstErr && code <= kLastErr;
    return isOfEngine ? code - kFirstErr : HResultToMgErr(result);
}

static constinit JQClassCreator gClassCreator = nullptr;
void SetFeedClassCreator(JQClassCreator creator) { gClassCreator = creator; }

static MgErr Start(const FeedModule& module)
{
    return FeedlinkHResultToMgErr(CallModule([&] { return module.setClassCreator(gClassCreator); }, kFailedResult));
}

static constexpr ModuleEntry kEntries[] = {
    {offsetof(FeedModule, setClassCreator), "FQSetJQClassCreator"},
    {offsetof(FeedModule, createInstance), "FQFLCreateInstance"},
    {offsetof(FeedModule, terminateApp), "FQFLTerminateApp", kOptionalEntry},
    {offsetof(FeedModule, getModuleInfo), "FQGetModuleInfo", kOptionalEntry},
    {offsetof(FeedModule, setAttribute), "FQFLCYRFlexSetAttribute", kOptionalEntry},
    {offsetof(FeedModule, copy), "FQFLCYRFlexCopy", kOptionalEntry},
    {offsetof(FeedModule, deleteValue), "FQFLCYRFlexDelete", kOptionalEntry},
    {offsetof(FeedModule, getSize), "FQFLCYRFlexGetSize", kOptionalEntry},
    {offsetof(FeedModule, create), "FQFLCYRFlexCreate", kOptionalEntry},
};
constinit ModuleEntries<FeedModule> gFeedModule("fqfl.out", kEntries, Start, OpenModuleAnywhere);

bool IsNewFeedModule(const FeedModule& module)
{
    constexpr uint32_t kLastOldVersion = 419;
    uint32_t info[64]{};  // only the first word is known: the version
    if (module.getModuleInfo)
        (void)CallModule([&] { return module.getModuleInfo(2, info); }, kFailedResult);  // in some modules it returns nothing
    return info[0] > kLastOldVersion;
}

void EndFeedModule()
{
    if (const FeedModule* const module = gFeedModule.GetIfLoaded())
        (void)CallModule([&] { return module->terminateApp(); }, 0);
}

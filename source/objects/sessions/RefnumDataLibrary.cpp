/*
 * Builds a class description from flattened data by asking the library that the data name. The
 * library is loaded, the provider procedure is looked up in it, and the provider is then called
 * once per index to give the names of the class's other procedures. Only a complete set of answers
 * reaches GMRegisterClass. The library stays loaded until all this is done, because the provider's
 * code lies in it.
 */
#include "core/DebugStream.h"
#include "core/memory/AutoDeletor.h"
#include "external/ExtCodeRules.h"
#include "external/ExtFuncName.h"
#include "objects/sessions/LibraryCalls.h"
#include "objects/sessions/RefnumData.h"
#include "text/strings/StringUtils.h"

// (index, name of the procedure)
using ProviderProc = MgErr (*)(int32_t index, LStrHandle* name);

// Returns a procedure only if the library itself has it, not one that the library uses: otherwise the data could name any procedure of the
// system.
static ProviderProc FindOwnProc(ExtLib_t* library, const std::string& name)
{
    char* address = nullptr;
    MODULE_INFO info;
    if (name.empty() || moduleSymbolFind(library, name.c_str(), &address) || moduleInfoGet(library, &info))
        return nullptr;
    // The unsigned subtraction checks both ends at once. With code at 0x1000 and size 0x200,
    // address 0x1100 gives 0x100 and passes, 0x1200 gives 0x200 and fails, and 0x0F00 wraps to a
    // huge number and fails.
    const bool isOwn = uintptr_t(address) - uintptr_t(info.textAddress) < info.textSize;
    return isOwn ? reinterpret_cast<ProviderProc>(address) : nullptr;
}

static MgErr AskForProc(ProviderProc provider, int32_t index, GMClassInfo* info)
{
    constexpr int32_t kRegisterEvent = 8, kFirstUnused = 6, kLastUnused = 7;
    AutoDSHandle<LStrHandle> answer;
    const MgErr err = CallLibrary([&] { return provider(index, answer.Slot()); });
    if (err == kLibraryFailedErr)
        DBG_REPORT(kDWarn, "External library called by Quormex caused an exception");
    // Without an answer the entry keeps its old value, and that counts as success. The provider is
    // also asked for indexes 6 and 7, but their answers are dropped.
    if (err || !answer || (index >= kFirstUnused && index <= kLastUnused))
        return err;
    (index == kRegisterEvent ? info->registerEvent : info->procs[ProcSelectionForFunction(index)]) = StdStringFromLStr(answer);
    return kNoErr;
}

// Collects the answers in a copy, so that info stays unchanged if a call fails halfway. Indexes 0
// to 14 are asked in order, except 13.
static MgErr AskForProcs(ProviderProc provider, GMClassInfo* info)
{
    constexpr int32_t kProcs = 15, kLoadProc = 13;
    GMClassInfo answers = *info;
    for (int32_t i = 0; i < kProcs; i++)
        if (i != kLoadProc)
            if (const MgErr err = AskForProc(provider, i, &answers))
                return err;
    *info = answers;
    return kNoErr;
}

MgErr GMRegisterClassFromFlatInfo(const TDROMId& id, int32_t callingConvention, const std::string& libraryFileName,
                                  const std::string& provider)
{
    GMClassInfo info{TDRUserDefinedDAZu(id), libraryFileName, {}, -1, callingConvention, false, {}, {}, libraryFileName};
    info.procs[kProcClassInfo] = provider;
    ExtLib_t* loaded = nullptr;
    // Stays the result if a condition below fails: the file name, the loading, the engine's own
    // handle or the provider.
    MgErr err = kNotFoundErr;
    // The data may come from anywhere, so they may only name libraries that are installed beside the engine.
    if (IsBareFileName(libraryFileName) && LoadExternalLib(ReplaceWildcard(libraryFileName).c_str(), &loaded) == kNoErr && loaded != gJQHandle)
        if (const ProviderProc proc = FindOwnProc(loaded, provider))
            err = AskForProcs(proc, &info);
    if (!err)
        err = GMRegisterClass(info);
    UnloadExternalLib(loaded);
    return err;
}

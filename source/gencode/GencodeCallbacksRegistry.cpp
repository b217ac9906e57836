#include "gencode/GencodeCallbacksRegistry.h"
#include "core/DebugStream.h"
#include "gencode/callbacks/LLVMGencodeCallbacks.h"
#include "gencode/callbacks/MathGencodeCallbacks.h"
#include "gencode/callbacks/PatchJQRTRefCallbacks.h"
#include <map>

namespace gencode {
#define GENCODE_DEFINE(name) namespace name { constinit ICallbackModule* gCallbacks = nullptr; }
GENCODE_MODULES(GENCODE_DEFINE)
#undef GENCODE_DEFINE
}  // namespace gencode

// Created on first use, because modules in other files register while static objects are still being
// constructed. All are registered before the first look-up.
static constinit std::map<int16_t, ICallbackModule*>* gCallbacksRegistry = nullptr;
static std::map<int16_t, ICallbackModule*>& CallbacksRegistry()
{
    if (!gCallbacksRegistry)
        gCallbacksRegistry = new std::map<int16_t, ICallbackModule*>;
    return *gCallbacksRegistry;
}

int32_t RegisterCallbackModule(ICallbackModule* moduleToKeep)
{
    ICallbackModule*& entry = CallbacksRegistry()[moduleToKeep->CategoryID()];
    if (entry)
        DBG_REPORT(kDPrintf, "Replaced callbacks for category ID " << moduleToKeep->CategoryID() << " (" << moduleToKeep->CategoryName() << ")");
    entry = moduleToKeep;
    return 0;
}

int32_t RegisterAllGencodeCallbacks()
{
    gencode::PatchJQRTRef::gCallbacks = PatchJQRTRefCallbacks::Instance();
    gencode::math::gCallbacks = MathGencodeCallbacks::Instance();
    gencode::llvm::gCallbacks = LLVMGencodeCallbacks::Instance();
#define GENCODE_LIST(name) gencode::name::gCallbacks,
    for (ICallbackModule* module : {GENCODE_MODULES(GENCODE_LIST)})
        if (int32_t err = module ? RegisterCallbackModule(module) : 0)
            return err;
#undef GENCODE_LIST
    return 0;
}

int32_t ResolveRTIndex(const RTIdx* index, void** routine)
{
    *routine = reinterpret_cast<void*>(NonExistantRoutine);
    int16_t category = int16_t(*index >> 16);
    const auto& registry = CallbacksRegistry();
    const auto found = registry.find(category);
    if (found == registry.end()) {
        DBG_REPORT(kDWarn, "No callbacks found for category " << category);
        return kArgErr;
    }
    RTRoutine callback = found->second->GetCallback(int16_t(*index));
    if (!callback) {
        DBG_REPORT(kDWarn, "Callback routine not found.");
        return kArgErr;
    }
    *routine = reinterpret_cast<void*>(callback);
    return kNoErr;
}

RTIdx FindRTIndexOfRoutine(RTRoutine routine)
{
    for (auto [category, module] : CallbacksRegistry())
        if (short n = module->FindCallback(routine); n >= 0)
            return MakeRTIdx(category, n);
    return kInvalidRTIdx;
}

int NonExistantRoutine()
{
    DBG_REPORT(kDPrintf, "Call to nonexistent Quormex routine!");
    DBG_REPORT(kDAbort, "Call to nonexistent Quormex routine");
    return 0;
}

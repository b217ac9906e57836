// One line for each method of applications that this engine has.
#pragma once
#include "server/methods/MethodCall.h"
#include "server/ThisApp.h"
#include <span>

struct AppMethodCall : MethodCall {
    AppMethodCall(ThisApp& target, int32_t count, JQObjParamRec* parameters, bool local, PStr text, MethAsyncRef** answersLater)
        : MethodCall(count, parameters, text), app(target), context(*target.GetContext()), isLocal(local), async(answersLater) {}

    ThisApp& app;
    JQContext& context;
    const bool isLocal;           // the caller is in this engine
    MethAsyncRef** const async;
};

struct AppMethod {
    int32_t id;
    MgErr (*call)(const AppMethodCall& call);  // these may throw
};

// Each by its ids.
std::span<const AppMethod> AppContextMethods();
std::span<const AppMethod> AppDataMethods();
std::span<const AppMethod> AppFileMethods();

void DisposeGlobalData();  // what clients have stored by name; for the end of the engine

// The tables of the methods of applications.
#pragma once
#include "server/members/Member.h"
#include "server/methods/MethodCall.h"
#include "server/ThisApp.h"

struct AppMethodCall : MethodCall {
    AppMethodCall(ThisApp& target, int32_t count, JQObjParamRec* parameters, bool local, PStr text, MethAsyncRef** answersLater)
        : MethodCall(count, parameters, text), app(target), context(*target.GetContext()), isLocal(local), async(answersLater) {}

    ThisApp& app;
    JQContext& context;
    const bool isLocal;           // the caller is in this engine
    MethAsyncRef** const async;
};

using AppMethod = Method<AppMethodCall>;

std::span<const AppMethod> AppContextMethods();
std::span<const AppMethod> AppDataMethods();
std::span<const AppMethod> AppFileMethods();

AppMethod FindAppMethod(uint32_t number);  // one that refuses, where there is none

void DisposeGlobalData();  // what clients have stored by name; for the end of the engine

// The tables of the methods of applications.
#pragma once
#include "server/members/Member.h"
#include "server/methods/MethodCall.h"
#include "server/ThisApp.h"

struct AppMethodCall : MethodCall {
    AppMethodCall(ThisApp& target, int32_t count, JQObjParamRec* parameters, bool local, const ConnInfo* from, PStr text, MethAsyncRef** answersLater)
        : MethodCall(count, parameters, text), app(target), context(*target.GetContext()), isLocal(local), connection(from), async(answersLater)
    {
    }
    // For a client who has to wait: his connection may end meanwhile, and the text that came with the call has gone.
    AppMethodCall(const AppMethodCall& call, PStr text)
        : MethodCall(call, text), app(call.app), context(call.context), isLocal(call.isLocal), connection(nullptr), async(nullptr)
    {
    }

    ThisApp& app;
    JQContext& context;
    const bool isLocal;           // the caller is in this engine
    const ConnInfo* const connection;  // his, if he isn't
    MethAsyncRef** const async;
};

using AppMethod = Method<AppMethodCall>;

std::span<const AppMethod> AppContextMethods();
std::span<const AppMethod> AppDataMethods();
std::span<const AppMethod> AppFileMethods();

AppMethod FindAppMethod(uint32_t number);  // one that refuses, where there is none

void DisposeGlobalData();  // what clients have stored by name; for the end of the engine

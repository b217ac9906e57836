// The tables of the methods of applications.
//
// Add a new row to the table of its subject, sorted by number. Numbers below 10000 without a row
// aren't free: they belong to systems in which programs are written. Clients know them, and are
// refused here.
#pragma once
#include "server/members/Member.h"
#include "server/methods/MethodCall.h"
#include "server/ThisApp.h"

struct AppMethodCall : MethodCall {
    AppMethodCall(ThisApp& target, const JQMethCallRec& call, MethodOutcome* outcome)
        : MethodCall(call, outcome), app(target), context(*target.GetContext()) {}

    ThisApp& app;
    JQContext& context;
};

using AppMethod = Method<AppMethodCall>;

std::span<const AppMethod> AppContextMethods();
std::span<const AppMethod> AppDataMethods();
std::span<const AppMethod> AppFileMethods();

AppMethod FindAppMethod(uint32_t method);  // if there is none, returns a method that refuses the call

void DisposeGlobalData();  // deletes the data that clients have stored by name; call at the end of the engine

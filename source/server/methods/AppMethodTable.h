// The tables of the methods of applications.
//
// A new row stands in the table of its subject, at the place of its number. Numbers below 10000 that have no row aren't free: clients know
// them from systems in which programs are written, and are refused here.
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

AppMethod FindAppMethod(uint32_t method);  // one that refuses, where there is none

void DisposeGlobalData();  // what clients have stored by name; for the end of the engine

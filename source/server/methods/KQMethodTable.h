// One line for each method of units that this engine has.
#pragma once
#include "server/KQRef.h"
#include "server/methods/MethodCall.h"
#include <span>

struct KQMethodCall : MethodCall {
    KQMethodCall(KQRef& target, Gexon& itsUnit, int32_t count, JQObjParamRec* parameters, PStr text, MethAsyncRef** answersLater)
        : MethodCall(count, parameters, text), ref(target), unit(itsUnit), async(answersLater) {}

    KQRef& ref;
    Gexon& unit;  // a clone where the reference runs one
    MethAsyncRef** const async;
};

struct KQMethod {
    int32_t id;
    MgErr (*call)(const KQMethodCall& call);  // these may throw
};

// Each by its ids.
std::span<const KQMethod> KQRunMethods();
std::span<const KQMethod> KQValueMethods();
std::span<const KQMethod> KQTagMethods();
std::span<const KQMethod> KQLinkMethods();

// The tables of the methods of units.
#pragma once
#include "server/members/Member.h"
#include "server/methods/MethodCall.h"
#include "server/refs/KQRef.h"

struct KQMethodCall : MethodCall {
    KQMethodCall(KQRef& target, Gexon& itsUnit, int32_t count, JQObjParamRec* parameters, PStr text, MethAsyncRef** answersLater)
        : MethodCall(count, parameters, text), ref(target), unit(itsUnit), async(answersLater) {}

    KQRef& ref;
    Gexon& unit;  // a clone where the reference runs one
    MethAsyncRef** const async;
};

using KQMethod = Method<KQMethodCall>;

std::span<const KQMethod> KQRunMethods();
std::span<const KQMethod> KQValueMethods();
std::span<const KQMethod> KQTagMethods();
std::span<const KQMethod> KQLinkMethods();

KQMethod FindKQMethod(uint32_t number);  // one that refuses, where there is none

// The tables of the methods of units.
//
// A new row stands in the table of its subject, at the place of its number. Numbers below 10000 that have no row aren't free: clients know
// them from systems in which programs are written, and are refused here.
#pragma once
#include "server/members/Member.h"
#include "server/methods/MethodCall.h"
#include "server/refs/KQRef.h"

struct KQMethodCall : MethodCall {
    KQMethodCall(KQRef& target, Gexon& itsUnit, const JQMethCallRec& call, MethodOutcome* outcome)
        : MethodCall(call, outcome), ref(target), unit(itsUnit) {}

    KQRef& ref;
    Gexon& unit;  // a clone where the reference runs one
};

using KQMethod = Method<KQMethodCall>;

std::span<const KQMethod> KQRunMethods();
std::span<const KQMethod> KQValueMethods();
std::span<const KQMethod> KQTagMethods();
std::span<const KQMethod> KQLinkMethods();

KQMethod FindKQMethod(uint32_t method);  // one that refuses, where there is none

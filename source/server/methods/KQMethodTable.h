// The tables of the methods of units.
//
// Add a new row to the table of its subject, sorted by number. Numbers below 10000 without a row
// aren't free: they belong to systems in which programs are written. Clients know them, and are
// refused here.
#pragma once
#include "server/members/Member.h"
#include "server/methods/MethodCall.h"
#include "server/refs/KQRef.h"

struct KQMethodCall : MethodCall {
    KQMethodCall(KQRef& target, Gexon& itsUnit, const JQMethCallRec& call, MethodOutcome* outcome)
        : MethodCall(call, outcome), ref(target), unit(itsUnit) {}

    KQRef& ref;
    Gexon& unit;  // a clone if the reference runs one
};

using KQMethod = Method<KQMethodCall>;

std::span<const KQMethod> KQRunMethods();
std::span<const KQMethod> KQValueMethods();
std::span<const KQMethod> KQTagMethods();
std::span<const KQMethod> KQLinkMethods();

KQMethod FindKQMethod(uint32_t method);  // if there is none, returns a method that refuses the call

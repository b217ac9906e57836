// What clients have a target do.
#pragma once
#include "server/members/Member.h"
#include "server/methods/MethodCall.h"

class JQTarget;

struct JQTargetMethodCall : MethodCall {
    JQTargetMethodCall(JQTarget& itsTarget, const JQMethCallRec& call, MethodOutcome* outcome) : MethodCall(call, outcome), target(itsTarget) {}

    JQTarget& target;
};
using JQTargetMethod = Method<JQTargetMethodCall>;

JQTargetMethod FindJQTargetMethod(uint32_t method);  // one that refuses, where there is none

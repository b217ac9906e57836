// The methods of a target.
#pragma once
#include "server/members/Member.h"
#include "server/methods/MethodCall.h"

class JQTarget;

struct JQTargetMethodCall : MethodCall {
    JQTargetMethodCall(JQTarget& itsTarget, const JQMethCallRec& call, MethodOutcome* outcome) : MethodCall(call, outcome), target(itsTarget) {}

    JQTarget& target;
};
using JQTargetMethod = Method<JQTargetMethodCall>;

JQTargetMethod FindJQTargetMethod(uint32_t method);  // if there is none, returns a method that refuses the call

// The properties of a target that clients can read.
#pragma once
#include "server/members/Member.h"

class JQTarget;
using JQTargetProperty = Property<const JQTarget&>;

JQTargetProperty FindJQTargetProperty(uint32_t property);  // if there is none, returns a property that refuses access

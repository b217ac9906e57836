// What clients read from a target.
#pragma once
#include "server/members/Member.h"

class JQTarget;
using JQTargetProperty = Property<const JQTarget&>;

JQTargetProperty FindJQTargetProperty(uint32_t property);  // one that refuses, where there is none

// The lists of member units in a class and in its library. The members have the same order in both.
#pragma once
#include <cstdint>

enum MemberList : int32_t { kDynamicMembers, kStaticMembers, kOtherMembers, kMemberLists, kAllMembers = kMemberLists };

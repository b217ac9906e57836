// The lists in which a class and its library keep their member units, both in the same order.
#pragma once
#include <cstdint>

enum MemberList : int32_t { kDynamicMembers, kStaticMembers, kOtherMembers, kMemberLists, kAllMembers = kMemberLists };

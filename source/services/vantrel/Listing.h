// What is in a file.
#pragma once
#include "core/Types.h"

using ListedGroup = LStrHandle;  // a name, or kVntAllGroups; null: a group without channels

// Instead of a group: everything. A null handle is a group without channels.
inline const LStrHandle kVntAllGroups = reinterpret_cast<LStrHandle>(intptr_t(-1));

// Of everything, groups gets the names of the groups, and contents a table with two rows: the group of each object, and its
// channel, which is empty for the group itself. Of a group, contents gets a list of its channels. Both may lack.
// contents: for one group an LStrArrayHandle*, for everything the place of an array of texts with two dimensions.
// groups: an LStrArrayHandle*.
MgErr VNTFileListContents(uint32_t refnum, OrNull<ListedGroup> group, OrNull<void*> groups, OrNull<void*> contents);

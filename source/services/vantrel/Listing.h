// Lists the groups and channels of a file.
#pragma once
#include "core/Types.h"

// Stands for all groups.
inline const LStrHandle kVntAllGroups = reinterpret_cast<LStrHandle>(intptr_t(-1));

// Lists the content of a file. For kVntAllGroups, `groups` (an LStrArrayHandle*) receives the names of the groups, and
// `contents` a table, an array of texts with two dimensions and two rows: the group of each object, and its channel, which
// is empty for the group itself. For one group, `contents` (an LStrArrayHandle*) receives the names of its channels. Both
// may be null.
MgErr VNTFileListContents(uint32_t refnum, OrNull<LStrHandle> group, OrNull<void*> groups, OrNull<void*> contents);

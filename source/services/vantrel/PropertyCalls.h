// Reads and sets the properties of a file, a group or a channel for programs.
#pragma once
#include "types/core/DSTM.h"

// If the value type is an array, returns all properties: `value` receives the values, and namesOrFound, an LStrArrayHandle*,
// the names. For a channel, the length and type of its values come first. If the type isn't an array, `value` receives the
// property called `name`, and namesOrFound, a uint8_t*, whether there is one of a suitable type. Both outputs may be null.
// Returns kVntNoObjectErr if the object doesn't exist.
MgErr VNTFileGetProperties(uint32_t refnum, OrNull<LStrHandle*> group, OrNull<LStrHandle*> channel, OrNull<void*> namesOrFound,
                           OrNull<void*> value, OrNull<LStrHandle> name, OrNull<const DSTM*> map, int32_t valueTypeIndex);

// Sets one property from a string and a value, or several from an array of names and an array of values. groupOut and
// channelOut receive the names of the object, and may be null.
MgErr VNTFileSetProperties(uint32_t refnum, OrNull<LStrHandle> group, OrNull<LStrHandle> channel, OrNull<LStrHandle*> groupOut,
                           OrNull<LStrHandle*> channelOut, OrNull<const void*> names, OrNull<const void*> values, OrNull<const DSTM*> map,
                           int32_t valuesTypeIndex, int32_t namesTypeIndex);

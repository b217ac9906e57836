// The properties of a file, of a group or of a channel, as programs read and set them.
#pragma once
#include "types/core/DSTM.h"

// Of an array type, names and values get all properties, with the length and the type of a channel's values first. Of any other
// type, value gets the property of that name, and names is a Boolean: whether there is one that fits. Both may lack.
// kVntNoObjectErr
// namesOrFound: for an array of values an LStrArrayHandle*, which gets all names; otherwise a uint8_t* that gets whether there is one.
MgErr VNTFileGetProperties(uint32_t refnum, OrNull<LStrHandle*> group, OrNull<LStrHandle*> channel, OrNull<void*> namesOrFound,
                           OrNull<void*> value, OrNull<LStrHandle> name, OrNull<const DSTM*> map, int32_t valueTypeIndex);

// The names are one string for one value, and a list for an array of values. What the object is called then goes to the last two
// strings, which may lack.
MgErr VNTFileSetProperties(uint32_t refnum, OrNull<LStrHandle> group, OrNull<LStrHandle> channel, OrNull<LStrHandle*> groupOut,
                           OrNull<LStrHandle*> channelOut, OrNull<const void*> names, OrNull<const void*> values, OrNull<const DSTM*> map,
                           int32_t valuesTypeIndex, int32_t namesTypeIndex);

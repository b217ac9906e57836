// Reads values from a file for programs: from one channel or several, as arrays, waveforms or a digital table.
#pragma once
#include "types/core/DSTM.h"

// The output's type determines what is read: an array or a waveform receives the first channel, a table or an array of
// waveforms all channels. Without names, these are the channels of the group; without a group, those of the file. `group`
// and namesOut receive the names of what was read. After an error the output is empty. All pointers except `map` may be
// null. Returns kVntAdvancedErr, kVntNothingErr, kVntOtherTypeErr, kVntTooLargeErr, and kVntPropertyTypeErr for a property
// of a waveform.
MgErr VNTFileRead(uint32_t refnum, OrNull<void*> output, OrNull<const DSTM*> map, int32_t outputTypeIndex, OrNull<LStrHandle*> group,
                  OrNull<const void*> names, OrNull<void*> namesOut, int32_t namesTypeIndex, int32_t unused, OrNull<const uint64_t*> offset,
                  OrNull<const uint64_t*> count, OrNull<uint8_t*> isEnd);

// What programs read from a file: the values of one channel or of several, as arrays, waveforms or a digital table.
#pragma once
#include "types/core/DSTM.h"

// The type of the output says what is wanted: an array or a waveform gets the first channel, a table or an array of waveforms all
// of them. Without names, those of the group; without a group, those of the file. What they are called then goes to group and
// namesOut. A failure empties the output; all addresses but the map's may lack. kVntAdvancedErr; kVntNothingErr;
// kVntOtherTypeErr; kVntTooLargeErr; kVntPropertyTypeErr for a waveform's property
MgErr VNTFileRead(uint32_t refnum, OrNull<void*> output, OrNull<const DSTM*> map, int32_t outputTypeIndex, OrNull<LStrHandle*> group,
                  OrNull<const void*> names, OrNull<void*> namesOut, int32_t namesTypeIndex, int32_t unused, OrNull<const uint64_t*> offset,
                  OrNull<const uint64_t*> count, OrNull<uint8_t*> isEnd);

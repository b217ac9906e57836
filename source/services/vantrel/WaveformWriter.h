// Appends the data of programs to a file: arrays, waveforms and digital tables.
#pragma once
#include "types/core/DSTM.h"

enum : int32_t { kVntInterleaved = 1 };  // one of the layouts: scan after scan; all others write channel after channel

// Writes all data, or nothing. `group` and namesOut receive the group and the names of the channels written; both may be
// null. Strings, waveforms and tables with transitions are always written channel after channel; if kVntInterleaved was
// asked for, kVntNotInterleavedErr is returned as a warning. Errors are kVntAdvancedErr, kVntChannelTypeErr,
// kVntDimensionsErr, and kVntPropertyTypeErr for an attribute of a waveform.
MgErr VNTFileWrite(uint32_t refnum, const void* data, OrNull<const DSTM*> map, int32_t dataTypeIndex, OrNull<const void*> names,
                   OrNull<void*> namesOut, int32_t namesTypeIndex, OrNull<LStrHandle*> group, int32_t layout);

// What programs append to a file: arrays, waveforms and digital tables.
#pragma once
#include "types/core/DSTM.h"

enum : int32_t { kVntInterleaved = 1 };  // of the layouts; all others are one channel after the other

// The group and the names of the channels that were written go to group and namesOut, which may lack. All is written, or nothing.
// kVntNotInterleavedErr: strings, waveforms and tables with transitions have been written in the other layout. kVntAdvancedErr,
// kVntChannelTypeErr, kVntDimensionsErr, kVntPropertyTypeErr for a waveform's attribute
// layout: 1: the channels are interleaved, one scan after the other. All others: one channel after the other.
MgErr VNTFileWrite(uint32_t refnum, const void* data, OrNull<const DSTM*> map, int32_t dataTypeIndex, OrNull<const void*> names,
                   OrNull<void*> namesOut, int32_t namesTypeIndex, OrNull<LStrHandle*> group, int32_t layout);

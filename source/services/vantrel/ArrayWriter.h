// Writes numbers, Booleans, times and strings into channels. All functions here throw, and need the module.
#pragma once
#include "services/vantrel/Names.h"
#include <vector>

// The group and the channels to which a program writes.
struct VantrelPlace {
    int32_t file;
    std::string group;  // empty for the default
    const void* names;  // of the channels; null for the defaults. See ChnNameFromArray
    TDR namesTD;
    std::string ownName = {};  // the name that a waveform has for its first channel; empty if none
    uint32_t ownIndex = 0;

    std::string ChannelPath(uint32_t index) const
    {
        return !ownName.empty() && index == ownIndex ? MakeVantrelObjPathWithDefaults(group, ownName)
                                                     : MakeVantrelChannelObjPath(group, names, index, namesTD);
    }
};

// These append values to channels, and the channels to *writtenInOut. They throw kVntChannelTypeErr.
void WriteVantrelChannel(const TDR& element, uint32_t count, const void* values, const std::string& objectPath, VntFile file,
                         std::vector<int32_t>* writtenInOut);
// Writes an array to one channel, or each row of a table to a channel of its own. Each of those channels gets a property
// with its row number, whose name a table requires. Throws kVntDimensionsErr.
void WriteVantrelArrayChannels(const TDR& arrayType, const void* array, const VantrelPlace& place, uint32_t firstNameIndex, const char* rowPropertyOrNone,
                               std::vector<int32_t>* writtenInOut);
// Writes each column to a channel, interleaved: the module receives one row after the other. A one-dimensional array is a
// single row. Strings aren't possible.
void WriteVantrelInterleaved(const TDR& arrayType, const void* array, const VantrelPlace& place, uint32_t firstNameIndex, const char* columnProperty,
                             std::vector<int32_t>* writtenInOut);

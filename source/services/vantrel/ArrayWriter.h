// Numbers, Booleans, times and strings on their way into channels. Everything here throws, and needs the module.
#pragma once
#include "services/vantrel/Names.h"
#include <vector>

// Where a program's data go.
struct VantrelPlace {
    int32_t file;
    std::string group;  // empty: the default
    const void* names;  // of the channels; null: the defaults. See ChnNameFromArray
    TDR namesTD;
    std::string ownName = {};  // that a waveform has for its first channel; empty: none
    uint32_t ownIndex = 0;

    std::string ChannelPath(uint32_t index) const
    {
        return !ownName.empty() && index == ownIndex ? MakeVantrelObjPathWithDefaults(group, ownName)
                                                     : MakeVantrelChannelObjPath(group, names, index, namesTD);
    }
};

// These append to the channels, and to the list of those written. kVntChannelTypeErr
void WriteVantrelChannel(const TDR& element, uint32_t count, const void* values, const std::string& objectPath, VntFile file,
                         std::vector<int32_t>* writtenInOut);
// A channel for an array, and one for each row of a table, which gets its number as that property. kVntDimensionsErr
void WriteVantrelArrayChannels(const TDR& arrayType, const void* array, const VantrelPlace& place, uint32_t firstNameIndex, const char* rowPropertyOrNone,
                               std::vector<int32_t>* writtenInOut);  // a table needs the property
// A channel for each column, of which the module gets one value after the other: an array is a single row. No strings.
void WriteVantrelInterleaved(const TDR& arrayType, const void* array, const VantrelPlace& place, uint32_t firstNameIndex, const char* columnProperty,
                             std::vector<int32_t>* writtenInOut);

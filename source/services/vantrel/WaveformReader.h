// Channels read as waveforms and as digital tables. Everything here throws, and needs the module.
#pragma once
#include "services/vantrel/ReadTargets.h"

// From one channel, a digital waveform also from those behind it. What the channel doesn't say stays; attributes are replaced.
void ReadVantrelWaveform(VntFile file, VntObject object, const TDR& type, void* waveform, const VantrelRange& range, VantrelReadTargets* targets,
                         bool* isEndInOut);
// A column for each channel from that one on. If it holds transitions, they are the table's.
void ReadVantrelDigitalTable(VntFile file, VntObject object, const TDR& type, void* table, const VantrelRange& range, VantrelReadTargets* targets,
                             bool* isEndInOut);

// Reads channels as waveforms and digital tables. All functions here throw, and need the module.
#pragma once
#include "services/vantrel/ReadTargets.h"

// Reads a waveform from one channel; a digital waveform also uses the channels after it. Fields that the channel doesn't
// describe are unchanged; attributes are replaced.
void ReadVantrelWaveform(VntFile file, VntObject object, const TDR& type, void* waveform, const VantrelRange& range, VantrelReadTargets* targets,
                         bool* isEndInOut);
// Reads a table with one column for each channel, starting with the given one. If that channel holds transitions, the table
// gets them.
void ReadVantrelDigitalTable(VntFile file, VntObject object, const TDR& type, void* table, const VantrelRange& range, VantrelReadTargets* targets,
                             bool* isEndInOut);

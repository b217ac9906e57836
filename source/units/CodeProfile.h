// The profile of a unit's nodes, for clients. The unit must have been compiled for profiling. Don't call while it runs,
// or old and new values mix.
#pragma once
#include "components/Forward.h"
#include "core/Types.h"

struct GencodeProfileSettings;

// These return kArgErr if the unit or data space is null, or has no profile.
[[nodiscard]] MgErr GetGencodeProfileSettings(const Gexon* profiledUnit, GencodeProfileSettings* settings);
[[nodiscard]] MgErr SetGencodeProfileSettings(Gexon* profiledUnit, const GencodeProfileSettings* settings);
[[nodiscard]] MgErr ResetGencodeProfileResults(DataSpace* dataSpace);
// Returns an array of GetGeneratedCodeProfileKQServerResultTD, with one element for each profiled node.
[[nodiscard]] MgErr GetGencodeProfileResults(DataSpace* dataSpace, UHandle* results);

// What clients ask about the nodes of a unit that was compiled for measuring. Not while it runs, or values mix.
#pragma once
#include "components/Forward.h"
#include "core/Types.h"

struct GencodeProfileSettings;

// kArgErr: nothing to look at, or the unit has no record.
[[nodiscard]] MgErr GetGencodeProfileSettings(const Gexon* profiledUnit, GencodeProfileSettings* settings);
[[nodiscard]] MgErr SetGencodeProfileSettings(Gexon* profiledUnit, const GencodeProfileSettings* settings);
[[nodiscard]] MgErr ResetGencodeProfileResults(DataSpace* dataSpace);
// An array of GetGeneratedCodeProfileKQServerResultTD, with an element for each node that is measured.
[[nodiscard]] MgErr GetGencodeProfileResults(DataSpace* dataSpace, UHandle* results);

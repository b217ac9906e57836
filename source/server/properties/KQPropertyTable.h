// The tables of the properties of units, and functions that they share.
//
// Add a new row to the table of its subject, sorted by number. Numbers below 10000 without a row
// aren't free: they belong to systems in which programs are written. Clients know them, and are
// refused here.
#pragma once
#include "server/members/Member.h"
#include "server/refs/KQRef.h"
#include "units/Gexon.h"

using KQProperty = Property<KQRef&, Gexon&>;

std::span<const KQProperty> KQInfoProperties();
std::span<const KQProperty> KQFlagProperties();

// Writes the connector pane to conPaneData, a value of the type that GetConPaneDataTD returns.
// Handles that the value already contains are reused. Throws.
void PutConPaneData(const TDR& pane, void* conPaneData);
std::vector<int16_t> FlatWords(const TDR& type);  // returns the type in its flat form
// Converts the flat form back to a type. Returns null if there is none.
TDR TypeOfWords(OrNull<const UHandle> flatWords, OrNull<JQContext*> context);
// Computes a checksum that is equal for types that callers may treat as equal. oldForm gives the
// checksum that peers before version 8 use.
[[nodiscard]] MgErr ComputeTDCRC(const TDR& type, uint32_t* crc, bool oldForm);

// Whether clients have asked to keep the unit in memory.
bool IsKeptInMemory(const Gexon* unit);
void KeepInMemory(Gexon* unit, bool keeps);

// Returns what the nodes of a unit cost in time, if the unit was compiled for that measurement, and
// how it is measured. *results is of the type GetGeneratedCodeProfileKQServerResultTD. Throws.
void PutProfileResults(const Gexon& unit, UHandle* results);
void ResetProfileResults(OrNull<DSHeader*> header);

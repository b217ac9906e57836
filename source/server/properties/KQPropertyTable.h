// The tables of the properties of units, and what their functions share.
//
// A new row stands in the table of its subject, at the place of its number. Numbers below 10000 that have no row aren't free: clients know
// them from systems in which programs are written, and are refused here.
#pragma once
#include "server/members/Member.h"
#include "server/refs/KQRef.h"
#include "units/Gexon.h"

using KQProperty = Property<KQRef&, Gexon&>;

std::span<const KQProperty> KQInfoProperties();
std::span<const KQProperty> KQFlagProperties();

// The connector pane, as the type GetConPaneDataTD has it. Throws.
// conPaneData: a value of the type that GetConPaneDataTD gives. What it holds before the call is used again.
void PutConPaneData(const TDR& pane, void* conPaneData);
std::vector<int16_t> FlatWords(const TDR& type);  // the type in its flat form
TDR TypeOfWords(OrNull<const UHandle> flatWords, OrNull<JQContext*> context);  // back from there; null: none
// A number that tells whether two types are equal for callers. The old form is that of peers before version 8.
[[nodiscard]] MgErr ComputeTDCRC(const TDR& type, uint32_t* crc, bool oldForm);

// Whether clients keep the unit in memory.
bool IsKeptInMemory(const Gexon* unit);
void KeepInMemory(Gexon* unit, bool keeps);

// What the nodes of a unit that was compiled for it have cost, and how it is measured. The results' type is
// GetGeneratedCodeProfileKQServerResultTD. Throws.
void PutProfileResults(const Gexon& unit, UHandle* results);  // of the type GetGeneratedCodeProfileKQServerResultTD
void ResetProfileResults(OrNull<DSHeader*> header);

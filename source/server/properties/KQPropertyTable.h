// One line for each property of units that is more than a flag. A line without a reader or a writer answers as KQProperties.cpp
// lists it.
#pragma once
#include "server/KQRef.h"
#include "server/properties/ValueCell.h"
#include "units/Gexon.h"
#include <span>

struct KQProperty {
    uint32_t id;
    void (*read)(KQRef& ref, Gexon& unit, ValueCell value);
    void (*write)(KQRef& ref, Gexon& unit, ValueCell value) = nullptr;  // these throw JQExcept with the error
};

std::span<const KQProperty> KQProperties();

// False: that property is no flag, or can't be written.
bool ReadKQFlag(const Gexon* unit, uint32_t id, bool* value);
bool WriteKQFlag(Gexon* unit, uint32_t id, bool value, MgErr* err);

// The connector pane, as the type GetConPaneDataTD has it. Throws.
void PutConPaneData(const TDR& pane, void* data);
std::vector<int16_t> FlatWords(const TDR& type);  // the type in its flat form
TDR TypeOfWords(const UHandle words, JQContext* context);  // back from there; null: none
// A number that tells whether two types are equal. The old form is that of peers before version 8.
[[nodiscard]] MgErr ComputeTDCRC(const TDR& type, uint32_t* crc, bool oldForm);

// Whether clients keep the unit in memory.
bool IsKeptInMemory(const Gexon* unit);
void KeepInMemory(Gexon* unit, bool keeps);

// What the nodes of a unit that was compiled for it have cost, and how it is measured. The results' type is
// GetGeneratedCodeProfileKQServerResultTD. Throws.
void PutProfileResults(const Gexon& unit, UHandle* results);
void ResetProfileResults(DSHeader* header);

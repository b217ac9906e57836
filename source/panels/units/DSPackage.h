// The panel values of a unit's data space in one block, as units are sent with it:
//
//   count           of panel elements, then for each
//   index           in order
//   length          of the value
//   value           as RTTransferDataWriter writes it
//
// All numbers are big-endian. Main thread.
#pragma once
#include "exec/charts/StripChart.h"
#include <span>

// *out is null when there is nothing to send: the unit has no panel, or, where only that matters, all its values are the
// defaults. Else it is a new handle. kMemErr.
[[nodiscard]] MgErr PackageDSData(Gexon* unit, bool onlyIfNotDefault, UHandle* out);

// Puts the values of a package into the data space. Direct: onto the panel, too; else only where the code takes them from.
// kFailureErr, reported: the package doesn't fit the data space, or breaks off. Elements before the wrong one have changed.
[[nodiscard]] MgErr UnpackDSData(OrNull<DataSpace*> dataSpace, std::span<const uint8_t> package, bool direct);

// A value that a remote panel has set. Behind so many records of 12 bytes, which nobody needs here, come the value's bytes. What
// is no such value, element or data space changes nothing, and who has sent it is told what the element shows.
struct PanelUpdate {
    int32_t element;
    uint32_t length;
    uint32_t recordCount;
};
void FinishUserUpdateDCODisplay(OrNull<DataSpace*> dataSpace, const PanelUpdate& update, std::span<const uint8_t> payload);

// The charts of a panel element. None, reported: it has none.
std::span<ChartEntry> FindDCOExtraData(DSHeader* header, int32_t element);

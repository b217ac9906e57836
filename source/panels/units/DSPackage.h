// The panel values of a unit's data space in one block, as they are sent with the unit:
//
//   count           number of panel elements; then for each element:
//   index           in increasing order
//   length          length of the value
//   value           as written by RTTransferDataWriter
//
// All numbers are big-endian. Main thread only.
#pragma once
#include "exec/charts/StripChart.h"
#include <span>

// Makes a new handle with the values. *out is null if there is nothing to send: the unit has no panel or, with onlyIfNotDefault, all
// values are the defaults. Returns kMemErr.
[[nodiscard]] MgErr PackageDSData(Gexon* unit, bool onlyIfNotDefault, UHandle* out);

// Copies the values of a package into the data space. With `direct` they are also shown on the panel; else they are only stored where
// the code reads them. Returns kFailureErr, and reports it, if the package is incomplete or doesn't match the data space. Elements
// before the faulty one have then been changed.
[[nodiscard]] MgErr UnpackDSData(OrNull<DataSpace*> dataSpace, std::span<const uint8_t> package, bool direct);

// A value that a remote panel has set. In the message it follows `recordCount` records of 12 bytes, which are ignored. If the value,
// the element or the data space isn't valid, nothing changes, and the sender is told what the element shows.
struct PanelUpdate {
    int32_t element;
    uint32_t length;
    uint32_t recordCount;
};
void FinishUserUpdateDCODisplay(OrNull<DataSpace*> dataSpace, const PanelUpdate& update, std::span<const uint8_t> payload);

// Returns the charts of a panel element. If it has none, that is reported, and the result is empty.
std::span<ChartEntry> FindDCOExtraData(DSHeader* header, int32_t element);

// The part of a unit's data that belongs to its panel.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDR.h"
#include <span>

// Call when the unit has become idle. Frees the memory of the panel's values, and any memory that
// the unit's own data can give back; the panel requests its values again when it needs them.
// Returns the number of bytes freed; 0 for null.
int32_t ShrinkFPDCOData(OrNull<DataSpace*> dataSpace);
// Call on the main thread before the panel is shown for the first time, so that running code can
// pass on new values. Returns kMemErr if memory is exhausted.
[[nodiscard]] MgErr EnsureUpdateQueue(DSHeader* header);
// Updates how much the panel wants to be notified of this element.
void ApplyFPDCODisplayValMasks(DataSpace* dataSpace, int32_t element);
// Passes a value that the code has written to the panel. Returns whether the panel wants to be
// notified.
bool RefreshDCOFromOperateData(DSHeader* header, int32_t element);

// The value that the panel shows for an element. Use on the main thread.
struct OperateValue {
    TDR type;
    void* datum = nullptr;
    explicit operator bool() const { return type && datum; }
};
OperateValue OperateValueOf(OrNull<DSHeader*> header, int32_t element);  // empty if there is no such element, or if it has no value
// Lets the panel show *value, which must be complete, so that the panel never shows half a value when memory is
// exhausted. *value may hold the former value afterwards.
[[nodiscard]] MgErr SwapOperateValue(DSHeader* header, int32_t element, void* value);

// Tells where an element's data lie in the data space and what type they have. Each output may be
// null. Returns kArgErr and reports it if there is no such element.
CPP_API [[nodiscard]] MgErr GetFPDCOInfo(DSHeader* header, int32_t element, OrNull<int32_t*> offset, OrNull<TDR*> type, OrNull<bool*> isChartInOut);

// Makes a flattened value from a remote panel the element's value, for the running code and for all
// other panels. Null bytes mean that the operate value has already been changed. Returns
// kFlattenedDataErr and changes nothing if the bytes aren't a value of the element's type.
[[nodiscard]] MgErr UpdateDCOFromOperateBuffer(DSHeader* header, int32_t element, OrNull<const void*> bytes, uint32_t size);
// Call after changing the operate value directly. After an error the code keeps its old value, and
// the panel shows that value again.
[[nodiscard]] MgErr DCOOperateValueChanged(DSHeader* header, int32_t element, bool updateRemotePanel);
// Sends the code's value to all panels, including one that has just set another value which was
// refused.
void ShowWhatTheCodeHas(DSHeader* header, int32_t element);
// Calls ShowWhatTheCodeHas if a panel has set an enumeration to a number beyond its last item,
// which was then replaced by the last item.
void ShowWhatBecameOf(DSHeader* header, int32_t element, std::span<const uint8_t> flatValue);
// Call when the panel couldn't take over the code's value, with the error. Returns true if memory
// was exhausted; the main loop then tries again.
bool IsShownLater(DSHeader* header, int32_t element, MgErr err);

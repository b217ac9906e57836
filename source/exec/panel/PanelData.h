// The panel's side of a unit's data.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDR.h"
#include <algorithm>
#include <span>

// Gives back what the panel's values hold, and what the unit's own data may give back, once the unit is idle: the panel
// asks for them again. The bytes; null has none.
int32_t ShrinkFPDCOData(OrNull<DataSpace*> dataSpace);
// Before anybody shows the panel: from now on the code can have values shown. kMemErr. Main thread
[[nodiscard]] MgErr EnsureUpdateQueue(DSHeader* header);
// How much the panel wants to hear of one element.
void ApplyFPDCODisplayValMasks(DataSpace* dataSpace, int32_t element);
// Hands a value that the code has written to the panel. Whether the panel wants to be told.
bool RefreshDCOFromOperateData(DSHeader* header, int32_t element);

// What the panel shows of an element. Main thread.
struct OperateValue {
    TDR type;
    void* datum = nullptr;
    explicit operator bool() const { return type && datum; }
    // What is to be shown is made aside, or half a value would be when memory is short. The other one gets what was shown.
    void Swap(void* value) const
    {
        uint8_t* const shown = static_cast<uint8_t*>(datum);
        std::swap_ranges(shown, shown + type.DataSize(), static_cast<uint8_t*>(value));
    }
};
OperateValue OperateValueOf(OrNull<DSHeader*> header, int32_t element);  // none: there is no such element, or it has no value

// Where an element's data lie in the data space and what they are; each may be null. kArgErr, reported: there is no
// such entry.
OUTSIDE_API [[nodiscard]] MgErr GetFPDCOInfo(DSHeader* header, int32_t element, OrNull<int32_t*> offset, OrNull<TDR*> type, OrNull<bool*> isChartInOut);

// A flattened value from a remote panel becomes the element's value, for the code and for whoever else shows it. Without
// bytes, the operate value has been changed already. Bytes that are no such value change nothing: kFlattenedDataErr.
[[nodiscard]] MgErr UpdateDCOFromOperateBuffer(DSHeader* header, int32_t element, OrNull<const void*> bytes, uint32_t size);
// After a change of the operate value by other means. On an error the code keeps what it has, and the panel shows that again.
[[nodiscard]] MgErr DCOOperateValueChanged(DSHeader* header, int32_t element, bool updateRemotePanel);
// For everybody, also for who has just set another value, which wasn't taken.
void ShowWhatTheCodeHas(DSHeader* header, int32_t element);
// The same, if somebody has set a number beyond the items of an enumeration, which became the last one.
void ShowWhatBecameOf(DSHeader* header, int32_t element, std::span<const uint8_t> flatValue);
// Why the panel's side couldn't take over what the code has. True: there was no memory, and the main loop tries again.
bool IsShownLater(DSHeader* header, int32_t element, MgErr err);

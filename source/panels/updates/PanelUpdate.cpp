/*
 * Brings new values of a unit's elements to its panel and reports them to viewers. RefreshFPDCOs
 * picks the elements, and ProcessUpdateDCOVal handles one of them: TakeOver transfers the value
 * and then updates the charts, and after that the change is announced, first on this machine and
 * then to others. If the transfer has to wait, neither charts nor viewers hear of the value yet.
 */
#include "panels/updates/PanelUpdate.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "exec/charts/ChartHistory.h"
#include "exec/charts/ChartTransfer.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/notices/KQNotifications.h"
#include "exec/panel/DCOCopy.h"
#include "exec/panel/DCOTransfer.h"
#include "exec/panel/PanelData.h"
#include "panels/updates/MirrorNotices.h"
#include "units/Gexon.h"

static bool KeepsOldValues()
{
    // Read once, at the first call; later changes to the two settings have no effect until the
    // process is restarted.
    static const bool keeps = ReadSetting("useOldData") && ReadSetting("useOldDataOnArrays");
    return keeps;
}

static void UpdateCharts(DSHeader* header, int32_t element)
{
    if (!(DSFPElement(header, element)->displayFlags & kFPDCOHasCharts))
        return;
    ChartGroup* const group = FindChartGroup(header, element);
    // The element's flag promises charts, so a missing group is reported, unlike an element
    // without the flag.
    if (!group) {
        DBG_REPORT(kDWarn, "dcoIndex out of range in UpdateChartHistoryRecord()");
        return;
    }
    for (int32_t i = 0; i < group->count; i++) {
        const ChartEntry& entry = group->Entries()[i];
        StripChart* const chart = ChartAt(header, entry.offset);
        if (!chart)
            continue;
        // The entry describes the history as an array, whose element type is the type of one
        // point.
        const TDR pointType = ArrayTDRFromHistoryTMI(header->typeMap, entry.tmi).GetEltTD();
        // An error concerns this chart alone, so the loop goes on with the others.
        if (const MgErr err = UpdateChartHistory(chart, pointType, {nullptr, 0, header->unit, element, i}))
            DBG_REPORT(kDWarn, "a chart has lost points: " << err);
    }
}

// Takes over the element's new value for the panel. Returns false if memory is short; the value is then shown later.
static bool TakeOver(DSHeader* header, int32_t element, const OperateValue& value)
{
    if (KeepsOldValues())
        if (void* const old = header->unit->m_fpData.GetOldDataPtr(element))
            (void)CopyDCOValue(header, DSFPElement(header, element), value.datum, old);  // if memory is short, the older value is kept
    // Comes before the charts: if the value is to be shown later, their waiting points stay
    // untouched and can be handled with it.
    if (IsShownLater(header, element, ReadDCOTransferData(header, element, value.datum, kTransferPanel, nullptr, nullptr)))
        return false;
    UpdateCharts(header, element);
    return true;
}

void ProcessUpdateDCOVal(DSHeader* header, int32_t element, Bool32 notify)
{
    if (!DSFPElement(header, element)) {
        DBG_REPORT(kDWarn, (DSFPElements(header) ? "FPDCO index out of table range" : "No FPDCOTable Entry"));
        return;
    }
    const OperateValue value = OperateValueOf(header, element);
    if (!value)
        return;
    // The order of the two tests matters: the panel takes over the value even if nobody is to be
    // notified.
    if (!TakeOver(header, element, value) || !notify)
        return;
    Notify_DCOExecValueChanged(header->unit, uint32_t(element), false, 0);
    TellOfExecValue(header->unit, element, 0);
}

// Returns whether charts have points that the panel hasn't been told of. Points can arrive without a new value, if the value is equal to
// the last one.
static bool HasNewPoints(DSHeader* header, int32_t element)
{
    // Without charts the group is null, and the loop below doesn't start.
    ChartGroup* const group = DSFPElement(header, element)->displayFlags & kFPDCOHasCharts ? FindChartGroup(header, element) : nullptr;
    for (int32_t i = 0; group && i < group->count; i++) {
        StripChart* const chart = ChartAt(header, group->Entries()[i].offset);
        if (!chart)
            continue;
        // Held for one chart at a time, since code that is running may be adding points to it.
        const ThMutexHolder lock(chart->lock);
        if (chart->update.total)
            return true;
    }
    return false;
}

static bool HasNews(DSHeader* header, int32_t element)
{
    // The cheap look at the status comes first; charts are locked and searched only if no transfer
    // data is waiting.
    return DSFPStatus(header, DSFPElement(header, element))->hasTransferData || HasNewPoints(header, element);
}

void RefreshFPDCOs(OrNull<DataSpace*> dataSpace, bool notify, Refreshed elements)
{
    DSHeader* const header = dataSpace ? dataSpace->Header() : nullptr;
    // Without a data space the loop doesn't run. Missing elements are skipped here, because
    // ProcessUpdateDCOVal would report each as an error. With kAll, HasNews isn't asked.
    for (int32_t i = 0; header && i < header->fpElementCount; i++)
        if (DSFPElement(header, i) && (elements == Refreshed::kAll || HasNews(header, i)))
            ProcessUpdateDCOVal(header, i, notify);
}

#include "panels/units/DSPackage.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "data/space/CompareData.h"
#include "data/space/FlatBuffer.h"
#include "data/space/FlatString.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/DCOTransfer.h"
#include "exec/panel/PanelData.h"
#include "exec/panel/PanelValueCopy.h"
#include "exec/panel/RTTransfer.h"
#include "exec/panel/ShownRefs.h"
#include "units/Gexon.h"
#include "units/testset/TestSet.h"
#include <algorithm>
#include <cstring>

static constexpr int32_t kPackageMode = 0x2000;
static constexpr uint32_t kWord = sizeof(uint32_t);

std::span<ChartEntry> FindDCOExtraData(DSHeader* header, int32_t element)
{
    if (ChartGroup* const group = FindChartGroup(header, element))
        return {group->Entries(), size_t(group->count)};
    DBG_REPORT(kDWarn, "dcoIdx out of bounds");
    return {};
}

// -- Writing

namespace {

struct PanelValue {
    FPDCOData* data;
    uint32_t size;  // number of bytes in the package
};

bool IsDefault(DSHeader* header, int32_t index, const PanelValue& value)
{
    constexpr uint32_t kWorthComparing = 1023;
    const void *const operate = value.data->Operate(), *const standard = value.data->Default();
    if (!operate || !standard)
        return true;
    const FPDCOInfoTableEntry* const element = DSFPElement(header, index);
    const bool isFlat = element && element->isFlat;
    const bool equal = isFlat ? std::memcmp(operate, standard, uint32_t(value.data->Type().DataSize())) == 0
                              : value.size <= kWorthComparing && CompareDataTDR(value.data->Type(), operate, standard) == 0;
    if (!equal)
        DBG_REPORT(kDPrintf, (isFlat ? "FLAT" : "NON FLAT") << " dcoIdx = " << DbgFmtHex(uint32_t(index)) << " on " << header->unit
                                                            << ": op is not default");
    return equal;
}

std::vector<PanelValue> MeasureValues(DSHeader* header)
{
    std::vector<PanelValue> values;
    for (int32_t i = 0; i < header->fpElementCount; i++) {
        FPDCOData* const data = header->unit->m_fpData.GetData(i);
        if (!data || !data->Type()) {
            DBG_REPORT(kDWarn, "Bad cluster");
            break;
        }
        values.push_back({data, RTTransferFlatSize(data->Type(), data->Operate(), kPackageMode, header)});
    }
    return values;
}

bool AllDefaults(DSHeader* header, const std::vector<PanelValue>& values)
{
    for (uint32_t i = 0; i < values.size(); i++)
        if (!IsDefault(header, int32_t(i), values[i]))
            return false;
    DBG_REPORT(kDPrintf, header->unit << " All operate data same as defaults");
    return true;
}

void WriteValues(DSHeader* header, const std::vector<PanelValue>& values, OrNull<uint8_t*> at, const uint8_t* end)
{
    WriteBE32(at, uint32_t(header->fpElementCount));
    at += kWord;
    for (uint32_t i = 0; i < values.size(); i++) {
        WriteBE32(at, i);
        WriteBE32(at + kWord, values[i].size);
        at += 2 * kWord;
        FPDCOData* const data = values[i].data;
        at = RTTransferFlattenToBuffer(at, uint32_t(end - at), data->Type(), data->Operate(), kPackageMode, header);
        if (!at) {
            DBG_REPORT(kDAbort, "Error flattening DS data");
            return;
        }
    }
}

}  // namespace

MgErr PackageDSData(Gexon* unit, bool onlyIfNotDefault, UHandle* out)
{
    *out = nullptr;
    DataSpace* const dataSpace = unit->m_execution.dataBlock;
    DSHeader* const header = dataSpace ? dataSpace->Header() : nullptr;
    if (!header || header->fpElementCount <= 0 || !header->fpHeapStatus)
        return kNoErr;
    if (!DSFPElements(header)) {
        DBG_REPORT(kDWarn, "missing fpdcoTable");
        return kNoErr;
    }
    return CodeOf([&]() -> MgErr {
        const std::vector<PanelValue> values = MeasureValues(header);
        if (onlyIfNotDefault && AllDefaults(header, values))
            return kNoErr;
        uint64_t total = kWord;
        for (const PanelValue& value : values)
            total += 2 * kWord + value.size;
        *out = total > INT32_MAX ? nullptr : DSNewHClr(uint32_t(total));
        if (!*out)
            return kMemErr;
        WriteValues(header, values, **out, **out + total);
        return kNoErr;
    });
}

// -- Reading

static MgErr ReadValue(DSHeader* header, int32_t index, const OperateValue& value, std::span<const uint8_t> bytes, bool direct)
{
    const PanelValueCopy received(DSFPElement(header, index), value.type);
    if (!received.GetData())
        return kMemErr;
    MgErr err = kNoErr;
    ShownRefs refs(value);
    (void)UnflattenDataFromBuffer(bytes.data(), uint32_t(bytes.size()), value.type, received.GetData(), DSGetKQContext(header), &err,
                                  kFlatDataVersion, GetNonSwappingEndianizer(), 0, nullptr, &refs);
    if (err)
        return err;
    if (!direct)
        return WriteDCOTransferData(header, index, received.GetData(), kTransferAlways, nullptr, nullptr, 0);
    return SwapOperateValue(header, index, received.GetData());
}

static MgErr ReadValues(DSHeader* header, std::span<const uint8_t> package, bool direct)
{
    for (int32_t i = 0; i < header->fpElementCount; i++) {
        if (package.size() < 2 * kWord)
            return kCorruptErr;
        if (int32_t(ReadBE32(package.data())) != i) {
            DBG_REPORT(kDWarn, "dcoIndex mismatch");
            return kFailureErr;
        }
        const uint32_t length = ReadBE32(package.data() + kWord);
        package = package.subspan(2 * kWord);
        if (length > package.size())
            return kCorruptErr;
        const OperateValue value = OperateValueOf(header, i);
        if (length && value && value.type.DataSize())
            if (const MgErr err = ReadValue(header, i, value, package.first(length), direct))
                return err;
        if (direct && value)
            OrThrow(DCOOperateValueChanged(header, i, true));
        package = package.subspan(length);
    }
    return kNoErr;
}

MgErr UnpackDSData(OrNull<DataSpace*> dataSpace, std::span<const uint8_t> package, bool direct)
{
    DSHeader* const header = dataSpace ? dataSpace->Header() : nullptr;
    if (package.empty())
        return kNoErr;
    if (!header || package.size() < kWord || int32_t(ReadBE32(package.data())) != header->fpElementCount) {
        DBG_REPORT(kDWarn, "NDCOs doesn't match");
        return kFailureErr;
    }
    const MgErr err = CodeOf([&] { return ReadValues(header, package.subspan(kWord), direct); });
    if (err && err != kFailureErr)
        DBG_REPORT(kDWarn, "Bad packet");
    return err ? kFailureErr : kNoErr;
}

void FinishUserUpdateDCODisplay(OrNull<DataSpace*> dataSpace, const PanelUpdate& update, std::span<const uint8_t> payload)
{
    constexpr uint64_t kRecord = 12;
    const OperateValue value = IsLiveDataSpace(dataSpace) ? OperateValueOf(dataSpace->Header(), update.element) : OperateValue();
    const uint64_t start = kRecord * update.recordCount;
    if (!value)
        return;
    const auto read = [&] { return ReadValue(dataSpace->Header(), update.element, value, payload.subspan(start, update.length), true); };
    if (start + update.length > payload.size() || CodeOf(read))
        return ShowWhatTheCodeHas(dataSpace->Header(), update.element);
    if (update.recordCount)
        DBG_REPORT(kDPrintf, "FinishUserUpdateDCODisplay: unused DCO extra data?");
    // If the value has changed, the user who set it already sees the right one.
    if (!DCOOperateValueChanged(dataSpace->Header(), update.element, true))
        ShowWhatBecameOf(dataSpace->Header(), update.element, payload.subspan(start, update.length));
}

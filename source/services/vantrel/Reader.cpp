#include "services/vantrel/Reader.h"
#include "services/vantrel/CallFrame.h"
#include "services/vantrel/Names.h"
#include "services/vantrel/WaveformFields.h"
#include "services/vantrel/WaveformReader.h"
#include "types/core/TypeAt.h"

// -- Which channels

static void AddFilter(const std::string& text, VntFilterMode mode, int32_t file) { gVantrel.VntFileBufFilterAddA(text.c_str(), mode, file); }

static void SelectGroup(const std::string& group, int32_t file)
{
    if (!group.empty())
        gVantrel.VntFileBufIteratorSet(0, nullptr, file);
    gVantrel.VntFileBufIteratorSet(1, group.empty() ? nullptr : MakeVantrelObjPath(group, "").c_str(), file);
}

static void SelectNamed(const std::string& group, const std::vector<std::string>& channels, int32_t file)
{
    for (const std::string& channel : channels)
        if (!channel.empty())
            AddFilter(group.empty() ? channel : MakeVantrelObjPath(group, channel), group.empty() ? kVntChannelNamed : kVntThisPath, file);
    VntText path;
    if (group.empty())
        gVantrel.VntFileBufIteratorGroupPathGet(path.Slot(), file);
    AddFilter(group.empty() ? std::string(path.Get() ? path.Get() : "") : MakeVantrelObjPath(group, ""), kVntThisPath, file);
}

static void Select(const std::string& group, const std::vector<std::string>& channels, int32_t file)
{
    SelectGroup(group, file);
    gVantrel.VntFileBufFilterClear(file);
    const bool areNamed = !channels.empty() && !channels.front().empty();
    if (areNamed)
        SelectNamed(group, channels, file);
    else if (!group.empty())
        AddFilter(group, kVntGroupNamed, file);
    if (areNamed || !group.empty())
        AddFilter(MakeVantrelObjPath("", ""), kVntThisPath, file);
}

// -- Types that the values are read as

static bool IsPlain(const TDR& element) { return element.IsNumeric() || element.IsTimestamp() || element.IsBool() || element.IsStringOnly(); }

static bool WantsOneChannel(const TDR& type)
{
    const TDRArray array(type);
    return type.IsAnalogWaveform() || (array.GetNumDims() == 1 && IsPlain(array.GetEltTD()));
}

static void ReadWaveforms(int32_t file, const std::vector<int32_t>& channels, const TDRArray& type, void* array, const VantrelRange& range,
                          VantrelReadTargets* targets, bool* isEnd)
{
    const TDR element = type.GetEltTD();
    auto* waveform = ResizeVantrelOutput<uint8_t>(array, type, channels.size());
    for (const int32_t channel : channels) {
        ReadVantrelWaveform(file, channel, element, waveform, range, targets, isEnd);
        waveform += element.DataSize();
    }
}

static void ReadArray(int32_t file, const std::vector<int32_t>& channels, const TDRArray& type, void* array, const VantrelRange& range,
                      VantrelReadTargets* targets, bool* isEnd)
{
    const TDR element = type.GetEltTD();
    if (type.GetNumDims() > 2 || (type.GetNumDims() > 1 && !IsPlain(element)))
        throw vntException(kVntDimensionsErr);
    if (!IsPlain(element) && element.IsAnyWaveform() && !element.IsDigitalTable())
        ReadWaveforms(file, channels, type, array, range, targets, isEnd);
    else if (IsPlain(element) && type.GetNumDims() == 1)
        ReadVantrelChannel(file, channels.front(), type, array, range, targets, isEnd);
    else if (IsPlain(element))
        ReadVantrelRows(file, channels, type, array, range, targets, isEnd);
}

static void Read(int32_t file, const std::vector<int32_t>& channels, const TDR& type, void* output, const VantrelRange& range, bool* isEnd)
{
    VantrelReadTargets targets;
    if (channels.empty() || type.IsAnyWaveform())
        type.DeflateDatum(output, true);
    if (channels.empty())
        return;
    if (type.IsDigitalTable())
        ReadVantrelDigitalTable(file, channels.front(), type, output, range, &targets, isEnd);
    else if (type.IsAnyWaveform())
        ReadVantrelWaveform(file, channels.front(), type, output, range, &targets, isEnd);
    else if (type.IsExpressDynamic() || type.IsArrayOnly())
        ReadArray(file, channels, TDRArray(type.IsArrayOnly() ? type : SignalsTD(type)), output, range, &targets, isEnd);
    targets.Read(file, range);
}

MgErr VNTFileRead(uint32_t refnum, OrNull<void*> output, OrNull<const DSTM*> map, int32_t outputTypeIndex, OrNull<LStrHandle*> group,
                  OrNull<const void*> names, OrNull<void*> namesOut, int32_t namesTypeIndex, int32_t, OrNull<const uint64_t*> offset,
                  OrNull<const uint64_t*> count, OrNull<uint8_t*> isEndOut)
{
    const TDR &type = TypeAt(map, outputTypeIndex), &namesTD = TypeAt(map, namesTypeIndex);
    const MgErr err = CallVantrelFile(refnum, FileBuffer::kEndsReading, [&](int32_t file) {
        RefuseAdvancedVantrelFile(file);
        Select(VantrelName(group ? *group : nullptr), ListVantrelNames(names, namesTD), file);
        uint32_t flags = 0;
        int32_t objects = 0;
        gVantrel.VntFileBufRead(WantsOneChannel(type) ? kVntReadFirstChannel : kVntReadAllChannels, &flags, file);
        gVantrel.VntFileBufGetObjCnt(&objects, file);
        if (!objects)
            throw vntException(kVntNothingErr);
        GetVantrelChannelNames(group, namesOut, namesTD, file);
        bool isEnd = flags & 1;
        if (output)
            Read(file, ListVantrelChannels(file), type, output, VantrelRange(offset, count), &isEnd);
        if (isEndOut)
            *isEndOut = isEnd;
    });
    if (err && output)
        type.DeflateDatum(output, true);
    return err;
}

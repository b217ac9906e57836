#include "services/vantrel/WaveformReader.h"
#include "core/JQExcept.h"
#include "data/arrays/ArrayReorder.h"
#include "services/vantrel/Names.h"
#include "services/vantrel/Properties.h"
#include "services/vantrel/VantrelLibrary.h"
#include "services/vantrel/WaveformFields.h"
#include "text/strings/StringUtils.h"
#include "types/kinds/texts/TDString.h"
#include <algorithm>

static std::vector<int32_t> ChannelsFrom(int32_t file, int32_t object)
{
    std::vector<int32_t> channels = ListVantrelChannels(file);
    channels.erase(channels.begin(), std::find(channels.begin(), channels.end(), object));
    return channels;
}

// -- Digital tables

void ReadVantrelDigitalTable(VntFile file, VntObject object, const TDR& type, void* datum, const VantrelRange& range, VantrelReadTargets* targets,
                             bool* isEndInOut)
{
    const DigitalFields table(type, datum);
    std::vector<int32_t> lines = ChannelsFrom(file, object);
    if (!lines.empty() && FindVantrelProperty(kVntDigitalCompression, file, object) != -1) {
        bool isEndOfTransitions = false;  // not used: the end of the lines counts
        const JQDataPtr transitions = table.Transitions();
        ReadVantrelChannel(file, object, TDRArray(transitions.GetTD()), transitions.GetData(), range, targets, &isEndOfTransitions);
        lines.erase(lines.begin());
        int32_t count = int32_t(lines.size());
        (void)GetVantrelProperty(kVntLineCount, &count, file, object);
        lines.resize(std::clamp(count, 0, int32_t(lines.size())));  // the file may contain any number
    }
    const JQDataPtr states = table.States();
    ReadVantrelRows(file, lines, TDRArray(states.GetTD()), states.GetData(), range, targets, isEndInOut);
    targets->Read(file, range);
    if (ArrayIn(states))
        OrThrow(TransposeArray(ArrayIn(states), TDRArray(states.GetTD()).GetEltTD().DataSize()));
}

// -- Waveforms

static void ReadTiming(int32_t file, int32_t object, const WaveformFields& waveform, const VantrelRange& range)
{
    ATime128 start;
    double interval = waveform.Interval().GetDatumAsDouble(), offset = 0;
    waveform.StartTime().GetDatumAsTimestamp(&start);
    (void)GetVantrelProperty(kVntStartTime, &start, file, object);
    (void)GetVantrelProperty(kVntStartOffset, &offset, file, object);
    (void)GetVantrelProperty(kVntIncrement, &interval, file, object);
    waveform.Interval().SetDatumFromDouble(interval);
    waveform.StartTime().SetDatumFromTimestamp(start + ATime128(offset) + ATime128(double(int64_t(range.offset)) * interval));
}

// Returns false for properties that describe the values: programs get these with the waveform, not as attributes.
static bool IsAttribute(const std::string& name)
{
    static constexpr const char* kOwn[] = {kVntDigitalLine, kVntDigitalCompression, kVntLineCount, kVntArrayColumn, kVntSamples,
                                           kVntTimePreference, kVntStartOffset, kVntStartTime, kVntIncrement, kVntXName, kVntXUnit,
                                           kVntUnit, "FQ_Number_Of_Scales", "FQ_Scaling_Status"};
    return !name.empty() && !name.starts_with("FQ_Scale") && std::find(std::begin(kOwn), std::end(kOwn), name) == std::end(kOwn);
}

static void AddVantrelPropertyAsAttribute(JqVariant** slot, int32_t file, int32_t object, int32_t index)
{
    VantrelProperty property(file, object, index);
    if (!IsAttribute(property.Name()))
        return;
    const void* const value = property.Read();
    OrThrow(JqVariantSetAttributeByName(slot, property.Name(), value, property.Type()));
}

static void ReadAttributes(int32_t file, int32_t object, JqVariant** slot)
{
    constexpr int32_t kHasNamesFirst = 4713;  // in files of this version the first property is the object's name
    int32_t version = 0, count = 0;
    gVantrel.VntFileVersionGetById(&version, file);
    gVantrel.VntObjGetPropCnt(&count, file, object);
    for (int32_t i = version == kHasNamesFirst; i < count; i++)
        AddVantrelPropertyAsAttribute(slot, file, object, i);
}

static void AddLineNames(int32_t file, int32_t object, JqVariant** slot)
{
    std::vector<std::string> names;
    for (const int32_t line : ChannelsFrom(file, object))
        names.push_back(VantrelChannelName(file, line));
    std::string list;
    JoinStdStrings(names, ",", &list);
    LStrHandle text = nullptr;
    StoreVantrelText(list, &text);
    const AutoDSHandle<LStrHandle> owner(text);
    OrThrow(JqVariantSetAttributeByName(slot, kVntLineNames, &text, GetStringTD()));
}

void ReadVantrelWaveform(VntFile file, VntObject object, const TDR& type, void* datum, const VantrelRange& range, VantrelReadTargets* targets,
                         bool* isEndInOut)
{
    const WaveformFields waveform(type, datum);
    const JQDataPtr samples = waveform.Samples();
    ReadTiming(file, object, waveform, range);
    OrThrow(GetJqVariantTD().ResetToDefaultData(&waveform.Attributes()));
    ReadAttributes(file, object, &waveform.Attributes());
    if (samples.GetTD().IsDigitalTable()) {
        AddLineNames(file, object, &waveform.Attributes());
        return ReadVantrelDigitalTable(file, object, samples.GetTD(), samples.GetData(), range, targets, isEndInOut);
    }
    ReadVantrelChannel(file, object, TDRArray(samples.GetTD()), samples.GetData(), range, targets, isEndInOut);
}

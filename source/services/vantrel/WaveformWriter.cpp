#include "services/vantrel/WaveformWriter.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "data/arrays/ArrayReorder.h"
#include "services/vantrel/ArrayData.h"
#include "services/vantrel/ArrayWriter.h"
#include "services/vantrel/CallFrame.h"
#include "services/vantrel/Properties.h"
#include "services/vantrel/WaveformFields.h"
#include "types/core/TypeAt.h"

namespace {

// What one call writes, and where.
class Writing {
public:
    Writing(const VantrelPlace& place, bool interleaved) : m_place(place), m_interleaved(interleaved) {}

    void Write(const TDR& type, const void* data);
    MgErr Warning() const { return m_warning; }

private:
    void WriteArray(const TDRArrayBase& type, const void* array);
    void WriteWaveforms(const TDRArrayBase& type, OrNull<const void*> array);
    void WriteWaveform(const TDR& type, const void* datum);
    uint32_t WriteSamples(const JQDataPtr& samples, const VantrelPlace& place);  // returns the number of samples
    uint32_t WriteDigitalTable(const TDR& type, const void* table, const VantrelPlace& place);
    void WriteLines(const JQDataPtr& states, const VantrelPlace& place);
    uint32_t NextName() const { return m_written.size(); }
    void IgnoreLayout()
    {
        if (m_interleaved)
            m_warning = kVntNotInterleavedErr;
    }

    const VantrelPlace& m_place;
    const bool m_interleaved;
    MgErr m_warning = kNoErr;
    std::vector<int32_t> m_written;
};

void Writing::Write(const TDR& type, const void* data)
{
    if (type.IsDigitalTable())
        WriteDigitalTable(type, data, m_place);
    else if (type.IsAnyWaveform())
        WriteWaveform(type, data);
    else if (type.IsExpressDynamic())
        Write(SignalsTD(type), data);
    else if (type.IsArrayOnly() || type.IsSubArrayOnly())
        WriteArray(TDRArrayBase(type), data);
    else
        WriteVantrelChannel(type, 1, data, m_place.ChannelPath(0), m_place.file, &m_written);
}

void Writing::WriteArray(const TDRArrayBase& type, const void* array)
{
    const TDR element = type.GetEltTD();
    if (element.IsAnyWaveform() && !element.IsDigitalTable())
        return WriteWaveforms(type, array);
    if (m_interleaved && !element.IsStringOnly())
        return WriteVantrelInterleaved(type, array, m_place, 0, kVntArrayColumn, &m_written);
    IgnoreLayout();
    WriteVantrelArrayChannels(type, array, m_place, 0, kVntArrayColumn, &m_written);
}

void Writing::WriteWaveforms(const TDRArrayBase& type, OrNull<const void*> array)
{
    if (type.GetNumDims() != 1)
        throw vntException(kVntDimensionsErr);
    const StridedData waveforms(*type.Imp(), array);
    for (int32_t i = 0; i < waveforms.CountFrom(0); i++)
        WriteWaveform(type.GetEltTD(), waveforms.data + i * waveforms.dims[0].stride);
}

// -- Waveforms

std::string NameOfWaveform(OrNull<const JqVariant*> attributes)
{
    for (const char* const name : {"name", "FQ_ChannelName"})
        if (attributes && attributes->GetAttributeType(name).IsStringOnly())
            return VantrelName(*static_cast<const LStrHandle*>(attributes->GetAttributes().at(name)->GetData()));
    return std::string();
}

// Returns true if the channel has its start time already. Only the first values that are written to a channel set it.
bool IsTimedInFile(const std::string& path, int32_t file)
{
    int32_t object = -1, property = -1;
    gVantrel.VntFileGetObjIdFromPathA(path.c_str(), file, &object);
    if (object != -1)
        gVantrel.VntFilePropGetIdByNameA(kVntSamples, &property, file, object);
    return property != -1;
}

void PutTiming(const WaveformFields& waveform, uint32_t samples, int32_t file, int32_t object)
{
    if (FindVantrelProperty(kVntSamples, file, object) != -1)
        return;
    ATime128 start;
    waveform.StartTime().GetDatumAsTimestamp(&start);
    PutVantrelProperty(kVntStartTime, start, file, object);
    PutVantrelProperty(kVntStartOffset, 0.0, file, object);
    PutVantrelProperty(kVntIncrement, waveform.Interval().GetDatumAsDouble(), file, object);
    PutVantrelProperty(kVntSamples, int32_t(samples), file, object);
}

void Writing::WriteWaveform(const TDR& type, const void* datum)
{
    const WaveformFields waveform(type, const_cast<void*>(datum));
    const uint32_t first = NextName();
    VantrelPlace place = m_place;
    place.ownName = place.names ? std::string() : NameOfWaveform(waveform.Attributes());
    place.ownIndex = first;
    const bool isTimed = IsTimedInFile(place.ChannelPath(first), place.file);
    const uint32_t samples = WriteSamples(waveform.Samples(), place);
    const bool hasTime = !isTimed && (waveform.Samples().GetTD().IsDigitalTable() || ArrayIn(waveform.Samples()));
    for (size_t i = first; i < m_written.size(); i++) {
        if (hasTime)
            PutTiming(waveform, samples, place.file, m_written[i]);
        SetVantrelPropertiesFromAttributes(waveform.Attributes(), place.file, m_written[i]);
    }
}

uint32_t Writing::WriteSamples(const JQDataPtr& samples, const VantrelPlace& place)
{
    if (samples.GetTD().IsDigitalTable())
        return WriteDigitalTable(samples.GetTD(), samples.GetData(), place);
    IgnoreLayout();
    if (ArrayIn(samples))
        WriteVantrelArrayChannels(samples.GetTD(), samples.GetData(), place, NextName(), "", &m_written);
    else
        m_written.push_back(EnsureVantrelObject(place.ChannelPath(NextName()), kVntChannel, place.file));
    return samples.NumElts();
}

// -- Digital tables

uint32_t Writing::WriteDigitalTable(const TDR& type, const void* datum, const VantrelPlace& place)
{
    const DigitalFields table(type, const_cast<void*>(datum));
    const JQDataPtr transitions = table.Transitions(), states = table.States();
    const auto* const sizes = ArrayIn(states) ? reinterpret_cast<const int32_t*>(*ArrayIn(states)) : kNoSizes;
    if (ArrayIn(transitions)) {
        IgnoreLayout();
        WriteVantrelArrayChannels(transitions.GetTD(), transitions.GetData(), place, NextName(), "", &m_written);
        PutVantrelProperty(kVntDigitalCompression, 1, place.file, m_written.back());
        if (ArrayIn(states))
            PutVantrelProperty(kVntLineCount, sizes[1], place.file, m_written.back());
    } else if (!ArrayIn(states)) {
        m_written.push_back(EnsureVantrelObject(place.ChannelPath(NextName()), kVntChannel, place.file));
    }
    if (ArrayIn(states) && m_interleaved && !ArrayIn(transitions))
        WriteVantrelInterleaved(states.GetTD(), states.GetData(), place, NextName(), kVntDigitalLine, &m_written);
    else if (ArrayIn(states))
        WriteLines(states, place);
    return sizes[0];
}

void Writing::WriteLines(const JQDataPtr& states, const VantrelPlace& place)
{
    UHandle lines = nullptr;
    const MgErr err = states.GetTD().CopyData(states.GetData(), &lines, nullptr, 0);
    const AutoDSHandle<UHandle> owner(lines);
    OrThrow(err);
    OrThrow(TransposeArray(lines, TDRArray(states.GetTD()).GetEltTD().DataSize()));
    WriteVantrelArrayChannels(states.GetTD(), &lines, place, NextName(), kVntDigitalLine, &m_written);
}

}  // namespace

MgErr VNTFileWrite(uint32_t refnum, const void* data, OrNull<const DSTM*> map, int32_t dataTypeIndex, OrNull<const void*> names,
                   OrNull<void*> namesOut, int32_t namesTypeIndex, OrNull<LStrHandle*> group, int32_t layout)
{
    MgErr warning = kNoErr;
    const bool interleaved = int16_t(layout) == kVntInterleaved;
    const MgErr err = CallVantrelFile(refnum, FileBuffer::kEndsWriting, [&](int32_t file) {
        RefuseAdvancedVantrelFile(file);
        if (interleaved)
            CommitVantrelFileBuffer(file);
        const VantrelPlace place{file, VantrelName(group ? *group : nullptr), names, TypeAt(map, namesTypeIndex)};
        EnsureVantrelGroup(place.group, file);
        Writing writing(place, interleaved);
        writing.Write(TypeAt(map, dataTypeIndex), data);
        GetVantrelChannelNames(group, namesOut, place.namesTD, file);
        gVantrel.VntFileBufFlush(kVntKeep, file);
        warning = writing.Warning();
    });
    return err ? err : warning;
}

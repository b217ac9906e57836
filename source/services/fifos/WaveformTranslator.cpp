/*
 * Converts waveforms between the program's form, where the samples lie in a handle of their own,
 * and flat records of equal size that a FIFO's slot can hold. A record has 16 bytes of start time,
 * 8 bytes of interval and then the samples from kTimes on. WriteWaveforms fills the buffer before
 * it goes to the library, and ReadWaveforms unpacks what the library put there. Both use the one
 * buffer without locking, so callers must hold a lock for the whole transfer.
 */
#include "services/fifos/WaveformTranslator.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "data/waveforms/MeasureClasses.h"
#include "types/kinds/containers/ArrayData.h"
#include <algorithm>
#include <cstring>

// Both a single waveform and an array of them lead to the type of one waveform, which the record
// functions work with.
static TDRCluster WaveformOf(const TDR& type, bool isArray)
{
    return TDRCluster(GetClusterForClustUDClassOrMeasData(isArray ? TDRArrayBase(type).GetEltTD() : type));
}

WaveformTranslator::WaveformTranslator(const TDR& type, int32_t bufferSize, int32_t count, int32_t sampleSize, bool isArray)
    : m_array(isArray ? type : TDR()), m_waveform(WaveformOf(type, isArray)), m_sampleSize(sampleSize), m_recordSize(bufferSize / count),
      m_buffer(size_t(bufferSize))
{
}

std::unique_ptr<WaveformTranslator> WaveformTranslator::New(const TDR& waveformType, int32_t bufferSize, int32_t count,
                                                            int32_t sampleSize, bool isArray)
{
    const TDRCluster waveform = WaveformOf(waveformType, isArray);
    if (waveform.GetNumElts() <= kSamples || !waveform.GetEltTD(kSamples).IsArray()) {
        DBG_REPORT(kDWarn, "Unexpected type descriptor encountered in NBWaveformTranslator");
        return nullptr;
    }
    // Checked before constructing, since the constructor divides by `count`. The buffer must split
    // evenly into records, and each needs room beyond its times: 8240 bytes for 10 waveforms give
    // 824 each.
    if (count <= 0 || sampleSize <= 0 || bufferSize % count || bufferSize / count <= kTimes)
        return nullptr;
    return std::unique_ptr<WaveformTranslator>(new WaveformTranslator(waveformType, bufferSize, count, sampleSize, isArray));
}

static UHandle* ArrayAt(const TDRCluster& waveform, void* datum) { return static_cast<UHandle*>(waveform.GetEltDataPtr(kSamples, datum)); }

void WaveformTranslator::ReadRecord(void* waveform, const uint8_t* record) const
{
    const TDRArray samples(m_waveform.GetEltTD(kSamples));
    UHandle* const array = ArrayAt(m_waveform, waveform);
    const int32_t count = SampleBytes() / m_sampleSize;
    // Resizing comes first because it can fail, which leaves this waveform's times as they were,
    // and because it may replace the handle that the copy below reads. The array gets the record's
    // full number of samples, even if fewer were written.
    OrThrow(Set1DArraySizeFromTDR(samples.GetEltTD(), array, uint32_t(count)));
    std::memcpy(m_waveform.GetEltDataPtr(kStartTime, waveform), record, 16);
    std::memcpy(m_waveform.GetEltDataPtr(kInterval, waveform), record + 16, 8);
    if (count)
        std::memcpy(samples.GetFirstEltPtr(*array), record + kTimes, size_t(count) * m_sampleSize);
}

void WaveformTranslator::WriteRecord(const void* waveform, uint8_t* record) const
{
    const TDRArray samples(m_waveform.GetEltTD(kSamples));
    const UHandle array = *static_cast<const UHandle*>(m_waveform.GetEltDataPtr(kSamples, waveform));
    const int64_t bytes = array ? int64_t(*reinterpret_cast<const int32_t*>(*array)) * m_sampleSize : 0;
    // Surplus samples are cut off. With room for 40 bytes, 3 samples of 8 bytes take 24, and 7
    // samples take 40.
    const auto taken = size_t(std::clamp<int64_t>(bytes, 0, SampleBytes()));
    std::memcpy(record, m_waveform.GetEltDataPtr(kStartTime, waveform), 16);
    std::memcpy(record + 16, m_waveform.GetEltDataPtr(kInterval, waveform), 8);
    if (taken)
        std::memcpy(record + kTimes, samples.GetFirstEltPtr(array), taken);
    // The buffer still contains the previous transfer's samples. Zeros replace the rest, so a
    // short waveform comes back padded to full length.
    std::memset(record + kTimes + taken, 0, size_t(SampleBytes()) - taken);
}

MgErr WaveformTranslator::ReadWaveforms(void* data, int32_t size)
{
    return CodeOf([&] {
        if (!m_array)
            return ReadRecord(data, m_buffer.data());
        // Incomplete records are ignored: 2000 bytes with records of 824 give 2 waveforms. A
        // single waveform, handled above, doesn't look at `size`.
        const int32_t count = std::clamp(size, 0, BufferSize()) / m_recordSize;
        auto* const array = static_cast<UHandle*>(data);
        OrThrow(Set1DArraySizeFromTDR(TDRArrayBase(m_array).GetEltTD(), array, uint32_t(count)));
        auto* waveform = count ? static_cast<uint8_t*>(TDRArray(m_array).GetFirstEltPtr(*array)) : nullptr;
        for (int32_t i = 0; i < count; i++, waveform += m_waveform.DataSize())
            ReadRecord(waveform, m_buffer.data() + i * m_recordSize);
    });
}

MgErr WaveformTranslator::WriteWaveforms(const void* data, int32_t* size)
{
    return CodeOf([&] {
        if (!m_array) {
            WriteRecord(data, m_buffer.data());
            *size = BufferSize();
            return;
        }
        const UHandle array = *static_cast<const UHandle*>(data);
        // A null or empty array gives no records and a size of 0; one with more waveforms than the
        // buffer has records is cut.
        const int32_t there = array ? *reinterpret_cast<const int32_t*>(*array) : 0, count = std::clamp(there, 0, BufferSize() / m_recordSize);
        const auto* waveform = count ? static_cast<const uint8_t*>(TDRArray(m_array).GetFirstEltPtr(array)) : nullptr;
        for (int32_t i = 0; i < count; i++, waveform += m_waveform.DataSize())
            WriteRecord(waveform, m_buffer.data() + i * m_recordSize);
        *size = count * m_recordSize;
    });
}

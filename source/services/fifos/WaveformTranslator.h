// Analog waveforms as records of one size, as they go through real-time FIFOs: start time, time step, and as many samples as
// there is room for. One waveform, or an array of them.
#pragma once
#include "types/kinds/containers/TDCluster.h"
#include <memory>
#include <vector>

class WaveformTranslator {
public:
    // Null: the type is none of waveforms, or the records would have no room for samples.
    // bufferSize: from 1.
    // count: from 1: the buffer is divided evenly into so many.
    static std::unique_ptr<WaveformTranslator> New(const TDR& waveformType, int32_t bufferSize, int32_t count,
                                                   int32_t sampleSize, bool isArray);

    uint8_t* Buffer() { return m_buffer.data(); }
    int32_t BufferSize() const { return int32_t(m_buffer.size()); }
    [[nodiscard]] MgErr ReadWaveforms(void* data, int32_t size);         // from so many bytes of the buffer
    [[nodiscard]] MgErr WriteWaveforms(const void* data, int32_t* size); // into the buffer; what doesn't fit is left out

private:
    static constexpr int32_t kTimes = 24;  // before the samples

    WaveformTranslator(const TDR& type, int32_t bufferSize, int32_t count, int32_t sampleSize, bool isArray);
    int32_t SampleBytes() const { return m_recordSize - kTimes; }
    void ReadRecord(void* waveform, const uint8_t* record) const;  // throws JQExcept
    void WriteRecord(const void* waveform, uint8_t* record) const;

    const TDR m_array;      // null: it is one waveform
    const TDRCluster m_waveform;
    const int32_t m_sampleSize, m_recordSize;
    std::vector<uint8_t> m_buffer;
};

// Converts analog waveforms to and from the records of fixed size that pass through real-time FIFOs: start time, time step,
// and as many samples as there is room for. Handles one waveform or an array of waveforms.
#pragma once
#include "types/kinds/containers/TDCluster.h"
#include <memory>
#include <vector>

class WaveformTranslator {
public:
    // Returns null if the type isn't one of waveforms, or if the records would have no room for samples. The buffer is
    // divided evenly into `count` records. bufferSize and count are at least 1.
    static std::unique_ptr<WaveformTranslator> New(const TDR& waveformType, int32_t bufferSize, int32_t count,
                                                   int32_t sampleSize, bool isArray);

    uint8_t* Buffer() { return m_buffer.data(); }
    int32_t BufferSize() const { return int32_t(m_buffer.size()); }
    [[nodiscard]] MgErr ReadWaveforms(void* data, int32_t size);         // reads `size` bytes of the buffer
    [[nodiscard]] MgErr WriteWaveforms(const void* data, int32_t* size); // fills the buffer; what doesn't fit is left out

private:
    static constexpr int32_t kTimes = 24;  // size of the start time and time step

    WaveformTranslator(const TDR& type, int32_t bufferSize, int32_t count, int32_t sampleSize, bool isArray);
    int32_t SampleBytes() const { return m_recordSize - kTimes; }
    void ReadRecord(void* waveform, const uint8_t* record) const;  // throws JQExcept
    void WriteRecord(const void* waveform, uint8_t* record) const;

    const TDR m_array;      // null for a single waveform
    const TDRCluster m_waveform;
    const int32_t m_sampleSize, m_recordSize;
    std::vector<uint8_t> m_buffer;
};

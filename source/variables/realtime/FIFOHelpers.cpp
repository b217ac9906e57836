/*
 * Turns the type and shape of a variable into a cell with blocks of one fixed size, and moves
 * values through it. MakeRTFIFOHelper computes that size, refuses types that can't be such a
 * block, and picks the base class for flat values, or a class for arrays or waveforms. Arrays
 * reach the cell as a pointer to their first element, waveforms through a translator's buffer.
 * Both exchange the node's datum for the kept one at the first read, so DisposePreallocatedData
 * later frees what the node had before.
 */
#include "variables/realtime/FIFOHelpers.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "core/threads/Lock.h"
#include "data/waveforms/WaveObjects.h"
#include "services/fifos/WaveformTranslator.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"
#include <algorithm>
#include <cstring>

namespace fq::variable::RT {

static TDR ElementOf(const TDR& type) { return type.IsArray() ? TDRArrayBase(type).GetEltTD() : type; }

// -- Arrays of flat elements

namespace {

class RTFIFOArrayHelper final : public RTFIFOHelper {
public:
    using RTFIFOHelper::RTFIFOHelper;

    MgErr PreallocateData(void** keptInOut) override { return Resize(reinterpret_cast<UHandle*>(keptInOut)); }
    void DisposePreallocatedData(void** keptInOut) override
    {
        (void)m_type.DeflateDatum(keptInOut, 1);
        *keptInOut = nullptr;
    }
    int32_t Read(void* data, OrNull<ATime128*> time, void** keptInOut, bool* swapped, Bool32* errorFlag) override;
    int32_t Write(const void* data, void** keptInOut, Bool32* errorFlag) override;

private:
    MgErr Resize(UHandle* array) const { return Set1DArraySizeFromTDR(m_element, array, m_shape.arrayLength); }
    void* FirstOf(OrNull<UHandle> array) const { return m_array.GetFirstEltPtr(array); }
    MgErr Pad(OrNull<UHandle> array, uint32_t count, UHandle* spare) const;

    // Must stay ahead of m_element, which is initialized from it.
    const TDRArray m_array{m_type};
    const TDR m_element = m_array.GetEltTD();
};

// The block starts with the number of elements. A null handle counts as an empty array, and a
// negative number as 0.
uint32_t CountOf(OrNull<UHandle> array) { return array ? uint32_t(std::max(0, *reinterpret_cast<const int32_t*>(*array))) : 0; }

int32_t RTFIFOArrayHelper::Read(void* data, OrNull<ATime128*> time, void** keptInOut, bool* swapped, Bool32* errorFlag)
{
    auto* const array = static_cast<UHandle*>(data);
    // Exchanges only once. A second exchange would give the node its old array back, which may be
    // too small.
    if (!*swapped)
        std::swap(*array, *reinterpret_cast<UHandle*>(keptInOut));
    *swapped = true;
    if (const MgErr err = Resize(array)) {  // the program may have made the array smaller
        *errorFlag = 1;
        return err;
    }
    const int32_t result = m_cell.Read(FirstOf(*array), time, errorFlag);
    // After an error the elements can't be relied on, so the program gets an empty array. Only the
    // length changes; the next read sets it again through Resize.
    if (*errorFlag && *array)
        *reinterpret_cast<int32_t*>(**array) = 0;
    return result;
}

// Copies the elements to `spare`, and fills the rest of it with default values.
MgErr RTFIFOArrayHelper::Pad(OrNull<UHandle> array, uint32_t count, UHandle* spare) const
{
    const uint32_t size = uint32_t(m_element.DataSize());
    MgErr err = Resize(spare);
    if (err)
        return err;
    auto* const first = static_cast<uint8_t*>(FirstOf(*spare));
    // With no elements, the handle may be null and has no first element to copy from.
    if (count)
        std::memcpy(first, FirstOf(array), size_t(count) * size);
    // With an arrayLength of 8 and 3 elements of 8 bytes, the copy fills bytes 0 to 23, and this
    // loop fills elements 3 to 7 from byte 24 on. It also replaces what an earlier, longer value
    // left there.
    for (uint32_t i = count; i < m_shape.arrayLength && !err; i++)
        err = m_element.InflateDefData(first + i * size, kForNewDatum, kClearsFirst);
    return err;
}

int32_t RTFIFOArrayHelper::Write(const void* data, void** keptInOut, Bool32* errorFlag)
{
    UHandle array = *static_cast<const UHandle*>(data);
    const uint32_t count = CountOf(array);
    if (count < m_shape.arrayLength) {
        // The first short value allocates the spare array, and later ones use it again until the
        // node is released.
        auto* const spare = reinterpret_cast<UHandle*>(keptInOut);
        if (const MgErr err = Pad(array, count, spare)) {
            *errorFlag = 1;
            return err;
        }
        array = *spare;
    }
    return m_cell.Write(FirstOf(array), errorFlag);
}

// -- Waveforms, and arrays of them

class RTFIFOWaveformHelper final : public RTFIFOHelper {
public:
    using RTFIFOHelper::RTFIFOHelper;

    MgErr Create() override;
    MgErr Delete() override;
    MgErr PreallocateData(void** keptInOut) override;
    void DisposePreallocatedData(void** keptInOut) override;
    int32_t Read(void* data, OrNull<ATime128*> time, void** keptInOut, bool* swapped, Bool32* errorFlag) override;
    int32_t Write(const void* data, void** keptInOut, Bool32* errorFlag) override;

private:
    bool IsArray() const { return m_type.IsArray(); }
    std::unique_ptr<WaveformTranslator> NewTranslator() const
    {
        const int32_t count = IsArray() ? int32_t(std::max(m_shape.arrayLength, 1u)) : 1;
        return WaveformTranslator::New(m_type, int32_t(m_elementSize), count, TDRAnalogWaveform(ElementOf(m_type)).GetSampleTD().DataSize(), IsArray());
    }
    // Translators return warnings above 0, as modules do. Nodes expect them below 0, with *errorFlag false.
    static int32_t Translated(MgErr err, Bool32* errorFlag)
    {
        *errorFlag = err < 0;
        // For example, a warning of 5 becomes -5 with the flag false, and an error of -3 stays -3
        // with the flag true.
        return err < 0 ? err : -err;
    }

    // One for each direction, so that a read and a write don't use the same buffer.
    std::unique_ptr<WaveformTranslator> m_reading, m_writing;
    Lock<"FIFO waveforms"> m_readLock, m_writeLock;  // guard the translators' buffers
};

MgErr RTFIFOWaveformHelper::Create()
{
    // Both go into locals first, so that the members stay null if the cell can't be created.
    auto reading = NewTranslator(), writing = NewTranslator();
    const MgErr err = reading && writing ? m_cell.Create(m_elementSize) : kMemErr;
    if (err)
        return err;
    m_reading = std::move(reading);
    m_writing = std::move(writing);
    return kNoErr;
}

MgErr RTFIFOWaveformHelper::Delete()
{
    m_reading = nullptr;
    m_writing = nullptr;
    return m_cell.Delete();
}

MgErr RTFIFOWaveformHelper::PreallocateData(void** keptInOut)
{
    if (IsArray())
        return ResizeWaveformArray(m_type, reinterpret_cast<UHandle*>(keptInOut), int32_t(m_shape.arrayLength), int32_t(m_shape.pointsPerWaveform));
    *keptInOut = DSNewPClr(uint32_t(m_type.DataSize()));
    const MgErr err = *keptInOut ? m_type.InflateDefData(*keptInOut, kForNewDatum, kIsClear) : kMemErr;
    // If this fails, the block stays in *keptInOut, where DisposePreallocatedData finds it.
    return err ? err : ResizeWaveformSamples(m_type, *keptInOut, int32_t(m_shape.pointsPerWaveform));
}

void RTFIFOWaveformHelper::DisposePreallocatedData(void** keptInOut)
{
    if (*keptInOut)
        (void)m_type.DeflateDatum(IsArray() ? keptInOut : *keptInOut, 1);
    if (*keptInOut && !IsArray())
        DSDisposePtr(*keptInOut);
    *keptInOut = nullptr;
}

int32_t RTFIFOWaveformHelper::Read(void* data, OrNull<ATime128*> time, void** keptInOut, bool* swapped, Bool32* errorFlag)
{
    // Exchanges the handles of arrays, but the whole contents of a single waveform, because the
    // node's datum stays at its address.
    if (!*swapped)
        SwapBlock(data, IsArray() ? keptInOut : *keptInOut, uint32_t(m_type.DataSize()));
    *swapped = true;
    // Held until the samples are converted, because all reading nodes share the buffer and another
    // read would overwrite it.
    const std::lock_guard hold(m_readLock);
    const int32_t result = m_cell.Read(m_reading->Buffer(), time, errorFlag);
    if (*errorFlag || result == kNoValueYetErr)
        return result;
    const MgErr err = m_reading->ReadWaveforms(data, m_reading->BufferSize());
    return err ? Translated(err, errorFlag) : result;
}

int32_t RTFIFOWaveformHelper::Write(const void* data, void**, Bool32* errorFlag)
{
    const std::lock_guard hold(m_writeLock);
    int32_t bytes = 0;
    const MgErr err = m_writing->WriteWaveforms(data, &bytes);
    if (err)
        return Translated(err, errorFlag);
    // Clears the rest if the array has fewer waveforms.
    std::fill(m_writing->Buffer() + bytes, m_writing->Buffer() + m_writing->BufferSize(), uint8_t(0));
    return m_cell.Write(m_writing->Buffer(), errorFlag);
}

}  // namespace

// -- Choosing the helper for a type

static uint64_t ElementSize(const TDR& type, const RTFIFOShape& shape)
{
    const TDR element = ElementOf(type);
    uint64_t size = uint64_t(element.DataSize());
    if (element.IsAnalogWaveform()) {
        constexpr uint64_t kTimes = 24;
        size = kTimes + uint64_t(shape.pointsPerWaveform) * uint64_t(TDRAnalogWaveform(element).GetSampleTD().DataSize());
        // Stops here because the product below could overflow. Up to this limit, a size below 2^31
        // times an arrayLength below 2^32 stays below 2^63. For 10 waveforms of 100 samples with 8
        // bytes, the result is 10 * (24 + 800) = 8240.
        if (size > INT32_MAX)
            return size;
    }
    return type.IsArray() ? size * shape.arrayLength : size;
}

static bool FitsIntoCell(const TDR& type)
{
    const TDR element = ElementOf(type);
    // Waveforms are exempt from the test of the element's shape because a translator writes them
    // as flat blocks.
    return (!type.IsArray() || (type.IsArrayOnly() && TDRArrayBase(type).GetNumDims() == 1)) && (element.IsAnalogWaveform() || !element.DataShapeOne());
}

std::unique_ptr<RTFIFOHelper> MakeRTFIFOHelper(const TDR& type, const RTFIFOShape& shape, bool timestamps, MgErr* err)
{
    if (shape.depth != 1)
        DBG_REPORT(kDWarn, "Should have used the custom-gencode version in this case.  This should not have been reached");
    const uint64_t size = ElementSize(type, shape);
    *err = shape.depth != 1 ? kArgErr : !FitsIntoCell(type) ? kFailureErr : size > INT32_MAX ? kMemErr : kNoErr;
    if (*err)
        return nullptr;
    // Comes before the test for arrays because arrays of waveforms need a translator, too.
    // std::make_unique can't be used here, because it has no access to the protected constructors,
    // while this function is a friend.
    if (ElementOf(type).IsAnalogWaveform())
        return std::unique_ptr<RTFIFOHelper>(new RTFIFOWaveformHelper(type, shape, uint32_t(size), timestamps));
    if (type.IsArray())
        return std::unique_ptr<RTFIFOHelper>(new RTFIFOArrayHelper(type, shape, uint32_t(size), timestamps));
    return std::unique_ptr<RTFIFOHelper>(new RTFIFOHelper(type, shape, uint32_t(size), timestamps));
}

}  // namespace fq::variable::RT

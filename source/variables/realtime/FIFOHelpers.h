// Converts the values of a real-time variable to and from the blocks in its cell, which have one
// size for each type. One helper serves all nodes of a variable, on any thread. Reading nodes get a
// datum that is large enough before they run, so reading needs no memory.
#pragma once
#include "types/core/descriptors/TDR.h"
#include "variables/realtime/SinglePoint.h"
#include <memory>

namespace fq::variable::RT {

// The size of a variable's buffer, as a unit's file gives it.
struct RTFIFOShape {
    uint32_t depth;              // number of values in the buffer
    uint32_t arrayLength;        // number of elements in each value, if it is an array
    uint32_t pointsPerWaveform;  // number of samples in each waveform
    bool operator==(const RTFIFOShape&) const = default;
};
static_assert(sizeof(RTFIFOShape) == 12);

class RTFIFOHelper {
public:
    virtual ~RTFIFOHelper() = default;
    RTFIFOHelper(const RTFIFOHelper&) = delete;
    RTFIFOHelper& operator=(const RTFIFOHelper&) = delete;

    // Create the cell before the first node reads or writes, and delete it after the last. Only one
    // thread at a time may call these. Create throws std::bad_alloc.
    [[nodiscard]] virtual MgErr Create() { return m_cell.Create(m_elementSize); }
    virtual MgErr Delete() { return m_cell.Delete(); }

    // These make and free the memory that a reading node keeps from its reservation to its release.
    // *keptInOut is null before, and always null for nodes that write.
    [[nodiscard]] virtual MgErr PreallocateData(void** keptInOut) { return kNoErr; }
    virtual void DisposePreallocatedData(void** keptInOut) {}

    // The first read exchanges the node's datum with the memory kept for it. *swapped says whether
    // they have been exchanged, and must be false before. Codes and flags are those of the cell.
    virtual int32_t Read(void* data, OrNull<ATime128*> time, void** keptInOut, bool* swapped,
                         Bool32* errorFlag) { return m_cell.Read(data, time,
        errorFlag); }
    virtual int32_t Write(const void* data, void** keptInOut, Bool32* errorFlag) { return m_cell.Write(data, errorFlag); }

protected:
    // shape.depth must be 1.
    friend std::unique_ptr<RTFIFOHelper> MakeRTFIFOHelper(const TDR& type, const RTFIFOShape& shape, bool timestamps, MgErr* err);
    RTFIFOHelper(const TDR& type, const RTFIFOShape& shape, uint32_t elementSize, bool timestamps)
        : m_type(type), m_shape(shape), m_elementSize(elementSize), m_cell(timestamps)
    {
    }

    const TDR m_type;
    const RTFIFOShape m_shape;
    const uint32_t m_elementSize;
    RTSinglePointImpl m_cell;
};

// Returns null if it fails. *err is kArgErr if the buffer holds more than one value, because a cell
// can't; kFailureErr for texts, and for arrays that aren't flat or have several dimensions; kMemErr
// if values are too large.
std::unique_ptr<RTFIFOHelper> MakeRTFIFOHelper(const TDR& type, const RTFIFOShape& shape, bool timestamps, MgErr* err);  // shape.depth: 1

}  // namespace fq::variable::RT

// Values of a real-time variable as they go through its cell: blocks of one size, whatever the type. One helper serves all
// nodes of a variable, on any thread. Readers get a datum that is large enough before they run, so that no access needs memory.
#pragma once
#include "types/core/descriptors/TDR.h"
#include "variables/realtime/SinglePoint.h"
#include <memory>

namespace fq::variable::RT {

// What a unit's file says of a variable's buffer.
struct RTFIFOShape {
    uint32_t depth;              // values in it
    uint32_t arrayLength;        // elements of each value, if that is an array
    uint32_t pointsPerWaveform;  // samples of each waveform
    bool operator==(const RTFIFOShape&) const = default;
};
static_assert(sizeof(RTFIFOShape) == 12);

class RTFIFOHelper {
public:
    virtual ~RTFIFOHelper() = default;
    RTFIFOHelper(const RTFIFOHelper&) = delete;
    RTFIFOHelper& operator=(const RTFIFOHelper&) = delete;

    // The cell: made before the first node reads or writes, deleted after the last. One caller at a time.
    // std::bad_alloc
    [[nodiscard]] virtual MgErr Create() { return m_cell.Create(m_elementSize); }
    virtual MgErr Delete() { return m_cell.Delete(); }

    // What a node keeps from its reservation to its release: null at first, and for nodes that write.
    [[nodiscard]] virtual MgErr PreallocateData(void** keptInOut) { return kNoErr; }
    virtual void DisposePreallocatedData(void** keptInOut) {}

    // The first read exchanges the node's datum with the one kept. Codes and flags are those of the cell.
    // swapped: false before; whether the data and what was kept have changed places.
    virtual int32_t Read(void* data, OrNull<ATime128*> time, void** keptInOut, bool* swapped,
                         Bool32* errorFlag) { return m_cell.Read(data, time,
        errorFlag); }
    virtual int32_t Write(const void* data, void** keptInOut, Bool32* errorFlag) { return m_cell.Write(data, errorFlag); }

protected:
    friend std::unique_ptr<RTFIFOHelper> MakeRTFIFOHelper(const TDR& type, const RTFIFOShape& shape, bool timestamps, MgErr* err);  // shape.depth: 1
    RTFIFOHelper(const TDR& type, const RTFIFOShape& shape, uint32_t elementSize, bool timestamps)
        : m_type(type), m_shape(shape), m_elementSize(elementSize), m_cell(timestamps)
    {
    }

    const TDR m_type;
    const RTFIFOShape m_shape;
    const uint32_t m_elementSize;
    RTSinglePointImpl m_cell;
};

// Null: *err. kArgErr: more than one value deep, which is no cell; kFailureErr: texts, or other arrays than flat ones of one
// dimension; kMemErr: too large.
std::unique_ptr<RTFIFOHelper> MakeRTFIFOHelper(const TDR& type, const RTFIFOShape& shape, bool timestamps, MgErr* err);  // shape.depth: 1

}  // namespace fq::variable::RT

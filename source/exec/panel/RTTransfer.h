// Flattens panel values for a panel that is shown on another machine.
#pragma once
#include "types/core/variants/JQDataWriter.h"

// Data types that are only valid inside this engine, such as refnums, ask this object how they have
// to write themselves.
class RTTransferDataWriter final : public JQDataWriter {
public:
    // The mode tells the libraries that manage refnums what the value is for: 0x1000 for display,
    // 0x2000 for anything else.
    RTTransferDataWriter(OrNull<OutputBuf*> buffer, int32_t mode, DSHeader* header);
    ~RTTransferDataWriter() override;

    DSHeader* GetDsp() const override { return m_header; }
    int32_t GetMode() const override { return m_mode; }
    bool IsRTDataWriter() const override { return true; }

private:
    DSHeader* m_header;  // header of the unit whose data are written
    int32_t m_mode;
};

uint32_t RTTransferFlatSize(const TDR& type, OrNull<const void*> datum, int32_t mode, DSHeader* header);
// Returns the address behind the last byte written. Returns null if the value didn't fit or
// couldn't be written; the buffer then contains a part of it.
uint8_t* RTTransferFlattenToBuffer(void* buffer, uint32_t capacity, const TDR& type, OrNull<const void*> datum, int32_t mode,
                                   DSHeader* header);

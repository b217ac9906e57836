// Panel values flattened for a panel that is shown on another machine.
#pragma once
#include "types/core/variants/JQDataWriter.h"

// Kinds of data that mean something in this engine only, refnums above all, ask it how to write themselves.
class RTTransferDataWriter final : public JQDataWriter {
public:
    // mode: what the libraries of refnums are told that the value is for. 0x1000: to be shown. 0x2000: anything else.
    RTTransferDataWriter(OrNull<OutputBuf*> buffer, int32_t mode, DSHeader* header);
    ~RTTransferDataWriter() override;

    DSHeader* GetDsp() const override { return m_header; }
    int32_t GetMode() const override { return m_mode; }
    bool IsRTDataWriter() const override { return true; }

private:
    DSHeader* m_header;  // of the unit whose data are written
    int32_t m_mode;
};

uint32_t RTTransferFlatSize(const TDR& type, OrNull<const void*> datum, int32_t mode, DSHeader* header);
// Behind the last byte written. Null: it didn't fit, or could not be written; the buffer holds a part of it then.
uint8_t* RTTransferFlattenToBuffer(void* buffer, uint32_t capacity, const TDR& type, OrNull<const void*> datum, int32_t mode,
                                   DSHeader* header);

// A temporary datum of any type, which begins with the type's default value. Small data needs no allocation.
#pragma once
#include "text/strings/LString.h"
#include "types/core/descriptors/TDR.h"

class TempDatum {
public:
    TempDatum() = default;
    ~TempDatum() { Release(true); }
    TempDatum(const TempDatum&) = delete;
    TempDatum& operator=(const TempDatum&) = delete;

    // Releases the previous datum and makes a new one. Size 0 means the size of the type. If memory is exhausted,
    // GetData returns null.
    void Init(const TDR& type, int32_t sizeOrDefault = 0);
    // Reads flattened data, including its sizes, whose type came from the same source. The type may demand far more
    // memory than the data needs: a few bytes can declare a text of 2 GB. After an error GetData returns null.
    [[nodiscard]] MgErr Read(const TDR& type, OrNull<LStrHandle> flat, OrNull<const JQContext*> context, uint32_t version);
    void* GetData() const { return m_data; }
    // Releases the datum. With deflate it also releases what the datum refers to; otherwise other code must have
    // taken that over. Returns the number of bytes released, or kArgErr if there is no datum.
    int32_t Release(bool deflate);

private:
    static constexpr int32_t kInlineSize = 256;

    alignas(8) uint8_t m_buffer[kInlineSize];
    void* m_data = nullptr;
    TDR m_type;
    int32_t m_size = 0;
};

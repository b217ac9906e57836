// A datum of any type for a moment, with the type's default value. Small ones need no allocation.
#pragma once
#include "text/strings/LString.h"
#include "types/core/descriptors/TDR.h"

class TempDatum {
public:
    TempDatum() = default;
    ~TempDatum() { Release(true); }
    TempDatum(const TempDatum&) = delete;
    TempDatum& operator=(const TempDatum&) = delete;

    // Size 0 is that of the type. Without memory there are no data. Releases what it held before.
    void Init(const TDR& type, int32_t sizeOrDefault = 0);
    // Reads flattened data, with their sizes, of a type that came along with them. The type may ask for far more room than they need: some
    // bytes can declare a text of 2 GB. Without data after an error.
    [[nodiscard]] MgErr Read(const TDR& type, OrNull<LStrHandle> flat, OrNull<const JQContext*> context, uint32_t version);
    void* GetData() const { return m_data; }
    // With deflate also what the datum holds: without it, somebody else has taken that over. The bytes released;
    // kArgErr: there is none.
    int32_t Release(bool deflate);

private:
    static constexpr int32_t kInlineSize = 256;

    alignas(8) uint8_t m_buffer[kInlineSize];
    void* m_data = nullptr;
    TDR m_type;
    int32_t m_size = 0;
};

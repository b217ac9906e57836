// The datum of a single class level, which starts with its type's default value. The types come from files, so a datum
// that can't be made is an ordinary error.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "types/core/descriptors/TDR.h"

class LevelDatum {
public:
    LevelDatum() = default;
    LevelDatum(LevelDatum&& other) noexcept : m_type(std::exchange(other.m_type, TDR())), m_data(std::move(other.m_data)) {}
    LevelDatum& operator=(LevelDatum&& other) noexcept
    {
        std::swap(m_type, other.m_type);
        std::swap(m_data, other.m_data);
        return *this;
    }
    ~LevelDatum() { Clear(); }

    // After an error, and for a type without size, the object is empty.
    [[nodiscard]] MgErr Make(const TDR& type);
    void Clear();

    const TDR& GetTD() const { return m_type; }
    void* GetData() const { return m_data.Get(); }
    explicit operator bool() const { return GetData(); }

private:
    TDR m_type;
    AutoDSPtr<void*> m_data;
};

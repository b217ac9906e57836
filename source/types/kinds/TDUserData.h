// A variant that a type carries for those who use it: tags have one, and refnums of sessions.
#pragma once
#include "core/MgErr.h"
#include <cstdint>

class JQDataReader;
class JQDataWriter;
class JqVariant;

class TDUserData {
public:
    TDUserData() = default;
    ~TDUserData();
    TDUserData(const TDUserData&) = delete;
    TDUserData& operator=(const TDUserData&) = delete;

    const JqVariant* Get() const { return m_data; }  // null: none
    [[nodiscard]] MgErr Set(const JqVariant* data);  // keeps a copy; after a failure the former data

    int32_t Compare(const TDUserData& other) const;  // an order; none is equal to an empty variant
    bool IsSameAs(const TDUserData& other) const { return !m_data == !other.m_data && Compare(other) == 0; }

    int32_t FlatSize(JQDataWriter* writer) const;
    [[nodiscard]] MgErr Flatten(JQDataWriter* writer) const;
    [[nodiscard]] MgErr UnFlatten(JQDataReader* reader);

private:
    JqVariant* m_data = nullptr;
};

// A variant that a type carries for those who use it: tags have one, and refnums of sessions.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include <cstdint>
#include <string>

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
    [[nodiscard]] MgErr Set(OrNull<const JqVariant*> data);  // keeps a copy; after a failure the former data

    int32_t Compare(const TDUserData& other) const;  // as variants; none is equal to an empty one

    // For the identity of the type. Dictionaries ask while they are locked, and comparing variants may need one.
    bool IsSameAs(const TDUserData& other) const { return m_flat == other.m_flat; }
    int32_t CompareForSorting(const TDUserData& other) const { return m_flat.compare(other.m_flat); }

    int32_t FlatSize(JQDataWriter* writer) const;
    [[nodiscard]] MgErr Flatten(JQDataWriter* writer) const;
    [[nodiscard]] MgErr UnFlatten(JQDataReader* reader);

private:
    MgErr Take(OrNull<JqVariant*> dataGivenAway);

    JqVariant* m_data = nullptr;
    std::string m_flat;  // the same data; empty without any
};

// A variant that a type carries for the code that uses the type. Tags and refnums of sessions have one.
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

    const JqVariant* Get() const { return m_data; }  // null if there is none
    [[nodiscard]] MgErr Set(OrNull<const JqVariant*> data);  // stores a copy; after a failure the former data remain

    int32_t Compare(const TDUserData& other) const;  // compares as variants; missing data equal an empty variant

    // Compare the flattened data, for the identity of the type. Dictionaries call these while they are locked, and
    // comparing variants might need a dictionary.
    bool IsSameAs(const TDUserData& other) const { return m_flat == other.m_flat; }
    int32_t CompareForSorting(const TDUserData& other) const { return m_flat.compare(other.m_flat); }

    int32_t FlatSize(JQDataWriter* writer) const;
    [[nodiscard]] MgErr Flatten(JQDataWriter* writer) const;
    [[nodiscard]] MgErr UnFlatten(JQDataReader* reader);

private:
    MgErr Take(OrNull<JqVariant*> dataGivenAway);

    JqVariant* m_data = nullptr;
    std::string m_flat;  // the flattened data; empty if there are none
};

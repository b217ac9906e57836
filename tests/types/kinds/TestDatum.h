// Data of any type, which tests write and read in their flattened form. While a test has such an object, data have the layout
// that the engine uses after its start.
#pragma once
#include "types/core/StartedTypes.h"
#include "types/core/TDHooks.h"
#include "types/kinds/FlatKinds.h"
#include <vector>

struct AlignedTypes : StartedTypes {
    AlignedTypes() { SetDSAlignment(8); }
    ~AlignedTypes() { SetDSAlignment(m_before); }
    const int32_t m_before = gDSAlignment;
};

class TestDatum {
public:
    explicit TestDatum(const TDR& type) : m_type(type), m_words(type.DataSize() / 8 + 1)
    {
        EXPECT_EQ(type.InflateDefData(Data(), kForNewDatum, kClearsFirst), kNoErr);
    }
    TestDatum(const TDR& type, const char* digits) : TestDatum(type) { EXPECT_EQ(ReadFlatData(type, digits, Data(), 1), kNoErr) << digits; }
    ~TestDatum() { m_type.DeflateDatum(Data(), true); }
    TestDatum(const TestDatum&) = delete;
    TestDatum& operator=(const TestDatum&) = delete;

    void* Data() { return m_words.data(); }
    UHandle& Handle() { return *static_cast<UHandle*>(Data()); }  // for an array or a string
    int32_t* Sizes() { return reinterpret_cast<int32_t*>(*Handle()); }
    std::string Digits(uint32_t version = kThisVersion) { return FlatData(m_type, Data(), 1, version); }

private:
    TDR m_type;
    std::vector<uint64_t> m_words;
};

inline std::string Compact(const char* digits)
{
    const std::string bytes = BytesOf(digits);
    return DigitsOf(bytes.data(), bytes.size());
}

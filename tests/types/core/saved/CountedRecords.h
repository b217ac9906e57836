// Reads types from handmade records, and counts how many types are built for them.
#pragma once
#include "types/core/saved/FlatBytes.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/StartedTypes.h"
#include "types/core/descriptors/TDTypeFactory.h"
#include <gtest/gtest.h>
#include <list>
#include <vector>

// A factory that counts the types that it makes.
class CountingFactory : public TDTypeFactory {
public:
    CountingFactory(TDTypeFactory* factory, int32_t* made) : m_factory(factory), m_made(made) {}
    TDImpPtr CreateNewInstance(TDDataReader* reader, int16_t typeCode, MgErr& err) override
    {
        ++*m_made;
        return m_factory->CreateNewInstance(reader, typeCode, err);
    }
    TDImpPtr CreateUnflattenHandler(int16_t typeCode) override { return m_factory->CreateUnflattenHandler(typeCode); }

private:
    TDTypeFactory* m_factory;
    int32_t* m_made;
};

class CountedRecords : public testing::Test {
protected:
    CountedRecords()
    {
        for (TDTypeFactory*& factory : gTypeFactories)
            if (factory)
                factory = &m_factories.emplace_back(factory, &made);
    }

    // Returns the type that the list describes. `made` gets the number of types that were built for it.
    TDImpPtr Read(const char* digits, uint32_t version = 0x10008000, const Endianizer* endianizer = GetNonSwappingEndianizer())
    {
        const std::string bytes = BytesOf(digits);
        MemInputBuf buffer(bytes.data(), bytes.size());
        JQDataReader reader(&buffer, version, nullptr, endianizer, 0);
        made = 0;
        const TDR td = reader.ReadTD();
        EXPECT_EQ(reader.GetError(), kNoErr) << digits;
        EXPECT_EQ(buffer.GetBytesRead(), bytes.size()) << digits;
        return td.GetTDImpPtr();
    }

    struct Odd {
        const char* name;
        const char* digits;
        uint32_t version = 0x10008000;
        const Endianizer* endianizer = GetNonSwappingEndianizer();
    };
    // These records can't be skipped by their size, or their bytes mean something else than usual. So they are read in full each time.
    void ExpectBuiltEachTime(std::vector<Odd> records)
    {
        for (const Odd& odd : {Odd{"record longer than it says", "00000001 0004 4001 00 01 78 0001 0000"},
                               Odd{"record shorter than it says", "00000001 0008 0001 00 0001 0000"},
                               Odd{"record that says it is empty", "00000001 0000 0001 00 0001 0000"},
                               Odd{"another byte order", "01000000 0500 0300 00 0100 0000", 0x10008000, GetSwappingEndianizer()}})
            records.push_back(odd);
        for (const Odd& odd : records) {
            Read(odd.digits, odd.version, odd.endianizer);
            Read(odd.digits, odd.version, odd.endianizer);
            EXPECT_EQ(made, 1) << odd.name;
        }
    }

    int32_t made;

private:
    StartedTypes m_types;
    std::list<CountingFactory> m_factories;
};

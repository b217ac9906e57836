// Streaming data files on a disk for each test, with a stand-in for the real module.
#pragma once
#include "core/times/Clock.h"
#include "data/SomeMap.h"
#include "data/waveforms/MeasureClasses.h"
#include "external/ExtCode.h"
#include "external/Installed.h"
#include "services/vantrel/FileRefs.h"
#include "services/vantrel/PropertyCalls.h"
#include "services/vantrel/Reader.h"
#include "services/vantrel/WaveformWriter.h"
#include "support/DebugLines.h"
#include "support/SettingsServices.h"
#include "support/TempRoot.h"
#include "support/Texts.h"
#include "support/VantrelCalls.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/StridedData.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/texts/TDString.h"
#include <numeric>

// An array as programs have it.
template <class T> class Values {
public:
    Values() = default;
    // Braces with plain values make a one-dimensional array of them. Any other shape needs
    // parentheses, with the sizes first.
    Values(std::initializer_list<T> values) : Values({int32_t(values.size())}, std::vector<T>(values)) {}
    Values(std::vector<int32_t> sizes, const std::vector<T>& values)
    {
        // The product of the sizes must equal the number of values, as it is not checked here.
        // Sizes {2, 0} with no values leave just the header.
        const uint32_t header = Header(sizes.size());
        // The memory is cleared, so padding between the sizes and the first value is zero.
        h = DSNewHClr(header + uint32_t(values.size() * sizeof(T)));
        std::copy(sizes.begin(), sizes.end(), reinterpret_cast<int32_t*>(*h));
        std::copy(values.begin(), values.end(), reinterpret_cast<T*>(*h + header));
    }
    // This disposes of whatever handle is in h by then, which may have come from a read or a swap.
    ~Values() { DSDisposeHandle(h); }
    // A copy would share the handle, and both destructors would dispose of it.
    Values(const Values&) = delete;
    Values& operator=(const Values&) = delete;

    std::vector<T> List(uint32_t dimensions = 1) const
    {
        // The handle does not record its number of dimensions, so the caller must pass the right
        // one: it decides where the values start and how many sizes are multiplied. A null handle
        // gives an empty list.
        const auto* const first = h ? reinterpret_cast<const T*>(*h + Header(dimensions)) : nullptr;
        return {first, first + (h ? NArrayElts(dimensions, reinterpret_cast<int32_t*>(*h), nullptr) : 0)};
    }
    std::vector<int32_t> Sizes(uint32_t dimensions) const
    {
        const auto* const sizes = h ? reinterpret_cast<const int32_t*>(*h) : kNoSizes;
        return {sizes, sizes + dimensions};
    }

    // Calls take the address of this handle and may replace it, and tests swap it into waveforms.
    UHandle h = nullptr;

private:
    // Values of 8 bytes or more start at a multiple of 8. For doubles, one size takes 4 bytes and
    // is padded to 8, two take 8 as they are, and three take 12 and are padded to 16. Smaller
    // values follow the sizes directly.
    static uint32_t Header(uint32_t dimensions) { return sizeof(T) < 8 ? 4 * dimensions : (4 * dimensions + 7) / 8 * 8; }
};

// The same for a list of texts, where each element is a handle of its own.
class Names {
public:
    Names() = default;
    Names(std::initializer_list<std::string> names)
    {
        EXPECT_EQ(LStrArrayResize(&h, int32_t(names.size())), kNoErr);
        LStrHandle* to = (*h)->elements;
        for (const std::string& name : names)
            EXPECT_EQ(SetLStrHandleText(to++, name.data(), int32_t(name.size())), kNoErr);
    }
    // Disposing of h alone would leave the texts allocated, so the array is resized to none
    // instead.
    ~Names() { EXPECT_EQ(LStrArrayResize(&h, 0), kNoErr); }
    Names(const Names&) = delete;
    std::vector<std::string> List() const
    {
        std::vector<std::string> list;
        // A null handle counts as an empty list.
        for (int32_t i = 0; h && i < (*h)->count; i++)
            list.push_back(StdStringFromLStr((*h)->elements[i]));
        return list;
    }
    LStrArrayHandle h = nullptr;
};

// Sets up the support code and the module for each test and takes them down again. Its calls fill
// in the type map and the group, so that a test names just the data, its type and the channel.
class VantrelFixture : public testing::Test {
protected:
    VantrelFixture()
    {
        // The manager is set first and reset last, so it is there for the whole time that the
        // support code is in use.
        SetMDTManagerForTDCore(GetMDTManager());
        EXPECT_EQ(InitExtCode(), kNoErr);
        EXPECT_EQ(InitVantrelSupport(), kNoErr);
        InstallModule("vantrel.out");
    }
    ~VantrelFixture()
    {
        UninitVantrelSupport();
        // Derived classes and tests must have closed their files by now, since an open file keeps
        // the module loaded.
        EXPECT_FALSE(IsLoaded()) << "the module is still loaded, so a file is still open";
        SetMDTManagerForTDCore(nullptr);
    }

    static bool IsLoaded()
    {
        char* address = nullptr;
        // symFindByName returns zero when it finds the symbol, hence the negation.
        return !symFindByName(sysSymTbl, "VntSetAPIFlags", &address, nullptr);  // also true if the module is mapped but not used
    }
    // Gives the place on the host of the file that Open reaches as /c/ and the name. The two must
    // stay in step.
    static std::string HostPath(const std::string& name) { return RootFolder() + "/c/" + name; }

    uint32_t Open(const std::string& name, int32_t format = 0)
    {
        // If opening fails, the test is marked as failed but goes on, and the refnum stays 0
        // unless the call has set it.
        uint32_t refnum = 0;
        const PathRef path("/c/" + name, PathRef::kStringUnix);
        EXPECT_EQ(VNTFileOpen(&path, &refnum, 0, 0, 0, format), kNoErr);
        return refnum;
    }

    // Each enumerator is the position of its type in m_map, so both lists must be changed together
    // and in the same order. For example, kWaveform is 9, the tenth type there.
    enum Types { kNumber, kString, kNames, kDoubles, kDoubleTable, kI16s, kBytes, kTimes, kStringTable, kWaveform, kWaveforms, kTable,
                 kLines, kVariants, kVariant, kBoolean, kTime, kCube, kTables, kBooleans, kWord };

    MgErr Write(uint32_t refnum, const void* data, Types type, const char* channel = nullptr, int32_t layout = 0)
    {
        // The text must live until the call returns, so it is made even when it is not used.
        // Without a channel, a null pointer is passed, which differs from an empty name.
        const LText name(channel ? channel : "");
        return VNTFileWrite(refnum, data, &m_map, type, channel ? &name.h : nullptr, nullptr, kString, &m_group.h, layout);
    }
    MgErr WriteNamed(uint32_t refnum, const void* data, Types type, const Names& names, int32_t layout = 0)
    {
        return VNTFileWrite(refnum, data, &m_map, type, &names.h, nullptr, kNames, &m_group.h, layout);
    }
    // By default the list of names is a null handle, which asks for the whole group, and a null
    // count reads up to the end. Each call passes m_isEnd, so a test sees the flag of its latest
    // read.
    MgErr Read(uint32_t refnum, void* to, Types type, const Names& names = {}, uint64_t offset = 0, const uint64_t* count = nullptr)
    {
        return VNTFileRead(refnum, to, &m_map, type, &m_group.h, &names.h, nullptr, kNames, 0, &offset, count, &m_isEnd);
    }
    // Gets a property of the channel in the group, or of the group itself if `channel` is null.
    MgErr GetProperty(uint32_t refnum, const char* channel, const char* name, void* value, Types type)
    {
        LText channelName(channel ? channel : "");
        const LText property(name);
        // This call takes the addresses of the group and channel handles, while the one that sets
        // properties takes the handles themselves. A null `channel` becomes an empty name in both.
        return VNTFileGetProperties(refnum, &m_group.h, &channelName.h, &m_found, value, property.h, &m_map, type);
    }
    MgErr SetProperty(uint32_t refnum, const char* channel, const char* name, const void* value, Types type)
    {
        const LText channelName(channel ? channel : ""), property(name);
        return VNTFileSetProperties(refnum, m_group.h, channelName.h, nullptr, nullptr, &property.h, value, &m_map, type, kString);
    }

    TempRoot m_root;
    SettingsServices m_services;
    AlignedTypes m_types;
    DebugLines m_lines;
    // The order is that of Types above.
    const SomeMap m_map{GetiL(),
                        GetStringTD(),
                        TDRArray(1, GetStringTD()),
                        TDRArray(1, GetfD()),
                        TDRArray(2, GetfD()),
                        TDRArray(1, GetiW()),
                        TDRArray(1, GetuB()),
                        TDRArray(1, GetATime128TD()),
                        TDRArray(2, GetStringTD()),
                        GetMDTClass(kFloat64Waveform)->GetTDR(),
                        TDRArray(1, GetMDTClass(kFloat64Waveform)->GetTDR()),
                        GetMDTClass(kDigitalTable)->GetTDR(),
                        GetMDTClass(kDigitalWaveform)->GetTDR(),
                        TDRArray(1, GetJqVariantTD()),
                        GetJqVariantTD(),
                        GetBoolTD(),
                        GetATime128TD(),
                        TDRArray(3, GetfD()),
                        TDRArray(1, GetMDTClass(kDigitalTable)->GetTDR()),
                        TDRArray(1, GetBoolTD()),
                        GetuW()};
    // Not const, since reading takes its address and can fill in a group that was left empty.
    LText m_group{"G"};
    // The start value is neither 0 nor 1, so a flag that a call has not set can be told from a
    // real result.
    uint8_t m_isEnd = 0xEE, m_found = 0xEE;
};

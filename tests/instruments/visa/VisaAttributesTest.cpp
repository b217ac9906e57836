#include "instruments/visa/VisaAttributes.h"
#include "instruments/visa/StandIn.h"
#include "types/core/descriptors/TDTypeCode.h"
#include <gmock/gmock.h>

using testing::HasSubstr;

namespace {

constexpr uint32_t kEndsAtCharacter = 0x3FFF0038;
constexpr int32_t kWarning = 0x3FFF0085;  // reported for a status that the library doesn't know

class AttributesTest : public VisaTest {
protected:
    int32_t Get(uint32_t attribute, void* value, int32_t typeCode) { return VisaGetAttribute(m_refnum, attribute, value, TDTypeCode(typeCode), &m_types, 0); }
    int32_t Set(uint32_t attribute, uint32_t value) { return VisaSetAttribute(m_refnum, attribute, value, &m_types, 0); }
    int32_t Lock(RefObject* refnum, uint32_t type, const LText& requested, LText* key)
    {
        return VisaLock(refnum, 0, type, requested.h, key ? &key->h : nullptr, &m_types, 0);
    }

    RefObject* const m_refnum = Refnum("GPIB2::5::INSTR");
};

}  // namespace

TEST_F(AttributesTest, AreSetAndRead)
{
    uint32_t timeout = 0;
    EXPECT_EQ(Set(kVisaTimeoutAttribute, 700), 0);
    EXPECT_EQ(Get(kVisaTimeoutAttribute, &timeout, kTCUInt32), 0);
    EXPECT_EQ(timeout, 700u);
    for (const auto& [value, isTrue] : {std::pair(1, 1), {2, 0}, {0, 0}}) {
        uint8_t read = 9;
        EXPECT_EQ(Set(kEndsAtCharacter, value), 0);
        EXPECT_EQ(Get(kEndsAtCharacter, &read, kTCBoolean), 0);
        EXPECT_EQ(read, isTrue) << value;
    }
    LText name;
    EXPECT_EQ(Get(kVisaResourceName, &name.h, kTCString), 0);
    EXPECT_EQ(name.Str(), "GPIB2::5::INSTR");
    EXPECT_LT(Get(1, &timeout, kTCUInt32), 0);
    EXPECT_EQ(timeout, 700u) << "a failed read must leave the value unchanged";
}

TEST_F(AttributesTest, AnEmptyTextIsOneToo)
{
    const OtherCalls calls;
    static int32_t answer;
    gVisaLib.viGetAttribute = [](uint32_t, uint32_t, void*) { return answer; };
    for (const int32_t status : {0, kWarning, int32_t(kVisaConnectionLost)}) {
        LText text("before");
        answer = status;
        EXPECT_EQ(Get(kVisaResourceName, &text.h, kTCString), status);
        EXPECT_EQ(text.Str(), status < 0 ? "before" : "") << status;
    }
}

// The library doesn't know how much room the program has: here it writes 16 bytes for a value of 2.
TEST_F(AttributesTest, LeaveTheProgramsOtherValuesAlone)
{
    uint16_t values[] = {1, 2, 3, 4};
    EXPECT_EQ(Get(kVisaResourceName, &values[1], kTCUInt16), 0);
    EXPECT_THAT(values, testing::ElementsAre(1, 'G' << 8 | 'P', 3, 4));
}

TEST_F(AttributesTest, StatusesHaveTexts)
{
    LText text;
    const ErrorIOClust error{.status = 1, .code = kVisaTimeout, .source = nullptr};
    EXPECT_EQ(VisaStatusDesc(m_refnum, &error, &text.h, &m_types, 0), 0);
    EXPECT_EQ(text.Str(), "Status 0xbfff0015");
    EXPECT_EQ(VisaStatusDesc(nullptr, nullptr, &text.h, &m_types, 0), 0);
    EXPECT_EQ(text.Str(), "Status 0");
    const ErrorIOClust unknown{.status = 1, .code = 5, .source = nullptr};
    EXPECT_EQ(VisaStatusDesc(m_refnum, &unknown, &text.h, &m_types, 0), kWarning);
    EXPECT_EQ(text.Str(), "Unknown 0x5");
}

TEST_F(AttributesTest, LocksKeepOthersOut)
{
    constexpr int32_t kLocked = int32_t(0xBFFF000F);
    RefObject* second = nullptr;
    ASSERT_EQ(Open(Opened("GPIB2::5::INSTR"), &second, 1), 0);
    LText key, other("before");
    EXPECT_EQ(Lock(m_refnum, kVisaSharedLock, LText("mine"), &key), 0);
    EXPECT_EQ(key.Str(), "mine");
    EXPECT_EQ(Lock(second, kVisaSharedLock, LText("yours"), &other), kLocked);
    EXPECT_EQ(other.h, nullptr);
    EXPECT_EQ(Lock(second, kVisaSharedLock, key, &other), 0);
    EXPECT_EQ(other.Str(), "mine");
    EXPECT_EQ(VisaUnlock(second, &m_types, 0), 0);
    EXPECT_EQ(VisaUnlock(m_refnum, &m_types, 0), 0);
    EXPECT_EQ(Lock(m_refnum, kVisaExclusiveLock, LText("unused"), &key), 0);
    EXPECT_EQ(key.Str(), "mine") << "an exclusive lock must leave the key unchanged";
    EXPECT_THAT(m_standIn.TakeLog(), HasSubstr(", 1, 0, -)\n"));
    EXPECT_EQ(VisaUnlock(m_refnum, &m_types, 0), 0);
    EXPECT_LT(VisaUnlock(m_refnum, &m_types, 0), 0);
}

/*
 * Tests setting and reading the properties of a fixed-point type through one function, which takes
 * a property id, a direction and a value described by its own type. The fixture keeps one type as
 * shared state, and its two helpers wrap the calls for setting and getting. The tests cover the
 * bit format, the range, values that must be refused without changing the type, and the same
 * properties read from plain integers.
 */
#include "data/variants/FixedPointProperties.h"
#include "support/DebugLines.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/StartedTypes.h"
#include "types/core/TDHooks.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"

namespace {
// Passed by address together with a type descriptor, so the fields must have the order, sizes and
// alignment that the descriptor gives.
struct RepBits {
    uint8_t isSigned;
    uint32_t wordLength;
    int32_t integerWordLength;
};
struct RepRange {
    double min, max, delta;
};

struct FixedPointProperties : testing::Test {
    FixedPointProperties()
    {
        // Must agree with the compiler's layout of RepBits and RepRange, which are handed over as
        // raw memory.
        SetDSAlignment(8);
        td.SetEncoding(1, 16, 8, kFXPInvalidPartLength);
    }
    // Value has to be exactly the C++ type that valueTD describes, because only its address is
    // passed on; hence 0u with GetuL and 12.0 with GetfD.
    template <class Value> MgErr Set(int32_t id, const TDR& valueTD, Value value) { return SetFixedPointProperties(td, FixedPointProperty(id), false, valueTD, &value, &target); }
    template <class Value> Value Get(int32_t id, const TDR& valueTD)
    {
        Value value{};
        EXPECT_EQ(SetFixedPointProperties(td, FixedPointProperty(id), true, valueTD, &value, nullptr), kNoErr);
        return value;
    }

    StartedTypes types;
    TDWFixedPoint td;
    // Limits the word length to 64 bits. Setting needs this context, while reading does without
    // it.
    TDContextDescription target{64};
};
}  // namespace

TEST_F(FixedPointProperties, OfTheFormat)
{
    EXPECT_EQ(Set(kFXPRepBits, GetPropFixedPointRepBitsTD(), RepBits{0, 20, 4}), kNoErr);
    const RepBits bits = Get<RepBits>(kFXPRepBits, GetPropFixedPointRepBitsTD());
    EXPECT_EQ(bits.isSigned, 0);
    EXPECT_EQ(bits.wordLength, 20u);
    EXPECT_EQ(bits.integerWordLength, 4);
    // Number types are converted: the length is set from a double and read back as one signed
    // byte.
    EXPECT_EQ(Set(kFXPWordLength, GetfD(), 12.0), kNoErr);
    EXPECT_EQ(Get<int8_t>(kFXPWordLength, GetiB()), 12);
    EXPECT_EQ(Set(kFXPSigned, GetBoolTD(), true), kNoErr);
    EXPECT_TRUE(td.IsSigned());
    EXPECT_EQ(Set(kFXPOverflowStatus, GetBoolTD(), true), kNoErr);
    EXPECT_TRUE(Get<bool>(kFXPOverflowStatus, GetBoolTD()));
}

TEST_F(FixedPointProperties, OfTheRange)
{
    EXPECT_EQ(Set(kFXPRepRange, GetPropFixedPointRepRangeTD(), RepRange{-1, 5, 0.5}), kNoErr);
    EXPECT_EQ(Get<double>(kFXPMax, GetfD()), 5);
    // The encoding reaches further than the range asked for. With a sign, 5 needs four bits before
    // the point, and a step of 0.5 needs one after it, so the greatest value is 8 - 0.5 = 7.5.
    EXPECT_EQ(Get<double>(kFXPActualMax, GetfD()), 7.5);
    EXPECT_EQ(Set(kFXPMin, GetfD(), 6.0), kNoErr);  // moves the maximum, too
    const RepRange range = Get<RepRange>(kFXPRepRange, GetPropFixedPointRepRangeTD());
    EXPECT_EQ(range.min, 6);
    EXPECT_EQ(range.max, 6);
    EXPECT_EQ(range.delta, 0.5);
}

TEST_F(FixedPointProperties, OutsideTheTargetAreRefused)
{
    DebugLines lines;
    const TDR before(td);
    // These six are refused without a debug line: 65 bits exceed the target, and the last range
    // has 1e30 steps, which would need about 100 bits.
    EXPECT_EQ(Set(kFXPRepBits, GetPropFixedPointRepBitsTD(), RepBits{0, 65, 4}), kArgErr);
    EXPECT_EQ(Set(kFXPRepBits, GetPropFixedPointRepBitsTD(), RepBits{0, 16, 70000}), kArgErr);
    EXPECT_EQ(Set(kFXPWordLength, GetuL(), 0u), kArgErr);
    EXPECT_EQ(Set(kFXPRepRange, GetPropFixedPointRepRangeTD(), RepRange{0, 1, 0}), kArgErr);
    EXPECT_EQ(Set(kFXPRepRange, GetPropFixedPointRepRangeTD(), RepRange{2, 1, 1}), kArgErr);
    EXPECT_EQ(Set(kFXPRepRange, GetPropFixedPointRepRangeTD(), RepRange{0, 1e15, 1e-15}), kArgErr);
    EXPECT_TRUE(lines.Take().empty());
    // The actual maximum follows from the encoding, so it can be read but not set.
    EXPECT_EQ(Set(kFXPActualMax, GetfD(), 1.0), kArgErr);
    EXPECT_EQ(Set(kFXPSigned, GetfD(), 1.0), kArgErr);
    // Called directly, since Set would pass the target whose absence is tested.
    EXPECT_EQ(SetFixedPointProperties(td, kFXPSigned, false, GetBoolTD(), nullptr, nullptr), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "Attempting to set fixed-point actual attributes"},
                                                    {kDWarnInternal, "Invalid type for SetFixedPointProperties"},
                                                    {kDWarnInternal, "Must provide a context description when setting properties"}}));
    // None of the refused calls may have changed the type, not even in part.
    EXPECT_EQ(TDR(td), before);
}

TEST_F(FixedPointProperties, AreKnownOfEveryNumber)
{
    DebugLines lines;
    RepBits bits{};
    EXPECT_EQ(TDGetProperties(TDRNumeric(GetuW()), kFXPRepBits, GetPropFixedPointRepBitsTD(), &bits), kNoErr);
    EXPECT_EQ(bits.wordLength, 16u);
    // Starts with a value that is not a boolean, so the 0 below shows that the call wrote it.
    uint8_t status = 7;
    EXPECT_EQ(TDGetProperties(TDRNumeric(GetiL()), kFXPOverflowStatus, GetBoolTD(), &status), kNoErr);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(TDGetProperties(TDRNumeric(GetiL()), FixedPointProperty(13), GetBoolTD(), &status), kArgErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "Unknown id: 13"}}));
}

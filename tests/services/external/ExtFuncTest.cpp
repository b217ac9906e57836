// The buffers that are passed to functions of outside libraries.
#include "core/memory/MemoryManager.h"
#include "services/external/ExtFuncParams.h"
#include "text/strings/StringUtils.h"
#include <gtest/gtest.h>

namespace {

// The length is passed on, so zeros within the text are kept. The caller must dispose of the
// handle.
LStrHandle Text(const std::string& text)
{
    LStrHandle handle = nullptr;
    EXPECT_EQ(LStrFromPtr(&handle, int32_t(text.size()), text.data()), kNoErr);
    return handle;
}

// Counts from the start of the block, so from = 4 skips the 32-bit count.
std::string Bytes(UHandle handle, int32_t from, int32_t count) { return {reinterpret_cast<char*>(*handle) + from, size_t(count)}; }

TEST(ExtFunc, TextsAreGuarded)
{
    UHandle source = reinterpret_cast<UHandle>(Text("pump"));
    // Both forms of "pump" take 5 bytes: four letters and a closing zero, or a length byte of 4
    // and four letters. The explicit length keeps the zero in the std::string.
    const struct { int32_t kind; std::string bytes; } cases[] = {{kParamCStr, std::string("pump\0", 5)}, {kParamPStr, "\4pump"}};
    for (const auto& c : cases) {
        UHandle target = nullptr;
        ASSERT_EQ(ExtFuncParamSizeWrapper(source, &target, 0, 4, 1, ExtFuncParamKind(c.kind), kParamGuard), kNoErr);
        EXPECT_EQ(Bytes(target, 4, 5), c.bytes);
        EXPECT_EQ(ExtFuncParamCheckGuardWrapper(&target, 0, 4, 1), kNoErr);
        (*target)[4 + 5] = 0;
        // Byte 4 + 5 = 9 is the first one after the text, so a change to just this one must be
        // noticed.
        EXPECT_EQ(ExtFuncParamCheckGuardWrapper(&target, 0, 4, 1), kDamagedGuardErr);
        *reinterpret_cast<int32_t*>(*target) = 0x7FFFFFFF;
        EXPECT_EQ(ExtFuncParamCheckGuardWrapper(&target, 0, 4, 1), kDamagedGuardErr) << "the overwritten count wasn't noticed";
        // The target still has its damaged count and guard here, and has to be filled anew.
        ASSERT_EQ(ExtFuncParamSrcGuardWrapper(source, &target, 1, 4, 1, ExtFuncParamKind(c.kind), kParamGuard), kNoErr);
        EXPECT_EQ(Bytes(target, 4, 5), c.bytes);
        EXPECT_EQ(ExtFuncParamSrcCheckGuardWrapper(&target, 1, 4, 1, ExtFuncParamKind(c.kind)), kNoErr);
        ASSERT_EQ(ExtFuncParamSrcGuardWrapper(nullptr, &target, 1, 4, 1, ExtFuncParamKind(c.kind), kParamGuard), kNoErr);
        EXPECT_EQ(ExtFuncParamSrcCheckGuardWrapper(&target, 1, 4, 1, ExtFuncParamKind(c.kind)), kNoErr);
        DSDisposeHandle(target);
    }
    DSDisposeHandle(source);
    EXPECT_EQ(ExtFuncParamCheckGuardWrapper(nullptr, 0, 4, 1), kNoErr);
}

TEST(ExtFunc, WideIntegersGoThroughNarrowOnes)
{
    // The padding puts the elements at byte 8, the offset that is passed to the calls below.
    struct Array { int32_t count, padding; int64_t elements[3]; };
    const auto source = reinterpret_cast<Array**>(DSNewHClr(sizeof(Array)));
    **source = {3, 0, {1, -2, 0x500000007}};
    UHandle target = nullptr;
    ASSERT_EQ(ExtFuncParamSrcGuardWrapper(reinterpret_cast<UHandle>(source), &target, 1, 8, 8, kParamArrayData, kParamNarrow | kParamGuard), kNoErr);
    const int32_t* const narrow = reinterpret_cast<int32_t*>(*target + 8);
    // 0x500000007 loses its upper half and becomes 7, while -2 fits into 32 bits and stays.
    EXPECT_EQ((std::vector<int32_t>{narrow[0], narrow[1], narrow[2]}), (std::vector<int32_t>{1, -2, 7}));
    // The elements are 4 bytes wide now, so the data ends at 8 + 3 * 4 = 20 and not at 32.
    EXPECT_EQ(ExtFuncParamSrcCheckGuardWrapper(&target, 1, 8, 4, kParamArrayData), kNoErr);
    for (const int32_t flags : {0, int32_t(kParamSigned)}) {
        UHandle copy = nullptr;
        ASSERT_EQ(ExtFuncParamSrcGuardWrapper(reinterpret_cast<UHandle>(source), &copy, 1, 8, 8, kParamArrayData, kParamNarrow), kNoErr);
        ASSERT_EQ(ExtFuncParamSizeWrapper(nullptr, &copy, 1, 8, 8, kParamArrayData, ExtFuncParamFlags(kParamReturned | flags)), kNoErr);
        // Widening starts from the 32 bits 0xFFFFFFFE, which give -2 with the sign and 4294967294
        // without it.
        EXPECT_EQ(reinterpret_cast<Array*>(*copy)->elements[1], flags ? int64_t(-2) : 0xFFFFFFFE);
        EXPECT_EQ(reinterpret_cast<Array*>(*copy)->elements[2], 7);
        DSDisposeHandle(copy);
    }
    // Only the lower half counts on return. The upper half must be replaced, by ones for kParamI64
    // and by zeros for kParamU64.
    int64_t number = 0x12345678FFFFFFFE;
    EXPECT_EQ(ExtFuncParamSizeWrapper(nullptr, &number, 0, 0, 8, kParamI64, kParamReturned), kNoErr);
    EXPECT_EQ(number, -2);
    EXPECT_EQ(ExtFuncParamSizeWrapper(nullptr, &number, 0, 0, 8, kParamU64, kParamReturned), kNoErr);
    EXPECT_EQ(number, 0xFFFFFFFE);

    ASSERT_EQ(ExtFuncParamSrcGuardWrapper(reinterpret_cast<UHandle>(source), &target, 1, 8, 8, kParamArrayData, kParamGuard), kNoErr);
    EXPECT_EQ(reinterpret_cast<Array*>(*target)->elements[2], 0x500000007) << "the elements must be copied unchanged";
    EXPECT_EQ(ExtFuncParamSrcCheckGuardWrapper(&target, 1, 8, 8, kParamArrayData), kNoErr);
    // A size that cannot be allocated must fail and leave the target fit to be disposed of.
    EXPECT_EQ(ExtFuncParamSizeWrapper(nullptr, &target, INT32_MAX, 8, 8, kParamArrayData, kParamPlain), kMemErr);
    DSDisposeHandle(target), DSDisposeHandle(source);
}

}  // namespace

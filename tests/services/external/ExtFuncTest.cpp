// Calls of outside libraries, and the buffers for them.
#include "core/memory/MemoryManager.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/ESystem.h"
#include "external/Installed.h"
#include "services/external/ExtFuncCalls.h"
#include "services/external/ExtFuncParams.h"
#include "support/DebugLines.h"
#include "support/SettingsServices.h"
#include "text/strings/StringUtils.h"
#include <stdexcept>

namespace {

LStrHandle Text(const std::string& text)
{
    LStrHandle handle = nullptr;
    EXPECT_EQ(LStrFromPtr(&handle, int32_t(text.size()), text.data()), kNoErr);
    return handle;
}

TEST(ExtFunc, ALibraryIsLoadedWhenItsPathChanges)
{
    SettingsServices services;
    DebugLines lines;
    ASSERT_EQ(InitExtCode(), kNoErr);
    InstallModule("meters.out", "/c/libraries");
    struct {
        DSHeader header{};
        ExtFuncRecord record{};
        DynLibCallDesc names{};
    } space;
    space.names = {int32_t(reinterpret_cast<uint8_t*>(&space.record) - reinterpret_cast<uint8_t*>(&space)), Text("CountReserved"),
                   {Text("Reserve"), Text("Unreserve"), nullptr}};
    const int32_t place = int32_t(reinterpret_cast<uint8_t*>(&space.names) - reinterpret_cast<uint8_t*>(&space));
    const auto use = [&](const char* text) {
        const PathRef path(text, PathRef::kStringUnix);
        return ExtFuncDynLibWrapper(&path, &space.header, place);
    };
    const auto reserved = [&] { return reinterpret_cast<int32_t (*)()>(space.record.function)(); };
    for (const char* same : {"/c/libraries/meters.out", "/c/libraries/METERS.out", "/c/libraries/meters.*"}) {
        ASSERT_EQ(use(same), kNoErr) << same;
        EXPECT_EQ(reserved(), 1) << same;
    }
    EXPECT_TRUE(space.record.instanceData);
    EXPECT_EQ(use("/c/libraries/nothing.out"), kNotFoundErr);
    EXPECT_FALSE(space.record.library || space.record.path || space.record.function);
    ASSERT_EQ(use("/c/libraries/meters.out"), kNoErr);
    EXPECT_EQ(reserved(), 1) << "it was given back in between";
    EXPECT_EQ(ExtFuncDynLibWrapper(nullptr, &space.header, place), kNoErr);
    EXPECT_FALSE(space.record.library);

    LStrHandle& function = space.names.function;
    DSDisposeHandle(std::exchange(function, Text("Missing")));
    EXPECT_EQ(use("/c/libraries/meters.out"), kResourceNotFoundErr);
    EXPECT_FALSE(space.record.library || space.record.path);
    for (LStrHandle name : {function, space.names.callbacks[kExtFuncReserve], space.names.callbacks[kExtFuncUnreserve]})
        DSDisposeHandle(name);
}

TEST(ExtFunc, WhatItThrowsBecomesAnError)
{
    SettingsServices services;
    DebugLines lines;
    struct {
        DSHeader header{};
        QElement element{};
    } space;
    PrEQ system;
    EContext context;
    context.system = &system;
    space.element.context = &context;
    space.element.dataSpace = &space.header;
    context.running = &space.element;
    const int32_t place = int32_t(reinterpret_cast<uint8_t*>(&space.element) - reinterpret_cast<uint8_t*>(&space));
    static QElement* element;
    element = &space.element;
    const ExtFuncGlue throws = [](DSHeader*) -> int32_t { throw std::runtime_error("foreign"); };
    const ExtFuncGlue answers = [](DSHeader*) { return int32_t(element->context->inCode + 40); };
    const ExtFuncGlue leaves = [](DSHeader*) {
        element->context->running = nullptr;
        return 5;
    };
    EXPECT_EQ(ExtFuncWrapper(answers, 1, 0, &space.header, place), 40) << "nobody waits for it";
    EXPECT_EQ(context.inCode, uint32_t(kInCode));
    EXPECT_EQ(ExtFuncWrapper(throws, 0, 0, &space.header, place), kExternalExceptionErr);
    EXPECT_THROW(ExtFuncWrapper(throws, 0, 1, &space.header, place), std::runtime_error);
    EXPECT_EQ(ExtFuncCBWrapper([](void**) -> int32_t { throw 1; }, 0, nullptr), kExternalExceptionErr);
    EXPECT_EQ(ExtFuncWrapper(leaves, 0, 0, &space.header, place), 1);
    EXPECT_EQ(DeqUnprotected(&system.queue), element);
}

std::string Bytes(UHandle handle, int32_t from, int32_t count) { return {reinterpret_cast<char*>(*handle) + from, size_t(count)}; }

TEST(ExtFunc, TextsAreGuarded)
{
    UHandle source = reinterpret_cast<UHandle>(Text("pump"));
    const struct { int32_t kind; std::string bytes; } cases[] = {{kParamCStr, std::string("pump\0", 5)}, {kParamPStr, "\4pump"}};
    for (const auto& c : cases) {
        UHandle target = nullptr;
        ASSERT_EQ(ExtFuncParamSizeWrapper(source, &target, 0, 4, 1, c.kind, kParamGuard), kNoErr);
        EXPECT_EQ(Bytes(target, 4, 5), c.bytes);
        EXPECT_EQ(ExtFuncParamCheckGuardWrapper(&target, 0, 4, 1), kNoErr);
        (*target)[4 + 5] = 0;
        EXPECT_EQ(ExtFuncParamCheckGuardWrapper(&target, 0, 4, 1), kDamagedGuardErr);
        *reinterpret_cast<int32_t*>(*target) = 0x7FFFFFFF;
        EXPECT_EQ(ExtFuncParamCheckGuardWrapper(&target, 0, 4, 1), kDamagedGuardErr) << "the count was overwritten";
        ASSERT_EQ(ExtFuncParamSrcGuardWrapper(source, &target, 1, 4, 1, c.kind, kParamGuard), kNoErr);
        EXPECT_EQ(Bytes(target, 4, 5), c.bytes);
        EXPECT_EQ(ExtFuncParamSrcCheckGuardWrapper(&target, 1, 4, 1, c.kind), kNoErr);
        ASSERT_EQ(ExtFuncParamSrcGuardWrapper(nullptr, &target, 1, 4, 1, c.kind, kParamGuard), kNoErr);
        EXPECT_EQ(ExtFuncParamSrcCheckGuardWrapper(&target, 1, 4, 1, c.kind), kNoErr);
        DSDisposeHandle(target);
    }
    DSDisposeHandle(source);
    EXPECT_EQ(ExtFuncParamCheckGuardWrapper(nullptr, 0, 4, 1), kNoErr);
}

TEST(ExtFunc, WideIntegersGoThroughNarrowOnes)
{
    struct Array { int32_t count, padding; int64_t elements[3]; };
    const auto source = reinterpret_cast<Array**>(DSNewHClr(sizeof(Array)));
    **source = {3, 0, {1, -2, 0x500000007}};
    UHandle target = nullptr;
    ASSERT_EQ(ExtFuncParamSrcGuardWrapper(reinterpret_cast<UHandle>(source), &target, 1, 8, 8, kParamArrayData, kParamNarrow | kParamGuard), kNoErr);
    const int32_t* const narrow = reinterpret_cast<int32_t*>(*target + 8);
    EXPECT_EQ((std::vector<int32_t>{narrow[0], narrow[1], narrow[2]}), (std::vector<int32_t>{1, -2, 7}));
    EXPECT_EQ(ExtFuncParamSrcCheckGuardWrapper(&target, 1, 8, 4, kParamArrayData), kNoErr);
    for (const int32_t flags : {0, int32_t(kParamSigned)}) {
        UHandle copy = nullptr;
        ASSERT_EQ(ExtFuncParamSrcGuardWrapper(reinterpret_cast<UHandle>(source), &copy, 1, 8, 8, kParamArrayData, kParamNarrow), kNoErr);
        ASSERT_EQ(ExtFuncParamSizeWrapper(nullptr, &copy, 1, 8, 8, kParamArrayData, kParamReturned | flags), kNoErr);
        EXPECT_EQ(reinterpret_cast<Array*>(*copy)->elements[1], flags ? int64_t(-2) : 0xFFFFFFFE);
        EXPECT_EQ(reinterpret_cast<Array*>(*copy)->elements[2], 7);
        DSDisposeHandle(copy);
    }
    int64_t number = 0x12345678FFFFFFFE;
    EXPECT_EQ(ExtFuncParamSizeWrapper(nullptr, &number, 0, 0, 8, kParamI64, kParamReturned), kNoErr);
    EXPECT_EQ(number, -2);
    EXPECT_EQ(ExtFuncParamSizeWrapper(nullptr, &number, 0, 0, 8, kParamU64, kParamReturned), kNoErr);
    EXPECT_EQ(number, 0xFFFFFFFE);

    ASSERT_EQ(ExtFuncParamSrcGuardWrapper(reinterpret_cast<UHandle>(source), &target, 1, 8, 8, kParamArrayData, kParamGuard), kNoErr);
    EXPECT_EQ(reinterpret_cast<Array*>(*target)->elements[2], 0x500000007) << "as they are";
    EXPECT_EQ(ExtFuncParamSrcCheckGuardWrapper(&target, 1, 8, 8, kParamArrayData), kNoErr);
    EXPECT_EQ(ExtFuncParamSizeWrapper(nullptr, &target, INT32_MAX, 8, 8, kParamArrayData, 0), kMemErr);
    DSDisposeHandle(target), DSDisposeHandle(source);
}

}  // namespace

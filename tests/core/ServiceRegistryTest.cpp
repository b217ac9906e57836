#include "core/ServiceDependencyList.h"
#include "core/ServiceRegistry.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include <gtest/gtest.h>
#include <memory>

namespace {

std::string gLog;

struct Service : BasicService {
    MgErr initErr = kNoErr, uninitErr = kNoErr;
    Service(const char* name, std::initializer_list<IServiceObject*> after = {}) : BasicService(name, after) {}
    MgErr Init() override { return Log("+", initErr); }
    MgErr Uninit() override { return Log("-", uninitErr); }
    MgErr Log(const char* what, MgErr err) { gLog += what + std::string(GetName()) + " "; return err; }
};

struct Releaser { void operator()(IServiceRegistry* registry) const { registry->Release(); } };
using Registry = std::unique_ptr<IServiceRegistry, Releaser>;
Registry Make(std::initializer_list<IServiceObject*> services)
{
    std::vector<IServiceObject*> list(services);
    list.push_back(nullptr);
    gLog.clear();
    return Registry(CreateServiceRegistry(list.data()));
}

// Starts the core services, and then services without dependencies, which are all ready at once: their names decide.
TEST(ServiceRegistry, StartsInTheOrderOfDependenciesThenNames)
{
    Service floats("FloatingPointConstants"), event("ThEvent"), mutex("ThMutex", {&event});
    Service atomic("ProtectedAtomicOperations", {&mutex}), user("UnixUserUtil", {&mutex});
    Service memory("MemoryManager", {&mutex, &atomic}), tracked("TrackedMallocFree", {&memory});
    Service path("PathManager", {&tracked, &memory}), file("FileManager", {&path, &user, &memory});
    path.StartAfter(&user);
    Registry registry = Make({&floats, &event, &mutex, &atomic, &user, &memory, &tracked, &path, &file});
    EXPECT_EQ(registry->RunInit(), kNoErr);
    EXPECT_EQ(gLog, "+FloatingPointConstants +ThEvent +ThMutex +ProtectedAtomicOperations +MemoryManager "
                    "+TrackedMallocFree +UnixUserUtil +PathManager +FileManager ");
    gLog.clear();
    EXPECT_EQ(registry->RunUninit(), kNoErr);
    EXPECT_EQ(gLog, "-FileManager -PathManager -UnixUserUtil -TrackedMallocFree -MemoryManager "
                    "-ProtectedAtomicOperations -ThMutex -ThEvent -FloatingPointConstants ");
    Service c("c"), a("a"), b("b");
    registry = Make({&c, &a, &b});
    EXPECT_EQ(registry->RunInit(), kNoErr);
    EXPECT_EQ(gLog, "+a +b +c ");
}

TEST(ServiceRegistry, StopsWhatHadStartedWhenOneFails)
{
    Service a("a"), b("b", {&a}), c("c", {&b}), d("d", {&c});
    c.initErr = 7;
    Registry registry = Make({&a, &b, &c, &d});
    DebugLines lines;
    EXPECT_EQ(registry->RunInit(), 7);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDPrintf, "ServiceRegistry: Service c init failed with error 7"}}));
    a.uninitErr = 9;
    EXPECT_EQ(registry->RunUninit(), 9);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDPrintf, "ServiceRegistry: Service a uninit failed with error 9"}}));
    a.uninitErr = kNoErr;
    EXPECT_EQ(registry->RunUninit(), kNoErr);
    EXPECT_EQ(registry->RunUninit(), kNoErr);
    EXPECT_EQ(gLog, "+a +b +c -b -a -a ");
}

TEST(ServiceRegistry, StartsNothingOutOfABrokenSet)
{
    DebugLines lines;
    Service missing("missing"), a("a", {&missing}), b("b"), c("c", {&b});
    b.StartAfter(&c);
    const DebugLine cycle = {kDAbort, "ServiceRegistry: Service dependencies form a cycle."};
    Registry registry = Make({&b, &c});
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{cycle}));
    EXPECT_EQ(registry->RunInit(), kFailureErr);
    registry = Make({&a});
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{
                                {kDAbort, "ServiceRegistry: Service \"a\" has a dependency \"missing\" that does not exist!"}, cycle}));
    EXPECT_EQ(registry->RunInit(), kFailureErr);
    EXPECT_EQ(gLog, "");

    registry = Make({&missing, &missing});
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{
                                {kDAbort, "ServiceRegistry: A service has already been registered that has the name \"missing\"."}}));
    EXPECT_EQ(registry->RunInit(), kNoErr);
    EXPECT_EQ(gLog, "+missing ");
    EXPECT_EQ(Make({})->RunInit(), kNoErr);
    EXPECT_EQ(CreateServiceRegistry(nullptr), nullptr);
}

TEST(ServiceRegistry, IsNullWithoutMemory)
{
    Service a("a"), b("b", {&a});
    IServiceObject* services[] = {&b, &a, nullptr};
    ForEachFailingAllocation([&] { return Registry(CreateServiceRegistry(services)) != nullptr; });
}

TEST(ServiceDependencyList, HoldsUpTo1024)
{
    DebugLines lines;
    auto list = std::make_unique<ServiceDependencyList>();
    Service a("a");
    EXPECT_EQ(list->At(0), nullptr);
    list->Add(nullptr);
    for (int i = 0; i < 1025; i++)
        list->Add(&a);
    EXPECT_EQ(list->At(1024), nullptr);
    EXPECT_EQ(list->At(1023), &a);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{
                                {kDAbort, "Service dependency index 0 not in range - no dependencies in list."},
                                {kDWarnInternal, "Cannot add null service dependency to dependency list."},
                                {kDAbort, "Too many service dependencies (1024)."},
                                {kDAbort, "Service dependency index 1024 not in range 0..1024"}}));
}

}  // namespace

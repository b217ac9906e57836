/*
 * Runs cookie jars, the occurrence and notifier services and the list types against a failing
 * allocator, one failure point per run. Each body carries on after an error, compares what exists
 * with the errors returned, and cleans up. It returns true when nothing failed.
 */
#include "core/lists/CookieJar.h"
#include "core/lists/GenericList.h"
#include "core/lists/GnrcList.h"
#include "core/memory/MemoryManager.h"
#include "core/signals/Notifier.h"
#include "core/signals/Occurrence.h"
#include "support/FailingMemory.h"
#include <gtest/gtest.h>

// Each test runs with its first allocation failing, then with its second, and so on. The failure is reported, existing data stay, and
// nothing half made is left.

namespace {

TEST(NoMemory, CookieJars)
{
    ForEachFailingAllocation([] {
        CookieJar<uint32_t> jar;
        MgErr err = jar.Create();
        int32_t made = 0;
        // A refused cookie does not end the loop, so made counts the successes, and the size must
        // match that count.
        for (uint32_t i = 0; !err && i < 1025; i++)  // one more than a page holds
            made += jar.NewCookie(i) != 0;
        EXPECT_EQ(jar.Size(), made);
        CookieList list;
        MgErr listed = err ? kNoErr : jar.GetCookieList(list);
        // A failed listing must leave the list empty, not partly filled. After a failed Create
        // both sides are 0.
        EXPECT_EQ(list.Count(), listed ? 0 : made);
        jar.Dispose();
        return !err && made == 1025 && !listed;
    });
}

TEST(NoMemory, OccurrencesAndTheirService)
{
    ForEachFailingAllocation([] {
        OccurWait wait{};
        MgErr started = OccurrenceManagerService()->Init();
        MgErr created = OccurWaitCreate(&wait, [](void*) {}, nullptr);
        // Both members are 0 if and only if creation failed, so a half made wait would show here.
        EXPECT_EQ(created != kNoErr, wait.occurrence == 0 && wait.handler == 0);
        OccurWaitDispose(&wait);
        OccurrenceManagerService()->Uninit();
        return !started && !created;
    });
}

struct Handler : fq::jq::services::INotificationEventHandler {
    int32_t AddRef() override { return ++refs; }
    int32_t Release() override { return --refs; }
    void Process(const fq::jq::services::INotificationEvent**, unsigned int) override {}
    int32_t refs = 0;
};

TEST(NoMemory, Notifiers)
{
    const std::vector<uint32_t> events{1, 2};
    ForEachFailingAllocation([&] {
        Handler handler;
        uint32_t notifier = 0;
        MgErr err = InitNotifireModule();
        try {
            if (!err)
                notifier = CreateNotifier(&handler, &events);
        } catch (...) {
            // Turns the exception in flight into a code, so a throw and a returned error meet the
            // same checks.
            err = GetExceptionInCatch("", 0).err();
            EXPECT_EQ(err, kMemErr);
        }
        EXPECT_EQ(handler.refs, err ? 0 : 1);
        // After an error notifier is still 0, which is refused; otherwise this drops the one
        // reference the notifier held.
        EXPECT_EQ(DestroyNotifier(notifier), err ? kArgErr : kNoErr);
        EXPECT_EQ(handler.refs, 0);
        UninitNotifierModule();
        return !err;
    });
}

TEST(NoMemory, Lists)
{
    ForEachFailingAllocation([] {
        int32_t value = 7;
        GenericList<int32_t> checked;
        MgErr err = checked.Insert(value, kListEnd);
        EXPECT_EQ(checked.Count(), err ? 0 : 1);

        GnrcList records = GenericListNew(0, 4);
        UHandle objects = DSNewHClr(4);
        MgErr recordErr = records ? GenericListInsert(records, &value, 4, 1, 0) : kMemErr;
        // Runs even when records is null, which must count as 0 elements.
        EXPECT_EQ(GenericListNElts(records, 4), recordErr ? 0 : 1);
        MgErr objectErr = objects ? HObjListInsert(objects, &value, 0) : kMemErr;
        EXPECT_EQ(objects ? HObjListSearch(objects, &value) : -1, objectErr ? -1 : 0);
        GenericListDispose(records);
        DSDisposeHandle(objects);
        return !err && !recordErr && !objectErr;
    });
}

}  // namespace

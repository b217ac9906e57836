/*
 * Tests a store of named objects through its single entry point, which takes an operation, flags
 * and many parameters that are both read and written. Run passes the members of the fixture for
 * these, so the reference, name and data that one call leaves are the input of the next, and the
 * order of calls in a test matters. A program asks for an object's lock with an occurrence. If it
 * is queued, it calls again with kRefStoreWaited to claim the lock once it was passed on.
 */
#include "services/references/RefStoreSupport.h"
#include "core/memory/MemoryManager.h"
#include "core/signals/Occurrence.h"
#include "support/FailingMemory.h"
#include "text/strings/StringUtils.h"
#include <gtest/gtest.h>

namespace {

class RefStoreSupport : public testing::Test {
protected:
    RefStoreSupport()
    {
        // The store works with occurrences, so their manager starts before it and ends after it.
        EXPECT_EQ(OccurrenceManagerService()->Init(), kNoErr);
        EXPECT_EQ(RefStoreSupport_Init(&m_store), kNoErr);
    }
    ~RefStoreSupport() override
    {
        EXPECT_EQ(RefStoreSupport_Dispose(&m_store), kNoErr);
        // A second disposal has to be refused instead of freeing the store twice.
        EXPECT_EQ(RefStoreSupport_Dispose(&m_store), kArgErr);
        for (void* handle : {static_cast<void*>(m_name), static_cast<void*>(m_data), static_cast<void*>(m_references), static_cast<void*>(m_message),
                             static_cast<void*>(m_info.name)})
            DSDisposeHandle(handle);
        EXPECT_EQ(OccurrenceManagerService()->Uninit(), kNoErr);
    }

    MgErr Run(RefStoreOperation operation, uint32_t flags = 0, uint32_t occurrence = 0)
    {
        m_flags = RefStoreFlags(flags);
        // Drops the message of the call before, so a text found afterwards belongs to this call.
        DSDisposeHandle(std::exchange(m_message, nullptr));
        return RefStoreSupport_Run(&m_store, operation, &m_reference, &m_name, &m_data, &m_flags, occurrence, &m_references, &m_message, &m_info);
    }
    // Leaves m_reference at the new object, so the calls that follow work on it without naming it.
    uint32_t Create(const char* name, const char* data, uint32_t flags = 0)
    {
        EXPECT_EQ(CToLHStr(name, &m_name) | CToLHStr(data, &m_data), kNoErr);
        EXPECT_EQ(Run(kRefStoreFind, kRefStoreCreate | flags), kNoErr) << Message();
        EXPECT_EQ(m_flags & (kRefStoreCreated | kRefStoreIsLocked | kRefStoreWaited | kRefStoreGiveUp), uint32_t(kRefStoreCreated));
        return m_reference;
    }
    std::string Data() const { return StdStringFromLStr(m_data); }
    std::string Message() const { return StdStringFromLStr(m_message); }

    RefStore* m_store = nullptr;
    uint32_t m_reference = 0;
    RefStoreFlags m_flags = kRefStorePlain;
    LStrHandle m_name = nullptr, m_data = nullptr, m_message = nullptr;
    RefStoreReferences** m_references = nullptr;
    RefStoreObjectInfo m_info{};
};

TEST_F(RefStoreSupport, ObjectsAreFoundByNameAndReference)
{
    const uint32_t pump = Create("pump", "42");
    // Moves m_reference away from the pump, so that finding it by name has something to change.
    Create("", "nameless");
    EXPECT_EQ(CToLHStr("pump", &m_name), kNoErr);
    EXPECT_EQ(Run(kRefStoreFind, kRefStoreByName), kNoErr);
    EXPECT_EQ(m_reference, pump);
    EXPECT_EQ(Run(kRefStoreRead), kNoErr);
    EXPECT_EQ(Data(), "42");
    EXPECT_EQ(Run(kRefStoreFind, kRefStoreCreate), kArgErr) << "a name that is in use was created again";
    EXPECT_EQ(m_reference, pump);
    EXPECT_EQ(Message(), "An object with the name 'pump' already exists.");
    EXPECT_EQ(CToLHStr("", &m_name), kNoErr);
    // An empty name finds nothing, although a nameless object exists. m_reference stays at the
    // pump, which the next call shows.
    EXPECT_EQ(Run(kRefStoreFind, kRefStoreByName), kArgErr);
    EXPECT_EQ(Run(kRefStoreInfo), kNoErr);
    EXPECT_EQ(StdStringFromLStr(m_info.name), "pump");
    EXPECT_EQ(m_info.reads, 1u);
    EXPECT_EQ(m_info.size, 2u);

    const uint32_t changed = AllocOccur();
    EXPECT_EQ(Run(kRefStoreList, 0, changed), kNoErr);
    EXPECT_EQ((*m_references)->count, 2);
    // Deletes the pump, as m_reference still leads to it. The nameless object is the one that
    // remains, and reading through the old reference fails.
    EXPECT_EQ(Run(kRefStoreDelete), kNoErr);
    EXPECT_EQ(Run(kRefStoreList), kNoErr);
    EXPECT_EQ((*m_references)->count, 1);
    EXPECT_EQ(Run(kRefStoreRead), kArgErr);
    EXPECT_NE(Message().find("is not valid"), std::string::npos);
    EXPECT_EQ(Run(RefStoreOperation(17)), kArgErr);
    EXPECT_EQ(DeallocOccur(changed), kNoErr);
}

TEST_F(RefStoreSupport, OneWriterAtATime)
{
    Create("pump", "1");
    EXPECT_EQ(Run(kRefStoreWrite), kNotLockedErr);
    const uint32_t first = AllocOccur(), gone = AllocOccur(), second = AllocOccur(), third = AllocOccur();
    EXPECT_EQ(Run(kRefStoreLock, 0, first), kNoErr);
    EXPECT_EQ(m_flags, 0u);
    // first has the lock, and the others queue up behind it in this order.
    for (const uint32_t waiter : {gone, second, third}) {
        EXPECT_EQ(Run(kRefStoreLock, 0, waiter), kNoErr);
        EXPECT_EQ(m_flags, uint32_t(kRefStoreQueued | kRefStoreNotLocked));
    }
    // A text that the object never had, so the 1 found below must come from the call.
    EXPECT_EQ(CToLHStr("?", &m_data), kNoErr);
    EXPECT_EQ(Run(kRefStoreLock, kRefStoreWaited | kRefStoreGiveUp, third), kNoErr);
    EXPECT_EQ(m_flags, uint32_t(kRefStoreNotLocked)) << "a program that stopped waiting must not be queued";
    EXPECT_EQ(Data(), "1") << "reading must work without the lock";
    // This waiter disappears while it is still queued, so the lock has to pass over it and go to
    // second.
    EXPECT_EQ(DeallocOccur(gone), kNoErr);

    EXPECT_EQ(CToLHStr("2", &m_data), kNoErr);
    // Writing also releases the lock. third gave up its place before, so it has to queue again.
    EXPECT_EQ(Run(kRefStoreWrite), kNoErr);
    EXPECT_EQ(Run(kRefStoreLock, 0, third), kNoErr);
    EXPECT_EQ(m_flags, uint32_t(kRefStoreQueued | kRefStoreNotLocked)) << "the lock must have passed to the second program";
    // second claims the lock that was passed to it. Flags of 0 mean that it has the lock, and it
    // sees the 2 written before.
    EXPECT_EQ(Run(kRefStoreLock, kRefStoreWaited, second), kNoErr);
    EXPECT_EQ(m_flags, 0u);
    EXPECT_EQ(Data(), "2");
    EXPECT_EQ(Run(kRefStoreWrite, kRefStoreOnlyRelease), kNoErr);
    EXPECT_EQ(Run(kRefStoreLock, kRefStoreWaited, third), kNoErr);
    EXPECT_EQ(Run(kRefStoreWrite), kNoErr);
    EXPECT_EQ(Run(kRefStoreInfo), kNoErr);
    // The four waits are those of gone, second and third, and the one of third after it had given
    // up.
    EXPECT_EQ(m_info.waits, 4u);
    EXPECT_EQ(m_info.writes, 3u);
    EXPECT_FALSE(m_info.isLocked);
    EXPECT_EQ(Run(kRefStoreLock, 0, first), kNoErr);
    EXPECT_EQ(m_flags, 0u) << "the lock must be free again";
    for (const uint32_t occurrence : {first, second, third})
        EXPECT_EQ(DeallocOccur(occurrence), kNoErr);
}

TEST_F(RefStoreSupport, WhoNeverAskedForTheLockHasNotWaitedForIt)
{
    Create("pump", "1");
    const uint32_t first = AllocOccur(), second = AllocOccur();
    // second claims to have waited but never queued. It must get nothing, whether the lock is free
    // or first has it.
    for (const bool isLocked : {false, true}) {
        if (isLocked) {
            EXPECT_EQ(Run(kRefStoreLock, 0, first), kNoErr);
        }
        EXPECT_EQ(Run(kRefStoreLock, kRefStoreWaited, second), kNoErr);
        EXPECT_EQ(m_flags, uint32_t(kRefStoreNotLocked)) << isLocked;
    }
    EXPECT_EQ(Run(kRefStoreWrite), kNoErr);
    // The first write released the lock, so it can't be used for another one.
    EXPECT_EQ(Run(kRefStoreWrite), kNotLockedErr);
    for (const uint32_t occurrence : {first, second})
        EXPECT_EQ(DeallocOccur(occurrence), kNoErr);
}

TEST_F(RefStoreSupport, ALockWithoutMemoryForTheDataIsNone)
{
    Create("", "1");
    ForEachFailingAllocation([&] {
        // Without a handle to reuse, each round has to allocate the data anew.
        DSDisposeHandle(std::exchange(m_data, nullptr));
        const MgErr err = Run(kRefStoreLock);
        if (err) {
            // A lock that reports an error must not be held, or nobody could ever release it.
            EXPECT_EQ(Run(kRefStoreWrite, kRefStoreOnlyRelease), kNotLockedErr);
        }
        // Flags of 0 show that the lock was free. Had a failed round kept it, this one would have
        // been queued.
        return !err && !m_flags;
    });
}

TEST_F(RefStoreSupport, TheStaticObjectAnswersForAll)
{
    const uint32_t only = Create("", "s", kRefStoreStatic);
    // With kRefStoreStatic no reference is needed: the call finds the object and fills its
    // reference in.
    m_reference = 0;
    EXPECT_EQ(Run(kRefStoreRead, kRefStoreStatic), kNoErr);
    EXPECT_EQ(m_reference, only);
    // Asking to create it again finds the existing one instead of making a second.
    EXPECT_EQ(Run(kRefStoreFindStatic, kRefStoreCreate), kNoErr);
    EXPECT_EQ(m_reference, only);
    EXPECT_EQ(Run(kRefStoreDeleteAll), kNoErr);
    // The new static object has a different reference, so an old one can't reach it by mistake.
    EXPECT_NE(Create("", "t", kRefStoreStatic), only);
}

}  // namespace

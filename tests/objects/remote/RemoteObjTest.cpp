/*
 * Checks how changes travel from a server object to its mirror. A change is a method object; a
 * builder collects methods into a transaction, the commit hands it to the channels, and the mirror
 * executes the methods in order. Sum and Add are the smallest such pair, as a Sum just lists the
 * values that reached it. The tests also send transactions through a byte stream, damage the
 * stream, and compare the counts of living objects to find leaks.
 */
#include "objects/remote/RemoteObj.h"
#include "core/JQExcept.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "text/streams/BinDataReader.h"
#include "text/streams/BinDataWriter.h"
#include <gtest/gtest.h>
#include <thread>

using namespace fq::jq::remoteobject;

namespace {

constexpr uint32_t kAddID = 7701, kDomain = 5;

class Sum : public RemoteObj {
public:
    explicit Sum(bool isServer) : RemoteObj(kDomain, isServer) {}
    std::vector<uint32_t> added;
};

class Add : public AsyncMethod {
public:
    Add(uint32_t value, uint32_t flags = 0) : AsyncMethod(kAddID, fq::jq::remoteobject::RMethodFlags(flags)), m_value(value) {}
    // The copy has to keep the flags, or a method meant only for the server would be sent on.
    Add* Clone() const override { return new Add(m_value, Flags()); }
    // The cast isn't checked, so an Add may only be executed on a Sum.
    void Execute(RemoteObj* obj) const override { static_cast<Sum*>(obj)->added.push_back(m_value); }
    bool Equal(const RMethod* other) const override { return RMethod::Equal(other) && static_cast<const Add*>(other)->m_value == m_value; }
    void DbgPrint(DebugStream& text) const override { text << "Add " << m_value; }
    void Serialize(BinDataWriter& writer, RemoteObj* obj, const RChannel* channel) const override
    {
        // The base part has to come first, as a reader needs the ID to choose the procedure that
        // reads the value.
        RMethod::Serialize(writer, obj, channel);
        writer.WriteU32(m_value);
    }

private:
    uint32_t m_value;
};

// Called when the ID and the flags have already been read, so only the value is left in front of
// the reader.
MgErr ReadAdd(uint32_t flags, BinDataReader& reader, CountedPtr<RMethod>* method)
{
    *method = new Add(reader.ReadU32(), flags);
    return kNoErr;
}

class RemoteObjTest : public testing::Test {
protected:
    RemoteObjTest()
    {
        // This runs for each test, and nothing here takes the procedure out again, so registering
        // the same one repeatedly has to succeed.
        EXPECT_EQ(RMethodDeSerializers::RegisterQueryUnFlattenProc(kAddID, ReadAdd), kNoErr);
        EXPECT_EQ(server.AddRChannel(&toMirror), kNoErr);
    }
    // The channel is destroyed before the server because it is declared later, so the server has
    // to forget it first.
    ~RemoteObjTest() override { server.RemoveRChannel(&toMirror); }

    Sum server{true};
    Sum mirror{false};
    LocalChannel toMirror{&mirror};
};

}  // namespace

using Numbers = std::vector<uint32_t>;

TEST_F(RemoteObjTest, NestedBeginsCommitOnce)
{
    TxBuilder builder(&server, nullptr, server.ServerRef(), kDomain);
    ASSERT_EQ(builder.BeginTransaction(Add(1), kGenericTxID), kNoErr);
    {
        const AutoTransaction inner(builder, kGenericTxID);
        ASSERT_EQ(builder.BeginTransaction(Add(2), kGenericTxID), kNoErr);
        builder.EndTransaction();
    }
    // The inner levels have ended, but the first begin is still open, so nothing may have been
    // sent.
    EXPECT_TRUE(mirror.added.empty());
    builder.EndTransaction();
    EXPECT_EQ(mirror.added, (Numbers{1, 2}));
    EXPECT_EQ(RTransaction::LiveCount(), 0);
    EXPECT_EQ(RMethod::LiveCount(), 0);
}

TEST_F(RemoteObjTest, WithoutMemoryAChangeIsLostAndNothingElse)
{
    const DebugLines lines;
    TxBuilder builder(&server, nullptr, server.ServerRef(), kDomain);
    ForEachFailingAllocation([&] {
        const size_t before = mirror.added.size();
        // Without spare room, executing Add has to allocate, so that this step can fail too.
        mirror.added.shrink_to_fit();
        if (CodeOf([&] { return builder.BeginTransaction(Add(1), kGenericTxID); }))
            return false;
        builder.EndTransaction();
        // EndTransaction gives no error back, so a lost change shows only in the unchanged size.
        return mirror.added.size() > before;
    });
}

TEST_F(RemoteObjTest, CommitsThatStartInACommitFollowIt)
{
    struct Committer : TxCommitter {
        void CommitTransaction(const RTransaction& transaction) override
        {
            // A commit inside another one would find the flag still set.
            EXPECT_FALSE(busy);
            busy = true;
            sizes.push_back(transaction.Methods().size());
            // Only the first commit starts another, or this would go on without end. The sizes
            // show the order: two methods, then the one added meanwhile.
            if (sizes.size() == 1) {
                EXPECT_EQ(builder->BeginTransaction(Add(3), kGenericTxID), kNoErr);
                builder->EndTransaction();
            }
            busy = false;
        }
        TxBuilder* builder;
        Numbers sizes;
        bool busy = false;
    } committer;
    TxBuilder builder(&committer, nullptr, 1, kDomain);
    committer.builder = &builder;
    ASSERT_EQ(builder.BeginTransaction(Add(1), kGenericTxID), kNoErr);
    ASSERT_EQ(builder.BeginTransaction(Add(2), kGenericTxID), kNoErr);
    builder.EndTransaction();
    builder.EndTransaction();
    EXPECT_EQ(committer.sizes, (Numbers{2, 1}));
}

TEST_F(RemoteObjTest, MethodsForTheServerStayThere)
{
    server.Commit(Add(1, kServerOnly), 0);
    mirror.Commit(Add(2, kServerOnly), 0);
    // The second argument names the channel that the change came from. It isn't sent back there,
    // so 3 arrives nowhere, while 4 with the source 0 reaches the mirror.
    server.Commit(Add(3), toMirror.GetSelfRef());
    server.Commit(Add(4), 0);
    EXPECT_EQ(server.added, (Numbers{1}));
    EXPECT_EQ(mirror.added, (Numbers{4}));
}

static CountedPtr<RTransaction> SomeTransaction(uint32_t serverRef)
{
    const CountedPtr<RTransaction> transaction = new RTransaction(kDomain, kGoRTxID, serverRef, 1);
    for (uint32_t value : {10, 20, 30})
        transaction->Add(new Add(value));
    return transaction;
}

static std::string Flat(const RTransaction& transaction)
{
    // The buffer has to hold the whole transaction; the three methods used here take 52 bytes.
    std::string bytes(200, '\0');
    StaticOutputBuf buffer(bytes.data(), bytes.size());
    BinDataWriter writer(&buffer, GetNonSwappingEndianizer());
    transaction.Flatten(writer, nullptr, nullptr);
    bytes.resize(buffer.GetBytesWritten());
    return bytes;
}

TEST_F(RemoteObjTest, TransactionsComeBackFromAStream)
{
    const CountedPtr<RTransaction> sent = SomeTransaction(server.ServerRef());
    const std::string bytes = Flat(*sent);
    // The head has 16 bytes with the count of methods in the last four. Each method has 12: ID,
    // flags and value.
    ASSERT_EQ(bytes.size(), 16u + 3 * 12);
    // The ID 7701 is 0x1E15. The length is given because the text contains zeros.
    EXPECT_EQ(bytes.substr(12, 20), std::string("\0\0\0\3\0\0\x1E\x15\0\0\0\0\0\0\0\x0A\0\0\x1E\x15", 20));

    MemInputBuf input(bytes.data(), bytes.size());
    BinDataReader reader(&input, GetNonSwappingEndianizer());
    CountedPtr<RTransaction> received;
    ASSERT_EQ(RTransaction::UnFlatten(kDomain, reader, &received), kNoErr);
    EXPECT_TRUE(*received == *sent);
    EXPECT_EQ(toMirror.ReceiveCommit(*received, 0), kNoErr);
    EXPECT_EQ(mirror.added, (Numbers{10, 20, 30}));
}

TEST_F(RemoteObjTest, DamagedStreamsAreRefused)
{
    const std::string good = Flat(*SomeTransaction(server.ServerRef()));
    std::vector<std::string> damaged;
    // The cuts go from 0 to 51 bytes, so even the longest lacks its last byte.
    for (size_t size = 0; size < good.size(); size += 3)
        damaged.push_back(good.substr(0, size));
    damaged.push_back(std::string(good).replace(12, 4, "\xFF\xFF\xFF\xFF"));        // a count, but no methods
    damaged.push_back(std::string(good).replace(16, 4, std::string(4, '\0')));      // the number 0
    // The four bytes make 257.
    damaged.push_back(std::string(good).replace(16, 4, std::string("\0\0\1\1", 4)));  // a number that no object has
    const DebugLines lines;
    for (const std::string& bytes : damaged) {
        MemInputBuf input(bytes.data(), bytes.size());
        BinDataReader reader(&input, GetNonSwappingEndianizer());
        EXPECT_EQ(toMirror.ReceiveCommit(kDomain, reader, 0), kCorruptErr);
    }
    // A stream cut at 42 bytes still holds two whole methods. They may not be executed either, so
    // everything is read before anything is changed.
    EXPECT_TRUE(mirror.added.empty());
    EXPECT_EQ(RMethod::LiveCount(), 0);
}

TEST(RemoteObj, IsFoundWhileOthersComeAndGo)
{
    Sum kept(true);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++)
        threads.emplace_back([&] {
            for (int round = 0; round < 500; round++) {
                const Sum other(true);
                EXPECT_EQ(RemoteObj::Find(kept.ServerRef(), kDomain), &kept);
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    // No fixture is used here, so no server or mirror is counted besides the kept object.
    EXPECT_EQ(RemoteObj::LiveCount(), 1);
}

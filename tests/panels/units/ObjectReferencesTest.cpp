/*
 * Checks how object references are read from a message, how local and remote numbers are matched,
 * and how calls on such objects wait for the other side. The mapping tests work on a table alone
 * and follow an entry from its first number to its deletion. The AttributeCalls tests send over a
 * real connection to a test host, where a Waiting object records how its call ended.
 */
#include "panels/units/ObjectReferences.h"
#include "core/ByteOrder.h"
#include "host/HostUnits.h"
#include "host/connection/RTEmbConnection.h"
#include "server/AsyncRef.h"

namespace {

// Finish only notes the error and does not delete the object. The vector belongs to the test and
// must outlive the call.
struct Waiting : AsyncRef {
    explicit Waiting(std::vector<MgErr>* ends) : AsyncRef(nullptr), m_ends(ends) {}
    void UserCancel() override {}
    void Finish(MgErr err, const std::string&, ConnInfo*) override { m_ends->push_back(err); }
    const char* GetClassString() const override { return "Waiting"; }
    std::vector<MgErr>* const m_ends;
};

// Returns a new pointer from DSNewPtr, which Call hands on without keeping or disposing of it.
uint8_t* Request()
{
    auto* const request = static_cast<uint8_t*>(DSNewPtr(2));
    std::copy_n("ab", 2, request);
    return request;
}

}  // namespace

TEST(ObjectReferences, AreReadInTheWiresOrder)
{
    uint8_t bytes[40];
    for (uint32_t i = 0; i < 10; i++)
        WriteBE32(bytes + 4 * i, i + 1);
    std::span<const uint8_t> message(bytes);
    JQObjReferenceInfo info;
    ASSERT_TRUE(ReadObjRefMappingRecord(&message, &info));
    uint32_t words[8];
    std::copy_n(reinterpret_cast<uint32_t*>(&info), 8, words);
    // The fields lie in memory in another order than on the wire: the third word in memory, for
    // instance, is the eighth of the message.
    EXPECT_EQ(std::vector(words, words + 8), (std::vector<uint32_t>{1, 2, 8, 5, 3, 4, 7, 6}));
    EXPECT_FALSE(ReadObjRefMappingRecord(&message, &info));
    // A record takes 32 of the 40 bytes. The 8 left are too few for another, and the failed read
    // must not consume them.
    EXPECT_EQ(message.size(), 8u);
}

TEST(ObjectReferences, AreFoundFromBothSides)
{
    RJQObjectReferenceMapping mapping;
    EXPECT_EQ(mapping.AddJQObjRefPair(1, 0), kNoErr);
    EXPECT_EQ(mapping.AssociateRemoteRefWithLocalRef(1, 50), kNoErr);
    // There is no local number 2, and a remote number cannot create one.
    EXPECT_EQ(mapping.AssociateRemoteRefWithLocalRef(2, 50), kArgErr);
    JQObjReferenceInfo info = {};
    EXPECT_EQ(mapping.GetByRemote(50, &info), kNoErr);
    EXPECT_EQ(info.local, 1u);
    mapping.UnresolveAll();
    uint32_t remote = 7;
    EXPECT_EQ(mapping.GetRemoteRefOrRecipe(1, &remote, nullptr), kNoErr);
    // The entry outlives UnresolveAll with its remote number cleared; the 7 set before shows that
    // 0 was really written.
    EXPECT_EQ(remote, 0u);
    EXPECT_EQ(mapping.Delete(1), kNoErr);
    EXPECT_EQ(mapping.NElts(), 0);
}

// The engine had asked for the object before the other side sent its number, and the other side has sent two numbers for it.
TEST(ObjectReferences, AreOneWhateverIsKnownOfThem)
{
    constexpr uint32_t kUnit = 8;
    RJQObjectReferenceMapping mapping;
    EXPECT_EQ(mapping.Add({1, 0, kUnit, 3, 0, {}}), kNoErr);
    for (const uint32_t remote : {50, 51}) {
        // This entry knows only the remote number, and the next call has to join it with the entry
        // for local number 1.
        EXPECT_EQ(mapping.Add({0, remote, kUnit, 3, 0, {}}), kNoErr);
        EXPECT_EQ(mapping.AssociateLocalRefWithRemoteRef(1, remote), kNoErr);
    }
    uint32_t remote = 0;
    EXPECT_EQ(mapping.GetRemoteRefOrRecipe(1, &remote, nullptr), kNoErr);
    // The first remote number stays the answer, although 51 was joined later.
    EXPECT_EQ(remote, 50u);
    EXPECT_EQ(mapping.Delete(1), kNoErr);
    EXPECT_EQ(mapping.NElts(), 0) << "a deleted number must not remain, or its next user would get an old reference";
}

class AttributeCalls : public HostUnitTest {
protected:
    MgErr Call(JQObjReferenceInfo info, AsyncRef* ref)
    {
        RTConnection* const connection = m_protocol->ListedConnection();
        return connection->SendAttrVector(Space(), Request(), 2, &info, ref, 9, 0);
    }
};

TEST_F(AttributeCalls, WaitForTheHost)
{
    Host& host = ConnectAndAttach();
    std::vector<MgErr> ends;
    EXPECT_EQ(Call({77, 0, reinterpret_cast<uint32_t>(Space()), 3, 0, {5, 6, 7}}, new Waiting(&ends)), 55);
    const Host::Message call = host.ReceiveMessage();
    // The request's 2 bytes are followed by five words, 2 + 20 = 22. The last word, at 18, is the
    // last of the three numbers given in the reference.
    ASSERT_EQ(call.tail.size(), 22u);
    EXPECT_EQ(call.tail.substr(0, 2), "ab");
    EXPECT_EQ(ReadBE32(&call.tail[2]), 3u);
    EXPECT_EQ(ReadBE32(&call.tail[6]), kHostChannel);
    EXPECT_EQ(ReadBE32(&call.tail[18]), 7u);
    EXPECT_EQ(call.header.args[2], 9u);

    uint32_t local = 0;
    auto& connection = static_cast<RTEmbConnection&>(*m_protocol->ListedConnection());
    // The call is filed under the sequence number of its message. The test deletes the object it
    // gets here, so this call does not appear in ends later.
    AsyncRef* const ref = connection.attributeCalls.Get(call.header.sequence, &local);
    ASSERT_TRUE(ref);
    EXPECT_EQ(local, 77u);
    delete ref;

    EXPECT_EQ(Call({1, 0, 0, 0, 0, {}}, nullptr), 64);
    EXPECT_EQ(Call({1, 2, 0, 0, 0, {}}, new Waiting(&ends)), 55);
    // A call that is merely waiting must not have finished yet.
    EXPECT_TRUE(ends.empty());
    m_hosts.clear();
    RunLoopUntil([&] { return !m_protocol->ListedConnection(); });
    // Losing the connection finishes the one call that is still filed, exactly once.
    EXPECT_EQ(ends, std::vector<MgErr>{66});
}

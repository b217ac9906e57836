/*
 * Logs errors on the target and reads them back as a host would. Fetch has the log packaged behind
 * a 100-byte header and decodes the big-endian package into texts to compare. A mark records how
 * far a host has read; the tests share gFetched, so they fetch once before they log anything of
 * their own.
 */
#include "host/notices/TargetErrorLog.h"
#include "core/ByteOrder.h"
#include "core/memory/AutoDeletor.h"
#include "host/HostUnits.h"
#include "platform/RtLog.h"

namespace {

// The entries of a package as "severity code text", and the package's length.
struct Fetched {
    std::vector<std::string> entries;
    uint32_t length;
};

uint32_t gFetched = 0;

Fetched Fetch(uint32_t* mark = &gFetched)
{
    const AutoDSHandle<UHandle> packet(DSNewHClr(100));
    uint32_t size = 0;
    PackageTargetErrorLog(packet, &size, mark);
    const uint8_t* at = *packet.Get() + 100;
    Fetched fetched = {{}, ReadBE32(at - 4)};
    EXPECT_EQ(size, 100 + fetched.length);
    for (uint32_t left = ReadBE32(at); left > 0; left--) {
        // An entry is 36 bytes plus its text and context. The first step of 4 passes the count;
        // later ones pass the word with the context's length, which the end of the loop leaves
        // out.
        const uint8_t* const words = at += 4;
        EXPECT_EQ(ReadBE32(words + 20), 41u);
        const uint32_t info = ReadBE32(words + 28), context = ReadBE32(words + 32 + info);
        fetched.entries.push_back(std::to_string(ReadBE32(words + 24)) + ' ' + std::to_string(int32_t(ReadBE32(words + 16))) + ' ' +
                                  std::string(words + 32, words + 32 + info));
        at = words + 32 + info + context;
    }
    return fetched;
}

using Texts = std::vector<std::string>;

}  // namespace

TEST(TargetErrorLog, SendsEachHostEachEntryOnce)
{
    (void)Fetch();  // takes the entries that other tests have left
    // A second host's mark, taken before the logging, so it must yield the same entries.
    uint32_t ofAnother = gFetched;
    EXPECT_EQ(HasTargetErrors(gFetched), 0);
    EJQLog(1, 12, "one");
    EJQLog(-1, -13, "");
    EJQLog(5, 14, "three");
    EXPECT_EQ(HasTargetErrors(gFetched), 3);
    const Fetched first = Fetch();
    // Severities -1 and 5 both arrive as 3.
    EXPECT_EQ(first.entries, (Texts{"1 12 one", "3 -13 ", "3 14 three"}));
    // The count takes 4 bytes, each entry 36 + 8 of context, and the texts 3 + 0 + 5.
    EXPECT_EQ(first.length, 4 + 3 * 44 + 8u);
    EXPECT_EQ(Fetch(&ofAnother).entries, first.entries);
    EXPECT_EQ(HasTargetErrors(gFetched), 0);
    EJQLogUnloadingLib(reinterpret_cast<void*>(0xAB));
    EXPECT_EQ(Fetch().entries, (Texts{"2 3 Unloading Handle=ab"}));
    EXPECT_EQ(Fetch().length, 4u);
}

class MissingDependencies : public HostUnitTest {
protected:
    MissingDependencies() : HostUnitTest("caller.kq") {}
};

TEST_F(MissingDependencies, AreLogged)
{
    (void)Fetch();
    m_unit->m_execution.execState = kKQBad;
    EXPECT_EQ(LogKQLoadErrors(m_unit), kNoErr);
    EXPECT_EQ(Fetch().entries, (Texts{"0 1004 callee.kq", "0 1004 callee.kq"}));  // one for the unit's reference, one for that of its data space
    m_unit->m_execution.execState = kKQIdle;
    EXPECT_EQ(LogKQLoadErrors(m_unit), kNoErr);
    EXPECT_EQ(Fetch().entries, Texts());
}

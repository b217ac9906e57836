/*
 * Checks which addresses and host names count as this machine.
 */
#include "hyx/osdep/LocalHost.h"
#include <gtest/gtest.h>

using namespace fq::hyx;
using namespace fq::hyx::osdep;

TEST(LocalHost, KnowsItsAddressesAndNames)
{
    struct Address { uint32_t address; bool local; };
    // Of the addresses that start with 127, the last one, 0x7FFFFFFF, is the broadcast address and
    // does not count as local.
    for (auto [address, local] : {Address{0, false}, Address{0x7F000001, true}, Address{0x7FFFFFFE, true},
                                  Address{0x7FFFFFFF, false}, Address{0xFFFFFFFF, false}})
        EXPECT_EQ(IsLocalAddress(address), local) << address;

    WString own;
    GetLocalIPAddress(own);
    struct Name { WString name; bool local; };
    // own can be empty if no address was found, and an empty name must not count as local.
    for (const auto& [name, local] : {Name{u"LocalHost", true}, Name{u"127.1.2.3", true}, Name{own, !own.empty()}, Name{u"", false},
                                      Name{WString(513u, u'a'), false}, Name{u"0.0.0.0", false},
                                      // These names have an empty part, so no name server is asked for them.
                                      Name{u"not..local", false}, Name{u"NOT..local", false}})
        EXPECT_EQ(IsLocalHost(name), local) << String(name).c_str();
}

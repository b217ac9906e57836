/*
 * Checks what an object remembers about how it was opened, and how requested rights are matched
 * with those allowed. A minimal variable opens at once by recording the request, so the tests see
 * just the behaviour of the base classes. One JQStatus runs through the whole first test, and the
 * error raised halfway decides what the later calls may still do.
 */
#include "variables/objects/ObjectBase.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <gtest/gtest.h>

using namespace fq::variable;
using dynamic::IObject;

namespace {

class Item final : public dynamic::VariableBase, public dynamic::ObjectBase {
public:
    fq::variable::dynamic::IObject::GenericType omGenericType(JQStatus&) const override { return kVariableType; }
    const URL* url(JQStatus&) const override { return nullptr; }
    SmartPtr<IObject> parent(JQStatus&) const override { return nullptr; }
    void asyncOpen(uint32_t access, const TDR& type, bool readTimestamps, JQStatus& status) override { markOpened(access, type, readTimestamps, status); }
};

TEST(ObjectBase, IsOpenAsItWasAskedFor)
{
    const AlignedTypes types;
    JQStatus status;
    const SmartPtr<IObject> item = new Item;
    item->asyncOpen(IObject::kReadAccess, GetiL(), true, status);
    EXPECT_TRUE(item->isOpen(status));
    uint32_t occurrence = 5;
    // The rights add up, so reading and then writing gives both. Time stamps stay on although this
    // request doesn't ask for them, and an occurrence of 0 says that there is nothing to wait for.
    item->reopen(IObject::kWriteAccess, false, &occurrence, nullptr, status);
    EXPECT_EQ(occurrence, 0u);
    EXPECT_EQ(item->getAccess(status), uint32_t(IObject::kAllAccessMask));
    EXPECT_TRUE(item->isReadingTimestamps(status));
    EXPECT_TRUE(item->getDataTDR(status) == GetiL());
    EXPECT_EQ(status.code(), 0);

    int32_t value;
    // Item has no read of its own, so the base class raises an error, which stays in the status
    // for the calls below.
    item->read(&value, nullptr, status);
    EXPECT_EQ(status.code(), kNotSupportedByObjectErr);
    item->asyncOpen(IObject::kReadAccess, GetfD(), true, status);  // has no effect any more
    EXPECT_TRUE(item->getDataTDR(status) == GetiL());
    item->close(status);  // closing still works
    EXPECT_FALSE(item->isOpen(status));
    EXPECT_FALSE(item->getDataTDR(status));
    EXPECT_EQ(item->asContainer(status), nullptr);
    EXPECT_NE(item->asVariable(status), nullptr);
}

struct AccessCase {
    uint32_t request, allowed, granted;
    int32_t code;
};

// In 0x1003 the right 1 is optional and the right 2 isn't. If 2 is allowed, 1 is dropped and 2 is
// granted without an error. If 1 is allowed, the request fails and granted holds the 3 that was
// asked for.
TEST(ObjectBase, DropsOptionalRightsOnly)
{
    for (const AccessCase& c : std::initializer_list<AccessCase>{
             {IObject::kDefaultAccess, 1, 1, 0}, {IObject::kDefaultAccess, 3, 3, 0}, {2, 1, 2, kRightNotGrantedErr}, {0x1003, 2, 2, 0}, {0x1003, 1, 3, kRightNotGrantedErr}}) {
        JQStatus status;
        uint32_t granted = 0;
        EXPECT_EQ(dynamic::resolveAccess(c.request, c.allowed, &granted, status), c.code == 0);
        EXPECT_EQ(granted, c.granted) << c.request;
        EXPECT_EQ(status.code(), c.code);
    }
}

}  // namespace

#include "hyx/Memory.h"
#include "hyx/osdep/CText.h"
#include "variables/pubsub/KavloBrowser.h"
#include <gtest/gtest.h>

using namespace fq::variable;

// The module may leave random values in fields that it doesn't set.
TEST(BrowseItem, FreesWhatWasFilled)
{
    int other = 0;
    KavloBrowseItem item{};
    item.fields = KavloBrowseItem::kName | KavloBrowseItem::kTypeData;
    item.name = fq::hyx::osdep::AllocCountedString(u"level");
    item.typeData = fq::hyx::Allocate(8);
    item.text24 = item.text56 = &other;
    FreeBrowseItem(&item);
    item.fields = 0;
    FreeBrowseItem(&item);
}

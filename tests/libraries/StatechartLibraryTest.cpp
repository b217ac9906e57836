#include "libraries/StatechartLibrary.h"
#include "libraries/LibraryTesting.h"

namespace {

class StatechartLibrary : public LibraryTest {};

TEST_F(StatechartLibrary, KeepsItsUnitsWithoutLoadingThem)
{
    Put("/c/Chart.jqsc", "<JQStatechart JQVersion='10008000'>" + Item("step.kq", "JQStatechartKQItem") + "</JQStatechart>");
    JQLibrary* const chart = Load("Chart.jqsc", "/c/Chart.jqsc");
    ASSERT_TRUE(chart) << m_err;
    EXPECT_TRUE(chart->Is(MakeQuadChar("JQSC")));
    EXPECT_TRUE(chart->InheritsFrom(JQLibrary::kType));
    ASSERT_EQ(Tree(chart->Contents()), "step.kq");
    LibraryItem* const item = chart->Contents().Children()[0].get();
    EXPECT_TRUE(item->Is(kStatechartItemType));
    const LibraryLinkRef* const ref = static_cast<LibraryDocItem*>(item)->GetLinkRef();
    ASSERT_TRUE(ref);
    EXPECT_FALSE(ref->HasFlags(kRefLoadTried));
    EXPECT_FALSE(ref->ConsentsToPurgeRefee());
}

}  // namespace

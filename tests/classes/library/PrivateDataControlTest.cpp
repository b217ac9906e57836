/*
 * Builds the private data control of a class in memory, with 42 as the default of its one field,
 * and loads it without any class file. The bytes go from the image into a handle, from there into
 * a source and then into the control, whose tag data must give back the 42.
 */
#include "classes/ClassTesting.h"
#include "loading/LoadInstrument.h"
#include "loading/LoadSources.h"
#include "types/core/variants/TagDataTable.h"
#include "units/Gexon.h"

TEST_F(ClassTest, TakesAControlOutOfMemory)
{
    const TDR type(TDRCluster(TDWCluster("data") << TDWInt32("speed")));
    const int32_t speed = 42;
    const std::string image = PrivateDataControl(type, &speed).Image();
    UHandle bytes = nullptr;
    ASSERT_EQ(DSCopyBlockToHandle(&bytes, image.data(), image.size()), kNoErr);
    LoadInstrumentSource* source = nullptr;
    // The source takes over the handle here, so the test doesn't dispose of it.
    ASSERT_EQ(OpenKQSourceFromHandle(&source, bytes, kTakesHandle, false), kNoErr);
    const LinkIdentity identity = Ident("Pump.jqclass:Pump.ctl");
    LoadState load(identity, LoadStateFlags::kNoDialog);
    Gexon* const control = LoadInstrument(&m_err, identity, &source, &load);
    ASSERT_TRUE(control) << m_err << testing::PrintToString(m_lines.Take()) << testing::PrintToString(load.problems);
    EXPECT_EQ(control->Kind(), kControlKQ);
    EXPECT_FALSE(control->IsBad());
    JqVariant* value = nullptr;
    ASSERT_EQ(control->m_tagData->Get("JQClassPrivateDataDfltData", nullptr, nullptr, &value), kNoErr);
    ASSERT_TRUE(value);
    EXPECT_EQ(*static_cast<const int32_t*>(value->GetData()), 42);
    // Get hands out a variant that belongs to the caller.
    delete value;
    AutoCloseOperation closing(AutoCloseOperation::kDirect);
    (void)control->m_linkObj->RemoveRecurse();
}

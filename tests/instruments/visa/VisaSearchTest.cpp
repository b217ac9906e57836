/*
 * Checks the search for resources, first directly with VisaFindRsrc and then through the tag lists
 * that are built on it. The simulated library knows five instruments, and its log shows that the
 * search changes an attribute only for its own duration.
 */
#include "instruments/visa/StandIn.h"
#include "instruments/visa/VisaSearch.h"
#include "text/strings/StringUtils.h"
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

class VisaSearchTest : public VisaTest {
protected:
    // The list belongs to the test, and resizing it to 0 frees its strings.
    ~VisaSearchTest() override { EXPECT_EQ(LStrArrayResize(&m_list, 0), kNoErr); }
    std::vector<std::string> Names() const
    {
        std::vector<std::string> names;
        for (int32_t i = 0; m_list && i < (*m_list)->count; i++)
            names.push_back(StdStringFromLStr((*m_list)->elements[i]));
        return names;
    }

    LStrArrayHandle m_list = nullptr;
    // Starts at a number that no search yields, so a count of 0 must come from the call.
    uint32_t m_count = 99;
};

}  // namespace

TEST_F(VisaSearchTest, FindsInstruments)
{
    EXPECT_EQ(VisaFindRsrc(LText("vxi?*").h, &m_list, &m_count, 3), kNoErr);
    EXPECT_THAT(Names(), ElementsAre("VXI0::1::INSTR", "VXI0::2::INSTR"));
    EXPECT_EQ(m_count, 2u);
    const std::string log = m_standIn.TakeLog();
    EXPECT_THAT(log, HasSubstr("viSetAttribute(1, 0x3fff0190, 3)\nviFindRsrc(1, vxi?*)\n"));
    EXPECT_THAT(log, HasSubstr("viSetAttribute(1, 0x3fff0190, 2)\n")) << "the attribute's former value wasn't restored";
    // Without a pattern all five resources are counted; the list and even the count may be null.
    EXPECT_EQ(VisaFindRsrc(nullptr, nullptr, &m_count, 3), kNoErr);
    EXPECT_EQ(m_count, 5u);
    EXPECT_LT(VisaFindRsrc(LText("PXI?*").h, &m_list, &m_count, 3), 0);
    EXPECT_THAT(Names(), IsEmpty());
    EXPECT_EQ(m_count, 0u);
    EXPECT_EQ(VisaFindRsrc(nullptr, nullptr, nullptr, 3), kNoErr);
}

TEST_F(VisaSearchTest, ServesTheListsOfNames)
{
    Component<ITagResources>::Provide(GetVisaTagResources());
    // An open session gives its name a glyph, shown as "*" below.
    EXPECT_EQ(Opened("ASRL1::INSTR")->kind, kRefObjVisa);
    constexpr CompatibilityTagInfo kInstruments{.tagType = kVISATag, .displayFilter = 0x2000};
    TagList* list = nullptr;
    EXPECT_EQ(TagListDepot::Instance()->GetListForInfo(nullptr, &kInstruments, false, true, &list), kNoErr);
    std::vector<std::string> names;
    for (int32_t i = 0; const TagRec* record = list->GetFilterItem(i); i++)
        names.push_back(record->name + (list->GetGlyph(*record, 0) ? "*" : ""));
    EXPECT_THAT(names, ElementsAre("ASRL1::INSTR*", "GPIB2::5::INSTR", "USB0::1::INSTR", "VXI0::1::INSTR", "VXI0::2::INSTR"));
    // The lists are shut down before the source of their names is withdrawn.
    TagListDepot::Shutdown();
    Component<ITagResources>::Provide(nullptr);
}

/*
 * Checks how the entries of a project's property bag are turned into variants by name. The fixture
 * takes the bag from the project's root, and its Get helper reads into one shared variant and two
 * found flags, so each call replaces the result of the one before. The tests tell apart a value, a
 * missing property, and one that exists but can't be turned into a variant.
 */
#include "libraries/project/PropertyVariants.h"
#include "files/paths/PathFunctions.h"
#include "libraries/project/ProjectTesting.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDString.h"

class PropertyVariantsTest : public ProjectTest {
protected:
    PropertyVariantsTest() { m_bag = InterfacePtr<IjqProjectPropertyBag3>::Ask(Root().Get(), IID_IjqProjectPropertyBag3); }
    // The variant stays with the fixture between calls of Get, so the last one is released here.
    ~PropertyVariantsTest() override { JqVariantSetToEmpty(&m_value); }

    MgErr Get(const char* name) { return GetPropertyBagItem(nullptr, m_bag.Get(), name, &m_value, &m_found, &m_found2); }
    InterfacePtr<IjqProjectPropertyBag3> m_bag;
    JqVariant* m_value = nullptr;
    // Both start at 9, which no test expects, so a flag that was never written doesn't pass for 0
    // or 1.
    int32_t m_found = 9, m_found2 = 9;
};

TEST_F(PropertyVariantsTest, GivesEachTypeItsOwn)
{
    m_bag->SetStringProperty(u"s", u"text", 1);
    m_bag->SetIntegerProperty(u"i", -3, 1);
    m_bag->SetBooleanProperty(u"b", 1, 1);
    m_bag->SetDoubleProperty(u"d", 2.5, 1);

    EXPECT_EQ(Get("s"), kNoErr);
    LStrHandle text = nullptr;
    ASSERT_TRUE(m_value);
    EXPECT_EQ(m_value->GetContents(&text, GetStringTD()), kNoErr);
    EXPECT_EQ(std::string(LHStrBuf(text), LHStrBuf(text) + LHStrLen(text)), "text");
    (void)SetLStrHandleSize(&text, 0);

    int32_t integer = 0;
    double real = 0;
    EXPECT_EQ(Get("i"), kNoErr);
    EXPECT_EQ(m_value->GetI32(&integer), kNoErr);
    EXPECT_EQ(integer, -3);
    EXPECT_EQ(Get("b"), kNoErr);
    EXPECT_EQ(m_value->GetBool(&integer), kNoErr);
    EXPECT_EQ(integer, 1);
    // Stored as "d" but asked for as "D": names are found regardless of case.
    EXPECT_EQ(Get("D"), kNoErr);
    EXPECT_EQ(m_value->GetF64(&real), kNoErr);
    EXPECT_EQ(real, 2.5);
}

TEST_F(PropertyVariantsTest, ARelativePathIsMarked)
{
    const PathRef path("/c/a", PathRef::kStringUnix);
    m_bag->SetPathProperty(u"p", &path, 1);
    m_bag->SetPathPersistedRelativeProperty(u"r", &path, 1);
    // Both properties give back the same absolute path; whether it was to be saved as relative
    // shows only in the attribute.
    for (bool relative : {false, true}) {
        ASSERT_EQ(Get(relative ? "r" : "p"), kNoErr);
        EXPECT_EQ(m_value->HasAttributeNamed(kPersistRelativeAttribute), relative);
        Path read = nullptr;
        EXPECT_EQ(m_value->GetPath(&read), kNoErr);
        EXPECT_TRUE(read && read->IsEqual(path, kExactCase));
        FDestroyPath(&read);
    }
}

TEST_F(PropertyVariantsTest, TellsMissingFromUnreadable)
{
    const uint8_t junk[] = {1, 2, 3};
    m_bag->SetRefProperty(u"ref", u"/", 1);
    m_bag->SetBinaryProperty(u"bin", 3, junk, 1);
    m_bag->SetIntegerProperty(u"i", 1, 1);

    // This fills the variant first, so the null after the next call shows that a missing property
    // clears the old result.
    ASSERT_EQ(Get("i"), kNoErr);
    EXPECT_EQ(Get("none"), kNoErr);
    EXPECT_TRUE(!m_value && m_found == 0 && m_found2 == 0);
    // The property exists, so both flags become 1, but it has no variant form and the call fails.
    EXPECT_EQ(Get("ref"), kArgErr);
    EXPECT_TRUE(!m_value && m_found == 1 && m_found2 == 1);
    EXPECT_NE(Get("bin"), kNoErr);
    EXPECT_TRUE(!m_value && m_found == 1);
    // With no place for a variant the call only asks whether the property exists, so the same name
    // now succeeds.
    EXPECT_EQ(GetPropertyBagItem(nullptr, m_bag.Get(), "ref", nullptr, &m_found, nullptr), kNoErr);
    EXPECT_EQ(m_found, 1);
}

// Values of classes as probes and printers show them.
#include "classes/ClassTesting.h"
#include "classes/data/ClassPrintNode.h"
#include "classes/data/ClassProbe.h"
#include "data/print/TDPrint.h"
#include "text/strings/LString.h"
#include "text/strings/StringUtils.h"
#include "types/core/descriptors/TDCompare.h"

namespace {

// Each test starts with a class loaded from a file that holds one int32 field, and with m_value
// pointing at the default value of that class.
class ClassProbeTest : public ClassTest {
protected:
    ClassProbeTest()
    {
        ClassFile file("Pump.jqclass", TDRCluster(TDWCluster("data") << TDWInt32("speed")));
        file.Write();
        m_class = LoadClass("Pump.jqclass")->GetClass();
        m_value.PointToDefaultDefault(m_class);
    }
    // Runs before the destructor of ClassTest, so the value is released while the base fixture
    // still exists.
    ~ClassProbeTest() override { m_value.Deflate(false); }

    OMUDClass* m_class;
    UDClassInstPtr m_value;
};

// This engine shows the data of no level, so a probe only gets the name of the class.
TEST_F(ClassProbeTest, IsAClusterWithTheName)
{
    const TDRCluster name(TDWCluster("probe") << TDWString("class"));
    const struct { TDR type; bool matches; } cases[] = {
        {name, true},
        {TDRCluster("probe"), false},
        {TDRCluster(TDWCluster("probe") << TDWInt32("class")), false},
        {TDRCluster(TDWCluster("probe") << TDWString("class") << TDWInt32("speed")), false},
    };
    const TDR type = m_class->GetInstanceType();
    // CmpTD returns zero for equal types, hence the negation. The pointer difference prints the
    // index of the failing case.
    for (const auto& c : cases)
        EXPECT_EQ(!c.type.CmpTD(type, kCmpForRefnum), c.matches) << &c - cases;

    constexpr int32_t kForProbe = 4;
    LStrHandle text = nullptr;
    EXPECT_EQ(type.CopyDataConvert(name, &m_value, &text, kForProbe), kNoErr);
    EXPECT_EQ(StdStringFromLStr(text), "Pump.jqclass");
    DSDisposeHandle(text);
    // Only the name of the type differs here, and the conversion must still accept it as the
    // value's own type.
    TDW labelled = type.CloneOrCheckOut();
    ASSERT_EQ(labelled.SetName("pump"), kNoErr);
    UDClassInstPtr copy;
    EXPECT_EQ(type.CopyDataConvert(labelled.CheckIn(), &m_value, &copy, kForProbe), kNoErr);  // probes may also show the value in its own type
    EXPECT_EQ(copy.GetClass(), m_class);
    copy.Deflate(false);
    (void)m_lines.Take();
    // A cluster without the string field cannot take the name, so the call fails and reports one
    // line. The lines from before were taken out first and do not count towards it.
    EXPECT_EQ(CopyToClassProbe(m_value, TDRCluster("probe"), &text), kFailureErr);
    EXPECT_EQ(m_lines.Take().size(), 1u);
}

// -- As text

class FakeLevel final : public TDP::Node {
public:
    explicit FakeLevel(std::string text) : m_text(std::move(text)) {}
    TDP::OutputStyle PromoteOutputStyle() override { return Set(TDP::kOutputStyleFull); }
    TDP::OutputStyle DemoteOutputStyle() override { return Set(TDP::kOutputStyleNone); }
    TDP::OutputStyle GetCurrentOutputStyle() const override { return m_style; }
    // A level without a style adds nothing, which is how the node's text gets its gaps. The count
    // below follows the same condition because Text() compares the two.
    void AppendSelfAndChildrenToString(std::string* text) const override { *text += m_style ? m_text : ""; }
    uint32_t GetCharacterCountOfSelfAndChildren() const override { return m_style ? m_text.size() : 0; }
    TDRName GetName() const override { return {}; }
    TDP::Node* GetChild(uint32_t) override { return nullptr; }

private:
    // Levels jump straight between none and full, so a single call to promote or demote decides
    // whether their text shows.
    TDP::OutputStyle Set(TDP::OutputStyle style)
    {
        Observed([=, this] { m_style = style; });
        return m_style;
    }
    const std::string m_text;
    TDP::OutputStyle m_style = TDP::kOutputStyleNone;
};

// Besides returning the text, this checks that the announced count equals the characters really
// appended, so each call in a test covers both methods.
std::string Text(const TDP::Node& node)
{
    std::string text;
    node.AppendSelfAndChildrenToString(&text);
    EXPECT_EQ(node.GetCharacterCountOfSelfAndChildren(), text.size()) << text;
    return text;
}

TEST_F(ClassProbeTest, NodesShowTheNameAndTheLevels)
{
    std::vector<std::unique_ptr<TDP::Node>> levels;
    for (const char* text : {"one", "two", "three", "four"})
        levels.push_back(std::make_unique<FakeLevel>(text));
    // Plain pointers are collected before the levels are moved into the node. They stay valid
    // because only the ownership moves, not the level objects.
    std::vector<TDP::Node*> level;
    for (const auto& each : levels)
        level.push_back(each.get());
    UDClassTDPNode node(m_class->GetInstanceType(), "Pump.jqclass", std::move(levels));
    EXPECT_EQ(Text(node), "");
    EXPECT_EQ(node.PromoteOutputStyle(), TDP::kOutputStyleAbbreviated);
    EXPECT_EQ(Text(node), "(Pump.jqclass: ...)");
    EXPECT_EQ(node.PromoteOutputStyle(), TDP::kOutputStyleFull);
    EXPECT_EQ(Text(node), "(Pump.jqclass: ...)");
    level[1]->PromoteOutputStyle();
    // Hidden neighbours share one ellipsis: "one" gives the first, "three" and "four" together
    // give the second.
    EXPECT_EQ(Text(node), "(Pump.jqclass: ... two ...)");
    level[0]->PromoteOutputStyle();
    EXPECT_EQ(Text(node), "(Pump.jqclass: one two ...)");
    level[1]->DemoteOutputStyle();
    level[3]->PromoteOutputStyle();
    EXPECT_EQ(Text(node), "(Pump.jqclass: one ... four)");
    EXPECT_EQ(node.DemoteOutputStyle(), TDP::kOutputStyleAbbreviated);
    EXPECT_EQ(Text(node), "(Pump.jqclass: ...)");
    EXPECT_EQ(node.DemoteOutputStyle(), TDP::kOutputStyleNone);
    EXPECT_EQ(Text(node), "");
}

TEST_F(ClassProbeTest, IsPrintedByItsName)
{
    // The printer is a singleton, so the functor registered below would outlast the test without
    // the disposal at its end.
    ASSERT_EQ(TDP::TDPrint::CreateSingletonInstance(), kNoErr);
    TDP::TDPrint* const printer = TDP::TDPrint::GetSingletonInstance();
    EXPECT_EQ(printer->RegisterRefnumNodeCreationFunctor(kRefUDClassInst, MakeUDClassNode), kNoErr);
    const auto print = [&](const TDR& type, const UDClassInstPtr& value) {
        std::string text;
        EXPECT_EQ(printer->ConvertToString(type, &value, &text, 100), kNoErr);
        return text;
    };
    EXPECT_EQ(print(TDRUDClassInst::ConstructUltBaseClass(), m_value), "(Pump.jqclass)") << "the text must name the value's own class";
    EXPECT_EQ(print(m_class->GetInstanceType(), UDClassInstPtr()), "(Pump.jqclass)");
    uint8_t name[256];
    ASSERT_EQ(QualifiedNameToPStrHack(QualifiedName("Gone.jqclass"), name), kNoErr);
    // No class of this name was loaded, so question marks replace the name. The backslashes keep a
    // compiler from reading two question marks and a parenthesis as a trigraph.
    EXPECT_EQ(print(TDRUDClassInst(0, m_context, name, nullptr), UDClassInstPtr()), "(\?\?\?)");
    EXPECT_EQ(TDP::TDPrint::DisposeSingletonInstance(), kNoErr);
}

}  // namespace

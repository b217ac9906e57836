// Class files with damaged text and data. Whatever they contain, loading them ends, and sound classes still load afterwards.
#include "classes/ClassTesting.h"
#include "support/DamagedBytes.h"
#include "types/flat/OldTypeForm.h"
#include <random>

namespace {

class DamagedClassesTest : public ClassTest {
protected:
    DamagedClassesTest() { SetReadOldTDProc(DoReadOldTD); }  // damage may also turn the version into an old one
    ~DamagedClassesTest() override { SetReadOldTDProc(nullptr); }

    // Returns the names of all objects in memory.
    static std::string Left()
    {
        std::string names;
        for (const LinkObjWatcher& object : WatchLinkObjs(kLinkBaseType))
            names += object.Get()->Identity().GetDelimitedName() + " ";
        return names;
    }
    // Makes, changes, copies, stores and releases values of the class, if it was loaded.
    static void Use(OMUDClass* cls)
    {
        UDClassInstPtr value, copy;
        value.PointToDefaultDefault(cls);
        (void)value.SeparateFromDefaultDefault();
        (void)UDClassInstPtr::Copy(value, &copy, nullptr);
        (void)UDClassInstPtr::NotEqual(value, copy);
        (void)value.Deflate(false);
        (void)copy.Deflate(false);
    }
    // Checks that no report was fatal: such a report would end the engine.
    void ExpectNothingWorse()
    {
        for (const DebugLine& line : m_lines.Take())
            EXPECT_LT(line.severity, kDAbort) << line.text;
    }
    static void Close(UDClassLibrary* library)
    {
        const AutoCloseOperation closing(AutoCloseOperation::kDirect);
        (void)library->RemoveRecurse();
    }
};

TEST_F(DamagedClassesTest, LoadOrNot)
{
    const TDR type(TDRCluster(TDWCluster("data") << TDWInt32("speed") << TDWString("text") << TDRCluster(TDWCluster("in") << TDWInt32("x"))));
    ClassFile parent("A.jqclass", type);
    parent.Write();
    ClassFile file("B.jqclass", type);
    file.parent = "A.jqclass";
    const std::string good = file.image;
    std::mt19937 random(7);
    int made = 0;
    for (int i = 0; i < 60; i++) {
        file.image = good;
        for (int n = 1 + int(random() % 3); n > 0; n--)
            file.image[random() % good.size()] = char(random());
        file.Write();
        UDClassLibrary* const library = LoadClass("B.jqclass");
        if (library && library->GetClass()) {
            made++;
            Use(library->GetClass());
        }
        if (library)
            Close(library);
        ExpectNothingWorse();
    }
    EXPECT_GT(made, 0) << "every damaged file was refused, but not every byte matters";
    file.image = good;
    file.Write();
    const UDClassLibrary* const child = LoadClass("B.jqclass");
    ASSERT_TRUE(child) << m_err;
    EXPECT_TRUE(child->GetClass());
}

// Changes a single bit of the private data. The short run tries some of the bits, the long one all.
TEST_F(DamagedClassesTest, LoadOrNotWithOneWrongBit)
{
    const int32_t values[] = {42, 7};
    ClassFile file("A.jqclass", TDRCluster(TDWCluster("data") << TDWInt32("speed") << TDWInt32("power")), values);
    const std::string good = file.image;
    for (size_t bit = 0, step = SoakTime() ? 1 : 41; bit < 8 * good.size() && !HasFailure(); bit += step) {
        SCOPED_TRACE("byte " + std::to_string(bit / 8) + ", bit " + std::to_string(bit % 8));
        file.image = good;
        file.image[bit / 8] ^= char(1 << bit % 8);
        file.Write();
        UDClassLibrary* const library = LoadClass("A.jqclass");
        if (library && library->GetClass())
            Use(library->GetClass());
        if (library)
            Close(library);
        EXPECT_EQ(Left(), "");
        ExpectNothingWorse();
    }
}

// Damages the text of the class file, too, which names the parent and the members.
TEST_F(DamagedClassesTest, AreRefusedOrCanBeClosed)
{
    const TDR type(TDRCluster(TDWCluster("data") << TDWInt32("speed")));
    ClassFile("A.jqclass", type).Write();
    ClassFile file("B.jqclass", type);
    file.parent = "A.jqclass";
    file.members = {{"start.kq", true}, {"helper.kq"}};
    const std::string sound = file.Text();
    const size_t before = WatchLinkObjs(kLinkBaseType).size();
    const auto load = [&](const std::string& bytes) {
        std::ofstream(file.HostPath()) << bytes;
        UDClassLibrary* const library = LoadClass("B.jqclass");
        const bool hasClass = library && library->GetClass();
        if (hasClass)
            Use(library->GetClass());
        if (library)
            Close(library);
        EXPECT_EQ(WatchLinkObjs(kLinkBaseType).size(), before);
        ExpectNothingWorse();
        return hasClass;
    };
    int32_t tried = 0;
    ForEachDamage(sound, [&](const std::string& damaged, Damage damage) {
        EXPECT_FALSE(load(damaged) && damage == Damage::kCutOff);
        if (++tried % 20 == 0) {
            EXPECT_TRUE(load(sound));
        }
    });
}

}  // namespace

// The functions that compiled and external code calls for values of classes.
#include "classes/ClassTesting.h"
#include "classes/callbacks/ClassCallbacks.h"
#include "classes/dispatch/DispatchTables.h"
#include "core/Guarded.h"
#include "files/paths/PathFunctions.h"
#include "support/FailingMemory.h"
#include "types/core/DSTM.h"
#include "types/core/variants/DataPtr.h"
#include "types/kinds/containers/TDArray.h"

namespace {

// A is the parent of both B and C, which makes these two siblings. A's default speed is 42. A
// isn't loaded by name here but reached through B. Each value starts at the shared default of its
// class, without data of its own.
class ClassCallbacksTest : public ClassTest {
protected:
    ClassCallbacksTest()
    {
        const int32_t speed = 42;
        ClassFile("A.jqclass", Speed(), &speed).Write();
        for (const char* name : {"B.jqclass", "C.jqclass"}) {
            ClassFile file(name, Speed());
            file.parent = "A.jqclass";
            file.Write();
        }
        m_b.PointToDefaultDefault(LoadClass("B.jqclass")->GetClass());
        m_c.PointToDefaultDefault(LoadClass("C.jqclass")->GetClass());
        m_a.PointToDefaultDefault(m_b.GetClass()->GetParentClass());
    }
    ~ClassCallbacksTest() override
    {
        for (UDClassInstPtr* const value : {&m_a, &m_b, &m_c})
            value->Deflate(false);
    }
    static TDR Speed() { return TDRCluster(TDWCluster("data") << TDWInt32("speed")); }

    UDClassInstPtr m_a, m_b, m_c;
};

TEST_F(ClassCallbacksTest, ValuesAreOfTheirClassAndThoseAbove)
{
    // A value of B fits where A or B is asked for. A parent doesn't fit its child, nor a class its
    // sibling: both give 1448.
    const struct { UDClassInstPtr &value, &target; MgErr err; } cases[] = {
        {m_b, m_a, kNoErr}, {m_b, m_b, kNoErr}, {m_a, m_b, 1448}, {m_b, m_c, 1448}};
    for (const auto& c : cases)
        EXPECT_EQ(UDClassInstCompareDowncast(&c.value, &c.target), c.err) << &c - cases;
    // The function gives the place of a field inside OMUDClass, from which ownLevel reads a number
    // for each class. A's own data begin at 0, and those of B at 4, behind A's int32_t.
    int32_t place = 0;
    GetOfstOfOneLvlDataOfstForOMUDClass(nullptr);
    GetOfstOfOneLvlDataOfstForOMUDClass(&place);
    const auto ownLevel = [&](const UDClassInstPtr& value) { return *reinterpret_cast<const int32_t*>(reinterpret_cast<const char*>(value.GetClass()) + place); };
    EXPECT_EQ(ownLevel(m_a), 0);
    EXPECT_EQ(ownLevel(m_b), 4);
}

TEST_F(ClassCallbacksTest, ValuesInsideOtherDataGetMemoryOfTheirOwn)
{
    const TDR type = m_a.GetClass()->GetInstanceType(), inner = TDRCluster(TDWCluster("inner") << TDWInt32("x") << type);
    DSTM map;
    uint32_t entry = 0;
    ASSERT_EQ(map.AddEntry(TypeMapEntry(inner, 0), &entry), kNoErr);
    // The struct has to lie in memory as the cluster does: first the number, then the value. The
    // function gets its address together with the type's entry in the map.
    struct { int32_t x; UDClassInstPtr value; } datum{1, {}};
    datum.value.PointToDefaultDefault(m_a.GetClass());
    EXPECT_EQ(DataContainingUDClassInstSeparateFromDefaultDefault(&map, entry, &datum), kNoErr);
    EXPECT_FALSE(datum.value.IsDefaultDefault());
    EXPECT_EQ(*static_cast<int32_t*>(datum.value.GetData()), 42);
    datum.value.Deflate(false);
}

TEST_F(ClassCallbacksTest, HaveThePathOfTheirClass)
{
    // Starts with something that isn't a path, so the first call has to fill it in. The second
    // call gets the result of the first: if that is a valid path, it returns 1, and after an error
    // it fails with the same error again. The text comes from the first call, as found is made
    // before the second.
    const auto pathOf = [](const UDClassInstPtr& value, MgErr expected = kNoErr) {
        PathRef path(PathRef::kNotAPath);
        Path datum = nullptr;
        EXPECT_EQ(path.CopyToPath(&datum), kNoErr);
        EXPECT_EQ(JQClassPathFromInstance(&value, &datum), expected);
        const PathRef found(datum);
        EXPECT_EQ(JQClassPathFromInstance(&value, &datum), expected ? expected : 1) << "a valid path was replaced";
        FDestroyPath(&datum);
        return std::string(found.ToString(PathRef::kStringUnix));
    };
    EXPECT_EQ(pathOf(m_b), "/c/B.jqclass");
    UDClassInstPtr other;
    other.PointToDefaultDefault(UltimateBaseClass());
    EXPECT_EQ(pathOf(other), "/");
    // A placeholder stands for a class that isn't loaded. There is no path to give, so the call
    // fails with 1373.
    AutoRelease<OMUDClass> gone;
    ASSERT_EQ(AddOrGetClass(QualifiedName("Gone.jqclass"), m_context, gone.Slot(), kFindOrMakePlaceholder), kNoErr);
    other.PointToDefaultDefault(gone);
    (void)pathOf(other, 1373);
    other.Deflate(false);
    EXPECT_EQ(JQClassPathFromInstance(nullptr, nullptr), 1);
}

TEST_F(ClassCallbacksTest, SayWhyThereIsNoMethod)
{
    // Starts as 5, so that kNoIndex can only come from the call.
    int32_t index = 5;
    EXPECT_EQ(UDClassInstGetDispatchIndex(&m_a, PStr("\7draw.kq"), &index), DispatchTable::kNoIndex);
    EXPECT_EQ(index, DispatchTable::kNoIndex);
    {
        index = 5;
        const FailingAllocation noMemory(0);
        // \31 is octal for 25, the length of this name.
        EXPECT_EQ((Guarded<&UDClassInstGetDispatchIndex, DispatchTable::kNoIndex>(&m_a, PStr("\31draws what others draw.kq"), &index)), DispatchTable::kNoIndex);
    }
    EXPECT_EQ(index, DispatchTable::kNoIndex) << "after an error the index must be invalid, or another method would be called";
    // Isn't null at first, so the null below shows that the failing call clears the header.
    DSHeader* header = reinterpret_cast<DSHeader*>(1);
    EXPECT_EQ(UDClassInstGetDispatchReservedDSH(&m_a, index, &header, 0, nullptr), 1394);
    EXPECT_EQ(header, nullptr);
    (void)m_lines.Take();
    EXPECT_EQ(UDClassInstGetDispatchReservedDSH(&m_a, index, nullptr, 0, nullptr), 42);
    EXPECT_EQ(UDClassInstGetDispatchIndex(&m_a, PStr("\7draw.kq"), nullptr), DispatchTable::kNoIndex);
    // The earlier lines were taken above. These two come from the last two calls, which got a null
    // pointer for their result.
    EXPECT_EQ(m_lines.Take().size(), 2u);
}

}  // namespace

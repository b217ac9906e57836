// Classes and their values: what the classes of a family share, and how one class replaces another.
#include "classes/ClassTesting.h"
#include "classes/objects/ClassTypeChecks.h"
#include "classes/objects/ReplaceData.h"
#include "data/space/DataStats.h"
#include "data/xml/XMLDataWriter.h"
#include "loading/KQFiles.h"
#include "support/CallCosts.h"
#include "support/EngineThread.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/DataPtr.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDFunction.h"
#include "units/LoadInstrumentSource.h"
#include <thread>

namespace {

// Makes a cluster with one int32 per name, in the order given, so the field at index n lies at
// offset 4 * n. An empty list gives a cluster without data.
TDR Fields(std::initializer_list<const char*> names)
{
    TDWCluster cluster("data");
    for (const char* name : names)
        cluster << TDWInt32(name);
    return TDRCluster(cluster);
}

class ClassObjectsTest : public ClassTest {
protected:
    // An empty parent name makes a class without a parent in these files. Only the address of the
    // values is passed on, not their number, so there must be one value for each field.
    static void Write(const char* name, const char* parent, std::initializer_list<const char*> fields, std::vector<int32_t> values)
    {
        ClassFile file(name, Fields(fields), values.empty() ? nullptr : values.data());
        file.parent = parent;
        file.Write();
    }
    // A failure is recorded but doesn't end the test, and the result is then null. Callers
    // therefore have to assert it before they use it.
    OMUDClass* Load(const char* name)
    {
        UDClassLibrary* const library = LoadClass(name);
        EXPECT_TRUE(library && library->GetClass()) << name << " " << m_err << testing::PrintToString(m_lines.Take());
        return library ? library->GetClass() : nullptr;
    }
    // The closing operation has to exist while the object is removed, and ends when this function
    // returns.
    static void Remove(LinkObj* object)
    {
        const AutoCloseOperation closing(AutoCloseOperation::kDirect);
        (void)object->RemoveRecurse();
    }
    // Sees the data of all levels as one row of numbers, the topmost parent's first. If A has x
    // and B adds y, index 0 is x and index 1 is y in a value of B. This works only for classes
    // whose fields are all int32.
    static int32_t* Numbers(const UDClassInstPtr& value) { return static_cast<int32_t*>(value.GetData()); }
};

// Levels without data take no room in a value.
TEST_F(ClassObjectsTest, HoldsTheDataOfAllLevels)
{
    Write("A.jqclass", "", {}, {});
    Write("B.jqclass", "A.jqclass", {"x", "y"}, {1, 2});
    Write("C.jqclass", "B.jqclass", {}, {});
    Write("D.jqclass", "C.jqclass", {"z"}, {3});
    OMUDClass* const d = Load("D.jqclass");
    ASSERT_TRUE(d);
    OMUDClass *const c = d->GetParentClass(), *const b = c->GetParentClass(), *const a = b->GetParentClass();
    // The index counts only levels that have data, and is -1 for the others. B has two fields of 4
    // bytes, so its size is 8. C adds nothing and keeps the size of 8, with an offset of 0. D gets
    // the next index, 1, starts behind B's data at 8 and ends at 8 + 4 = 12.
    const struct { OMUDClass* cls; int32_t index, offset, size; } levels[] = {{a, -1, 0, 0}, {b, 0, 0, 8}, {c, -1, 0, 8}, {d, 1, 8, 12}};
    for (const auto& each : levels) {
        EXPECT_EQ(each.cls->LevelIndex(), each.index) << each.cls->GetName();
        EXPECT_EQ(each.cls->OneLvlDataOfst(), each.offset);
        EXPECT_EQ(each.cls->GetAllLvlTDR().DataSize(), each.size);
        EXPECT_EQ(each.cls->GetTopmostClass(), a);
        EXPECT_EQ(each.cls->InflationCount(), 0);
    }
    const int32_t* const values = Numbers(d->DefaultDefault());
    EXPECT_THAT(std::vector(values, values + 3), testing::ElementsAre(1, 2, 3));
    EXPECT_EQ(OMUDClass::CommonAncestor(d, b), b);
    EXPECT_EQ(OMUDClass::ChildOnPathTo(b, d), c);
    // The question is whether b is d or descends from it. Here d is the descendant, so the answer
    // is an error.
    EXPECT_EQ(b->CheckIsSameOrDescendant(d), kWrongClassErr);
}

TEST_F(ClassObjectsTest, OrdersRelatives)
{
    Write("A.jqclass", "", {"x"}, {5});
    Write("B.jqclass", "A.jqclass", {"y"}, {1});
    Write("C.jqclass", "A.jqclass", {"y"}, {0});
    OMUDClass *const b = Load("B.jqclass"), *const c = Load("C.jqclass");
    ASSERT_TRUE(b && c);
    const auto order = [](OMUDClass* first, OMUDClass* second) { return UDClassInstPtr::CompareData(first->DefaultDefault(), second->DefaultDefault()); };
    EXPECT_LT(order(b->GetParentClass(), b), 0);
    EXPECT_GT(order(b, b->GetParentClass()), 0);
    EXPECT_LT(order(b, c), 0) << "unrelated classes must be sorted by their names";
    EXPECT_EQ(order(c, c), 0);
    UDClassInstPtr less;
    less.PointToDefaultDefault(c);
    // A value that points to the default shares it with the class. It needs data of its own before
    // it is written to, or the default of C itself would change.
    ASSERT_EQ(less.SeparateFromDefaultDefault(), kNoErr);
    // This is the x that comes from A, which is 5 in both defaults. By name, C would come after B,
    // as checked above, so a negative result shows that 4 < 5 was decided first.
    Numbers(less)[0] = 4;
    EXPECT_LT(UDClassInstPtr::CompareData(less, b->DefaultDefault()), 0) << "the data of a common parent class must be compared first";
    (void)less.Deflate(false);
}

// A context that lacks the class keeps the value as bytes.
TEST_F(ClassObjectsTest, CarriesValuesThroughOtherContexts)
{
    Write("A.jqclass", "", {"x"}, {5});
    OMUDClass* const cls = Load("A.jqclass");
    ASSERT_TRUE(cls);
    JQContext* other = Open("Other");
    UDClassInstPtr value, there, back;
    value.PointToDefaultDefault(cls);
    ASSERT_EQ(value.SeparateFromDefaultDefault(), kNoErr);
    Numbers(value)[0] = 7;
    // The other context doesn't know A, so the copy gets a placeholder as its class, whose type
    // counts as unresolved there. Copying it back finds the real class again. The value must still
    // be 7 then: a 5 would mean that the bytes were lost and replaced by the default.
    ASSERT_EQ(UDClassInstPtr::Copy(value, &there, other), kNoErr);
    EXPECT_TRUE(there.GetClass()->IsPlaceholder());
    EXPECT_EQ(there.GetClass()->GetIdentity().GetContext(), other);
    EXPECT_EQ(TDRContainsUnresolvedForDiagUDClass(there.GetClass()->GetInstanceType()), kNotResolvedErr);
    ASSERT_EQ(UDClassInstPtr::Copy(there, &back, m_context), kNoErr);
    EXPECT_EQ(back.GetClass(), cls);
    EXPECT_EQ(Numbers(back)[0], 7);
    // The values are released before the other context is closed, because the class of one of them
    // belongs to that context.
    for (UDClassInstPtr* const each : {&value, &there, &back})
        (void)each->Deflate(false);
    CloseJQContextObj(&other);
}

TEST_F(ClassObjectsTest, TellsWhatTypesMayHold)
{
    Write("A.jqclass", "", {"x"}, {5});
    const OMUDClass* const cls = Load("A.jqclass");
    ASSERT_TRUE(cls);
    const TDR object = cls->GetInstanceType(), variant = GetJqVariantTD();
    const TDR both(TDRCluster(TDWCluster("both") << variant << object));
    // A type that surely contains a class value outranks a variant that only may contain one, as
    // the second case shows. A variant alone leaves the question open. A function type holds none,
    // even if a class is among its parameters.
    const struct { TDR type; int32_t content; } cases[] = {
        {object, kHoldsClasses}, {both, kHoldsClasses}, {TDRCluster(TDWCluster("one") << variant), kMayHoldClasses},
        {Fields({"x"}), kHoldsNoClasses}, {TDRFunction(static_cast<const TDW&>(TDWFunction(nullptr) << object)), kHoldsNoClasses}};
    for (const auto& each : cases) {
        // Starts with a value that is no expected result, so that the check below notices if the
        // call doesn't set it.
        MgErr err = 9;
        EXPECT_EQ(TDRMayContainUDClassData(each.type, &err), each.content);
        EXPECT_EQ(err, kNoErr);
    }
    EXPECT_EQ(TDRContainsUnresolvedForDiagUDClass(both), kNoErr);
}

// Each value is found separately, however deep it lies in other data.
TEST_F(ClassObjectsTest, FindsValuesInsideOfOthers)
{
    Write("A.jqclass", "", {"x"}, {5});
    OMUDClass* const cls = Load("A.jqclass");
    ASSERT_TRUE(cls);
    const TDR object = cls->GetInstanceType();
    const TDR type(TDRCluster(TDWCluster("all") << object << TDRArray(1, object) << GetJqVariantTD()));
    TestDatum datum(type);
    auto* const data = static_cast<uint8_t*>(datum.Data());
    DataPtr array(reinterpret_cast<UHandle*>(data + TDRCluster(type).GetEltOffset(1)), TDRCluster(type).GetEltTD(1));
    ASSERT_EQ(array.SetNumElts(2), kNoErr);
    // The address of the elements is taken only after the array has got its size, since resizing
    // may move them.
    auto* const elements = static_cast<UDClassInstPtr*>(array.Begin().GetData());
    elements[0].PointToDefaultDefault(cls);
    elements[1].PointToDefaultDefault(cls);
    auto** const variant = reinterpret_cast<JqVariant**>(data + TDRCluster(type).GetEltOffset(2));
    *variant = new JqVariant;
    ASSERT_EQ((*variant)->SetContents(&cls->DefaultDefault(), object), kNoErr);
    ASSERT_EQ((*variant)->SetAttribute("extra", &cls->DefaultDefault(), object), kNoErr);
    // The five are the value in the cluster itself, the two array elements, the contents of the
    // variant and its attribute.
    EXPECT_EQ(CountClassValues(cls, type, data), 5);
    EXPECT_EQ(CountClassValues(nullptr, type, data), 0);
    // All values were made to point to the shared default. Afterwards, samples from the cluster,
    // the array and the variant must have data of their own.
    EXPECT_EQ(SeparateClassValues(type, data), kNoErr);
    EXPECT_FALSE(reinterpret_cast<UDClassInstPtr*>(data)->IsDefaultDefault());
    EXPECT_FALSE(elements[1].IsDefaultDefault());
    EXPECT_FALSE(static_cast<const UDClassInstPtr*>((*variant)->GetData())->IsDefaultDefault());
    EXPECT_EQ(ReplaceClassValues(cls, cls, type, nullptr), kArgErr);
}

// Values are also found behind an element that contains none.
TEST_F(ClassObjectsTest, FindsValuesBehindEmptyOnes)
{
    Write("A.jqclass", "", {"x"}, {5});
    OMUDClass* const cls = Load("A.jqclass");
    ASSERT_TRUE(cls);
    const TDR row(TDRCluster(TDWCluster("row") << TDRArray(1, cls->GetInstanceType()))), type = TDRArray(1, row);
    TestDatum datum(type);
    DataPtr rows(static_cast<UHandle*>(datum.Data()), type);
    ASSERT_EQ(rows.SetNumElts(2), kNoErr);
    // A row consists of nothing but its array, so in memory it is a single handle, and adding 1
    // leads to the second row. The first row stays empty, and a search that stopped there would
    // count 0 instead of 1.
    auto* const second = static_cast<UHandle*>(rows.Begin().GetData()) + 1;
    DataPtr values(second, TDRCluster(row).GetEltTD(0));
    ASSERT_EQ(values.SetNumElts(1), kNoErr);
    static_cast<UDClassInstPtr*>(values.Begin().GetData())->PointToDefaultDefault(cls);
    EXPECT_EQ(CountClassValues(cls, type, datum.Data()), 1);
}

// The data of a class may contain values of other classes, which are loaded later, or of the class itself.
TEST_F(ClassObjectsTest, HoldsValuesOfOthers)
{
    // The held class is given by its name only. A can therefore be written before there is a file
    // for B, and the two can name each other.
    const auto writeHolder = [&](const char* name, const char* held) {
        const TDR object = TDRUDClassInst(0, m_context, PText(held), nullptr);
        TestDatum values(TDRCluster(TDWCluster("data") << TDWInt32("x") << object));
        ClassFile(name, TDRCluster(TDWCluster("data") << TDWInt32("x") << object), values.Data()).Write();
    };
    writeHolder("A.jqclass", "B.jqclass");
    writeHolder("B.jqclass", "A.jqclass");
    OMUDClass *const a = Load("A.jqclass"), *const b = Load("B.jqclass");
    ASSERT_TRUE(a && b);
    // The held value follows the 4 bytes of x without a gap.
    const auto held = [](const OMUDClass* cls) { return reinterpret_cast<const UDClassInstPtr*>(static_cast<const uint8_t*>(cls->GetDefaultData()) + 4)->GetClass(); };
    EXPECT_EQ(held(a), b);
    EXPECT_EQ(held(b), a);
    UDClassInstPtr value, copy;
    value.PointToDefaultDefault(a);
    // The copy is made while the value still points to the default, and only then does the value
    // get its own data. Both must still be equal, including the value of the other class inside.
    EXPECT_EQ(UDClassInstPtr::Copy(value, &copy, nullptr), kNoErr);
    EXPECT_EQ(value.SeparateFromDefaultDefault(), kNoErr);
    EXPECT_FALSE(UDClassInstPtr::NotEqual(value, copy));
    // Both libraries go while the two values still exist, and each class is also named by the
    // other's default data. The values are released after that, and then the posted work is run.
    Remove(a->GetLibrary());
    Remove(b->GetLibrary());
    (void)value.Deflate(true);
    (void)copy.Deflate(true);
    (void)m_main.RunPosted();
}

// If the replacement fails, the class stays where it was.
TEST_F(ClassObjectsTest, StaysWhenItCannotBeReplaced)
{
    Write("A.jqclass", "", {"x"}, {5});
    OMUDClass* const cls = Load("A.jqclass");
    ASSERT_TRUE(cls);
    UDClassLibrary* const library = cls->GetLibrary();
    OMUDClass *nowhere = nullptr, *made = nullptr;
    ASSERT_EQ(AddOrGetClass(QualifiedName("None.jqclass"), m_context, &nowhere, kFindOrMakePlaceholder), kNoErr);
    const AutoRelease<OMUDClass> placeholder(nowhere);
    OMUDClassMgr& manager = *OMUDClassMgr::MMgr;
    // The call is refused, and the checks after it look at the places where a half-done
    // replacement would show: the result, the library's class, the lookup by ID and the link to a
    // replacement.
    EXPECT_EQ(manager.SummonZombie(cls, OMUDClassMgr::kByClass, nullptr, placeholder, cls->GetControlKQ(), &made), kArgErr);
    EXPECT_EQ(made, nullptr);
    EXPECT_EQ(library->GetClass(), cls);
    EXPECT_EQ(manager.DAZuExists(cls->GetId(), m_context), cls);
    EXPECT_EQ(cls->GetReplacement(), nullptr);
    const LinkIdentity missing = Ident("None.jqclass", "/c/None.jqclass");
    // The same call is made twice on purpose. The first failure is let pass with kNoErr, the
    // second must be reported, and the placeholder has to be found under its ID after both.
    EXPECT_EQ(ReplaceLoadedClass(placeholder, missing, nullptr, nullptr, &made), kNoErr) << "a first failure to load the class must not be an error";
    EXPECT_NE(ReplaceLoadedClass(placeholder, missing, nullptr, nullptr, &made), kNoErr);
    EXPECT_EQ(manager.DAZuExists(placeholder->GetId(), m_context), placeholder);
}

// Several threads read data of the same missing class at the same time.
TEST_F(ClassObjectsTest, MakesOnePlaceholderForAllThreads)
{
    constexpr int kThreads = 4, kRounds = 50;
    // The table has its full size before the threads start, and each thread writes only to its own
    // column, so it needs no lock.
    std::vector<std::array<OMUDClass*, kThreads>> found(kRounds);
    std::vector<std::thread> threads;
    for (int t = 0; t < kThreads; t++)
        threads.emplace_back([&, t] {
            for (int i = 0; i < kRounds; i++)
                (void)AddOrGetClass(QualifiedName("P" + std::to_string(i)), m_context, &found[i][t], kFindOrMakePlaceholder);
        });
    for (std::thread& thread : threads)
        thread.join();
    for (const auto& round : found)
        for (OMUDClass* const each : round) {
            ASSERT_TRUE(each);
            EXPECT_EQ(each, round[0]);
            EXPECT_TRUE(each->GetDefaultData());
            // Each call has handed out a reference of its own, so the one class of a round is
            // released once per thread, four times in all.
            each->Release();
        }
}

// A peer may name any number of missing classes, so they have to be removed quickly.
TEST_F(ClassObjectsTest, ThatNobodyHasGoInTime)
{
    std::vector<AutoRelease<OMUDClass>> missing(SoakTime() ? 30000 : 300);
    for (size_t i = 0; i < missing.size(); i++)
        ASSERT_EQ(AddOrGetClass(QualifiedName("P" + std::to_string(i)), m_context, missing[i].Slot(), kFindOrMakePlaceholder), kNoErr);
    // The limit grows with the number of classes: 300 of them may cost 3000. If each removal went
    // through all names that are left, it would take about 300 * 300 / 2 = 45000.
    ExpectLittle("names", 10 * missing.size(), 0, [&] {
        for (const AutoRelease<OMUDClass>& each : missing)
            EXPECT_EQ(OMUDClassMgr::MMgr->RemoveClass(each), kNoErr);
    });
    // The references in the vector still exist here. It is thus the removal, not the last release,
    // that makes the name unknown.
    EXPECT_FALSE(FindClassByName(QualifiedName("P7"), m_context, nullptr, kFindOrMakePlaceholder));
}

// A thread that didn't find a class asks for a placeholder. If the main thread has loaded the class meanwhile, it gets the class.
TEST_F(ClassObjectsTest, NeedsNoPlaceholderBesideIt)
{
    Write("A.jqclass", "", {"x"}, {5});
    OMUDClass* const cls = Load("A.jqclass");
    ASSERT_TRUE(cls);
    OMUDClass* made = nullptr;
    ASSERT_EQ(AddPlaceholderClass(cls->GetIdentity(), nullptr, &made), kNoErr);
    // Even if the result is the loaded class and not a new placeholder, it comes with a reference
    // that has to be released.
    const AutoRelease<OMUDClass> held(made);
    EXPECT_EQ(made, cls);
}

// The parent's control is unloaded with its library, while values of the child are still in use.
TEST_F(ClassObjectsTest, CopiesValuesOfOrphans)
{
    Write("A.jqclass", "", {"x"}, {5});
    Write("B.jqclass", "A.jqclass", {"y"}, {1});
    OMUDClass* const cls = Load("B.jqclass");
    ASSERT_TRUE(cls);
    UDClassInstPtr value, copy;
    value.PointToDefaultDefault(cls);
    ASSERT_EQ(value.SeparateFromDefaultDefault(), kNoErr);
    // Only A's library is removed. The value belongs to B and already has its own data, so copying
    // it must still work and keep B's y, which is at index 1.
    Remove(cls->GetLibrary()->GetParentClassLibrary());
    EXPECT_EQ(UDClassInstPtr::Copy(value, &copy, nullptr), kNoErr);
    EXPECT_EQ(Numbers(copy)[1], 1);
    (void)copy.Deflate(false);
    (void)value.Deflate(false);
}

// A chain of objects, each of which holds the next one, is released without recursion: the stack is small.
TEST_F(ClassObjectsTest, ReleasesChainsOfAnyLength)
{
    const TDR link = TDRCluster(TDWCluster("data") << TDWInt32("x") << TDRUDClassInst::ConstructUltBaseClass());
    TestDatum values(link);
    ClassFile("A.jqclass", link, values.Data()).Write();
    OMUDClass* const cls = Load("A.jqclass");
    ASSERT_TRUE(cls);
    const EngineThread withSmallStack([&] {
        UDClassInstPtr list;
        for (int32_t i = 0; i < 20000; i++) {
            UDClassInstPtr longer;
            longer.PointToDefaultDefault(cls);
            ASSERT_EQ(longer.SeparateFromDefaultDefault(), kNoErr);
            auto& rest = *reinterpret_cast<UDClassInstPtr*>(static_cast<uint8_t*>(longer.GetData()) + 4);
            // The new object takes over the list, and list gets what the object held before, which
            // is released next. The object then becomes the list without being released itself, so
            // no reference is lost or counted twice. After all rounds, one call to Deflate has to
            // release 20000 nested objects.
            std::swap(rest, list);
            (void)list.Deflate(false);
            list = longer;
        }
        (void)list.Deflate(false);
    });
}

// Chains of objects, each of which holds the rest of the list: directly, or in a variant.
class Chains {
public:
    Chains(OMUDClass* cls, bool inVariants) : m_class(cls), m_inVariants(inVariants) {}

    // Builds the chain from its end: the first object made is the innermost one and gets the
    // number in last, the others get 7. Make(3, 1) thus gives 7, 7, 1 from the outside in. Two
    // chains that differ in last can only be told apart by going through them to the end. The
    // caller has to release the result.
    UDClassInstPtr Make(int32_t length, int32_t last = 0) const
    {
        UDClassInstPtr list;
        for (int32_t i = 0; i < length; i++) {
            UDClassInstPtr longer;
            longer.PointToDefaultDefault(m_class);
            EXPECT_EQ(longer.SeparateFromDefaultDefault(), kNoErr);
            *static_cast<int32_t*>(longer.GetData()) = i ? 7 : last;
            void* const rest = static_cast<uint8_t*>(longer.GetData()) + 4;
            if (i && !m_inVariants) {
                // Moves the list into the object, so the Deflate below only releases what was in
                // that place before. In the other branch the variant is set from the list, and the
                // same Deflate releases the list itself.
                std::swap(*static_cast<UDClassInstPtr*>(rest), list);
            } else if (i) {
                EXPECT_EQ(SetJqVariantSlotContents(static_cast<JqVariant**>(rest), &list, m_class->GetInstanceType()), kNoErr);
            }
            (void)list.Deflate(false);
            list = longer;
        }
        return list;
    }
    MgErr Write(const UDClassInstPtr& list, std::string* bytes) const
    {
        HandleOutputBuf buffer(256);
        JQDataWriter writer(&buffer, gJQAPIVersion, GetNonSwappingEndianizer());
        // The size calculated in advance must be the size written if there was no error, and must
        // differ from it if there was one.
        EXPECT_EQ(m_class->GetInstanceType().FlatDataSize(&writer, &list) == int32_t(writer.WriteData(m_class->GetInstanceType(), &list, 1)), !writer.GetError());
        const AutoDSHandle<UHandle> flat(buffer.GetHandle(true));
        bytes->assign(*flat.Get(), *flat.Get() + buffer.GetBytesWritten());
        return writer.GetError();
    }
    MgErr Read(const std::string& bytes, UDClassInstPtr* list) const
    {
        MemInputBuf buffer(bytes.data(), uint32_t(bytes.size()));
        // Reads in the context of the class itself, so that the name in the bytes leads back to
        // the loaded class.
        JQDataReader reader(&buffer, gJQAPIVersion, m_class->GetIdentity().GetContext(), GetNonSwappingEndianizer(), 0);
        reader.ReadData(m_class->GetInstanceType(), list, 1);
        return reader.GetError();
    }

private:
    OMUDClass* const m_class;
    const bool m_inVariants;
};

// Chains in memory may have any length. What is written has a maximum depth, which is also that of readers.
TEST_F(ClassObjectsTest, WalksThroughChainsToTheirEnd)
{
    for (const bool inVariants : {false, true}) {
        SCOPED_TRACE(inVariants);
        const TDR rest = inVariants ? GetJqVariantTD() : TDR(TDRUDClassInst::ConstructUltBaseClass());
        const TDR link = TDRCluster(TDWCluster("data") << TDWInt32("x") << rest);
        const char* const name = inVariants ? "V.jqclass" : "A.jqclass";
        TestDatum values(link);
        ClassFile(name, link, values.Data()).Write();
        OMUDClass* const cls = Load(name);
        ASSERT_TRUE(cls);
        const EngineThread withSmallStack([&] {
            const Chains chains(cls, inVariants);
            const TDR& type = cls->GetInstanceType();
            // A direct chain of 3000 is too deep to be written, which is why kArgErr is expected
            // below for both the flat and the XML form. The 30 in variants stay within the limit
            // and must succeed.
            const int32_t length = inVariants ? 30 : 3000;
            // The second chain has 1 instead of 0 in its innermost object and is otherwise the
            // same. So the two are unequal, and the first one is the smaller.
            UDClassInstPtr list = chains.Make(length), other = chains.Make(length, 1), copy;
            EXPECT_EQ(UDClassInstPtr::Copy(list, &copy, nullptr), kNoErr);
            EXPECT_FALSE(UDClassInstPtr::NotEqual(list, copy));
            EXPECT_TRUE(UDClassInstPtr::NotEqual(list, other));
            EXPECT_LT(CompareDataTDR(type, &list, &other, 0, 0), 0);
            int32_t handles = 0, bytes = 0;
            CompleteDataSize(&list, sizeof list, type, &handles, &bytes);
            // Each object has at least 8 bytes, its number and the rest, so a direct chain must
            // exceed 3000 * 8 = 24000. For variants only the outermost object is expected to be
            // included.
            EXPECT_GT(bytes, (inVariants ? 1 : length) * 8);
            EXPECT_EQ(CountClassValues(cls, type, &list), length);

            std::string flat;
            EXPECT_EQ(chains.Write(list, &flat), inVariants ? kNoErr : kArgErr);
            LStrHandle text = nullptr;
            EXPECT_EQ(FlattenJQXML(&text, type, &list), inVariants ? kNoErr : kArgErr);
            DSDisposeHandle(text);
            // This chain is short enough to be written in both forms. The bytes are read and
            // written again, and comparing the two results covers all levels at once.
            UDClassInstPtr written = chains.Make(30), read;
            ASSERT_EQ(chains.Write(written, &flat), kNoErr);
            EXPECT_EQ(chains.Read(flat, &read), kNoErr);
            std::string again;
            EXPECT_EQ(chains.Write(read, &again), kNoErr);
            EXPECT_EQ(again, flat) << inVariants;
            for (UDClassInstPtr* const each : {&list, &other, &copy, &written, &read})
                (void)each->Deflate(false);
        });
    }
}

// Copying a value needs the class's control, which may be unloaded with its library at the same time.
TEST_F(ClassObjectsTest, CopiesValuesWhileTheirClassIsUnloaded)
{
    Write("A.jqclass", "", {"x"}, {5});
    for (int32_t round = 0; round < 10; round++) {
        OMUDClass* const cls = Load("A.jqclass");
        ASSERT_TRUE(cls);
        UDClassInstPtr value;
        value.PointToDefaultDefault(cls);
        ASSERT_EQ(value.SeparateFromDefaultDefault(), kNoErr);
        std::atomic<int32_t> copies = 0;
        std::atomic<bool> isOver = false;
        std::thread reader([&] {
            while (!isOver) {
                UDClassInstPtr copy;
                EXPECT_EQ(UDClassInstPtr::Copy(value, &copy, nullptr), kNoErr);
                (void)copy.Deflate(false);
                copies++;
            }
        });
        // Waits for the first copy, so that the thread is surely at work when the library is
        // removed.
        while (!copies)
            std::this_thread::yield();
        Remove(cls->GetLibrary());
        // Set only after the removal, so copies are made before, during and after it. The thread
        // uses the value until it has ended, so it is joined before the value is released.
        isOver = true;
        reader.join();
        (void)value.Deflate(false);
        (void)m_main.RunPosted();
    }
}

TEST_F(ClassObjectsTest, OpensPrivateDataByItsPlace)
{
    Write("A.jqclass", "", {"x"}, {5});
    // Tells whether the control was found in the expected place. A source that was opened is
    // closed in any case, and closing it must succeed.
    const auto opens = [&](const char* path) {
        const PathRef place(path, PathRef::kStringUnix);
        LoadInstrumentSource* source = nullptr;
        const LoadState::LocaterResult result = OpenKQSourceForIdentity(LinkIdentity::LinkIdentityFromPath(&place, m_context), &source);
        EXPECT_TRUE(!source || !source->Close(nullptr));
        return source && result == LoadState::kFoundWhereExpected;
    };
    EXPECT_TRUE(opens("/c/A.jqclass/A.ctl")) << testing::PrintToString(m_lines.Take());
    // This has to be checked before the class is loaded on purpose below. Opening the control is
    // then tried again with the class in memory.
    EXPECT_EQ(OMUDClassMgr::MMgr->ClassAt(1), nullptr) << "a class that was only loaded to open its control must be unloaded";
    ASSERT_TRUE(Load("A.jqclass"));
    EXPECT_TRUE(opens("/c/A.jqclass/A.ctl")) << testing::PrintToString(m_lines.Take());
    ClassFile empty("Empty.jqclass");
    // A class file without the bytes of its control can't provide one, so opening it must fail.
    empty.image.clear();
    empty.Write();
    EXPECT_FALSE(opens("/c/Empty.jqclass/Empty.ctl"));
}

}  // namespace

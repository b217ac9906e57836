// Data of classes that are kept while the classes themselves are replaced.
#include "classes/data/ClassMutation.h"
#include "classes/library/ReplaceClassData.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "data/space/FlatBuffer.h"
#include "data/space/FlatString.h"
#include "engine/support/OrderedPrograms.h"
#include "libraries/JQLibrary.h"
#include "libraries/LibraryLoader.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include "server/refs/ClassByPath.h"
#include "support/ClassFiles.h"
#include "support/FailingMemory.h"

class KeptClassData : public RunningEngine {};

TEST_F(KeptClassData, ThatAreDroppedAreNamedToTheUser)
{
    InstallTexts();
    SetMeaningsOfClassFiles();
    ClassFile("Pump.jqclass", TDRCluster(TDWCluster("data") << TDWInt32("speed"))).Write();
    const PathRef path("/c/Pump.jqclass", PathRef::kStringUnix);
    const LinkIdentity identity(QualifiedName("Pump.jqclass"), GetMyComputerJQContext(), &path);
    MgErr err = kNoErr;
    LinkObj* library = nullptr;
    {
        // The load state lives only in this block, so loading is over before the class is used.
        LoadState load(identity, LoadStateFlags::kNoDialog | LoadStateFlags::kNoSearch);
        library = LoadLibraryForRef(&err, identity, &load);
    }
    ASSERT_TRUE(library) << err << Lines();
    OMUDClass* const pump = static_cast<UDClassLibrary*>(library)->GetClass();
    // Builds the history that is dropped below. Without it there would be nothing to name to the
    // user.
    ASSERT_EQ(EnsureCurrentMutationHistory(pump), kNoErr);
    // Discards the lines written so far, so that the message found below must come from the failed
    // step.
    m_lines.Take();
    {
        // Memory fails only inside this block. The checks after it need memory again.
        const FailingAllocation failing(0);
        ApplyClassMutationHistory(pump, pump);
    }
    // When the history can't be applied it has to go, rather than stay half done. The user learns
    // of it from the message with the name of the class.
    EXPECT_FALSE(pump->HistoryCache().Get());
    EXPECT_NE(Lines().find("The data of the class Pump.jqclass that are kept"), std::string::npos) << Lines();
    (void)library->MarkAndPurge(0, 1);
}

// A program has data of a class that isn't loaded, and keeps them from run to run.
class DataFromBeforeTheirClass : public OrderedPrograms {
protected:
    static constexpr const char* kPump = "/c/Pump.jqclass";

    void SetUp() override
    {
        OrderedPrograms::SetUp();
        SetMeaningsOfClassFiles();
        ClassFile("Pump.jqclass", TDRCluster(TDWCluster("data") << TDWInt32("speed"))).Write();
    }
    // Loads the class if necessary. The value keeps it loaded until it is deflated, so a test has
    // to hand it to LetGo.
    UDClassInstPtr Take()
    {
        const PathRef path(kPump, PathRef::kStringUnix);
        UDClassInstPtr pump;
        EXPECT_EQ(JQClassDefaultInstanceFromPath(&path, GetMyComputerJQContext()->GetImportedHandle(), 0, &pump), kNoErr) << Lines();
        return pump;
    }
    // Releases the pump, and waits until its class has been unloaded, too.
    static void LetGo(UDClassInstPtr pump)
    {
        const LinkIdentity identity(QualifiedName("Pump.jqclass"), GetMyComputerJQContext(), nullptr);
        // The caller's own copy must not be used after this, as the value may be gone. The wait
        // below would not end if anything else still held the class.
        pump.Deflate(true);
        Await("the class goes", [&] { return !LinkObjFindByName(identity, JQLibrary::kType); });
    }
    // Returns a flattened variant that holds a pump.
    AutoDSHandle<LStrHandle> Stored()
    {
        const UDClassInstPtr pump = Take();
        AutoDSHandle<LStrHandle> text;
        {
            // The variant lives in a block of its own because what it contains could keep the
            // class loaded, and LetGo would then wait in vain.
            JqVariant variant;
            const JqVariant* const datum = &variant;
            EXPECT_EQ(variant.SetContents(&pump, pump.GetClass()->GetInstanceType()), kNoErr);
            EXPECT_EQ(FlattenInLStrCore(text.Slot(), GetJqVariantTD(), &datum, kFlatDataVersion, 0, GetNonSwappingEndianizer()), kNoErr);
        }
        LetGo(pump);
        return text;
    }
    // The order only asks the program to end, so the unit has to be awaited before it can be
    // started again or removed.
    void End()
    {
        m_program.Give(orders::kEnd);
        Await("end", [this] { return !IsActive(m_program.unit); });
    }
    // Looks into the variant that the program keeps between its runs. It must hold an object of a
    // class, since the contents are read as one without a check.
    const OMUDClass* ClassOfKept() const
    {
        const JqVariant* const kept = *static_cast<JqVariant**>(m_program.box.kept[orders::kVariant]);
        return static_cast<const UDClassInstPtr*>(kept->GetData())->GetClass();
    }

    OrderedProgram m_program;
};

TEST_F(DataFromBeforeTheirClass, AreItsValuesAlsoWhenItComesASecondTime)
{
    const AutoDSHandle<LStrHandle> stored = Stored();
    // Stored has already waited until the class was unloaded, so the program starts without it.
    LoadProgram(m_program, 0);
    StartProgram(m_program);
    // The data arrive as if from another machine, while the program waits for an order.
    MgErr err = kNoErr;
    // Writes straight into the variant kept by the program. The class can't be found, so a
    // placeholder must take its place and carry the data.
    UnflattenDataFromBuffer((*stored.Get())->str, uint32_t((*stored.Get())->cnt), GetJqVariantTD(), m_program.box.kept[orders::kVariant], GetMyComputerJQContext(),
                            &err, kFlatDataVersion, GetNonSwappingEndianizer(), 0);
    ASSERT_EQ(err, kNoErr);
    ASSERT_TRUE(ClassOfKept() && ClassOfKept()->IsPlaceholder());
    // The class comes for the first time and goes again while the program still holds its data.
    LetGo(Take());
    End();
    // This run gets no new data. It has to carry over what was kept from the first one.
    StartProgram(m_program);
    End();

    // Now the class comes a second time, and the kept data must belong to the real class instead
    // of the placeholder.
    const UDClassInstPtr pump = Take();
    EXPECT_EQ(ClassOfKept(), pump.GetClass());
    // The unit goes first, since its kept data are objects of the class and LetGo would wait for
    // them.
    RemoveUnit(m_program.unit);
    LetGo(pump);
}

// The parameters of simulations.
#include "loading/KQRF.h"
#include "loading/LoadSources.h"
#include "support/MemResFile.h"
#include "support/TestApp.h"
#include "text/streams/OutputBuf.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "units/KQKinds.h"
#include "units/UnitsFixture.h"

namespace {

// Resources of this type hold what Load reads into a unit; the id handed to Load picks one of them
// by its number.
constexpr QuadChar kParameters = MakeQuadChar("SBSP");

// Writes a variant that holds the number in the form in which the resource stores it. The result
// is built with the handle's size, so zero bytes among the data don't end the string early.
std::string Flattened(int32_t number)
{
    JqVariant value;
    EXPECT_EQ(value.SetContents(&number, GetiL()), kNoErr);
    const JqVariant* datum = &value;
    HandleOutputBuf buffer(0);
    JQDataWriter writer(&buffer, GetPersistTDDataCurrentVersion()->version, GetNonSwappingEndianizer());
    writer.WriteData(GetJqVariantTD(), &datum, 1);
    EXPECT_EQ(writer.GetError(), kNoErr);
    const UHandle bytes = buffer.GetHandle(false);
    return std::string(reinterpret_cast<char*>(*bytes), DSGetHandleSize(bytes));
}

}  // namespace

class SubSystemTest : public UnitsTest {
protected:
    // Opens a new source on the same file for each call, so a unit can be loaded several times
    // with different ids. Failures while opening are reported here; the returned error is that of
    // LoadClassSpecificResources alone.
    MgErr Load(SubSystemKQ* unit, int32_t id)
    {
        KQRF files;
        int32_t refnum = m_file.Refnum();
        EXPECT_EQ(files.Attach(&refnum, 0x10008000, nullptr), kNoErr);
        LoadInstrumentSource* source = nullptr;
        EXPECT_EQ(OpenKQSourceFromResFileState(&source, &files), kNoErr);
        const MgErr err = unit->LoadClassSpecificResources(source, id);
        source->Clear();
        source->Close(nullptr);
        return err;
    }

    // As a member declared before m_file, it starts the resource manager before the file is made
    // and stops it after the file is gone.
    struct Resources {
        Resources() { EXPECT_EQ(ResourceManagerService()->Init(), kNoErr); }
        ~Resources() { EXPECT_EQ(ResourceManagerService()->Uninit(), kNoErr); }
    };
    TestApp m_app;
    Resources m_resources;
    MemResFile m_file;
};

TEST_F(SubSystemTest, ReadsItsParameters)
{
    m_file.Add(kParameters, Flattened(42), 1);
    // These two bytes don't come from Flattened, and number 3 isn't added at all. Both loads must
    // still succeed.
    m_file.Add(kParameters, "\1\2", 2);
    SubSystemKQ unit(Named({"Plant"}));
    EXPECT_EQ(Load(&unit, 1), kNoErr);
    int32_t value = 0;
    ASSERT_TRUE(*unit.SimParamsPtr());
    EXPECT_EQ((*unit.SimParamsPtr())->GetContents(&value, GetiL()), kNoErr);
    EXPECT_EQ(value, 42);
    // The copy is made while the unit holds 42, and lives on while the unit's parameters are
    // replaced. Both are destroyed at the end, so they must not dispose of the same variant.
    const SubSystemKQ copy(unit, Named({"Copy"}));
    EXPECT_EQ(Load(&unit, 2), kNoErr) << "a simulation without parameters must still load";
    EXPECT_EQ(Load(&unit, 3), kNoErr);
    EXPECT_EQ(*unit.SimParamsPtr(), nullptr);
}

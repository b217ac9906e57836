// A unit whose library can't be loaded can't run, and says what is wrong with which library.
#include "engine/support/RunningEngine.h"
#include "linker/graph/LoadState.h"
#include "loading/OpenInstrument.h"
#include "support/ClassFiles.h"
#include <fstream>

namespace {

// Each case writes a library file with some version, or none at all, and then loads a unit that
// needs this library. The unit must open without an error, while the load state collects one
// problem that names the library and the reason.
struct LibraryCase {
    const char* name;
    const char* version;  // of its file; null: there is none
    const char* reason;
};
// GoogleTest finds this function by the type of its argument and prints the name instead of the
// bytes of the struct.
void PrintTo(const LibraryCase& c, std::ostream* out) { *out << c.name; }

class LibrariesThatLack : public RunningEngine, public testing::WithParamInterface<LibraryCase> {
protected:
    void SetUp() override
    {
        RunningEngine::SetUp();
        SetMeaningsOfClassFiles();
    }
    static void PutLibrary(const char* version)
    {
        std::ofstream(std::string(RootFolder()) + "/c/Crane.jqlib")
            << "<?xml version='1.0' encoding='UTF-8'?><Library JQVersion='" << version << "'>"
            << ClassFile::Item("holds.kq", "KQ", "", "../holds.kq") << ClassFile::Item("gantry.kq", "KQ", "", "../gantry.kq") << "</Library>";
    }
};

}  // namespace

TEST_P(LibrariesThatLack, AreNamedByTheirUnits)
{
    for (const char* unit : {"holds.kq", "gantry.kq"})
        Place(unit);
    // Both units are in place in any case, so what differs between the cases is the library file
    // alone.
    if (GetParam().version)
        PutLibrary(GetParam().version);
    const PathRef path("/c/gantry.kq", PathRef::kStringUnix);
    // The load state has to exist before the unit is opened, since it is what collects the
    // problems.
    LoadState load(LinkIdentity::LinkIdentityFromPath(&path, GetMyComputerJQContext()), LoadStateFlags::kNoDialog);
    Gexon* unit = nullptr;
    ASSERT_EQ(OpenInstrument(GetMyComputerJQContext(), &path, &unit, LoadStateFlags::kForceRun), kNoErr) << Lines();
    // Two units were placed, but the missing library may be reported only once.
    ASSERT_EQ(load.problems.size(), 1u) << testing::PrintToString(load.problems);
    EXPECT_NE(load.problems[0].find(std::string("needs the library Crane.jqlib, which ") + GetParam().reason), std::string::npos) << load.problems[0];
    EXPECT_EQ(load.problems[0].find("compiled again"), std::string::npos) << load.problems[0];
    RemoveUnit(unit);
}

// The version of the damaged library is a single quote. It ends the attribute early and leaves a
// stray quote in the tag, so the file is no longer well-formed XML.
INSTANTIATE_TEST_SUITE_P(All, LibrariesThatLack,
                         testing::Values(LibraryCase{"Missing", nullptr, "was not found"}, LibraryCase{"Older", "09008000", "an older version saved"},
                                         LibraryCase{"Newer", "12008000", "a newer version saved"}, LibraryCase{"Damaged", "'", "can't be loaded"}),
                         [](const auto& info) { return info.param.name; });

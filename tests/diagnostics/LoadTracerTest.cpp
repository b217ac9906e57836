#include "diagnostics/LoadTracer.h"
#include "support/SettingsServices.h"
#include <fstream>
#include <gmock/gmock.h>

static std::string Trace()
{
    std::ifstream file(RootFolder() + "/c/tmp/LoadTrace.txt");
    return {std::istreambuf_iterator<char>(file), {}};
}

static void LoadOnce(const std::string& settings)
{
    SettingsServices services(settings);
    ASSERT_EQ(GetLoadTracerService()->Init(), kNoErr);
    gLoadTracer.Trace("StartLoad", "main.kq");
    ASSERT_EQ(GetLoadTracerService()->Uninit(), kNoErr);
    gLoadTracer.Trace("Done Load", "main.kq");
}

TEST(LoadTracer, WritesALineForEachPhaseIfAskedTo)
{
    LoadOnce("");
    EXPECT_FALSE(std::filesystem::exists(RootFolder() + "/c/tmp/LoadTrace.txt"));
    for (int run = 0; run < 2; run++) {  // each run replaces the file
        LoadOnce("dumpLoadLog=True\n");
        EXPECT_THAT(Trace(), testing::MatchesRegex("File:\tmain.kq\tPhase:\tStartLoad\tTimestamp:\t[0-9]+\n"));
    }
}

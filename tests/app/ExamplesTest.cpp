// The examples as people start them: the engine as its own process, its settings naming the program.
#include "support/PrefFile.h"
#include "support/Program.h"
#include "support/TempRoot.h"
#include <gtest/gtest.h>

namespace fs = std::filesystem;

class Examples : public testing::Test {
protected:
    void Copy(const std::string& name)
    {
        fs::copy(fs::path(EXAMPLES) / name, m_root.HostPath() / "c" / name);
        PutPrefs("[jqrt]\ndebugging=True\nRTTarget.LaunchAppAtBoot=True\nRTTarget.ApplicationPath=/c/" + name + "/" + name + ".kq\n");
    }
    // Whether the engine says all that, in this order, and ends well when it is told to.
    void StartAndSee(std::initializer_list<const char*> lines)
    {
        Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
        for (const char* line : lines)
            ASSERT_TRUE(engine.WaitFor(line)) << line << " is missing in\n" << engine.Seen();
        EXPECT_EQ(engine.End(SIGINT), 0) << engine.Seen();
    }

    TempRoot m_root;
};

TEST_F(Examples, CountTellsEachNumber)
{
    Copy("count");
    StartAndSee({"Number 1 of 5", "Number 2 of 5", "Number 5 of 5"});
}

TEST_F(Examples, SumsComeFromUnitsSideBySide)
{
    Copy("sums");
    StartAndSee({"9. With ", "The sum of the "});  // nine lines of the unit that both share
}

TEST_F(Examples, PulseIsStoppedWhileItRuns)
{
    Copy("pulse");
    StartAndSee({"Beat 1", "Beat 2"});
}

TEST_F(Examples, AMissingUnitIsNamed)
{
    Copy("sums");
    fs::remove(m_root.HostPath() / "c/sums/evens.kq");
    StartAndSee({"needs the unit evens.kq, which was not found"});
}

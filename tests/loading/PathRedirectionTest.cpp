/*
 * Checks that PathRedirection, built for the folder /app, takes ReplacePath from the .ini files in
 * its ComponentSpecifications folder and moves a path below such a folder to the same place below
 * /app. Redirected reads the files anew for each path, so Specify has to come first.
 */
#include "loading/PathRedirection.h"
#include "support/DebugLines.h"
#include "support/SettingsServices.h"
#include "support/TempRoot.h"
#include <fstream>

class PathRedirectionTest : public testing::Test {
protected:
    PathRedirectionTest() { std::filesystem::create_directories(ComponentFolder()); }
    void Specify(const std::string& file, const std::string& folder)
    {
        std::ofstream(ComponentFolder() / file) << "[jqrt]\nReplacePath=" << folder << "\n";
    }
    static PathRef UnixPath(const std::string& text) { return PathRef(text, PathRef::kStringUnix); }
    static std::string Redirected(const std::string& path) { return PathRedirection(UnixPath("/app")).Redirect(UnixPath(path)).ToString(PathRef::kStringUnix); }

    SettingsServices m_services;

private:
    std::filesystem::path ComponentFolder() const { return m_root.HostPath() / "app/ComponentSpecifications"; }
    TempRoot m_root;
};

TEST_F(PathRedirectionTest, TheFirstFolderThatHoldsThePathApplies)
{
    Specify("a.ini", "/parts/motion");
    // The extension counts in capitals too. Had this file come first, /parts/motion/x/a.kq would
    // become /app/motion/x/a.kq.
    Specify("B.INI", "/parts");
    Specify("c.txt", "/other");
    EXPECT_EQ(Redirected("/parts/motion/x/a.kq"), "/app/x/a.kq");
    EXPECT_EQ(Redirected("/parts/vision/a.kq"), "/app/vision/a.kq");
    EXPECT_EQ(Redirected("/other/a.kq"), "/other/a.kq");
    // Whole folder names are compared, not just leading letters.
    EXPECT_EQ(Redirected("/partsbin/a.kq"), "/partsbin/a.kq");
}

TEST_F(PathRedirectionTest, TakesTenFolders)
{
    // Makes eleven files, a to k. The tenth folder still applies, while the eleventh is ignored
    // and a line is written.
    for (char file = 'a'; file < 'a' + 11; file++)
        Specify(std::string(1, file) + ".ini", std::string("/") + file);
    DebugLines lines;
    EXPECT_EQ(Redirected("/j/x"), "/app/x");
    EXPECT_EQ(Redirected("/k/x"), "/k/x");
    EXPECT_FALSE(lines.Take().empty());
}

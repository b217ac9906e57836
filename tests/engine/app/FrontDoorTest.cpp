// What people start in a checkout: ./run, and the build behind it.
#include "support/HostCommand.h"
#include "support/Places.h"
#include "support/TempRoot.h"
#include "support/TimeLimit.h"
#include <csignal>
#include <cstring>
#include <fstream>
#include <gtest/gtest.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

class FrontDoor : public testing::Test {
protected:
    // Git's hooks set these, and may run the tests. The commands here would change the checkout from which they come.
    FrontDoor()
    {
        // The environment belongs to the test process, and the commands inherit it. As this
        // happens in the constructor, it also holds for commands that a derived SetUp starts.
        for (const char* const name : {"GIT_DIR", "GIT_WORK_TREE", "GIT_INDEX_FILE"})
            unsetenv(name);
    }
    // Copies a script of the real checkout into the test's own checkout.
    void Take(const char* script)
    {
        // Neither the copy nor the stream in Put creates folders. For a script such as "run", the
        // parent is the checkout itself, so the first Take or Put of a test also creates that.
        fs::create_directories((m_checkout / script).parent_path());
        // Throws if the script is there already, so a test takes a script before it puts a changed
        // one in its place. The copy keeps the permissions, and so remains executable.
        fs::copy(fs::path(gSourceFolder) / script, m_checkout / script);
    }
    void Put(const char* file, const std::string& text)
    {
        fs::create_directories((m_checkout / file).parent_path());
        // Replaces the former text but keeps the file's permissions, so a script that was put once
        // can be rewritten by Put. The stream is closed at the end of the statement, before a
        // command can read the file.
        std::ofstream(m_checkout / file) << text;
    }
    void PutScript(const char* script, const std::string& text)
    {
        Put(script, "#!/bin/sh\nset -e\n" + text);
        // Gives rights to the owner alone. A test that starts such a script as another user has to
        // open it first.
        fs::permissions(m_checkout / script, fs::perms::owner_all);
    }

    // Takes ./run with a stand-in for the build, which copies the program's unit from the real build.
    void TakeRun(const std::string& program)
    {
        Take("run");
        fs::create_directory_symlink(fs::path(gSourceFolder) / "resources", m_checkout / "resources");
        // The loop leaves the last argument in "target", and ${target#program-} takes off the
        // prefix: for the target program-7 the unit is copied to build/test/programs/7. The option
        // -n makes ln replace a link from an earlier run instead of putting a new one into the
        // folder to which it leads.
        PutScript("tools/build", "for target; do :; done\nmkdir -p build/test/programs/${target#program-}\ncp '" + UNIT_FILES + ("/" + program + ".kq'") +
                                     " build/test/programs/${target#program-}\nln -sfn '" + gBuildFolder + "/engine' '" + gBuildFolder + "/resources' build/test\n");
        Put((program + "/" + program + ".unit").c_str(), "");
    }
    // Takes tools/build, with a small project that it can build.
    void TakeBuild(const std::string& project)
    {
        Take("tools/build");
        // Prints a folder's name and installs nothing, so no build in these tests depends on what
        // the PC has or changes it.
        PutScript("tools/setup", "echo /libraries\n");
        Put("CMakePresets.json", R"({"version": 3, "configurePresets": [{"name": "test", "generator": "Ninja", "binaryDir": "${sourceDir}/build/test"}]})");
        // NONE keeps CMake from looking for a compiler; a project that needs one has to enable the
        // language itself. As FQ_LIBRARIES is a cache entry, a value that the command line gives
        // takes precedence over this line.
        Put("CMakeLists.txt", "cmake_minimum_required(VERSION 3.24)\nproject(small NONE)\nset(FQ_LIBRARIES \"\" CACHE PATH \"\")\n" + project);
    }
    // Takes ./test, with stand-ins for its checks of the whole source.
    void TakeTest(const std::string& check = "")
    {
        Take("test");
        // The same text becomes the body of all three checks. Without a text they succeed, with
        // "exit 1" they all fail.
        for (const char* const tool : {"tools/check-layers", "tools/check-index", "tools/check-callers"})
            PutScript(tool, check);
    }

    // Starts the program until its first line, and returns that.
    std::string RunOnce(const std::string& program, const std::string& before = "") const
    {
        // The status of a pipeline is that of its last command, here head, so it is 0 even if
        // ./run refuses the program. Callers have to look at the returned line to learn what
        // happened. What "before" holds, such as a limit, applies to both sides of the pipe.
        HostCommand command(before + "'" + m_checkout.string() + "/run' '" + (m_checkout / program).string() + "' | head -n 1");
        EXPECT_EQ(command.EndByItself(), 0) << command.Seen();
        return command.Seen();
    }
    static std::string Contents(const fs::path& file)
    {
        // A file that is missing or can't be read gives an empty text, so a comparison with text
        // that isn't empty also shows that the file exists.
        std::ifstream in(file);
        return std::string(std::istreambuf_iterator<char>(in), {});
    }

    // Runs the command, whose program crashes, where core files are allowed.
    static void CrashesWithoutACoreFile(const fs::path& folder, const std::string& command)
    {
        // Raises the soft limit to the hard one, since a soft limit of 0 would suppress core files
        // whatever the program does. By exec the program takes the shell's place, and -1 tells of
        // its own death by a signal, not of a status that a shell made from it.
        HostCommand engine("cd '" + folder.string() + "' && ulimit -S -c $(ulimit -H -c) && exec " + command + " < /dev/null");
        EXPECT_EQ(engine.EndByItself(), -1) << engine.Seen();
        // A core pattern without a path puts the file into the working folder, hence the cd
        // before. This search doesn't follow links, so names in the real build, to which the
        // checkout has links, don't count.
        HostCommand left("find '" + folder.string() + "' -name '*core*'");
        EXPECT_EQ(left.EndByItself(), 0);
        EXPECT_EQ(left.Seen(), "");
    }

    // Has to stand before m_checkout, whose initial value is made from it: members are initialized
    // in the order of their declaration. The checkout is a folder inside it, so tests have room
    // beside the checkout, for example for a copy or a repository around it.
    TempRoot m_root;
    const fs::path m_checkout = m_root.HostPath() / "checkout";
    // Ends in a space and is empty for an ordinary user, so it can precede a command in both
    // cases.
    const std::string m_asNobody = geteuid() ? "" : "setpriv --reuid=65534 --regid=65534 --clear-groups ";  // root may write everywhere
};

TEST_F(FrontDoor, RunShowsWhatAProgramSays)
{
    TakeRun("pump-2.0");
    // The shell prints its process number and then becomes ./run by exec, which keeps the number.
    // So the signal below reaches ./run itself.
    HostCommand run("echo $$; exec '" + m_checkout.string() + "/run' '" + m_checkout.string() + "/pump-2.0'");
    ASSERT_TRUE(run.WaitFor("\n"));
    // The number is the first line of the output, and stoi stops at the line feed behind it.
    const pid_t id = std::stoi(run.Seen());
    ASSERT_TRUE(run.WaitFor("pumping")) << run.Seen();
    ASSERT_TRUE(run.WaitFor("pump-2.0.kq has ended")) << run.Seen();
    kill(id, SIGINT);
    EXPECT_EQ(run.EndByItself(), 0) << run.Seen();
}

// Another run must keep logs, calibrations and settings that the program has written, and remove files that the build no longer has.
TEST_F(FrontDoor, RunKeepsWhatTheProgramHasWritten)
{
    TakeRun("pump-2.0");
    Put("pump-2.0/log.csv", "time;level\n");
    Put("pump-2.0/limit.txt", "5\n");
    // Creates the program's disk below build/run. What follows changes that disk and the program's
    // folder, and the second run has to bring both together.
    RunOnce("pump-2.0");
    const fs::path target = m_checkout / "build/run/pump-2.0/c", own = target / "pump-2.0", texts = target / "fq-rt/system";
    ASSERT_EQ(Contents(own / "log.csv"), "time;level\n");
    std::ofstream(texts / "errors/English/quormex.err") << "own";
    std::ofstream(texts / "rtapp.rsc") << "of an older build";
    // Both texts now differ from the engine's, and the dates decide. The changed quormex.err has
    // the present time, so it counts as somebody's work and stays. rtapp.rsc gets a date one hour
    // before the engine's file, as a copy from an older build has, and has to be replaced.
    fs::last_write_time(texts / "rtapp.rsc", fs::last_write_time(ENGINE_TEXTS) - std::chrono::hours(1));
    std::ofstream(own / "log.csv", std::ios::app) << "12:00;7\n";
    std::ofstream(target / "fq-rt.ini", std::ios::app) << "server.tcp.port=3399\n";
    Put("pump-2.0/limit.txt", "6\n");
    for (const fs::path& built : fs::directory_iterator(m_checkout / "build/test/programs"))
        std::ofstream(built / "deleted.kq") << "of an older build";
    RunOnce("pump-2.0");
    EXPECT_EQ(Contents(own / "log.csv"), "time;level\n12:00;7\n");
    EXPECT_EQ(Contents(own / "limit.txt"), "6\n");
    EXPECT_NE(Contents(target / "fq-rt.ini").find("server.tcp.port=3399"), std::string::npos);
    EXPECT_TRUE(fs::exists(own / "pump-2.0.kq"));
    EXPECT_FALSE(fs::exists(own / "deleted.kq"));
    EXPECT_EQ(Contents(texts / "errors/English/quormex.err"), "own");
    // The older text was short, so the equal size shows that the engine's file has replaced it.
    EXPECT_EQ(fs::file_size(texts / "rtapp.rsc"), fs::file_size(ENGINE_TEXTS));
}

// An archive, a colleague's copy and a backup bring files with the dates that they had there.
TEST_F(FrontDoor, RunBuildsChangedFilesWithOlderDates)
{
    TakeRun("pump-2.0");
    fs::create_directory_symlink(".", m_checkout / "pump-2.0/self");  // a search for files reports an error then
    const fs::path copied = m_checkout / "build/run/pump-2.0/c/pump-2.0/pump-2.0.kq";
    // The first header lies in the program's folder, where a search would find it. The second lies
    // outside and is known only from the list of dependencies, where the space in its path is
    // written with a backslash.
    for (const char* const header : {"pump-2.0/parts/unit.h", "common parts/unit.h"}) {
        const fs::path unit = m_checkout / header;
        // This stand-in for the build goes by dates, as the real one does, and lists headers as the compiler does. The header names the unit that it takes.
        PutScript("tools/build", "for target; do :; done\nkq=build/test/programs/${target#program-}/pump-2.0.kq\nunit='" + unit.string() + "'\n"
                                 "if [ -e $kq ] && [ ! \"$unit\" -nt $kq ]; then exit; fi\nsleep 0.2\nmkdir -p ${kq%/*}\ncp '" + UNIT_FILES + "/'$(cat \"$unit\").kq $kq.new\nmv $kq.new $kq\n"
                                 "printf 'pump.code: \\\\\\n pump.c \\\\\\n %s\\n' \"$(echo \"$unit\" | sed 's/ /\\\\ /g')\" > ${kq%/*}/pump.o.d\n"
                                 "ln -sfn '" + gBuildFolder + "/engine' '" + gBuildFolder + "/resources' build/test\n");
        Put(header, "hello");
        RunOnce("pump-2.0");
        // There is one program and therefore one folder, whose name ./run has chosen.
        const fs::path built = fs::directory_iterator(m_checkout / "build/test/programs")->path() / "pump-2.0.kq";
        for (const auto& [name, age] : {std::pair("pump-2.0", std::chrono::milliseconds(3'600'000)), std::pair("hello", std::chrono::milliseconds(100))}) {
            const fs::file_time_type last = fs::last_write_time(built);
            Put(header, name);
            fs::last_write_time(unit, last - age);  // the second one was saved while the first was built
            RunOnce("pump-2.0");
            // EXPECT_EQ would print both units, which are binary, if they differed.
            EXPECT_TRUE(Contents(copied) == Contents(fs::path(UNIT_FILES) / (std::string(name) + ".kq"))) << header << ": " << name;
        }
    }
}

// Otherwise the unit has the new description and the code for the former one, and could crash the engine.
TEST_F(FrontDoor, RunBuildsAgainIfADescriptionChangesMeanwhile)
{
    TakeRun("pump-2.0");
    const std::string build = Contents(m_checkout / "tools/build");
    // Each build adds a line to "builds". The first one also fills the empty description, as if
    // somebody saved it during the build.
    Put("tools/build", build + "echo built >> builds\n[ -s pump-2.0/pump-2.0.unit ] || echo '# changed' > pump-2.0/pump-2.0.unit\n");
    // In the first run the description changes under the first build, so a second one has to
    // follow: two lines. It isn't empty any more then, and the second run adds just one line,
    // which makes three.
    for (const char* const builds : {"built\nbuilt\n", "built\nbuilt\nbuilt\n"}) {
        RunOnce("pump-2.0");
        EXPECT_EQ(Contents(m_checkout / "builds"), builds);
    }
}

TEST_F(FrontDoor, TheProgramFindsWhatItsFolderHasAndNoMore)
{
    TakeRun("pump-2.0");
    const fs::path own = m_checkout / "build/run/pump-2.0/c/pump-2.0", folder = m_checkout / "pump-2.0";
    // One name has a space and a line feed, on which a script that reads names line by line would
    // fail. The others are for the second run, which finds them deleted, written by the program or
    // replaced by something of another kind.
    const char* const files[] = {"oat.txt", "recipes/light/pils no.\n1.txt", "recipes/log.csv", "old/a.txt", "moved/a.txt"};
    for (const char* const file : files)
        Put((std::string("pump-2.0/") + file).c_str(), "1");
    Put("pump-2.0/.git/config", "");
    Put("common.txt", "2");
    // A link to a file is followed, and the program gets the contents. The link to a folder below
    // must not be followed: it leads to build, where the program's own disk lies, so the copy
    // would contain itself.
    fs::create_symlink("../common.txt", folder / "common.txt");
    fs::create_directory_symlink(m_checkout / "build", folder / "build");  // has the copies
    fs::create_directory(folder / "results");
    RunOnce("pump-2.0");
    for (const char* const file : files)
        EXPECT_EQ(Contents(own / file), "1") << file;
    EXPECT_EQ(Contents(own / "common.txt"), "2");
    EXPECT_TRUE(fs::is_directory(own / "results"));
    EXPECT_FALSE(fs::exists(own / ".git") || fs::exists(own / "build"));

    // From here on these two files are the program's. The first came from the folder and was
    // overwritten, the second exists only on the disk.
    std::ofstream(own / "recipes/log.csv") << "of the program";
    std::ofstream(own / "results/1.csv") << "of the program";
    // The copies of these have to go as well, except for what the program has written:
    // recipes/light disappears, but recipes/log.csv and results/1.csv stay although their folders
    // are gone from the source.
    for (const char* const removed : {"oat.txt", "recipes", "old", "results"})
        fs::remove_all(folder / removed);
    // The disk still has a folder of this name, which has to make way for the file.
    Put("pump-2.0/old", "now a file");
    // The same name now stands for a link instead of a folder, so the copy from the first run has
    // to disappear, too.
    fs::rename(folder / "moved", m_checkout / "moved");
    fs::create_directory_symlink("../moved", folder / "moved");
    RunOnce("pump-2.0");
    EXPECT_FALSE(fs::exists(own / "oat.txt") || fs::exists(own / "recipes/light"));
    EXPECT_FALSE(fs::exists(own / "moved")) << "linked folders aren't copied, since they may be large, or contain the program's disk";
    EXPECT_EQ(Contents(own / "old"), "now a file");
    EXPECT_EQ(Contents(own / "recipes/log.csv") + Contents(own / "results/1.csv"), "of the programof the program");
}

// The checkout can lie in the program's folder.
TEST_F(FrontDoor, RunDoesNotCopyTheCheckoutIntoItself)
{
    TakeRun("pump-2.0");
    const fs::path program = m_root.HostPath() / "pump-2.0";
    fs::create_directory(program);
    fs::rename(m_checkout, program / "engine");
    std::ofstream(program / "pump-2.0.unit") << "";
    HostCommand command("'" + program.string() + "/engine/run' '" + program.string() + "' | head -n 1; ls '" + program.string() + "/engine/build/run/pump-2.0/c/pump-2.0'");
    EXPECT_EQ(command.EndByItself(), 0);
    // The first line is what ./run printed, and the rest is the listing. It must have the unit
    // alone: neither the folder "engine", in which the checkout lies, nor the description.
    EXPECT_TRUE(command.Seen().ends_with("/c/tmp\npump-2.0.kq\n")) << command.Seen();
}

// The program would work with half a file from then on, since ./run takes that for the program's own work.
TEST_F(FrontDoor, RunKeepsNoHalfOfAFileOnAFullDisk)
{
    TakeRun("pump-2.0");
    // The names of the disk's parts, of which the program's file is copied from its folder, while
    // the settings are made for the engine.
    const fs::path disk = m_checkout / "build/run/pump-2.0", own = disk / "c/pump-2.0/levels.csv", settings = disk / "c/fq-rt.ini";
    // Both texts have the same length but differ in each byte. In the second round a whole former
    // copy is there already and has to be replaced, and no mixture of both may remain.
    for (const char level : {'1', '2'}) {
        const std::string levels(20'000, level);
        Put("pump-2.0/levels.csv", levels);
        // A block has 512 or 1,024 bytes, depending on the shell. So 6 blocks are at most 6,144
        // bytes, too few for the file's 20,000, and 50 are at least 25,600, which is enough. As
        // XFSZ is ignored, also by the processes started from there, writing beyond the limit
        // fails with an error, as on a full disk, instead of ending the process.
        for (const char* const blocks : {"6", "50", "unlimited"})  // enough for the program; for its file, but not for the engine's texts; for all
            EXPECT_EQ(RunOnce("pump-2.0", "trap '' XFSZ; ulimit -f " + std::string(blocks) + "; ").find("has changed"), std::string::npos) << blocks;
        EXPECT_EQ(Contents(own), levels);
        // All files are in place after the run without a limit. The small limit returns to show
        // that an unchanged file isn't written again.
        EXPECT_NE(RunOnce("pump-2.0", "trap '' XFSZ; ulimit -f 6; ").find("runs until Ctrl-C"), std::string::npos) << "there is nothing to copy";
        EXPECT_EQ(fs::file_size(disk / "c/fq-rt/system/errors/English/quormex.err"), fs::file_size(ERROR_TEXTS "/English/quormex.err"));
        EXPECT_NE(Contents(settings).find("RTTarget.TcpAccess"), std::string::npos);
        std::ofstream(settings) << "";  // as an interrupted copy by an older ./run
    }
    // A copy that failed must not leave its temporary file behind, under whatever name contains
    // "new".
    HostCommand left("find '" + disk.string() + "' -name '*new*'");
    EXPECT_EQ(left.EndByItself(), 0);
    EXPECT_EQ(left.Seen(), "");
}

TEST_F(FrontDoor, RunLeavesNoCoreFileAfterACrash)
{
    TakeRun("crashes");
    // Lies on the program's disk before the first run, not in the program's folder.
    Put("build/run/crashes/c/crash.txt", "writes");
    CrashesWithoutACoreFile(m_checkout, "./run crashes");
}

// The shell ignores a Ctrl-C if the command for which it waits ends normally all the same.
TEST_F(FrontDoor, RunEndsAtCtrlCAlsoBeforeTheEngineStarts)
{
    TakeRun("pump-2.0");
    // Takes the place of mkdir for the one call that makes the engine's folder for texts. There it
    // ignores the interrupt, tells the test that it has begun and waits, and then ends normally
    // with the real mkdir. That is the case in which a waiting shell would go on.
    PutScript("bin/mkdir", "case $* in *fq-rt/system*) trap '' INT; touch '" + (m_checkout / "begun").string() + "'; until [ -e '" + (m_checkout / "go").string() +
                               "' ]; do sleep 0.1; done ;; esac\nexec /bin/mkdir \"$@\"\n");
    // The tests may have been started with the interrupt ignored, which a shell passes on and
    // can't undo by itself, so env sets it back to its default.
    HostCommand run("PATH='" + m_checkout.string() + "/bin':$PATH exec env --default-signal=INT bash -c \"'" +
                    m_checkout.string() + "/run' '" + m_checkout.string() + "/pump-2.0'; echo goes on\"");
    // LongWait limits the wait. If the file doesn't come in time, the test goes on, and its later
    // checks fail instead of the test hanging.
    for (LongWait wait; !fs::exists(m_checkout / "begun") && wait.GoesOn();)
        usleep(1000);
    // A negative number means the whole process group, as with a Ctrl-C on a terminal. The file
    // "go" may come only after it, or mkdir could be over before the interrupt arrives.
    kill(-run.Id(), SIGINT);
    Put("go", "");
    ASSERT_FALSE(run.WaitFor("pumping")) << run.Seen();
    EXPECT_EQ(run.Seen().find("goes on"), std::string::npos) << "a script that starts several programs has to end, too";
}

// The package can be in the other lists.
TEST_F(FrontDoor, SetupInstallsAPackageAlthoughAListIsOutOfOrder)
{
    Take("tools/setup");
    PutScript("bin/sudo", "exec \"$@\"\n");
    // Reports each package as installed except ccache, so there is exactly one to install.
    PutScript("bin/dpkg-query", "case $* in *ccache) exit 1 ;; esac\necho install ok installed\n");
    for (const int status : {0, 100}) {
        fs::remove(m_checkout / "updated");
        // An update always reports 100 here, as with one bad list, but leaves its mark. An
        // installation then ends with the round's status: with 0 the set-up has to succeed despite
        // the update, with 100 it has to fail. An installation without --no-remove leaves the file
        // "removed".
        PutScript("bin/apt-get", "case $* in *\\ install\\ *--no-remove\\ *) ;; *\\ install\\ *) touch removed ;; esac\n"
                                 "case $* in --version) ;; update) touch updated; exit 100 ;; *) [ -e updated ] || exit 100; exit " + std::to_string(status) + " ;; esac\n");
        // Takes the line that names the folder for libraries out of the script itself and marks
        // that folder as complete, so the set-up doesn't build them. With XDG_CACHE_HOME in the
        // checkout, the user's own cache isn't touched.
        HostCommand setup("cd '" + m_checkout.string() + "' && export PATH=\"$PWD/bin:$PATH\" XDG_CACHE_HOME=\"$PWD\" && eval \"$(grep ^libraries= tools/setup)\" && "
                          "mkdir -p \"$libraries\" && touch \"$libraries/complete\" && exec tools/setup");
        EXPECT_EQ(setup.EndByItself(), status) << setup.Seen();
        EXPECT_FALSE(fs::exists(m_checkout / "removed")) << "the user may need the packages that exclude these";
        // Compares two truth values: the hint to the log has to be the end of the output if the
        // set-up fails, and must not be if it succeeds.
        EXPECT_EQ(setup.Seen().ends_with("The set-up has failed. All that it said is in " + (m_checkout / "build/setup.log\n").string()), status != 0) << setup.Seen();
    }
}

// The user may have settings for the PC's own compiler, no name, as in a container, and a folder for temporary files where no program can start.
TEST_F(FrontDoor, SetupConfiguresTheLibrariesOnOddPCs)
{
    Take("tools/setup");
    PutScript("bin/dpkg-query", "echo install ok installed\n");
    // For "-un" the condition is false and nothing follows it, so the script ends with 1, as id
    // does for a user without a name. Other calls go to the real tool.
    PutScript("bin/id", "[ \"$1\" != -un ] && exec /usr/bin/id \"$@\"\n");
    PutScript("bin/apt-cache", "echo Version: 1\n");
    // "Downloading" a source makes a folder with a configure script that prints what it got from
    // the environment and fails. For a last argument of lib=1 the folder is lib-1. The script
    // isn't executable, so it can start only through a shell, as in a folder where no program can
    // start.
    PutScript("bin/apt-get", "case $* in *indextargets*) echo deb-src http://localhost/debian/ stable main ;; *\\ source\\ *)\n"
                             "    package=${*##* }\n    mkdir \"${package%=*}-1\"\n"
                             "    echo 'echo \"configures for $CHOST$CC$CXX$LDFLAGS\" >&2; exit 1' > \"${package%=*}-1/configure\" ;;\nesac\n");
    HostCommand setup("cd '" + m_checkout.string() + "' && PATH=\"$PWD/bin:$PATH\" XDG_CACHE_HOME=$PWD CC=gcc CXX=g++ LDFLAGS=-s tools/setup");
    EXPECT_EQ(setup.EndByItself(), 1);
    // The line has the target's name and nothing behind it, so CC, CXX and LDFLAGS of the user
    // have not reached configure.
    EXPECT_NE(setup.Seen().find("\nconfigures for powerpc-linux-gnu\n"), std::string::npos) << setup.Seen();
}

TEST_F(FrontDoor, BuildsForTheTargetWhateverTheEnvironmentSays)
{
    // When CMake enables a language, it compiles a trial program, and takes CFLAGS and LDFLAGS
    // from the environment. With the unknown options that trial would fail, so success shows that
    // the script keeps them away.
    TakeBuild("enable_language(C)\nadd_custom_target(short)\n");
    HostCommand build("CFLAGS=--unknown LDFLAGS=--unknown '" + m_checkout.string() + "/tools/build' test short");
    EXPECT_EQ(build.EndByItself(), 0) << build.Seen();
}

// The build would be broken for all programs, and remain so.
TEST_F(FrontDoor, RunRefusesNamesThatTheBuildCannotHave)
{
    TakeRun("pump-2.0");
    const fs::path links = m_checkout / "build/programs";
    // The name that the build can't have is at times the unit's and at times that of a folder
    // above it. In "C#/pump;2" the folder would be allowed and the semicolon is the reason.
    for (const char* const program : {"pump #2", "a|b", "pump \"2\"", "C#/pump;2", "C\\/pump", "[2]/pump", "${x}/pump", "a\nb/pump", "pump\r"}) {
        // The description has the name of the last folder: for "[2]/pump" it is
        // [2]/pump/pump.unit.
        Put((std::string(program) + "/" + fs::path(program).filename().string() + ".unit").c_str(), "");
        HostCommand run("cd '" + m_checkout.string() + "' && ./run '" + program + "'");
        EXPECT_EQ(run.EndByItself(), 2) << run.Seen();
        EXPECT_NE(run.Seen().find("can't be built"), std::string::npos) << run.Seen();
        // The refusal has to come before anything is written for the build, since a link with such
        // a name would stay there for later builds.
        EXPECT_FALSE(fs::exists(links)) << program;
    }
    Put("C# <a> $(1)/pump-2.0/pump-2.0.unit", "");
    EXPECT_NE(RunOnce("C# <a> $(1)/pump-2.0").find("runs until Ctrl-C"), std::string::npos) << "a folder may have such a name";
    Put("C# <a> $(1)/pump-2.0/valve #2.unit", "");
    EXPECT_NE(RunOnce("C# <a> $(1)/pump-2.0").find("can't be built"), std::string::npos) << "another unit of the program";
    // By now the folder exists, or is_empty would throw. After the refusal it may not keep a link
    // to the program, not even one from the run before, when the program was still accepted.
    EXPECT_TRUE(fs::is_empty(links)) << "a name that was given later would also break the build";
}

TEST_F(FrontDoor, RandomProgramsThatFailCanBeRepeated)
{
    // Reads the file anew at each call, as its contents change during the test. Without the file
    // the result is empty, which equals none of the expected seeds.
    const auto seedForTheNextTests = [this] {
        std::string seed;
        std::ifstream(m_checkout / "build/test/random.seed") >> seed;
        return seed;
    };
    Take("tools/random-programs");
    // Stands for a test run of two programs in which the one with the seed 5 fails. The advice has
    // to name the last seed before the error, not the first, and to repeat both arguments of the
    // tool.
    PutScript("test", "printf 'FQ_SEED=4\\nFQ_SEED=5\\nwrong result\\n' > build/test.tests.log\nexit 1\n");
    const std::string tool = "exec '" + m_checkout.string() + "/tools/random-programs' 60 77";
    HostCommand fails(tool);
    EXPECT_EQ(fails.EndByItself(), 1);
    EXPECT_TRUE(fails.Seen().ends_with("\nwrong result\nTo repeat this: FQ_SEED=5 tools/random-programs 60 77\n")) << fails.Seen();
    // During the run the file has the tool's second argument, 77. Afterwards it has to be 1 again,
    // or ordinary tests would go on with the random programs' seed.
    EXPECT_EQ(seedForTheNextTests(), "1");

    // Marks its start, so the test can look at the seed while the run is under way, and then lasts
    // until the interrupt.
    PutScript("test", "touch begun\nexec sleep 3000\n");
    HostCommand interrupted(tool);
    for (LongWait wait; !fs::exists(m_checkout / "begun") && wait.GoesOn();)
        usleep(1000);
    EXPECT_EQ(seedForTheNextTests(), "77");
    kill(-interrupted.Id(), SIGINT);  // as Ctrl-C does, which reaches all processes of the command
    (void)interrupted.End();
    EXPECT_EQ(seedForTheNextTests(), "1");
}

TEST(HostCommand, IsEndedWithAllThatItStartedWhenItHangs)
{
    // The shell starts a process that outlives it if only the shell is ended. That process keeps
    // the output open, so reading to the end below would last for the 3,000 seconds.
    HostCommand command("sleep 3000 & wait");
    // Shortens the wait for a text that doesn't come, since here the hanging is intended.
    command.patience = std::chrono::milliseconds(100);
    EXPECT_FALSE(command.WaitFor("something"));
    EXPECT_EQ(command.EndByItself(), -1);
    command.ReadOn();  // reads until no process has the output open
}

#ifndef __SANITIZE_ADDRESS__  // tools/install doesn't install the sanitizer's library
// Installs the engine and starts it as a service, as docs/service.md describes, but on one machine.
class Installation : public FrontDoor {
protected:
    // Prepares the checkout but installs nothing, so a test can first choose the version that the
    // build gives.
    void SetUp() override
    {
        for (const char* const script : {"tools/install", "tools/service/start", "tools/service/fq-rt.ini"})
            Take(script);
        fs::create_directory_symlink(fs::path(gSourceFolder) / "resources", m_checkout / "resources");
        BuildsTheNewest();
    }
    void BuildsTheNewest() { BuildsWith("ln -sfn '" + std::string(gBuildFolder) + "/resources' build/test/resources\n"); }
    void BuildsWith(const std::string& texts)
    {
        // Begins with an empty folder. If a real folder "resources" from the older version were
        // still there, ln would put its link inside it instead of replacing it. Removing a link
        // leaves the real build alone.
        PutScript("tools/build", "rm -rf build/test\nmkdir -p build/test\nln -sfn '" + std::string(gBuildFolder) + "/engine' build/test\n" + texts);
    }
    // Its only text has 20 bytes. The tests tell the versions apart by this size: below 100 it is
    // the older one, above 1,000 the newer one.
    void BuildsAnOlderVersion() { BuildsWith("mkdir build/test/resources\necho of an older version > build/test/resources/rtapp.rsc\n"); }
    // ASSERT_EQ needs a function that returns nothing, and its failure leaves just this function,
    // not the test. The umask holds for the installing shell alone.
    void Install(const std::string& mask = "022") const
    {
        if (fs::exists(m_installed))
            sleep(1);  // versions are named by the second
        HostCommand command("umask " + mask + "; '" + m_checkout.string() + "/tools/install' '" + m_installed.string() + "'");
        ASSERT_EQ(command.EndByItself(), 0) << command.Seen();
    }
    // The link is relative, such as versions/2026-12-29-140000. It is read at each call, so a test
    // that needs the former version has to remember it before it installs again.
    fs::path Current() const { return m_installed / fs::read_symlink(m_installed / "current"); }
    // Waits for the text before it ends the engine, so the returned output has at least all that
    // came until then. Without a terminal as input, this is how a service is started.
    std::string Start(const char* said) const
    {
        HostCommand engine("exec " + m_start + " < /dev/null");
        EXPECT_TRUE(engine.WaitFor(said)) << engine.Seen();
        EXPECT_EQ(engine.End(SIGTERM), 0);
        return engine.Seen();
    }
    // Replaces the settings entirely, also those that an earlier start has made. The copy throws
    // if the unit is there already, so it can be called once for each unit and disk.
    void Starts(const std::string& unit) const
    {
        fs::create_directories(m_disk / "c");
        fs::copy(fs::path(UNIT_FILES) / (unit + ".kq"), m_disk / "c");
        std::ofstream(m_disk / "c/fq-rt.ini") << "[jqrt]\nRT_FPProtocol.Port=0\ndebugging=True\nRTTarget.StartupKQs=/c/" + unit + ".kq\n";
    }
    void StartsHello() const { Starts("hello"); }

    // Both folders have a space and a letter beyond ASCII, so a path without quotes in one of the
    // scripts makes the tests fail.
    const fs::path m_installed = m_root.HostPath() / "installed Ä", m_disk = m_root.HostPath() / "disk ö", m_texts = m_disk / "c/fq-rt/system";
    const std::string m_start = "'" + m_installed.string() + "/start' '" + m_disk.string() + "'";
};

// In a container the engine is process 1, which Linux protects from signals that would end another process.
class InstallationInAContainer : public Installation {
protected:
    void SetUp() override
    {
        // Tries an empty command first, before the installation. A skip in SetUp also skips the
        // test's body.
        if (HostCommand(m_enter + "true").EndByItself())
            GTEST_SKIP() << "this machine doesn't allow it";
        Installation::SetUp();
        Install();
    }
    // An ordinary user may make a process namespace only together with a user namespace, in which
    // he is root. Without --fork, unshare's own process would remain outside, and the command
    // wouldn't be process 1.
    const std::string m_enter = geteuid() ? "unshare --map-root-user --pid --fork " : "unshare --pid --fork ";
    // Sends the engine signals once there is a file "go". The last one ends it.
    const std::string m_startAndSignal = "exec " + m_enter + "sh -c \"(until [ -e '" + m_checkout.string() + "/go' ]; do sleep 0.1; done; " +
                                         "for each in QUIT USR1 TERM; do kill -\\$each 1; done) & exec " + m_start + " < /dev/null\"";
};

TEST_F(InstallationInAContainer, EndsAfterACrash)
{
    Starts("crashes");
    std::ofstream(m_disk / "c/crash.txt") << "writes";
    HostCommand engine("exec " + m_enter + m_start + " < /dev/null");
    EXPECT_TRUE(engine.WaitFor("The engine crashed in crashes.kq")) << engine.Seen();
    // 128 + SIGSEGV is 139: the crash arrives as an ordinary exit status, unlike the -1 that
    // CrashesWithoutACoreFile expects.
    EXPECT_EQ(engine.EndByItself(), 128 + SIGSEGV) << engine.Seen();
}

TEST_F(InstallationInAContainer, GoesOnAfterSignalsThatItDoesNotKnow)
{
    StartsHello();
    HostCommand engine(m_startAndSignal);
    EXPECT_TRUE(engine.WaitFor("hello from unit 42")) << engine.Seen();
    Put("go", "");
    EXPECT_EQ(engine.EndByItself(), 0) << engine.Seen();
}

TEST_F(InstallationInAContainer, CanBeEndedWhileItWaitsForAnotherEngine)
{
    // This one runs outside the container but with the same disk. It has to be up before the
    // second one starts, or it would be open which of them waits.
    HostCommand first("exec " + m_start + " < /dev/null");
    EXPECT_TRUE(first.WaitFor("Log: ")) << first.Seen();
    HostCommand second(m_startAndSignal);
    EXPECT_TRUE(second.WaitFor("Another engine uses")) << second.Seen();
    Put("go", "");
    EXPECT_EQ(second.EndByItself(), 0) << second.Seen();
    EXPECT_EQ(first.End(SIGTERM), 0) << first.Seen();
}

TEST_F(Installation, LeavesNoCoreFileAfterACrash)
{
    Install();
    Starts("crashes");
    std::ofstream(m_disk / "c/crash.txt") << "writes";
    CrashesWithoutACoreFile(m_disk, m_start);
}

TEST_F(Installation, IsUpgradedAndGoesBack)
{
    // Has to precede the installation, which packs what the build gives at that moment.
    BuildsAnOlderVersion();
    Install();
    Start("Welcome to Quormex Real-Time");
    std::ifstream first(m_disk / "c/fq-rt.ini");
    const std::string settings(std::istreambuf_iterator<char>(first), {});
    EXPECT_NE(settings.find("\nRTTarget.TcpAccess=\"+127.0.0.1\""), std::string::npos);
    EXPECT_EQ(settings.find('\r'), std::string::npos) << "the start has rewritten the file, which people edit by tools that know only line feeds";

    // Also replaces the settings that the first start made, so the later starts run a unit whose
    // greeting can be awaited.
    StartsHello();
    std::ofstream(m_texts / "errors/English/site-errors.txt") << "own";
    // The added line makes the file differ from both versions' text, and its size is kept for
    // comparison. Neither the upgrade nor the way back may undo it.
    std::ofstream(m_texts / "errors/English/quormex.err", std::ios::app) << "\n";
    const auto changed = fs::file_size(m_texts / "errors/English/quormex.err");
    const fs::path former = Current(), aside = m_root.HostPath() / "aside";
    BuildsTheNewest();
    Install();
    EXPECT_NE(Current(), former);
    // The disk must not depend on the former version's folder, for example by links into it.
    fs::rename(former, aside);  // an operator may delete it before the next start
    Start("hello from unit 42");
    // The former text had 20 bytes, so a text that nobody has changed was replaced.
    EXPECT_GT(fs::file_size(m_texts / "rtapp.rsc"), 1000u) << "the older version's texts must remain";
    EXPECT_EQ(fs::file_size(m_texts / "errors/English/site-errors.txt"), 3u);
    EXPECT_EQ(fs::file_size(m_texts / "errors/English/quormex.err"), changed);

    fs::rename(aside, former);
    // Going back is nothing but a new target for the link. The version itself was put back under
    // its former name before.
    HostCommand back("ln -sfn 'versions/" + former.filename().string() + "' '" + m_installed.string() + "/current'");
    EXPECT_EQ(back.EndByItself(), 0);
    Start("hello from unit 42");
    EXPECT_LT(fs::file_size(m_texts / "rtapp.rsc"), 100u) << "the newer version's texts must remain";
}

// For example, the disk was full while the new version was unpacked.
TEST_F(Installation, RunsTheFormerVersionIfTheNewOneIsNotWhole)
{
    StartsHello();
    Install();
    const fs::path former = Current();
    Install();
    // "current" leads to this version already, so the start script has to find the damage itself
    // and turn to the one before.
    fs::resize_file(Current() / "engine", 5'000'000);
    const std::string said = Start("Log: ");
    EXPECT_NE(said.find(former.string() + " runs in its place"), std::string::npos) << said;
    EXPECT_NE(said.find("\nEngine: " + former.string() + "\n"), std::string::npos) << said;
}

// It has no emulator, its checksum tool knows no options but "-c", and the version's own loader starts the engine. Here that is a stand-in.
TEST_F(Installation, RunsOnAController)
{
    StartsHello();
    Install();
    const std::string others = "PATH=${PATH#*:}; exec ";
    PutScript("bin/uname", "echo ppc\n");
    PutScript("bin/qemu-ppc", "exit 1\n");
    PutScript("bin/sha256sum", "[ \"$1\" = -c ]\n" + others + "sha256sum \"$@\"\n");
    PutScript("bin/ld.so.1", "[ \"$1 $2\" = \"--library-path ${0%/*}\" ]\n" + others + "qemu-ppc -L /usr/powerpc-linux-gnu \"$3\" \"$4\"\n");
    // The exchanged loader no longer has the checksum from the installation, so its line has to
    // go, or the version would count as damaged.
    HostCommand changed("cd '" + Current().string() + "' && mv '" + m_checkout.string() + "/bin/ld.so.1' root/lib && sed -i /ld.so.1/d checksums");
    ASSERT_EQ(changed.EndByItself(), 0) << changed.Seen();
    HostCommand engine("PATH='" + m_checkout.string() + "/bin':$PATH; exec " + m_start + " < /dev/null");
    EXPECT_TRUE(engine.WaitFor("hello from unit 42")) << engine.Seen();
    EXPECT_EQ(engine.End(SIGTERM), 0);
}

// A repository around a copy of the source isn't the source's.
TEST_F(Installation, NamesTheCommitOfItsSource)
{
    // Makes a repository of the folder, with its files in one commit, and returns the short name
    // of that. As "build" is ignored, what an installation builds doesn't count as a change of the
    // source.
    const auto commit = [](const fs::path& folder) {
        HostCommand made("cd '" + folder.string() + "' && echo build > .gitignore && git -c init.defaultBranch=main init -q && git add -A && " +
                         "git -c user.name=me -c user.email=me@example.com commit -q -m first && git rev-parse --short HEAD");
        EXPECT_EQ(made.EndByItself(), 0) << made.Seen();
        return made.Seen().substr(0, made.Seen().find('\n'));
    };
    // The sample has the 17 characters of a version's date, and the rest of the name is returned:
    // "-" and the commit, or nothing.
    const auto nameBehindDate = [this] { return Current().filename().string().substr(std::strlen("2026-12-29-140000")); };
    // The repository around the checkout comes first, while the checkout has none of its own. Its
    // commit must not appear in the name.
    commit(m_checkout.parent_path());
    Install();
    EXPECT_EQ(nameBehindDate(), "");
    const std::string own = commit(m_checkout);
    Install();
    EXPECT_EQ(nameBehindDate(), "-" + own);
    // One new file that isn't in the commit is enough for the addition "-changed".
    Put("new", "");
    Install();
    EXPECT_EQ(nameBehindDate(), "-" + own + "-changed");
}

// The umask of the person who installs may hide new files from others, but the engine runs as a user of its own.
TEST_F(Installation, CanBeReadByAllUsers)
{
    Install("077");
    // Prints whatever others can't use: files and folders without the right to read, and folders
    // that can't be entered. Links are left out of the first part, as their own rights have no
    // effect.
    HostCommand closed("find '" + m_installed.string() + "' ! -type l ! -perm -go=r -o -type d ! -perm -go=x");
    EXPECT_EQ(closed.EndByItself(), 0);
    EXPECT_EQ(closed.Seen(), "");
}

// An upgrade by the page's commands mustn't touch the version that runs: if it were interrupted, no version would be complete any more.
TEST_F(Installation, IsPackedWithoutEarlierVersions)
{
    Install();
    const fs::path former = Current();
    Install();
    const fs::path plain = m_root.HostPath() / "plain", pc = m_root.HostPath() / "pc";  // the page's command has no quotes
    fs::create_directory_symlink(m_installed, plain);
    // Runs the page's own tar commands, with the folder of this test in place of the one that they
    // name; sed prints just the lines in which it has replaced that. The umask shows that the
    // rights come from the archive and not from the person who unpacks it.
    HostCommand pack("umask 077; cd '" + m_root.HostPath().string() + "' && mkdir pc && sed -n '/^ *tar /s|/tmp/fq-engine|" + plain.string() + "|gp' '" +
                     gSourceFolder + "/docs/service.md' | sh -e && tar -xzf fq-engine.tgz -C pc --no-same-owner -p");
    EXPECT_EQ(pack.EndByItself(), 0) << pack.Seen();
    EXPECT_FALSE(fs::exists(pc / "versions" / former.filename()));
    // diff, cmp and find say nothing if all is equal and readable, so the empty output covers all
    // three.
    HostCommand same("diff -r '" + Current().string() + "' '" + pc.string() + "/current' && cmp '" + m_installed.string() + "/start' '" + pc.string() +
                     "/start' && find '" + pc.string() + "' ! -type l ! -perm -go=r");
    EXPECT_EQ(same.EndByItself(), 0);
    EXPECT_EQ(same.Seen(), "");
}

TEST_F(Installation, SaysWhoCannotReadIt)
{
    Install();
    fs::permissions(Current() / "engine", fs::perms::owner_read);
    // Root can become another user, for whom the file is closed already. An ordinary user can't,
    // and as the file's owner may still read it, so he takes that right from himself.
    const std::string asNobody = geteuid() ? "chmod 0 '" + (Current() / "engine").string() + "'; " : "exec setpriv --reuid=65534 --regid=65534 --clear-groups ";
    // The other user has to get through the temporary folder, or the start would fail before it
    // comes to the file in question.
    fs::permissions(m_root.HostPath(), fs::perms::others_exec | fs::perms::others_read, fs::perm_options::add);
    HostCommand start(asNobody + "'" + m_installed.string() + "/start' '" + m_disk.string() + "'");
    EXPECT_EQ(start.EndByItself(), 1);
    EXPECT_NE(start.Seen().find("has no permission to read all of " + m_installed.string() + "/versions"), std::string::npos) << start.Seen();
}

TEST_F(Installation, AsksWhoMayNotWriteThereForAFolder)
{
    Install();
    // As an ordinary user owns the folder, he gives up his right to write there. Root's case needs
    // no such change, since the folder belongs to root.
    const std::string asNobody = geteuid() ? "chmod a-w '" + m_installed.string() + "'; " : "exec setpriv --reuid=65534 --regid=65534 --clear-groups ";
    fs::permissions(m_root.HostPath(), fs::perms::others_exec | fs::perms::others_read, fs::perm_options::add);
    HostCommand start(asNobody + "'" + m_installed.string() + "/start'");
    EXPECT_EQ(start.EndByItself(), 1);
    EXPECT_NE(start.Seen().find("Name a folder"), std::string::npos) << start.Seen();
    // Without this right an ordinary user couldn't delete what is in the folder.
    fs::permissions(m_installed, fs::perms::owner_write, fs::perm_options::add);
}

// Root's files would remain, and the engine's own user couldn't change them any more. A service may run as root there.
TEST_F(Installation, RunsAsTheOwnerOfItsFolderIfRootStartsItByHand)
{
    if (geteuid())
        GTEST_SKIP() << "only root can give a folder to another user";
    Install();
    StartsHello();
    fs::permissions(m_root.HostPath(), fs::perms::others_exec | fs::perms::others_read, fs::perm_options::add);
    // Changes the owner of this folder but not of the files in it. The unit and the settings still
    // belong to root, which is the state that the start by hand has to refuse.
    ASSERT_EQ(chown((m_disk / "c").c_str(), 65534, 65534), 0);
    const auto filesOfRoot = [this] {
        HostCommand find("find '" + m_disk.string() + "' -user root");
        EXPECT_EQ(find.EndByItself(), 0);
        return find.Seen();
    };
    // Start gives no terminal, so this counts as a service: it warns but goes on as root.
    EXPECT_NE(Start("hello from unit 42").find("The engine runs as root"), std::string::npos);
    EXPECT_NE(filesOfRoot(), "") << "a service keeps its rights";

    // script gives its command a terminal, which makes it a start by hand, and with -e passes on
    // its status. The process number is printed first, and exec keeps it for the engine.
    const std::string onTerminal = "script -qec \"echo \\$\\$; exec " + m_start;
    HostCommand refused(onTerminal + "\" /dev/null < /dev/null");
    EXPECT_EQ(refused.EndByItself(), 1);
    const size_t command = refused.Seen().find("sudo chown");
    ASSERT_NE(command, std::string::npos) << refused.Seen();
    PutScript("bin/sudo", "exec \"$@\"\n");
    // Takes the advised command out of the message and runs it as it stands. On a terminal a line
    // ends with a carriage return before the line feed, so the command ends there.
    HostCommand asTold("PATH='" + m_checkout.string() + "/bin':$PATH; " + refused.Seen().substr(command, refused.Seen().find('\r', command) - command));
    EXPECT_EQ(asTold.EndByItself(), 0) << asTold.Seen();

    const std::string other = "'" + m_installed.string() + "/start' '" + m_disk.string() + "/' < /dev/null";  // would take over when the owner's engine ends
    const std::string inBackground = "((sleep 1; exec " + other + ") &); true";  // process 1 is its parent by then
    // In the first case all of the start by hand's streams are the terminal, in the second its
    // input isn't. The other start beside it has no terminal as input and is once a direct child
    // of its shell and once left alone in the background. All have to run as the folder's owner.
    for (const auto& [input, start] : {std::pair{"", "exec " + other}, {" < /dev/null", inBackground}}) {
        HostCommand byHand(onTerminal + input + "\" /dev/null < /dev/null");
        ASSERT_TRUE(byHand.WaitFor("\n"));
        const pid_t engine = std::stoi(byHand.Seen());
        ASSERT_TRUE(byHand.WaitFor("hello from unit 42")) << byHand.Seen();
        HostCommand beside(start);
        // This one has to be killed before the first engine ends, as it waits for the disk and
        // would take it over.
        EXPECT_TRUE(beside.WaitFor("the engine runs as that user")) << beside.Seen();
        EXPECT_TRUE(beside.WaitFor("Another engine")) << beside.Seen();
        (void)beside.End(SIGKILL);
        kill(engine, SIGTERM);
        EXPECT_EQ(byHand.EndByItself(), 0) << byHand.Seen();
    }
    // All files have had the owner's name since the advised command, and none of the four starts
    // may have added one of root's.
    EXPECT_EQ(filesOfRoot(), "") << "programs can't save there";
}

// An interrupted copy leaves an empty file, with which every machine might deploy programs. A file that only lacks that setting is meant so.
TEST_F(Installation, ReplacesEmptySettings)
{
    Install();
    fs::create_directories(m_disk / "c");
    const auto settings = [this] {
        std::ifstream file(m_disk / "c/fq-rt.ini");
        return std::string(std::istreambuf_iterator<char>(file), {});
    };
    std::ofstream(m_disk / "c/fq-rt.ini") << "";
    EXPECT_NE(Start("Log: ").find("fq-rt.ini was empty"), std::string::npos);
    EXPECT_NE(settings().find("\nRTTarget.TcpAccess=\"+127.0.0.1\""), std::string::npos);
    std::ofstream(m_disk / "c/fq-rt.ini") << "[jqrt]\nRT_FPProtocol.Port=0\n";
    // The file isn't empty, so it has to stay as it is, and the setting isn't added to it.
    EXPECT_EQ(Start("Log: ").find("was empty"), std::string::npos);
    EXPECT_EQ(settings().find("TcpAccess"), std::string::npos);
}

// With half of its settings, or none, the engine would admit every machine at its next start.
TEST_F(Installation, KeepsNoHalfOfItsSettingsOnAFullDisk)
{
    Install();
    // With a limit of 0 no byte can be written to a file, while the messages still get through the
    // pipe. Creating the file would succeed, so an empty one could remain if it were written
    // directly under its final name.
    HostCommand start("trap '' XFSZ; ulimit -f 0; exec '" + m_installed.string() + "/start' '" + m_disk.string() + "'");
    EXPECT_EQ(start.EndByItself(), 1) << start.Seen();
    EXPECT_FALSE(fs::exists(m_disk / "c/fq-rt.ini"));
}

// After a power failure, a file that wasn't written to the disk can be empty.
TEST_F(Installation, TakesNoSettingsThatDidNotReachTheDisk)
{
    Install();
    // Lets the step fail that brings the file to the disk, after the writing itself has succeeded.
    PutScript("bin/sync", "exit 1\n");
    HostCommand start("PATH='" + m_checkout.string() + "/bin':$PATH; exec '" + m_installed.string() + "/start' '" + m_disk.string() + "'");
    EXPECT_EQ(start.EndByItself(), 1) << start.Seen();
    EXPECT_FALSE(fs::exists(m_disk / "c/fq-rt.ini"));
}
#endif

// Otherwise the engine would go on without a reader, and the shell would wait for it.
TEST_F(FrontDoor, RunEndsWithItsReader)
{
    TakeRun("pump-2.0");
    HostCommand run("'" + m_checkout.string() + "/run' '" + m_checkout.string() + "/pump-2.0' | head -n 1");
    EXPECT_EQ(run.EndByItself(), 0) << run.Seen();
}

// An interrupt while CMake configures again can delete one of two files that the build needs.
TEST_F(FrontDoor, TheBuildIsWholeAgainAfterAnInterrupt)
{
    // CONFIGURE_DEPENDS makes each build look for new files and configure again if there are some.
    // The target prints the list, so the output shows which files CMake knew.
    TakeBuild("file(GLOB files RELATIVE ${CMAKE_SOURCE_DIR} CONFIGURE_DEPENDS *.txt)\n"
              "add_custom_target(list COMMAND ${CMAKE_COMMAND} -E echo \"${files}\" > ${CMAKE_SOURCE_DIR}/list VERBATIM)\n");
    const std::string build = "cd '" + m_checkout.string() + "' && tools/build test list && cat list";
    HostCommand first(build);
    EXPECT_TRUE(first.WaitFor("configuring build/test"));
    ASSERT_EQ(first.EndByItself(), 0) << first.Seen();
    // Nothing has changed, so this build mustn't configure. Without this check, a script that
    // configures each time would also pass the rest.
    HostCommand second(build);
    EXPECT_EQ(second.EndByItself(), 0) << second.Seen();
    EXPECT_EQ(second.Seen().find("configuring"), std::string::npos) << second.Seen();
    for (const char* const lost : {"build/test/build.ninja", "build/test/CMakeFiles/cmake.verify_globs"}) {
        EXPECT_TRUE(fs::remove(m_checkout / lost)) << lost;
        // The new file is named after the lost one, such as build.ninja.txt. It differs in each
        // round, so its name can't come from an earlier list.
        const std::string added = fs::path(lost).filename().string() + ".txt";
        Put(added.c_str(), "");
        HostCommand again(build);
        EXPECT_TRUE(again.WaitFor(added)) << lost << " was removed, and the build didn't find the new file:\n" << again.Seen();
    }
}

// Otherwise all later builds would keep what was made from the former text.
TEST_F(FrontDoor, AFileThatIsSavedWhileAStepReadsItIsBuiltAgain)
{
    const std::string project = Contents(fs::path(gSourceFolder) / "CMakeLists.txt");
    const size_t step = project.find("function(add_step ");
    ASSERT_NE(step, std::string::npos);
    // Cuts the function out of the real CMakeLists.txt, so the test uses the very text that the
    // build uses. The 14 is the length of "endfunction()" with its line feed, which has to be
    // included.
    TakeBuild(project.substr(step, project.find("endfunction()\n", step) + 14 - step) +
              "add_step(made COMMAND ${CMAKE_SOURCE_DIR}/step DEPENDS in)\n"
              "add_custom_target(all-made DEPENDS made)\n");
    // Reads its input at once but delivers the result only after "go". In between, the test saves
    // the new text, so the result is from the former one though it is finished later.
    PutScript("step", "cat ../../in > read\ntouch begun\nwhile [ ! -e go ]; do sleep 0.1; done\nmv read made\n");
    const std::string command = "cd '" + m_checkout.string() + "' && tools/build test all-made && cat build/test/made";
    Put("in", "former");
    HostCommand first(command);
    for (LongWait wait; !fs::exists(m_checkout / "build/test/begun") && wait.GoesOn();)
        usleep(1000);
    usleep(20'000);  // the dates of files only change every few milliseconds
    Put("in", "new");
    Put("build/test/go", "");
    EXPECT_EQ(first.EndByItself(), 0);
    // The first build can't know better, since its step had read the file already. What counts is
    // the second, for which nothing is saved any more.
    EXPECT_TRUE(first.Seen().ends_with("\nformer")) << first.Seen();
    HostCommand second(command);
    EXPECT_EQ(second.EndByItself(), 0);
    EXPECT_TRUE(second.Seen().ends_with("\nnew")) << second.Seen();
}

// Without a mend, CMake would configure again and again, or changes would be ignored until the former time comes again.
TEST_F(FrontDoor, ChangesAreBuiltAfterTheClockWasSetBack)
{
    TakeBuild("add_custom_command(OUTPUT made COMMAND cp ${CMAKE_SOURCE_DIR}/in made DEPENDS in)\nadd_custom_target(all-made DEPENDS made)\n");
    const std::string command = "cd '" + m_checkout.string() + "' && tools/build test all-made && cat build/test/made";
    for (const char* const saved : {"3 hours", "now", "3 hours ago"}) {  // before the clock was set back, now, and in between
        Put("in", "former");
        EXPECT_EQ(HostCommand(command).EndByItself(), 0);
        // Two hours in the future for all files is what a clock leaves behind that was set back by
        // two hours. restat takes the new dates into ninja's log, so that they alone don't look
        // like changes, and the log then gets the same date.
        EXPECT_EQ(HostCommand("cd '" + m_checkout.string() + "' && find . -exec touch -hd '2 hours' {} + && ninja -C build/test -t restat && touch -d '2 hours' build/test/.ninja_log").EndByItself(), 0);
        Put("in", "new");
        EXPECT_EQ(HostCommand("touch -d '" + std::string(saved) + "' '" + (m_checkout / "in").string() + "'").EndByItself(), 0);
        // The first build has to take the text with the odd date. Then "newer" is saved with an
        // ordinary date, and the second build shows that the mend lasts.
        for (const char* const text : {"new", "newer"}) {
            HostCommand build(command);
            EXPECT_EQ(build.EndByItself(), 0);
            EXPECT_TRUE(build.Seen().ends_with("\n" + std::string(text))) << saved << ": " << build.Seen();
            usleep(20'000);  // the dates of files only change every few milliseconds
            Put("in", "newer");
        }
    }
}

// The former checkout may be there, too, or another one in its place.
TEST_F(FrontDoor, ACheckoutThatWasMovedIsBuiltInItsNewPlace)
{
    TakeBuild("add_custom_target(mark COMMAND touch ${CMAKE_SOURCE_DIR}/built VERBATIM)\n");
    // The closing quote is part of this text and the opening one is not, so a path can be put in
    // front of it.
    const std::string build = "/tools/build' test mark";
    HostCommand first("'" + m_checkout.string() + build);
    ASSERT_EQ(first.EndByItself(), 0) << first.Seen();
    // Must be gone before the copy, or the file would come along and prove nothing about the build
    // in the new place.
    fs::remove(m_checkout / "built");
    // The copy has to come first, since the former checkout is gone after the move.
    for (const char* const way : {"cp -a", "mv"}) {
        const fs::path place = m_root.HostPath() / way;
        HostCommand moved(way + (" '" + m_checkout.string()) + "' '" + place.string() + "' && '" + place.string() + build);
        EXPECT_EQ(moved.EndByItself(), 0) << moved.Seen();
        EXPECT_TRUE(fs::exists(place / "built")) << way;
        EXPECT_FALSE(fs::exists(m_checkout / "built")) << way;
    }
}

// Root's libraries, with which "sudo ./run" has built, lie where the user may not look.
TEST_F(FrontDoor, WhatAnotherUserHasBuiltIsBuiltWithOnesOwnLibraries)
{
    TakeBuild("enable_language(C)\ninclude_directories(${FQ_LIBRARIES})\nadd_library(engine STATIC engine.c)\n");
    Put("engine.c", "#include \"library.h\"\n");
    for (const char* const owner : {"root", "user"}) {
        const fs::path libraries = m_root.HostPath() / owner;
        fs::create_directory(libraries);
        std::ofstream(libraries / "library.h") << "";
        PutScript("tools/setup", "echo '" + libraries.string() + "'\n");
        HostCommand build("'" + m_checkout.string() + "/tools/build' test engine");
        EXPECT_EQ(build.EndByItself(), 0) << owner << ": " << build.Seen();
        fs::remove_all(libraries);
        // A link to itself can't be resolved, so each access below it fails with an error other
        // than that for a missing file.
        fs::create_symlink(libraries, libraries);  // can't be read by anybody, not even if root runs the tests
    }
}

TEST_F(FrontDoor, BuildsWaitForEachOther)
{
    // Lasts until the test puts "end", so the first build surely still runs when the second one
    // starts.
    TakeBuild("add_custom_target(long COMMAND sh -c \"touch begun; while [ ! -e end ]; do sleep 0.1; done\" WORKING_DIRECTORY ${CMAKE_SOURCE_DIR} VERBATIM)\n"
              "add_custom_target(short)\n");
    const std::string build = "'" + m_checkout.string() + "/tools/build' test ";
    HostCommand first(build + "long");
    // The file shows that the first build has come to its target and so already has the lock.
    for (LongWait wait; !fs::exists(m_checkout / "begun") && wait.GoesOn();)
        usleep(1000);
    HostCommand second(build + "short");
    EXPECT_TRUE(second.WaitFor("Another build runs in this checkout. Waiting until it ends")) << second.Seen();
    Put("end", "");
    EXPECT_EQ(first.EndByItself(), 0) << first.Seen();
    EXPECT_EQ(second.EndByItself(), 0) << second.Seen();
}

// ctest would find half of the lists that the other build makes anew.
TEST_F(FrontDoor, NoOtherBuildBeginsBeforeTheTestsAreListed)
{
    TakeTest();
    PutScript("tools/build", "");
    // Tries the lock without waiting. If it is free at once, the build's lock was released before
    // the tests were listed. Then it announces the first test and waits until ./test lets go of
    // the lock, and if that doesn't happen, it doesn't end.
    PutScript("bin/ctest", "if flock -n build/lock true; then echo 'too early'; fi\necho '    Start 1: first'\n"
                           "until flock -n build/lock true; do sleep 0.1; done\necho 'the tests run'\n");
    HostCommand test("PATH='" + m_checkout.string() + "/bin':$PATH '" + m_checkout.string() + "/test'");
    EXPECT_EQ(test.EndByItself(), 0);
    // The announcement of the first test is missing too: it serves ./test as a sign and isn't
    // shown.
    EXPECT_EQ(test.Seen(), "the tests run\n");
}

// While one writes a function, it has a test before it has a caller.
TEST_F(FrontDoor, OnlyASingleTestRunsWhenACheckOfTheSourceFails)
{
    TakeTest("exit 1\n");
    PutScript("tools/build", "");
    PutScript("bin/ctest", "echo 'the tests run'\n");
    Put("tests/core/MineTest.cpp", "TEST(Mine, Works) {}\n");
    // With one test selected, the failing checks are passed over. For a whole folder or without
    // arguments, ./test ends with 1 before the tests start, so nothing is printed.
    for (const auto& [arguments, said] : {std::pair{" core -- -R Mine", "the tests run\n"}, {" core", ""}, {"", ""}}) {
        HostCommand test("PATH='" + m_checkout.string() + "/bin':$PATH '" + m_checkout.string() + "/test'" + arguments);
        EXPECT_EQ(test.EndByItself(), *said ? 0 : 1) << arguments;
        EXPECT_EQ(test.Seen(), said) << arguments;
    }
}

// Whoever comes by ssh from another PC can bring one. Each script that the build and the tests start would warn.
TEST_F(FrontDoor, ScriptsGetNoLanguageThatIsNotInstalled)
{
    TakeBuild("add_custom_target(all-tests COMMAND printenv LC_ALL > ${CMAKE_SOURCE_DIR}/language)\n");
    TakeTest();
    PutScript("bin/ctest", "printenv LC_ALL\n");
    // The first command shows the language in a build step, the second the one that ctest gets
    // from ./test.
    for (const char* const command : {"tools/build test all-tests && cat language", "./test"}) {
        HostCommand build("cd '" + m_checkout.string() + "' && PATH=\"$PWD/bin:$PATH\" LC_ALL=xx_YY.UTF-8 " + command);
        EXPECT_EQ(build.EndByItself(), 0) << build.Seen();
        EXPECT_TRUE(build.Seen().ends_with("\nC\n")) << build.Seen();
    }
}

// They are compiled with the other files of their folder, which have the include.
TEST_F(FrontDoor, TestRefusesChangedFilesThatLackAnInclude)
{
    TakeTest();
    PutScript("tools/build", "");
    PutScript("bin/ctest", "echo 'the tests run'\n");
    // Gives a compile command for one joined file, that of the folder source/core/lists. There is
    // none for source/panels, so ./test has no command by which it could check a file there.
    Put("build/test/build.ninja", "rule compile\n command = powerpc-linux-gnu-g++ -I../../source -MD -MF $out.d -o $out -c $in\n"
                                  "build all-tests: compile " + (m_checkout / "build/test/joined/source/core-lists.cpp").string() + "\n");
    Put("source/core/lists/List.h", "struct List {};\n");
    for (const char* const file : {"source/core/lists/Old.cpp", "source/core/lists/New.cpp", "source/panels/Panel.cpp"})
        Put(file, "List gList;\n");
    // The path has an apostrophe and leads to the checkout by a link, so a command that ./test
    // puts together with plain quotes would break.
    const std::string git = "git -c user.name=me -c user.email=me@here ", test = "cd \"" + (m_root.HostPath() / "it's").string() + "\" && PATH=\"$PWD/bin:$PATH\" ./test";
    fs::create_directory_symlink(m_checkout, m_root.HostPath() / "it's");
    // Only Old.cpp is in the commit. New.cpp and Panel.cpp are changes to git, though they have
    // the same text and the same mistake.
    if (HostCommand("cd '" + m_checkout.string() + "' && git init && git add source/core/lists/Old.cpp && " + git + "commit -m old").EndByItself())
        GTEST_SKIP() << "there is no git";
    HostCommand refused(test);
    EXPECT_EQ(refused.EndByItself(), 1);
    EXPECT_NE(refused.Seen().find("New.cpp:1:1: error: "), std::string::npos) << refused.Seen();
    EXPECT_EQ(refused.Seen().find("Old.cpp"), std::string::npos) << "it hasn't changed:\n" << refused.Seen();
    EXPECT_EQ(refused.Seen().find("Panel.cpp"), std::string::npos) << "its folder wasn't built:\n" << refused.Seen();
    Put("source/core/lists/New.cpp", "#include \"core/lists/List.h\"\nList gList;\n");
    HostCommand taken(test);
    EXPECT_EQ(taken.EndByItself(), 0);
    EXPECT_EQ(taken.Seen(), "the tests run\n");
    // For another repository, in which the checkout lies, all files would be new.
    Put("source/core/lists/New.cpp", "List gList;\n");
    // The checkout now lies in a repository that isn't its own, and New.cpp lacks its include
    // again. ./test has to do without the check then, and succeed.
    fs::rename(m_checkout / ".git", m_root.HostPath() / ".git");
    EXPECT_EQ(HostCommand(test).EndByItself(), 0);
}

// Git for Windows changes the line ends of texts, and the scripts couldn't start in WSL.
TEST_F(FrontDoor, ACloneByGitForWindowsKeepsItsLineEnds)
{
    Take("run");
    Take(".gitattributes");
    // git converts line ends when it writes a file from its store, so the script has to be deleted
    // and fetched again. With autocrlf it would get carriage returns if .gitattributes didn't
    // forbid that.
    if (HostCommand("cd '" + m_checkout.string() + "' && git init && git config core.autocrlf true && git add . && rm run && git checkout run").EndByItself())
        GTEST_SKIP() << "there is no git";
    EXPECT_EQ(Contents(m_checkout / "run"), Contents(fs::path(gSourceFolder) / "run"));
}

// Some shared folders don't support locks.
TEST_F(FrontDoor, BuildsGoOnWhereNothingCanBeLocked)
{
    TakeBuild("add_custom_target(short)\n");
    // Fails as flock does where locks aren't supported, with another status than for a lock that
    // somebody else holds.
    PutScript("bin/flock", "echo 'flock: 9: No locks available' >&2\nexit 71\n");
    HostCommand build("PATH='" + m_checkout.string() + "/bin':$PATH '" + m_checkout.string() + "/tools/build' test short");
    EXPECT_EQ(build.EndByItself(), 0) << build.Seen();
    EXPECT_EQ(build.Seen().find("flock"), std::string::npos) << build.Seen();
}

TEST_F(FrontDoor, OnesOwnMessagesComeAlone)
{
    // The files depend on each other in a row: engine, other.code, mine.code. So the messages come
    // in the order engine, other.c, mine.c, and mine.c's error is the last.
    TakeBuild("add_custom_command(OUTPUT engine COMMAND sh -c \"echo engine.cpp: warning: odd; touch engine\" VERBATIM)\n"
              "add_custom_command(OUTPUT programs/7/other.code DEPENDS engine COMMAND sh -c \"echo other.c:5: warning: odd; touch programs/7/other.code\" VERBATIM)\n"
              "add_custom_command(OUTPUT programs/7/last.code DEPENDS programs/7/other.code COMMAND touch programs/7/last.code)\nadd_custom_target(other DEPENDS programs/7/last.code)\n"
              "add_custom_command(OUTPUT programs/7/mine.code DEPENDS programs/7/other.code COMMAND sh -c \"echo mine.c:3: error: wrong; exit 1\" VERBATIM)\n"
              "add_custom_target(program-7 DEPENDS programs/7/mine.code)\n");
    HostCommand build("WHAT=mine '" + m_checkout.string() + "/tools/build' test program-7");
    EXPECT_EQ(build.EndByItself(), 1);
    // The order is turned round: the messages about what one builds come first, then those about
    // other programs, and the engine's warning is left out.
    EXPECT_TRUE(build.Seen().ends_with("building mine in build/test\nmine.c:3: error: wrong\nother.c:5: warning: odd\n")) << build.Seen();
    // Deletes the programs' files but not "engine", so other.code is made again and warns again.
    // last.code follows without a message, so the warning doesn't come from the last step.
    HostCommand other("rm '" + m_checkout.string() + "'/build/test/programs/7/*; '" + m_checkout.string() + "/tools/build' test other");
    EXPECT_EQ(other.EndByItself(), 0);
    EXPECT_TRUE(other.Seen().ends_with("building other in build/test\nother.c:5: warning: odd\n")) << other.Seen();
}

TEST_F(FrontDoor, WhoMayNotWriteInACheckoutIsToldSo)
{
    TakeBuild("add_custom_target(short)\n");
    const std::string checkout = "'" + m_checkout.string() + "'";
    // Keeps the build's status over the second chmod, which gives back the right to delete the
    // checkout's files. The folder above has to be open, or another user couldn't reach the
    // checkout at all.
    HostCommand build("chmod 755 " + checkout + "/..; chmod -w " + checkout + "; " + m_asNobody + checkout + "/tools/build test short; status=$?; chmod +w " + checkout +
                      "; exit $status");
    EXPECT_EQ(build.EndByItself(), 1);
    EXPECT_NE(build.Seen().find("Build in a checkout of your own"), std::string::npos) << build.Seen();
}

TEST_F(FrontDoor, WhoMayNotWriteWhatRootHasBuiltIsToldWhatHelps)
{
    TakeBuild("add_custom_target(short)\n");
    TakeTest();
    Take("run");
    Put("pump/pump.unit", "");
    fs::create_directories(m_checkout / "build/test");
    for (const char* const command : {"tools/build test short", "./test", "./run pump"}) {
        HostCommand build("cd '" + m_checkout.string() + "' && chmod 755 .. tools/* && chmod 777 . build && chmod 555 build/test && exec " + m_asNobody + command);
        EXPECT_EQ(build.EndByItself(), 1);
        EXPECT_NE(build.Seen().find("sudo chown -R "), std::string::npos) << build.Seen();
        // The advice ends with the path of the whole build folder in quotes, not just that of
        // build/test.
        EXPECT_TRUE(build.Seen().ends_with("/build'\n")) << build.Seen();
    }
}

}  // namespace

// Programs and external code get default values of classes that they name by their files.
#include "server/refs/ClassByPath.h"
#include "classes/ClassTesting.h"
#include "components/IAppServerExec.h"
#include <fstream>
#include <thread>

namespace {

// Knows the application 7 alone; any other number gives null, which leads to the error 1424 below.
struct AppServer : IAppServerExec {
    JQContext* GetContextFromAppRef(uint32_t application) override { return application == 7 ? context : nullptr; }
    JQContext* context = nullptr;
};

class ClassByPathTest : public ClassTest {
protected:
    ClassByPathTest()
    {
        // Both classes have the same data, so they can be told apart by name only.
        ClassFile("A.jqclass", TDRCluster(TDWCluster("data") << TDWInt32("speed"))).Write();
        ClassFile("B.jqclass", TDRCluster(TDWCluster("data") << TDWInt32("speed"))).Write();
    }
    // Runs before the base fixture is torn down, so the value is let go while its class still
    // exists.
    ~ClassByPathTest() override { m_value.Deflate(true); }

    // The result lands in m_value, which keeps what the previous call left there until this one
    // replaces it.
    MgErr Make(const std::string& name, uint32_t application = 7)
    {
        const PathRef path("/c/" + name, PathRef::kStringUnix);
        return JQClassDefaultInstanceFromPath(&path, application, 0, &m_value);
    }
    std::string NameOfClass() const { return m_value ? m_value.GetClass()->GetIdentity().GetDelimitedName() : ""; }

    UDClassInstPtr m_value;
};

TEST_F(ClassByPathTest, GivesTheDefaultValueOrSaysWhyNot)
{
    EXPECT_EQ(Make("A.jqclass"), 53) << "without a server the call must fail";
    EXPECT_FALSE(m_value);
    Provided<IAppServerExec, AppServer> server;
    server.context = m_context;
    // A is loaded beforehand and B is not, so the loop covers a class in memory as well as one
    // that must first be read from its file.
    ASSERT_NE(LoadClass("A.jqclass"), nullptr);
    for (const char* name : {"A.jqclass", "B.jqclass"}) {
        EXPECT_EQ(Make(name), kNoErr) << name;
        EXPECT_EQ(NameOfClass(), name);
        EXPECT_FALSE(m_value.IsDefaultDefault());
    }
    std::ofstream(m_root.HostPath() / "c/Bad.jqclass") << "no class";
    const struct { const char* name; uint32_t application; MgErr err; } cases[] = {{"none.jqclass", 7, 7}, {"", 7, 1059}, {"A.jqclass", 9, 1424}};
    for (const auto& c : cases) {
        EXPECT_EQ(Make(c.name, c.application), c.err) << c.name;
        // A failed call must not leave the value of B from the loop above; it gives the default of
        // the base class instead.
        EXPECT_TRUE(m_value.IsDefaultDefaultOf(UltimateBaseClass()));
    }
    EXPECT_NE(Make("Bad.jqclass"), kNoErr);
    EXPECT_TRUE(m_value.IsDefaultDefaultOf(UltimateBaseClass()));
}

TEST_F(ClassByPathTest, ProgramsAskOnTheirOwnThreads)
{
    Provided<IAppServerExec, AppServer> server;
    server.context = m_context;
    std::atomic<bool> isDone = false;
    MgErr err = 9;
    std::thread program([&] {
        err = Make("A.jqclass");
        isDone = true;
    });
    // The program's call may need work done on the main thread, so this thread keeps running
    // posted work. Joining at once could leave both waiting for each other.
    while (!isDone)
        if (!m_main.RunPosted())
            std::this_thread::yield();
    program.join();
    // Reading the plain err is sound here because join comes first.
    EXPECT_EQ(err, kNoErr);
    EXPECT_EQ(NameOfClass(), "A.jqclass");
}

}  // namespace

// Development hosts deploy libraries, and units that belong to them.
#include "components/PostWork.h"
#include "engine/support/DeployingHosts.h"
#include "engine/support/Families.h"
#include "engine/support/Pumps.h"
#include "host/downloads/DownloadSession.h"
#include "libraries/JQLibrary.h"
#include "linker/graph/LinkTable.h"
#include "server/refs/ClassByPath.h"
#include "server/refs/KQRef.h"
#include "support/UnitFiles.h"
#include "support/UnitTables.h"

namespace {

class HostLibraries : public DeployingHosts {
protected:
    void SetUp() override
    {
        DeployingHosts::SetUp();
        SetMeaningsOfClassFiles();
    }
    std::string TextOf(const std::string& library) const override
    {
        if (KindOf(library) != kClassLinkObjType)
            return PackedFile::Description(PackedFile::Item(m_file, "KQ", "../" + m_file));
        ClassFile cls(library, ClassData(m_data));
        if (const auto more = m_more.find(library); more != m_more.end())
            cls.more = more->second;
        cls.members = {{m_file, true, 1, FactsOfMethod(library.c_str(), true)}};
        return cls.Text();
    }

    std::string HostsFolder() const override { return m_folder; }

    std::string m_file;  // the file of the library's member
    const char* m_data = "speed";  // the data of a class
    std::map<std::string, std::string> m_more;  // further properties, by the classes' names
    std::string m_folder;
};

}  // namespace

TEST_F(HostLibraries, ComeWithTheirUnits)
{
    for (const auto& [library, file] : {std::pair("Tank.jqlib", "fills.kq"), {"Motors.jqlibp", "torque.kq"}, {"Pump.jqclass", "flow.kq"}}) {
        const std::string member = std::string(library) + ":" + file;
        m_file = file;
        for (const bool isWholeName : {false, true}) {
            Play([&] {
                Host host(PortForHosts());
                m_sendsWholeNames = isWholeName;
                EXPECT_TRUE(Download(host, {member, library}));
                EXPECT_EQ(m_error, kNoErr) << member;
                m_units = {member, library};
                Attach(host, library);
                Attach(host, member);
                OnMainLoop([&] {
                    QualifiedName name;
                    EXPECT_EQ(name.FromString(member), kNoErr);
                    Gexon* const unit = FindKQByName(name, GetMyComputerJQContext());
                    ASSERT_TRUE(unit) << member;
                    EXPECT_TRUE(!unit->IsBad() && unit->m_library) << member;
                });
                CleanUp(host);
            });
        }
        EXPECT_TRUE(WatchLinkObjs(JQLibrary::kType).empty()) << library;
    }
}

// A host that connects again finds its files by these paths.
TEST_F(HostLibraries, KeepThePathsThatTheyHaveAtTheirHost)
{
    m_file = "fills.kq";
    m_folder = "/projects/tank";
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, {"Tank.jqlib:fills.kq", "Tank.jqlib"}));
        ASSERT_EQ(m_error, kNoErr);
        host.Tell(kOpReportHierInfo, "");
        (void)host.HearUntil(kOpJQHierInfo);
        for (const char* const file : {"fills.kq", "Tank.jqlib"})
            EXPECT_NE(host.tail.find(FlatPath(HostsPathOf(file))), std::string::npos) << file;

        std::set<int32_t> heard;
        host.Tell(kOpCleanUpTestSet, "");
        while (!heard.contains(kOpCleanedUpTestSet))
            heard.insert(host.Hear().opCode);
        EXPECT_TRUE(heard.contains(kOpInstrumentClosed)) << "the host wasn't told that the unit was closed";
        EXPECT_TRUE(heard.contains(kOpJQLibClosed)) << "the host wasn't told that the library was closed";
    });
    RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
}

// The method is there already, and lacks its code: its host isn't told that it has a program there.
TEST_F(HostLibraries, AreRefusedIfTheEngineKnowsThatTheyCannotRun)
{
    const std::string member = "Pump.jqclass:flow.kq";
    WritePumps(RootFolder() + "/c");
    TakeCodeOut("/c/flow.kq", WithoutCode::kToBeCompiled);
    Play([&] {
        OnMainLoop([&] {
            const PathRef path("/c/flow.kq", PathRef::kStringUnix);
            QualifiedName name;
            ASSERT_EQ(name.FromString(member), kNoErr);
            const LinkIdentity identity(name, GetMyComputerJQContext(), &path);
            LoadState load(identity, LoadStateFlags::kNoDialog);
            LoadInstrumentSource* source = nullptr;
            MgErr err = OpenKQFileSourceAtPath(&source, identity, true);
            ASSERT_EQ(err, kNoErr);
            const Gexon* const unit = LoadInstrument(&err, identity, &source, &load);
            ASSERT_TRUE(unit) << err;
            EXPECT_FALSE(unit->m_execution.GetKQExecState());
        });
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, {member}));
        EXPECT_TRUE(m_errors.empty()) << "the engine didn't ask for it";
        EXPECT_EQ(m_error, kTopLevelBadErr);
        CleanUp(host);
    });
}

// A host that closes something gives up its channel, so it isn't told of the end. It is told of anything else that closes with it.
TEST_F(HostLibraries, TellOfTheirEndUnlessTheHostHasClosedThem)
{
    using Heard = std::set<int32_t>;
    const struct {
        std::string library, file;
        bool closesUnitFirst;
        Heard heard;
    } cases[] = {
        {"Tank.jqlib", "fills.kq", true, {kOpJQLibClosed}},
        {"Tank.jqlib", "fills.kq", false, {}},  // the unit has kept the library loaded
        {"Motors.jqlibp", "torque.kq", true, {kOpJQLibClosed}},
        {"Motors.jqlibp", "torque.kq", false, {kOpInstrumentClosed}},
    };
    for (const auto& c : cases) {
        m_file = c.file;
        Play([&] {
            const std::string member = c.library + ":" + c.file;
            Host host(PortForHosts());
            EXPECT_TRUE(Download(host, {member, c.library}));
            ASSERT_EQ(m_error, kNoErr);
            for (const bool closesUnit : {c.closesUnitFirst, !c.closesUnitFirst})
                host.Tell(closesUnit ? kOpCloseInstrument : kOpCloseJQLib, "", 0, host.channels[closesUnit ? member : c.library]);
            host.Tell(kOpCleanUpTestSet, "");
            Heard heard;
            while (!heard.contains(kOpCleanedUpTestSet))
                heard.insert(host.Hear().opCode);
            heard.erase(kOpCleanedUpTestSet);
            EXPECT_EQ(heard, c.heard) << c.library << c.closesUnitFirst;
        });
        RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
        EXPECT_TRUE(WatchLinkObjs(JQLibrary::kType).empty()) << c.library;
    }
}

namespace {

// The host deploys a class again after people have changed it, and the engine compares the signatures of both versions.
class ChangedHostClasses : public HostLibraries {
protected:
    ChangedHostClasses()
    {
        m_file = "flow.kq";
        m_tellsSignatures = true;
    }

    const std::string m_class = "Pump.jqclass", m_method = "Pump.jqclass:flow.kq";
    const std::string m_first = "meter.kq", m_second = "dryplant.kq";  // programs with that class
};

}  // namespace

// The member is the same as before, but was made by the old class.
TEST_F(ChangedHostClasses, ReplaceTheirUnits)
{
    Play([&] {
        Host host(PortForHosts());
        for (const auto& [data, sent] : {std::pair("speed", 2u), {"speed", 0u}, {"pressure", 2u}}) {
            m_data = data;
            EXPECT_TRUE(Download(host, {m_method, m_class}));
            EXPECT_EQ(m_error, kNoErr);
            EXPECT_EQ(m_errors.size(), sent) << data;
        }
        CleanUp(host);
    });
}

// Another program has the former version of a class, and goes on with it. Once that program comes along, all get the new one.
TEST_F(ChangedHostClasses, WaitForAnotherProgramThatTheHostIsToldOf)
{
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, {m_first, m_method, m_class}));
        ASSERT_EQ(m_error, kNoErr);
        (void)ErrorsToldBy(host);
        m_data = "pressure";
        EXPECT_TRUE(Download(host, {m_second, m_method, m_class}));
        EXPECT_EQ(m_error, kOtherKQInMemoryErr);
        EXPECT_NE(ErrorsToldBy(host).find(m_class + " can't be replaced: " + m_first + " uses"), std::string::npos);
        OnMainLoop([&] {
            EXPECT_FALSE(FindKQByName(m_second));
            ASSERT_TRUE(FindKQByName(m_first));
            EXPECT_FALSE(FindKQByName(m_first)->IsBad());
        });
        EXPECT_TRUE(Download(host, {m_first, m_second, m_method, m_class}));
        EXPECT_EQ(m_error, kNoErr);
        EXPECT_EQ(m_errors.size(), 4u) << "each must be sent again";
        CleanUp(host);
    });
}

// People change what a class says about itself, and start one of their programs again while another one with that class is deployed.
TEST_F(ChangedHostClasses, ServeOtherProgramsOnWhenOnlyTheirDescriptionDiffers)
{
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, {m_first, m_method, m_class}));
        const struct {
            std::string more;
            MgErr err;
        } cases[] = {{ClassFile::Property("FQ.Lib.Description", "Str", "moves water"), kNoErr},
                     {ClassFile::Property("FQ.Lib.Version", "Str", "1.0.0.1"), kOtherKQInMemoryErr}};
        for (const auto& c : cases) {
            m_more[m_class] = c.more;
            EXPECT_TRUE(Download(host, {m_second, m_method, m_class}));
            EXPECT_EQ(m_error, c.err) << c.more;
            OnMainLoop([&] {
                for (const std::string& program : {m_first, m_second}) {
                    Gexon* const unit = FindKQByName(program);
                    EXPECT_TRUE(unit && !unit->IsBad()) << program << " after " << c.more;
                }
            });
        }
        CleanUp(host);
    });
}

// People change a method and start their program again. Its callers know the method by its class, so both are replaced.
TEST_F(ChangedHostClasses, ComeWithTheirChangedMethod)
{
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, {m_second, m_method, m_class}));
        EXPECT_EQ(m_error, kNoErr);
        CompileAgain(m_method);
        EXPECT_TRUE(Download(host, {m_second, m_method, m_class}));
        EXPECT_EQ(m_error, kNoErr);
        EXPECT_EQ(m_errors.size(), 3u) << "each must be sent again";

        EXPECT_TRUE(Download(host, {m_first, m_method, m_class}));
        (void)ErrorsToldBy(host);
        CompileAgain(m_method);
        EXPECT_TRUE(Download(host, {m_second, m_method, m_class}));
        EXPECT_EQ(m_error, kOtherKQInMemoryErr);
        EXPECT_NE(ErrorsToldBy(host).find(m_class + " can't be replaced: " + m_first + " uses"), std::string::npos);
        OnMainLoop([&] {
            Gexon* const unit = FindKQByName(m_second);
            EXPECT_TRUE(unit && !unit->IsBad());
        });
        CleanUp(host);
    });
}

namespace {

class ChangedHostFamilies : public HostLibraries {
protected:
    struct Version {
        Family family;
        std::vector<std::string> names;
        std::map<std::string, std::string> files;
    };
    static inline const std::string kAsks = "asks.kq";
    static constexpr FamilyCall kCall = {"Shape", "Shape", "area"};

    ChangedHostFamilies() { m_tellsSignatures = true; }
    static int32_t IsProgramThere(UDClassInstPtr*) { return FindKQByName(kAsks) != nullptr; }
    static void Release(UDClassInstPtr* object) { object->Deflate(true); }
    std::string TextOf(const std::string& library) const override { return m_otherFiles.at(library); }

    // Makes the files that the host has, with a program that calls a method.
    static Version Make(const Family& family)
    {
        Version version{family, {}, {}};
        const auto take = [&](const std::string& name, const std::string& path) {
            std::ifstream in(RootFolder() + "/c/" + path, std::ios::binary);
            std::string file{std::istreambuf_iterator<char>(in), {}};
            const size_t digest = std::hash<std::string>()(file);
            if (path.ends_with(".kq"))
                file.replace(kSignaturePlace, sizeof digest, Bytes(&digest, sizeof digest));
            version.names.push_back(name);
            version.files[name] = file;
            in.close();
            std::filesystem::remove(RootFolder() + "/c/" + path);
        };
        WriteClasses(family);
        WriteProgram(family, kAsks, {kCall, kCall});
        take(kAsks, kAsks);
        for (const auto& [cls, its] : family) {
            for (const auto& [name, method] : its.methods) {
                take(cls + ".jqclass:" + name + ".kq", cls + "/" + name + ".kq");
                if (!method.unit.empty())
                    take(method.unit + ".kq", method.unit + ".kq");
            }
            take(cls + ".jqclass", cls + ".jqclass");
        }
        return version;
    }
    void DeployAndRun(Host& host, const Version& version)
    {
        m_otherFiles = version.files;
        EXPECT_TRUE(Download(host, version.names));
        ASSERT_EQ(m_error, kNoErr) << ErrorsToldBy(host);
        OnMainLoop([&] { EXPECT_EQ(ContextRunKQ(FindKQByName(kAsks), 0, false, 0), kNoErr); });
        Until([&] { return !IsActive(FindKQByName(kAsks)); });
        OnMainLoop([&] {
            FamilyObject object = NewObject(version.family, kCall.object);
            EXPECT_EQ(Get<uint32_t>(FindKQByName(kAsks), 1), CallMethod(version.family, &object, kCall.method, 0));
        });
    }
};

}  // namespace

// People change what methods of other classes call, or delete such a method or its class, and start their program again.
TEST_F(ChangedHostFamilies, ComeWithWhatTheirMethodsCall)
{
    const Family shapes = {{"Shape", {.methods = {{"area", {.number = 1, .unit = "scale"}}}}},
                           {"Circle", {.parent = "Shape", .methods = {{"area", {.number = 2, .callsParent = true}}}}}};
    Family scaled = shapes, changed = shapes;
    scaled["Shape"].methods["area"].unitsNumber = 5;
    changed["Shape"].methods["area"].number = 5;
    Family inheriting = changed, alone = changed;
    inheriting["Circle"].methods.clear();
    alone.erase("Circle");
    const Version first = Make(shapes);
    for (const Version& next : {Make(scaled), Make(inheriting), Make(alone)})
        Play([&] {
            Host host(PortForHosts());
            DeployAndRun(host, first);
            DeployAndRun(host, next);
            CleanUp(host);
        });
}

// The program has an object of a class that it has loaded itself, and releases it only once it is closed. The parent of that class has changed.
TEST_F(ChangedHostFamilies, WaitForObjectsThatLeaveWithTheirProgram)
{
    Family shapes = {{"Shape", {.methods = {{"area", {}}}}}};
    const Version first = Make(shapes);
    shapes["Shape"].methods["area"].number = 5;
    const Version next = Make(shapes);
    shapes["Circle"] = {.parent = "Shape"};
    WriteClasses(shapes);
    UDClassInstPtr circle;
    Play([&] {
        Host host(PortForHosts());
        DeployAndRun(host, first);
        OnMainLoop([&] {
            const PathRef path("/c/Circle.jqclass", PathRef::kStringUnix);
            ASSERT_EQ(JQClassDefaultInstanceFromPath(&path, GetMyComputerJQContext()->GetImportedHandle(), 0, &circle), kNoErr);
            EXPECT_EQ((PostWork<Release, IsProgramThere>({}, &circle)), kNoErr);
        });
        DeployAndRun(host, next);
        CleanUp(host);
    });
}

// The host sends only a unit that the method calls. The client has opened the method itself, without a program.
TEST_F(ChangedHostFamilies, LeaveClientsTheirMethods)
{
    Family shapes = {{"Shape", {.methods = {{"area", {.unit = "scale"}}}}}};
    WriteClasses(shapes);
    const PathRef path("/c/Shape/area.kq", PathRef::kStringUnix);
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &ref), kNoErr);
    shapes["Shape"].methods["area"].unitsNumber = 5;
    m_otherFiles = Make(shapes).files;
    Play([&] {
        Host host(PortForHosts());
        EXPECT_TRUE(Download(host, {"scale.kq"}));
        EXPECT_EQ(m_error, kOtherKQInMemoryErr);
        OnMainLoop([&] { EXPECT_EQ(KQRefRelease(ref), kNoErr); });
    });
}

// Two programs call a method. That method, or one that overrides it, calls an ordinary unit, which a client has opened. The host closes one of the
// programs.
TEST_F(ChangedHostFamilies, KeepWhatTheyCallForOtherPrograms)
{
    const std::string unit = "scale.kq", second = "second.kq";
    const Family called = {{"Shape", {.methods = {{"area", {.unit = "scale"}}}}}};
    const Family overriding = {{"Shape", {.methods = {{"area", {}}}}}, {"Circle", {.parent = "Shape", .methods = {{"area", {.unit = "scale"}}}}}};
    for (Version version : {Make(called), Make(overriding)})
        Play([&] {
            Host host(PortForHosts());
            DeployAndRun(host, version);
            std::ranges::replace(version.names, kAsks, second);
            m_otherFiles[second] = version.files[kAsks];
            EXPECT_TRUE(Download(host, version.names));
            EXPECT_EQ(m_error, kNoErr);
            uint32_t ref = 0;
            OnMainLoop([&] { EXPECT_EQ(KQRefGetByName(kLocalAppRef, QualifiedName(unit), {.options = kKQRefTrusted}, &ref), kNoErr); });
            host.Tell(kOpCloseApp, "", HostChannel(kAsks), host.channels[kAsks]);
            EXPECT_EQ(host.HearUntil(kOpCloseAppAck).error, kNoErr);
            OnMainLoop([&] { EXPECT_EQ(KQRefRelease(ref), kNoErr) << version.family.size(); });
            CleanUp(host);
        });
}

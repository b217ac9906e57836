/*
 * Checks packed libraries: resource files that hold a zip with a library's files, its settings and
 * the platform it was built for. The tests write small libraries to the disk and reach the items
 * in them by path, by qualified name or through the locators. An item can have an exported name
 * that differs from its place in the zip, and a library can be renamed, damaged or already loaded.
 * Those cases decide whether an item is found, under which name, and with which error. Loaded
 * libraries are imitated by small link objects.
 */
#include "linker/TestGraph.h"
#include "loading/ResFileLocator.h"
#include "loading/XMLFileLocator.h"
#include "loading/containers/ArchiveComponent.h"
#include "loading/containers/ContainerPaths.h"
#include "loading/containers/ContainerFiles.h"
#include "loading/containers/PackedLibraryAccess.h"
#include "loading/containers/PackedLibraryFile.h"
#include "loading/containers/PackedLibraryPaths.h"
#include "support/ClassFiles.h"
#include "support/EngineThread.h"
#include "support/FailingMemory.h"
#include "support/PackedFile.h"
#include "support/Places.h"
#include "support/ZBlock.h"
#include "types/core/saved/FlatTypeCache.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include "units/LoadInstrumentSource.h"

namespace {

// Puts the length in four bytes, highest first, before the text: "abc" becomes 00 00 00 03 and the
// three letters.
std::string LongString(const std::string& text)
{
    std::string bytes(4, '\0');
    WriteBE32(bytes.data(), text.size());
    return bytes + text;
}

// Starts the linker and puts a library for platform 14, 2 on the disk as /c/Motor.jqlibp, which
// most tests use. IsBuiltForOnePlatform shows that this pair passes the check and others don't.
class PackedLibrary : public ContainerTest {
protected:
    PackedLibrary()
    {
        InitLinker();
        PutLibrary("/c/Motor.jqlibp", 14, 2);
    }
    ~PackedLibrary() override { UninitLinker(); }

    // Writes the usual contents. The third argument of Add is the name under which a file is
    // exported, without the library's own name before the colon. Own.txt has none and stays
    // private. In.txt is exported as a member of a class, which its folder Deep doesn't show.
    void PutLibrary(const std::string& path, char os, char cpu, bool withPlatform = true)
    {
        PutLibrary(path, os, cpu, withPlatform,
                   ZipImage()
                       .Add(kEmbeddedDescription, "<library/>")
                       .Add("Drivers/Sub.txt", "exported", ":Sub.txt")
                       .Add("Drivers/Own.txt", "private")
                       .Add("Deep/In.txt", "nested", ":Class.jqclass:In.txt"));
    }
    // Builds the library as a resource file in memory, with the zip and the DATA resources, and
    // writes its image to the path. Without the platform, the DATA resources 3 and 4 are left out,
    // not set to 0; the two cases must give different errors.
    void PutLibrary(const std::string& path, char os, char cpu, bool withPlatform, const ZipImage& zip)
    {
        int32_t refnum = 0;
        ASSERT_EQ(ArchiveCreateInMemory(&refnum), kNoErr);
        // A failed ASSERT leaves only this lambda, so the library is written even if a resource is
        // missing.
        const auto add = [&](QuadChar type, int32_t id, const std::string& bytes) {
            ASSERT_EQ(RAdd(HandleOf(bytes), refnum, type, id, nullptr), kNoErr);
        };
        add(kZipResource, 0, zip.Scrambled());
        add(MakeQuadChar("DATA"), 1, LongString("<settings/>"));
        add(MakeQuadChar("DATA"), 2, LongString("/c/project.jqproj"));
        if (withPlatform) {
            add(MakeQuadChar("DATA"), 3, std::string(1, os));
            add(MakeQuadChar("DATA"), 4, std::string(1, cpu));
        }
        PutResFile(path, refnum);
        RCloseFile(refnum);
    }
    // Returns the file of a unit that contains only the name of its library.
    static std::string UnitOf(const std::string& library)
    {
        int32_t unit = 0;
        UHandle image = nullptr;
        EXPECT_EQ(ArchiveCreateInMemory(&unit), kNoErr);
        // The number 1 in four bytes, then the name's length in one byte, then the name. The 4 is
        // passed because the literal starts with a zero, where the string would otherwise end. One
        // byte limits the name to 255 characters.
        EXPECT_EQ(RAdd(HandleOf(std::string("\0\0\0\1", 4) + char(library.size()) + library), unit, MakeQuadChar("LIBN"), 0, nullptr), kNoErr);
        EXPECT_EQ(RGetResFile(unit)->RGetMemFileHandle(&image), kNoErr);
        RCloseFile(unit);
        return TextOf(image);
    }
    static std::string NameOfToday(const QualifiedName& name)
    {
        std::string text;
        EXPECT_EQ(name.ToString(text), kNoErr);
        return text;
    }
    static LinkIdentity IdentityOf(const std::string& name, const std::string& path) { return Ident(name, path); }

    ContainerPaths m_paths;
};

// A loaded library, reduced to its packed file.
class LoadedLibrary final : public TestObj {
public:
    // The packed file starts closed. A test opens it after the object has joined the linker's
    // graph.
    explicit LoadedLibrary(const LinkIdentity& identity) : TestObj(identity) {}
    bool InheritsFrom(QuadChar type) const override { return type == MakeQuadChar("LIBP") || TestObj::InheritsFrom(type); }
    bool IsJQLibp() const override { return true; }
    PackedLibraryFile* GetPackedFile() override { return &file; }
    PackedLibraryFile file;
};

// Counts as a packed library too, but under the type LIBR, and it doesn't override GetPackedFile
// as LoadedLibrary does. So the library's contents have to come from the file at its path.
class LoadedOwner final : public TestObj {
public:
    using TestObj::TestObj;
    bool InheritsFrom(QuadChar type) const override { return type == MakeQuadChar("LIBR") || TestObj::InheritsFrom(type); }
    bool IsJQLibp() const override { return true; }
};

// The library's units were saved under its old name.
TEST_F(PackedLibrary, MayBeRenamed)
{
    ASSERT_EQ(StartArchives(), kNoErr);
    // The file is called Engine.jqlibp, while the unit in it still names Motor.jqlibp as its
    // library.
    PutLibrary("/c/Engine.jqlibp", 14, 2, true, ZipImage().Add(kEmbeddedDescription, "<library/>").Add("Unit.kq", UnitOf("Motor.jqlibp"), ":Unit.kq"));
    const LinkIdentity wanted = Ident("Engine.jqlibp:Unit.kq", "/c/Engine.jqlibp/Unit.kq");
    LoadState load(LinkIdentity(), LoadStateFlags::kNoDialog);
    ResFileLocator locator(wanted, 0, &load);
    EXPECT_EQ(locator.LocateFile(), kNoErr);
    // The identity must be the one that was asked for, without the old library name from the unit.
    EXPECT_EQ(locator.GetIdentity().CompareFull(wanted), 0);
    StopArchives();
}

// Keeps types between reads: equal records return the type that was made before.
struct KeptTypes {
    KeptTypes()
    {
        EXPECT_EQ(FlattenedTypeCache::Init(), kNoErr);
        // Set after Init and cleared before Uninit, so the cache isn't used while it doesn't
        // exist.
        gEnableFlatTypeCache = true;
    }
    ~KeptTypes()
    {
        gEnableFlatTypeCache = false;
        FlattenedTypeCache::Uninit();
    }
};

// The types that all members share contain names of the library's classes, too. The old and the renamed file may be open at the same time.
TEST_F(PackedLibrary, ItsTypesNameItsMembersAsItIsCalledToday)
{
    const AlignedTypes started;
    // Declared before the list of types, so that the cache is still there when the list is
    // destroyed.
    const KeptTypes kept;
    TMTypeList types;
    // Two classes belong to the library Old, one of them inside another library. The class of
    // Other.jqlibp and the one without a library must keep their names.
    for (const char* const cls : {"Old.jqlibp:Pump.jqclass", "Old.jqlibp:Pipes.jqlib:Valve.jqclass", "Other.jqlibp:Pump.jqclass", "Pump.jqclass"}) {
        uint8_t name[256];
        ASSERT_EQ(QualifiedNameToPStrHack(NameOf(cls), name), kNoErr);
        ASSERT_EQ(types.AddTD(TDRUDClassInst(0, nullptr, name, nullptr).GetTDImpPtr()), kNoErr);
    }
    TDWInt32 speed;
    // A typedef carries a qualified name as well. It becomes the type at index 4, behind the four
    // classes.
    ASSERT_EQ(speed.SetTypedef(TDRTypedef(NameOf("Old.jqlibp:speed.ctl"), 0)), kNoErr);
    ASSERT_EQ(types.AddTD(speed.CheckIn().GetTDImpPtr()), kNoErr);
    JQDataOptions options(kClassFileVersion);
    AutoDSHandle<UHandle> flat;
    ASSERT_EQ(FlattenListOfTypes(&options, &types, nullptr, flat.Slot(), false, nullptr), kNoErr);
    PackedFile library;
    library.types = ZBlock({reinterpret_cast<const char*>(*flat.Get()), DSGetHandleSize(flat)});
    // Besides the types, only unit.kq tells the library's old name. The damaged unit comes first
    // and must neither stop the opening nor hide that name.
    library.zip.Add("damaged.kq", "nothing", ":damaged.kq").Add("unit.kq", UnitOf("Old.jqlibp"), ":unit.kq");
    // Both files stay open to the end and have equal type records. With the cache on, the second
    // must not get types that were renamed for the first.
    PackedLibraryFile files[2];
    const std::string image = library.Image("");
    // The first pair is written with its type, which the list needs to understand the second.
    for (const auto& [file, name] : {std::pair(&files[0], "Old.jqlibp"), {&files[1], "New.jqlibp"}}) {
        PackedFile::Put(std::string("/c/") + name, image);
        ASSERT_EQ(file->Open(PathOf(std::string("/c/") + name), nullptr, kClassFileVersion), kNoErr);
        const std::string expected[] = {name + std::string(":Pump.jqclass"), name + std::string(":Pipes.jqlib:Valve.jqclass"), "Other.jqlibp:Pump.jqclass", "Pump.jqclass"};
        for (int32_t i = 0; i < 4; i++)
            EXPECT_EQ(NameOfToday(ClassIdOf(TDR(file->ExportedTypes()->GetTD(i)))->GetQualifiedName()), expected[i]);
        EXPECT_EQ(NameOfToday(TDR(file->ExportedTypes()->GetTD(4)).GetTypedef().GetQualifiedName()), name + std::string(":speed.ctl"));
    }
}

TEST_F(PackedLibrary, UnitsAreAlsoReadOutOfZips)
{
    ASSERT_EQ(StartArchives(), kNoErr);
    // Opened as binary, because the unit's bytes must reach the zip unchanged.
    std::ifstream unit(UNIT_FILES "/addone.kq", std::ios::binary);
    Put("/c/app.zip", ZipImage().Add("in/addone.kq", {std::istreambuf_iterator<char>(unit), {}}).Bytes());
    LoadState load(LinkIdentity(), LoadStateFlags::kNoDialog);
    KQSourceLocator locator(Ident("addone.kq", "/c/app.zip/in/addone.kq"), 0, &load);
    EXPECT_EQ(locator.LocateFile(), kNoErr);
    // The path leads into the zip, yet it must count as found in the expected place, not by a
    // search.
    EXPECT_EQ(locator.LocaterResults(), LoadState::kFoundWhereExpected);
    LoadInstrumentSource* const source = locator.GetKQSource();
    ASSERT_TRUE(source);
    UHandle pane = nullptr;
    EXPECT_EQ(source->GetHandle(MakeQuadChar("CONP"), 0, &pane), kNoErr);
    // The source came from the locator, but it is closed here by the test.
    EXPECT_EQ(source->Close(nullptr), kNoErr);
    StopArchives();
}

// The members of a loaded library are taken only from its own file. Members of other libraries are searched for in the folders.
TEST_F(PackedLibrary, ItsMembersAreFoundWhereverTheyWereSaved)
{
    ASSERT_EQ(StartArchives(), kNoErr);
    PutArchive("/c/x.brx", {"archived"});
    const auto find = [](const std::string& name, LoadState& load) {
        // Gives the item a path in a folder that doesn't exist, made from what follows the first
        // colon: Motor.jqlibp:Sub.txt becomes /old/Sub.txt. Without a colon, find gives npos, and
        // npos + 1 wraps to 0, so a.txt is kept whole as /old/a.txt.
        XMLFileLocator locator(Ident(name, "/old/" + name.substr(name.find(':') + 1)), 0, &load);
        UHandle contents = nullptr;
        MgErr err = locator.LocateFile();
        if (!err)
            err = locator.ReadContents(&contents);
        return err ? "error " + std::to_string(err) : TextOf(contents);
    };
    // The flag kNoSearch stays in a load state once it is set. The second state keeps the searches
    // before and after the library is loaded apart.
    LoadState load(LinkIdentity(), LoadStateFlags::kNoDialog), later(LinkIdentity(), LoadStateFlags::kNoDialog);
    m_paths.searched = {PathOf("/c/*")};
    EXPECT_EQ(find("Motor.jqlibp:Sub.txt", load), "exported");
    EXPECT_EQ(find("a.txt", load), "archived");
    EXPECT_FALSE(load.flags.Has(LoadStateFlags::kNoSearch));

    auto* const owner = new LoadedOwner(Ident("Motor.jqlibp", "/c/Motor.jqlibp"));
    // From here on the linker knows the library. RemoveNoRecurse at the end takes it out again.
    EXPECT_EQ(LinkObj::CompleteCreation(owner, nullptr), kNoErr);
    // With no folders to search, the member can be found only through the loaded library's own
    // path.
    m_paths.searched.clear();
    EXPECT_EQ(find("Motor.jqlibp:Sub.txt", later), "exported");
    EXPECT_TRUE(later.flags.Has(LoadStateFlags::kNoSearch));
    // The folders are back and a.txt was found in them before. That it fails now is due to the
    // flag in this load state.
    m_paths.searched = {PathOf("/c/*")};
    EXPECT_EQ(find("a.txt", later), "error 7");
    EXPECT_EQ(owner->RemoveNoRecurse(), kNoErr);
    StopArchives();
}

TEST_F(PackedLibrary, DividesPaths)
{
    struct DivideCase { const char *path, *library, *inside; };
    // A path is divided behind the last library in it, so /a.jqlibp/b.jqlibp/x gives
    // /a.jqlibp/b.jqlibp and x. The ending may be in capitals. For the library itself, the inner
    // path is empty but still relative, as the loop checks.
    const DivideCase cases[] = {{"/data/Motor.jqlibp/Drivers/Sub.kq", "/data/Motor.jqlibp", "Drivers/Sub.kq"},
                                {"/data/Motor.jqlibp", "/data/Motor.jqlibp", ""},
                                {"/data/Motor.JQLIBP/x", "/data/Motor.JQLIBP", "x"},
                                {"/a.jqlibp/b.jqlibp/x", "/a.jqlibp/b.jqlibp", "x"}};
    for (const DivideCase& c : cases) {
        PathRef library, inside;
        ASSERT_EQ(JQLibpDivideJQLibpPath(PathOf(c.path), &library, &inside), kNoErr) << c.path;
        EXPECT_EQ(library.ToString(PathRef::kStringUnix), c.library);
        std::string text;
        for (int32_t i = 0; i < inside.Depth(); i++)
            text += (i ? "/" : "") + inside.ItemAt(i);
        EXPECT_EQ(text, c.inside);
        EXPECT_TRUE(inside.IsOfType(PathRef::kRelative));
    }
    PathRef library;
    // The inner path may be left out by passing null. On failure the library's path must be null
    // afterwards, not the part that was looked at.
    EXPECT_EQ(JQLibpDivideJQLibpPath(PathOf("/data/plain/x.kq"), &library, nullptr), kArgErr);
    EXPECT_TRUE(library.IsOfType(PathRef::kNull));
    // The kind is that of the container around the path. The library itself lies in none, and a
    // library that doesn't exist gives 0 as well.
    EXPECT_EQ(FindContainerKind(PathOf("/c/Motor.jqlibp/x")), kInPackedLibrary);
    EXPECT_EQ(FindContainerKind(PathOf("/c/Motor.jqlibp")), 0u);
    EXPECT_EQ(FindContainerKind(PathOf("/c/None.jqlibp/x")), 0u);
    // The ending alone with its dot is enough for a name; without the dot it isn't.
    EXPECT_TRUE(IsJQLibpFileName(".jqlibp"));
    EXPECT_FALSE(IsJQLibpFileName("jqlibp"));
}

TEST_F(PackedLibrary, FindsItemsByPathAndByName)
{
    EXPECT_EQ(Read(FindPlace(IdentityOf("Motor.jqlibp:Sub.txt", "/c/Motor.jqlibp/Drivers/Sub.txt"))), "exported");
    // The folder is wrong, so the item is found by its exported name. The same wrong folder fails
    // for Own.txt, which isn't exported, and below for a path that comes without a name.
    EXPECT_EQ(Read(FindPlace(IdentityOf("Motor.jqlibp:Sub.txt", "/c/Motor.jqlibp/Moved/Sub.txt"))), "exported");
    EXPECT_EQ(Read(FindPlace(IdentityOf("Motor.jqlibp:Own.txt", "/c/Motor.jqlibp/Moved/Own.txt"))), "error 7");
    EXPECT_EQ(FindPlace(PathOf("/c/Motor.jqlibp/Moved/Sub.txt"), nullptr).error, kNotFoundErr);
    // A private file can still be reached by its exact place in the library.
    EXPECT_EQ(FindPlace(PathOf("/c/Motor.jqlibp/Drivers/Own.txt"), nullptr).exists, kFileThere);
    EXPECT_FALSE(FindPlace(PathOf("/c/plain/Own.txt"), nullptr).exists);
    // The description is treated differently from the zip's other files, whose date is kDate.
    EXPECT_GT(FindPlace(PathOf("/c/Motor.jqlibp/FQ_Embedded_Library.xml"), nullptr).info.modified, ZipImage::kDate) << "the file must have the date of its library";

    PathRef found;
    // The names of the library and the class are in lower case here and must match all the same.
    // The result is the place in the zip, not a path made from the name.
    ASSERT_EQ(JQLibpFindQualifiedName(PathOf("/c/Motor.jqlibp"), NameOf("motor.jqlibp:class.jqclass:In.txt"), &found), kNoErr);
    EXPECT_EQ(found.ToString(PathRef::kStringUnix), "/c/Motor.jqlibp/Deep/In.txt");
    EXPECT_EQ(JQLibpFindQualifiedName(PathOf("/c/Motor.jqlibp"), NameOf("Other.jqlibp:Sub.txt"), &found), kNotFoundErr);

    // The identity still has the library's old name. The path decides, so Old.jqlibp is replaced
    // by Motor.jqlibp and the rest of the name stays.
    LinkIdentity renamed = IdentityOf("Old.jqlibp:Sub.txt", "/c/Motor.jqlibp/Drivers/Sub.txt");
    ASSERT_EQ(JQLibpFixIdentityName(&renamed), kNoErr);
    EXPECT_EQ(renamed.GetDelimitedName(), "Motor.jqlibp:Sub.txt");
}

TEST_F(PackedLibrary, TellsItemsApartByTheirCase)
{
    // The two exported names differ in one letter's case. A lookup that ignored case could return
    // the file that happens to come first.
    PutLibrary("/c/Two.jqlibp", 14, 2, true, ZipImage().Add("Upper.txt", "upper", ":Sub.txt").Add("lower.txt", "lower", ":sub.txt"));
    EXPECT_EQ(Read(FindPlace(IdentityOf("Two.jqlibp:sub.txt", "/c/Two.jqlibp/Moved/sub.txt"))), "lower");
    const std::shared_ptr<PackedContainer> library = OpenPackedLibrary(PathOf("/c/Two.jqlibp"));
    // The library's own name may differ in case, but the item's may not: SUB.txt is neither
    // Sub.txt nor sub.txt.
    EXPECT_TRUE(library->Exports("two.jqlibp:sub.txt")) << "an exported file must be found with upper and lower case letters";
    EXPECT_FALSE(library->Exports("Two.jqlibp:SUB.txt"));
}

// The path passes through two containers, the library and an archive in it. The unit must still
// count as lying in a packed library.
TEST_F(PackedLibrary, HoldsWhatLiesInItsArchives)
{
    PutArchive("/c/inner.brx", {"deep"});
    PutLibrary("/c/Deep.jqlibp", 14, 2, true, ZipImage().Add("units.brx", Get("/c/inner.brx")));
    const LinkIdentity unit = IdentityOf("a.txt", "/c/Deep.jqlibp/units.brx/a.txt");
    EXPECT_EQ(Read(FindPlace(unit)), "deep");
    EXPECT_TRUE(unit.IsInPackedLibrary());
}

// Programs read resource files on their own threads while the main thread loads units.
TEST_F(PackedLibrary, AnswersOtherThreadsDuringALoad)
{
    constexpr int kLibraries = 6, kRounds = 150;
    for (int i = 0; i < kLibraries; i++)
        PutLibrary("/c/L" + std::to_string(i) + ".jqlibp", 14, 2);
    const auto readAll = [] {
        // The libraries take turns, 0 to 5 and then 0 again, so both threads keep changing between
        // them and meet at the same ones.
        for (int i = 0; i < kRounds; i++)
            EXPECT_EQ(Read(FindPlace(PathOf("/c/L" + std::to_string(i % kLibraries) + ".jqlibp/Drivers/Sub.txt"), nullptr)), "exported");
    };
    StartArcCaching();
    {
        // The inner block ends this object before caching stops, so the archives aren't closed
        // under a thread that still reads.
        const EngineThread other(readAll);
        readAll();
    }
    StopArcCaching();
}

// A name in the library's zip must not lead out of the library.
TEST_F(PackedLibrary, HoldsWhatItNames)
{
    // The second name goes down one folder and up two, so it ends outside although it doesn't
    // start with two dots. The absolute path, the bare dots and the empty name don't name a file
    // inside either.
    for (const char* name : {"../outside.txt", "a/../../outside.txt", "/c/outside.txt", "..", ""}) {
        SCOPED_TRACE(name);
        PutLibrary("/c/Bad.jqlibp", 14, 2, true, ZipImage().Add(name, "text", ":Sub.txt"));
        PathRef found;
        EXPECT_NE(JQLibpFindQualifiedName(PathOf("/c/Bad.jqlibp"), NameOf("Bad.jqlibp:Sub.txt"), &found), kNoErr)
            << found.ToString(PathRef::kStringUnix);
        PackedLibraryFile file;
        // Opening the whole library must fail as well, not just the lookup of the bad item.
        EXPECT_EQ(file.Open(PathOf("/c/Bad.jqlibp"), nullptr, 0x10008000), kCorruptErr);
    }
}

// If memory is short, the error must say so. It must not claim that the file is damaged: the caller may try again.
TEST_F(PackedLibrary, IsDamagedOnlyWhenItsFileIs)
{
    ForEachFailingAllocation([] {
        // A new object for each run, so that nothing is left from the attempt that failed. The
        // runs end when the opening succeeds.
        PackedLibraryFile file;
        const MgErr err = file.Open(PathOf("/c/Motor.jqlibp"), nullptr, 0x10008000);
        EXPECT_TRUE(!err || err == kMemErr) << err;
        return !err;
    });
    // In the first case the zip's resource is there but its bytes are no zip, so the file is
    // damaged. In the second the same bytes have another type, so the resource is missing, which
    // is a different error.
    for (const auto& [type, err] : {std::pair(kZipResource, kCorruptErr), {MakeQuadChar("ZIP "), kResourceNotFoundErr}}) {
        int32_t refnum = 0;
        ASSERT_EQ(ArchiveCreateInMemory(&refnum), kNoErr);
        ASSERT_EQ(RAdd(HandleOf("no archive"), refnum, type, 0, nullptr), kNoErr);
        PutResFile("/c/None.jqlibp", refnum);
        RCloseFile(refnum);
        PackedLibraryFile file;
        EXPECT_EQ(file.Open(PathOf("/c/None.jqlibp"), nullptr, 0x10008000), err);
    }
}

TEST_F(PackedLibrary, AnswersFromTheLoadedLibrary)
{
    TestContext context;
    const LinkIdentity identity = Ident("Motor.jqlibp", "/c/Motor.jqlibp", context);
    auto* const library = new LoadedLibrary(identity);
    // The object is in the graph before its file is opened; without it there, the searches below
    // would have no loaded library to find.
    ASSERT_EQ(LinkObj::CompleteCreation(library, nullptr), kNoErr);
    ASSERT_EQ(library->file.Open(PathOf("/c/Motor.jqlibp"), context, 0x10008000), kNoErr);
    EXPECT_EQ(library->file.SourceProject(), "/c/project.jqproj");
    EXPECT_EQ(library->file.CheckTargetPlatform(), kNoErr);
    // The name of a loaded library is compared without regard to case.
    EXPECT_EQ(FindLoadedPackedLibrary("MOTOR.jqlibp", context), library);

    const FilePlace place = FindPlace(PathOf("/c/Motor.jqlibp/Drivers/Sub.txt"), context);
    // The place must refer to the container that the loaded library already has, not to one opened
    // again from the disk.
    EXPECT_EQ(place.container, library->file.Container());
    EXPECT_EQ(place.info.modified, ZipImage::kDate);
    EXPECT_EQ(Read(place), "exported");
    std::filesystem::create_directory(m_root.HostPath() / "c/other");
    PutLibrary("/c/other/Motor.jqlibp", 14, 2);
    // This file exists on the disk, but a library of the same name is loaded from another folder.
    // Its items must not be mixed with those of the loaded one, so the path isn't found.
    EXPECT_EQ(FindPlace(PathOf("/c/other/Motor.jqlibp/Drivers/Sub.txt"), context).error, kNotFoundErr);
    EXPECT_EQ(library->RemoveNoRecurse(), kNoErr);
}

TEST_F(PackedLibrary, IsBuiltForOnePlatform)
{
    struct PlatformCase { char os, cpu; MgErr err; };
    // 16 differs from the fitting pair in the first number only. Open succeeds for the wrong
    // platforms too; the mismatch is told by CheckTargetPlatform alone.
    for (const auto& [os, cpu, err] : {PlatformCase{14, 2, kNoErr}, {16, 2, kOtherPlatformErr}, {0, 0, kOtherPlatformErr}}) {
        PutLibrary("/c/p.jqlibp", os, cpu);
        PackedLibraryFile file;
        ASSERT_EQ(file.Open(PathOf("/c/p.jqlibp"), nullptr, 0x10008000), kNoErr);
        EXPECT_EQ(file.CheckTargetPlatform(), err) << int(os);
    }
    PutLibrary("/c/p.jqlibp", 0, 0, false);
    PackedLibraryFile file;
    // Without the two platform resources the library can't be judged at all, so here Open itself
    // fails.
    EXPECT_EQ(file.Open(PathOf("/c/p.jqlibp"), nullptr, 0x10008000), kCorruptErr);
}

TEST_F(PackedLibrary, ListsWhatItExports)
{
    LStrArrayHandle names = nullptr;
    PathArrayHandle paths = nullptr;
    // The second round passes the filled arrays in again. They must be replaced, not extended, so
    // the count stays 3 and doesn't become 6.
    for (int i = 0; i < 2; i++) {
        ASSERT_EQ(JQLibpGetExportedFileList(PathOf("/c/Motor.jqlibp"), &names, &paths), kNoErr);
        ASSERT_EQ((*names)->count, 3);
        ASSERT_EQ((*paths)->count, 3);
    }
    // The library comes first, with an empty path. Sub.txt and In.txt have a depth of 2 because
    // the paths are those in the zip, a folder and a file, whatever the exported name looks like.
    // The private Own.txt is absent.
    const std::pair<const char*, int32_t> expected[] = {{"Motor.jqlibp", 0}, {"Motor.jqlibp:Sub.txt", 2}, {"Motor.jqlibp:Class.jqclass:In.txt", 2}};
    for (int32_t i = 0; i < 3; i++) {
        EXPECT_EQ(StdStringFromLStr((*names)->elements[i]), expected[i].first);
        EXPECT_EQ((*paths)->paths[i]->Depth(), expected[i].second);
    }
    EXPECT_NE(JQLibpGetExportedFileList(PathOf("/c/none.jqlibp"), &names, &paths), kNoErr);
    // A failed call clears the arrays from the rounds before, so the caller is left with nothing
    // to dispose of and no old list to take for a new one.
    EXPECT_EQ(names, nullptr);
    EXPECT_EQ(paths, nullptr);
}

}  // namespace

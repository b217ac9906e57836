/*
 * Tests the way from the identity of a unit to a loaded Gexon: finding its place, opening a
 * LoadInstrumentSource there and building the unit from it. Copies of the sample addone.kq are put
 * into the folder c under RootFolder(), which the engine sees as /c, and are then nested in one
 * another, packed, damaged or taken away. The fixture keeps the linker and unit services provided
 * while a test runs. Tests that work with identities open a context first, and give back units
 * with RemoveUnit and sources with Close before CloseJQContextObj.
 */
#include "loading/LoadInstrument.h"
#include "context/ContextTesting.h"
#include "core/ByteOrder.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LinkerInterface.h"
#include "files/resources/ResourceManager.h"
#include "components/IEditor.h"
#include "components/IRTProtocol.h"
#include "loading/InstanceLoading.h"
#include "loading/KQFileFacts.h"
#include "loading/KQFiles.h"
#include "loading/KQLoad.h"
#include "loading/LoadProgress.h"
#include "core/memory/AutoDeletor.h"
#include "loading/containers/ArchiveEdit.h"
#include "loading/containers/ContainerPaths.h"
#include "loading/containers/PackedLibraryPaths.h"
#include "loading/containers/Zip.h"
#include "loading/KQLoadingCallbacks.h"
#include "loading/OpenInstrument.h"
#include "loading/ResFileLocator.h"
#include "loading/TypeResources.h"
#include "platform/FileFaults.h"
#include "support/FileMeanings.h"
#include "support/MemResFile.h"
#include "support/Sequences.h"
#include "support/UnitFiles.h"
#include "support/UnitTables.h"
#include "support/ZipImage.h"
#include "types/kinds/TestDatum.h"
#include "units/interfaces/ExecKQ.h"
#include "units/Gexon.h"
#include "units/interfaces/GexonInterface.h"
#include "units/instances/InstanceNames.h"
#include <cstddef>
#include <cstring>
#include <fstream>
#include <random>
#include <set>
#include <thread>

namespace {

class LoadInstrumentTest : public ContextTest {
protected:
    LoadInstrumentTest()
    {
        // The members are constructed before this body runs, so the linker and its callbacks are
        // already provided here.
        InitLinker();
        Component<IGexon>::Provide(GetGexonInterface());
        Component<IExecKQ>::Provide(GetExecKQ());
    }
    ~LoadInstrumentTest() override
    {
        // This body runs before the members are destroyed, so both services are withdrawn, in
        // reverse order, while the linker is still provided.
        Component<IExecKQ>::Provide(nullptr);
        Component<IGexon>::Provide(nullptr);
    }

    AlignedTypes m_types;
    // Declared before the callbacks, so the linker is provided first and withdrawn last.
    Provided<ILinker, LinkerInterface> m_linker;
    Provided<IKQLinkerCallbacks, KQLoadingCallbacks> m_callbacks;
};

}  // namespace

TEST_F(LoadInstrumentTest, MakesAUnitOfAFile)
{
    JQContext* context = Open("Cell");
    MgErr err = kNoErr;
    Gexon* const unit = LoadUnitFile("addone.kq", context, &err);
    ASSERT_EQ(err, kNoErr) << testing::PrintToString(m_lines.Take());
    ASSERT_TRUE(unit);
    EXPECT_EQ(unit->Kind(), kStandardKQ);
    // Loading registers the unit under its identity. A lookup has to give this very object and not
    // a second copy.
    EXPECT_EQ(FindKQByIdentity(unit->m_identity), unit);
    EXPECT_TRUE(unit->m_execution.codeBlock && unit->m_execution.dataBlock);
    RemoveUnit(unit);
    CloseJQContextObj(&context);
}

// Programs have thousands of small units, so each step with a file counts.
TEST_F(LoadInstrumentTest, OpensLooksAtReadsAndClosesAFileOnce)
{
    JQContext* context = Open("Cell");
    std::filesystem::copy_file(std::string(UNIT_FILES) + "/addone.kq", std::string(RootFolder()) + "/c/small.kq");
    // The lambda below captures nothing, so it can only use a variable with static storage. As the
    // vector is also thread_local, steps made on another thread would go to that thread's own
    // vector and not be counted here.
    static thread_local std::vector<FileStep> steps;
    // The comma expression records the step and then returns 0, which lets the step go on.
    gFileRefuseProc = [](FileStep step, uint32_t*) { return steps.push_back(step), 0; };
    MgErr err = kNoErr;
    Gexon* const unit = LoadUnitAt("/c/small.kq", context, &err);
    // Taken out before the first assertion: a failed ASSERT_TRUE leaves the function at once and
    // would leave the hook in place for later tests.
    gFileRefuseProc = nullptr;
    ASSERT_TRUE(unit) << err;
    // The whole sequence is compared, so a second open, a status before the open or a read in two
    // parts would all fail.
    EXPECT_EQ(steps, (std::vector{FileStep::kOpen, FileStep::kStatus, FileStep::kRead, FileStep::kClose}));
    EXPECT_NE(unit->m_modDate, 0u);
    RemoveUnit(unit);
    CloseJQContextObj(&context);
}

// Adds another unit to the owner's file.
static void AddPartTo(const char* owner, const std::string& name, const std::string& partFile = std::string(UNIT_FILES) + "/addone.kq")
{
    std::ifstream file(partFile, std::ios::binary);
    const std::string part((std::istreambuf_iterator<char>(file)), {});
    // The length 4 has to be given, because the literal starts with a zero and would otherwise be
    // taken as an empty string. The bytes are a big-endian 1.
    std::string table("\0\0\0\1", 4);
    // One length byte goes before the name, so a name can have at most 255 characters. For "part"
    // the table starts 00 00 00 01 04, followed by the four letters.
    table += char(name.size());
    table += name;
    // Fills the name's slot up with zeros, so the table has 260 bytes whatever the length of the
    // name.
    table.resize(4 + 256);
    const PathRef path(std::string("/c/") + owner, PathRef::kStringUnix);
    int32_t refnum = 0, id = 0;
    // An ASSERT in this helper leaves only the helper. The test that called it goes on, with the
    // failure recorded.
    ASSERT_EQ(ROpenFile(&path, kFMReadWrite, &refnum, nullptr, nullptr), kNoErr);
    // The order decides the ids: the table becomes KQNS 0 and the bytes of the part's file become
    // KQNS 1, as id goes up with each RAdd.
    for (const std::string& bytes : {table, part}) {
        UHandle handle = nullptr;
        ASSERT_EQ(DSCopyBlockToHandle(&handle, bytes.data(), bytes.size()), kNoErr);
        ASSERT_EQ(RAdd(handle, refnum, MakeQuadChar("KQNS"), id++, nullptr), kNoErr);
    }
    ASSERT_EQ(RCloseFile(refnum), kNoErr);
}

TEST_F(LoadInstrumentTest, TakesAUnitOutOfTheFileOfItsOwner)
{
    JQContext* context = Open("Cell");
    std::filesystem::copy_file(std::string(UNIT_FILES) + "/addone.kq", std::string(RootFolder()) + "/c/owner.kq");
    AddPartTo("owner.kq", "part");
    const PathRef path("/c/owner.kq", PathRef::kStringUnix);
    const LinkIdentity owner = LinkIdentity::LinkIdentityFromPath(&path, context);
    // Hands back only the error. The unit comes through the pointer, and the state that
    // GetInstHandle returns is dropped.
    const auto load = [](const LinkIdentity& identity, Gexon** unit) {
        MgErr err = kNoErr;
        (void)GetInstHandle(identity, unit, LoadStateFlags::kNoDialog, nullptr, &err);
        return err;
    };
    Gexon *part = nullptr, *ownerUnit = nullptr, *none = nullptr;
    // The owner isn't loaded yet, so the part has to come straight out of the owner's file.
    ASSERT_EQ(load(ComputeInstanceIdentity(owner, "part"), &part), kNoErr) << testing::PrintToString(m_lines.Take());
    EXPECT_EQ(part->m_identity.GetDelimitedName(), "owner.kq:Instance:part");
    EXPECT_TRUE(part->m_execution.codeBlock);
    // Removed so that the later load of the same part has to fetch it again, that time with its
    // owner in memory.
    RemoveUnit(part);
    ASSERT_EQ(load(owner, &ownerUnit), kNoErr);
    EXPECT_EQ(load(ComputeInstanceIdentity(owner, "part"), &part), kNoErr);
    // The owner's file is there but its table has no such name, which is kNotFoundErr and not a
    // damaged file.
    EXPECT_EQ(load(ComputeInstanceIdentity(owner, "other"), &none), kNotFoundErr);
    RemoveUnit(part);
    RemoveUnit(ownerUnit);
    CloseJQContextObj(&context);
}

TEST_F(LoadInstrumentTest, SaysThatATemplateIsInMemory)
{
    // Stands in for the editor and only counts the alerts, so the test can tell how often the user
    // would have been told something.
    struct Host : IEditor {
        int32_t OneButtonAlert(int32_t, ConstPStr, ConstPStr, int32_t, int32_t, ConstPStr) override { return ++alerts; }
        int32_t alerts = 0;
    };
    Provided<IEditor, Host> host;
    JQContext* context = Open("Cell");
    MgErr err = kNoErr;
    Gexon *const unit = LoadUnitFile("addone.kq", context, &err), *again = nullptr;
    ASSERT_TRUE(unit) << err;
    const LinkIdentity identity = unit->m_identity;
    // The unit is already in memory. Asking for its panel succeeds without an alert as long as it
    // is no template.
    EXPECT_TRUE(GetInstHandle(identity, &again, LoadStateFlags::kOpenFP, nullptr, &err));
    EXPECT_EQ(host.alerts, 0);
    // Nothing but this flag changes between the two requests, so the alert counted after the
    // second one can only come from it.
    unit->m_persistFlags2 |= kKQTemplate;
    EXPECT_TRUE(GetInstHandle(identity, &again, LoadStateFlags::kOpenFP, nullptr, &err));
    EXPECT_EQ(host.alerts, 1);
    RemoveUnit(unit);
    CloseJQContextObj(&context);
}

// -- Damaged files

// Changes a byte, cuts off the end, or both. The engine can't check machine code, so only the bytes before it are changed, except the offset of
// the list by which its calls are bound.
static std::string Damaged(std::string bytes, uint32_t believedFrom, std::mt19937& random)
{
    // One time in four the bytes are cut to a length from 0 up to the full size. The + 1 makes the
    // full size possible and keeps the divisor from being 0 when there are no bytes.
    if (random() % 4 == 0)
        bytes.resize(random() % (bytes.size() + 1));
    // How many bytes from the start may be changed. 0 for believedFrom means all of them, and the
    // limit never goes past what the cut left.
    const size_t changing = believedFrom ? std::min<size_t>(believedFrom, bytes.size()) : bytes.size();
    // The position of the offset as an index of 32-bit words. Were it at byte 40, the index would
    // be 10, and changes at bytes 40 to 43 would be skipped.
    constexpr size_t kRoutineRefs = offsetof(CodeEntry, routineRefs) / sizeof(int32_t);
    // An index equal to changing means that no byte is changed. That happens one time in eight,
    // and also when no bytes are left, which avoids a division by 0. A changed byte is random two
    // times in three, and otherwise 0xFF or 0, values that tend to break counts and offsets.
    if (const size_t at = changing && random() % 8 ? random() % changing : changing; at < changing && !(believedFrom && at / sizeof(int32_t) == kRoutineRefs))
        bytes[at] = char(random() % 3 ? random() : random() % 2 ? -1 : 0);
    return bytes;
}

static void DamageUnit(const std::string& path, std::mt19937& random)
{
    const UnitTable& table = kUnitTables[random() % std::size(kUnitTables)];
    ChangeTable(path, table, [&](const std::string& bytes) -> std::optional<std::string> {
        // Seven times in eight a packed table is unpacked, damaged and packed again, so that the
        // damage gets past the unpacking to the code that reads the table. The eighth time the
        // packed bytes themselves are damaged, and the unpacking has to cope. Tables that aren't
        // packed are damaged directly, at any byte.
        const std::string changed =
            table.isPacked && random() % 8 ? Packed(Damaged(Unpacked(bytes), table.believedFrom, random)) : Damaged(bytes, 0, random);
        // One time in 16 no bytes are given back at all, whatever was damaged above.
        return random() % 16 ? std::optional(changed) : std::nullopt;
    });
}

TEST_F(LoadInstrumentTest, SurvivesDamagedFiles)
{
    JQContext* context = Open("Cell");
    RunSequences(200, [&](const Sequence& sequence) {
        // Each sequence has its own generator, so one that fails can be repeated from its seed
        // without running those before it.
        std::mt19937 random(sequence.Seed());
        // Every sequence starts from a sound copy, so damage doesn't add up from one to the next.
        std::filesystem::copy_file(std::string(UNIT_FILES) + "/addone.kq", std::string(RootFolder()) + "/c/bad.kq",
                                   std::filesystem::copy_options::overwrite_existing);
        DamageUnit("/c/bad.kq", random);
        MgErr err = kNoErr;
        Gexon* const unit = LoadUnitAt("/c/bad.kq", context, &err);
        // The two conditions have to differ: no error comes with a unit, and an error comes with a
        // null pointer. Damage that happens to do no harm may still load.
        EXPECT_NE(err == kNoErr, unit == nullptr);
        if (unit)
            RemoveUnit(unit);
        // Drops what the engine wrote about the damage, so that the lines don't pile up.
        m_lines.Take();
    });
    MgErr err = kNoErr;
    // After all the damage a sound file still has to load, which shows that the failed loads left
    // nothing behind that spoils later ones.
    Gexon* const sound = LoadUnitFile("addone.kq", context, &err);
    ASSERT_TRUE(sound) << err;
    RemoveUnit(sound);
    CloseJQContextObj(&context);
}

// Another program removes the file and puts it back all the time, also between the moments when the engine finds and opens it.
// Each load has to return a unit or an error.
TEST_F(LoadInstrumentTest, SurvivesFilesThatVanish)
{
    JQContext* context = Open("Cell");
    const std::filesystem::path folder = std::filesystem::path(RootFolder()) / "c";
    std::filesystem::copy_file(std::string(UNIT_FILES) + "/addone.kq", folder / "away.kq");
    {
        // The block ends the thread: the destructor of jthread requests the stop and joins, so the
        // renaming is over before the context is closed.
        std::jthread other([&](std::stop_token stop) {
            while (!stop.stop_requested()) {
                // A rename moves the file whole, so a load finds all of it or nothing, but not a
                // half-written copy.
                std::filesystem::rename(folder / "away.kq", folder / "here.kq");
                std::filesystem::rename(folder / "here.kq", folder / "away.kq");
            }
        });
        for (int32_t load = 0; load < 200; load++) {
            MgErr err = kNoErr;
            Gexon* const unit = LoadUnitAt("/c/here.kq", context, &err);
            // Whether a given load succeeds depends on timing, so both outcomes pass. Only an
            // error together with a unit, or neither of them, is a failure.
            EXPECT_NE(err == kNoErr, unit == nullptr) << err;
            if (unit)
                RemoveUnit(unit);
        }
    }
    m_lines.Take();
    CloseJQContextObj(&context);
}

static void RemoveResource(const std::string& path, QuadChar type)
{
    const PathRef place(path, PathRef::kStringUnix);
    int32_t refnum = 0;
    UHandle handle = nullptr;
    ASSERT_EQ(ROpenFile(&place, kFMReadWrite, &refnum, nullptr, nullptr), kNoErr);
    // RRemove takes the handle of a resource and not its type and id, so the resource with id 0
    // has to be fetched first.
    ASSERT_EQ(RGet(refnum, type, 0, &handle), kNoErr);
    ASSERT_EQ(RRemove(handle, refnum), kNoErr);
    ASSERT_EQ(RCloseFile(refnum), kNoErr);
}

// A caller that asks to keep its source still has it after a failure.
TEST_F(LoadInstrumentTest, LeavesTheCallersSourceOpen)
{
    JQContext* context = Open("Cell");
    std::filesystem::copy_file(std::string(UNIT_FILES) + "/addone.kq", std::string(RootFolder()) + "/c/pane.kq");
    // Without this resource the file still opens as a source, but the load fails later on, when
    // the source is already in use.
    RemoveResource("/c/pane.kq", MakeQuadChar("CONP"));
    const PathRef place("/c/pane.kq", PathRef::kStringUnix);
    const LinkIdentity identity = LinkIdentity::LinkIdentityFromPath(&place, context);
    LoadInstrumentSource* source = nullptr;
    ASSERT_EQ(OpenKQFileSourceAtPath(&source, identity, true), kNoErr);
    LoadState load(identity, LoadStateFlags::kNoDialog | LoadStateFlags::kDoNotCloseKQRF);
    MgErr err = kNoErr;
    // The source is passed by its address, so a load that closed it could also clear the pointer.
    // Both the pointer and the source are checked below.
    EXPECT_FALSE(LoadInstrument(&err, identity, &source, &load));
    EXPECT_EQ(err, kResourceNotFoundErr);
    int32_t exists = 0;
    ASSERT_TRUE(source);
    // A pointer that isn't null could still lead to a closed source. Asking for a resource shows
    // that the source can be used.
    EXPECT_EQ(source->Exists(MakeQuadChar("KQCD"), 0, &exists), kNoErr);
    EXPECT_TRUE(exists);
    // With kDoNotCloseKQRF closing stays with the caller, so the test has to do it.
    EXPECT_EQ(source->Close(nullptr), kNoErr);
    CloseJQContextObj(&context);
}

static std::string FileOfAddOne()
{
    std::ifstream file(std::string(UNIT_FILES) + "/addone.kq", std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

TEST_F(LoadInstrumentTest, KnowsTheUnitsOfTheProgramFile)
{
    JQContext* context = Open("Cell");
    const PathRef app("/c/app.out", PathRef::kStringUnix);
    MemResFile program;
    program.Add(kZipResource, ZipImage().Add("units/addone.kq", FileOfAddOne()).Bytes());  // as in memory after the program's file was read
    // No file named app.out is written to the folder. What is found below that path can only come
    // from the open resource file bound here.
    ASSERT_EQ(context->SetBoundFile(&app, program.Refnum(), 0), kNoErr);
    const auto at = [&](const char* path) {
        const PathRef place(path, PathRef::kStringUnix);
        return LinkIdentity::LinkIdentityFromPath(&place, context);
    };
    const LinkIdentity inside = at("/c/app.out/units/addone.kq");
    // Only a path below the bound file lies in a container. The file itself and a path next to it
    // don't.
    EXPECT_TRUE(FindPlace(inside).container);
    EXPECT_FALSE(FindPlace(at("/c/app.out")).container);
    EXPECT_FALSE(FindPlace(at("/c/addone.kq")).container);
    LoadInstrumentSource* source = nullptr;
    ASSERT_EQ(OpenKQSourceForIdentity(inside, &source), LoadState::kFoundWhereExpected);
    uint32_t date = 0;
    int32_t readOnly = 0;
    EXPECT_EQ(source->GetModDate(&date, &readOnly), kNoErr);
    // The date is the one that the archive keeps for its entry, as the unit has no file of its own
    // whose date could be asked for.
    EXPECT_EQ(date, ZipImage::kDate);
    EXPECT_TRUE(readOnly);
    EXPECT_EQ(source->Close(nullptr), kNoErr);
    EXPECT_EQ(OpenKQSourceForIdentity(at("/c/app.out/units/none.kq"), &source), LoadState::kLocaterCleared);
    // The binding is taken back while program, whose refnum it uses, still exists.
    EXPECT_EQ(context->SetBoundFile(nullptr, 0, 0), kNoErr);
    CloseJQContextObj(&context);
}

TEST_F(LoadInstrumentTest, ApplicationsThatEndByThemselvesHaveTheirUnitsInOnePlace)
{
    std::filesystem::create_directories(RootFolder() + "/c/app");
    // The unit is only in the application's folder. Nothing is created at /old/place, so a locator
    // that keeps to the old path can't find it.
    std::ofstream(RootFolder() + "/c/app/addone.kq") << FileOfAddOne();
    const PathRef app("/c/app", PathRef::kStringUnix), old("/old/place/addone.kq", PathRef::kStringUnix);
    // The same steps run without and with the flag, so the flag alone accounts for the different
    // results.
    for (const uint32_t flags : {0u, uint32_t(kCloseWhenNothingRuns)}) {
        JQContext* context = Open("Cell", flags);
        MemResFile program;
        ASSERT_EQ(context->SetBoundFile(&app, program.Refnum(), 0), kNoErr);
        const LinkIdentity identity = LinkIdentity::LinkIdentityFromPath(&old, context);
        LoadState load(identity, LoadStateFlags::kNoSearch | LoadStateFlags::kNoProg);
        KQSourceLocator locator(identity, kAnyKQFileType, &load);
        // With the flag the locator looks for the file's name in the bound folder, so
        // /old/place/addone.kq becomes /c/app/addone.kq. Without it the search fails and the
        // identity keeps its old path.
        EXPECT_EQ(locator.LocateFile(), flags ? kNoErr : kNotFoundErr);
        EXPECT_EQ(locator.GetIdentity().GetPath()->ToString(PathRef::kStringUnix), flags ? "/c/app/addone.kq" : "/old/place/addone.kq");
        EXPECT_EQ(context->SetBoundFile(nullptr, 0, 0), kNoErr);
        CloseJQContextObj(&context);
    }
}

// Opens the private data of all classes from one file.
struct OneClassFile : IClassLinker {
    MgErr ExtractFromUDClassLibrary(const LinkIdentity&, const PathRef& library, int32_t* refnum) override
    {
        EXPECT_EQ(library.Name(), "Box.jqclass");
        // The same file is opened whichever library is asked for, so a test that uses this linker
        // has to create /c/owner.kq first. Closing the refnum is left to the caller.
        const PathRef file("/c/owner.kq", PathRef::kStringUnix);
        return ROpenFile(&file, kFMReadOnly, refnum, nullptr, nullptr);
    }
};

TEST_F(LoadInstrumentTest, OpensUnitsThatHaveNoFileOfTheirOwn)
{
    SetMeaningsOfFiles({{"CLIB", "jqclass"}});
    JQContext* context = Open("Cell");
    const std::string folder = std::string(RootFolder()) + "/c/";
    for (const char* name : {"owner.kq", "part.kq"})
        std::filesystem::copy_file(std::string(UNIT_FILES) + "/addone.kq", folder + name);
    // Part.kq has to get its inner unit before the whole file is copied into owner.kq. The other
    // way round, the copy in owner.kq would be without it.
    AddPartTo("part.kq", "inner");
    AddPartTo("owner.kq", "part", folder + "part.kq");
    // The contents of the class files don't matter here, since OneClassFile supplies the private
    // data from owner.kq.
    std::ofstream(std::string(RootFolder()) + "/c/Box.jqclass") << "<Class/>";
    std::ofstream(folder + "classes.zip") << ZipImage().Add("Box.jqclass", "<Class/>").Bytes();
    const Provided<IClassLinker, OneClassFile> classLinker;
    const auto at = [&](const char* path) {
        const PathRef place(path, PathRef::kStringUnix);
        return LinkIdentity::LinkIdentityFromPath(&place, context);
    };
    // Nested identities are built from the outside in. A missing link at any depth, be it the
    // outermost file, the unit in the middle or the innermost name, has to give the same
    // kLocaterCleared as a missing plain file.
    struct { LinkIdentity identity; LoadState::LocaterResult result; } const cases[] = {
        {at("/c/owner.kq"), LoadState::kFoundWhereExpected},
        {ComputeInstanceIdentity(at("/c/owner.kq"), "part"), LoadState::kFoundWhereExpected},
        {ComputeInstanceIdentity(at("/c/owner.kq"), "none"), LoadState::kLocaterCleared},
        {ComputeInstanceIdentity(ComputeInstanceIdentity(at("/c/owner.kq"), "part"), "inner"), LoadState::kFoundWhereExpected},
        {ComputeInstanceIdentity(ComputeInstanceIdentity(at("/c/owner.kq"), "none"), "inner"), LoadState::kLocaterCleared},
        {ComputeInstanceIdentity(ComputeInstanceIdentity(at("/c/none.kq"), "part"), "inner"), LoadState::kLocaterCleared},
        {at("/c/Box.jqclass/Box.ctl"), LoadState::kFoundWhereExpected},
        {at("/c/classes.zip/Box.jqclass/Box.ctl"), LoadState::kFoundWhereExpected},
        {at("/c/none.kq"), LoadState::kLocaterCleared}};
    for (const auto& c : cases) {
        LoadInstrumentSource* source = nullptr;
        EXPECT_EQ(OpenKQSourceForIdentity(c.identity, &source), c.result) << c.identity.GetDelimitedName();
        // A source is handed out exactly when the unit was found, so a caller may go by either of
        // them.
        EXPECT_EQ(source != nullptr, c.result != LoadState::kLocaterCleared);
        if (source) {
            EXPECT_EQ(source->Close(nullptr), kNoErr);
        }
    }
    JQGuidType whole{}, part{};
    EXPECT_EQ(GetKQSignaturesFromFile(PathRef("/c/owner.kq", PathRef::kStringUnix), &whole, nullptr, false), kNoErr);
    // The owner is written like a folder in this path. Owner and part both started as copies of
    // addone.kq and differ only in the KQNS resources added later, so their signatures have to be
    // equal.
    EXPECT_EQ(GetKQSignaturesFromFile(PathRef("/c/owner.kq/part", PathRef::kStringUnix), &part, nullptr, true), kNoErr);
    EXPECT_EQ(std::memcmp(&whole, &part, sizeof(whole)), 0);
    CloseJQContextObj(&context);
}

struct HostThatSends : IRTProtocol {
    // Returns the pointer without giving it away: the test opens the source and closes it at the
    // end.
    LoadInstrumentSource* GetRTDownloadKQRf() override { return source; }
    LoadInstrumentSource* source = nullptr;
};

// The owner itself belongs to another unit, whose file is only at the host.
TEST_F(LoadInstrumentTest, TakesNestedUnitsOutOfWhatTheHostSends)
{
    JQContext* context = Open("Cell");
    std::filesystem::copy_file(std::string(UNIT_FILES) + "/addone.kq", RootFolder() + "/c/sent.kq");
    AddPartTo("sent.kq", "inner");
    const PathRef sent("/c/sent.kq", PathRef::kStringUnix), outermost("/c/owner.kq", PathRef::kStringUnix);
    Provided<IRTProtocol, HostThatSends> host;
    // The source is opened from sent.kq but plays the part of a unit in /c/owner.kq. That file
    // doesn't exist, so the host is the only place where the nested units can be found.
    ASSERT_EQ(OpenKQSourceForIdentity(LinkIdentity::LinkIdentityFromPath(&sent, context), &host.source), LoadState::kFoundWhereExpected);
    const LinkIdentity part = ComputeInstanceIdentity(LinkIdentity::LinkIdentityFromPath(&outermost, context), "part");
    LoadInstrumentSource *inner = nullptr, *none = nullptr;
    // The name is looked up in the source that the host sent, which takes the place of "part".
    EXPECT_EQ(OpenKQSourceForIdentity(ComputeInstanceIdentity(part, "inner"), &inner), LoadState::kFoundWhereExpected);
    EXPECT_EQ(OpenKQSourceForIdentity(ComputeInstanceIdentity(part, "none"), &none), LoadState::kLocaterCleared);
    EXPECT_FALSE(none);
    ASSERT_TRUE(inner);
    EXPECT_EQ(inner->Close(nullptr), kNoErr);
    // The inner source was closed on its own before this, and the host's source still has to be
    // open for this call to succeed.
    EXPECT_EQ(host.source->Close(nullptr), kNoErr);
    CloseJQContextObj(&context);
}

TEST_F(LoadInstrumentTest, TellsFactsOfAFileWithoutLoadingIt)
{
    JQContext* context = Open("Cell");
    std::filesystem::copy_file(std::string(UNIT_FILES) + "/addone.kq", RootFolder() + "/c/addone.kq");
    const PathRef file("/c/addone.kq", PathRef::kStringUnix), none("/c/none.kq", PathRef::kStringUnix);
    uint32_t version = 0;
    std::string text;
    ASSERT_EQ(GetKQVersionOfFile(file, &version, &text), kNoErr);
    EXPECT_EQ(version, 0x10008000u);
    EXPECT_EQ(text, "10.0");
    // The same missing file gives an error when the version is asked for, but none when both
    // pointers are null, as then there is nothing to find out.
    EXPECT_NE(GetKQVersionOfFile(none, &version, nullptr), kNoErr);
    EXPECT_EQ(GetKQVersionOfFile(none, nullptr, nullptr), kNoErr);
    // Starts at a value other than the expected 0, so the check shows that the call wrote it.
    int32_t revision = 9;
    EXPECT_EQ(GetKQRevisionFromFile(file, &revision), kNoErr);
    EXPECT_EQ(revision, 0);
    KQDescription description;
    EXPECT_EQ(GetKQDescriptionFromFile(file, &description), kNoErr);
    EXPECT_EQ(description.text, "");

    TDR pane;
    ASSERT_EQ(GetConnectorPaneTypeOfFile(&pane, context, file, MakeQuadChar("JQIN")), kNoErr);
    EXPECT_TRUE(pane.IsValid());
    // A file of the wrong type is no error, but the result has to be cleared. The pane still holds
    // the valid type from the call before, so a call that left it alone would be noticed.
    EXPECT_EQ(GetConnectorPaneTypeOfFile(&pane, context, file, MakeQuadChar("JQCC")), kNoErr);
    EXPECT_FALSE(pane.IsValid()) << "a unit was accepted as a control";
    EXPECT_FALSE(IsKQTemplateFileName(file));
    CloseJQContextObj(&context);
}

// The types of a packed library's members are in the library's file.
TEST_F(LoadInstrumentTest, TellsThePaneOfAPackedUnit)
{
    // Has to exist while the packed path is used, so it is declared first.
    const ContainerPaths paths;
    JQContext* context = Open("Cell");
    const std::string folder = RootFolder() + "/c/";
    std::ofstream(folder + "unit.kq") << FileOfAddOne();
    const PathRef unit("/c/unit.kq", PathRef::kStringUnix), packed("/c/Motor.jqlibp/unit.kq", PathRef::kStringUnix);
    int32_t refnum = 0;
    UHandle types = nullptr, image = nullptr;
    ASSERT_EQ(ROpenFile(&unit, kFMReadOnly, &refnum, nullptr, nullptr), kNoErr);
    ASSERT_EQ(RGet(refnum, MakeQuadChar("VCTP"), 0, &types), kNoErr);
    MemResFile library;
    // The types are copied into the library while the unit's file is still open.
    library.Add(MakeQuadChar("DATA"), std::string(reinterpret_cast<char*>(*types), DSGetHandleSize(types)));
    ASSERT_EQ(RCloseFile(refnum), kNoErr);
    // With its own types gone, the unit can get the type of its pane only from the DATA resource
    // of the library.
    RemoveResource("/c/unit.kq", MakeQuadChar("VCTP"));
    // Read only after the removal, so that the archive gets the unit without its types.
    std::ifstream file(folder + "unit.kq", std::ios::binary);
    library.Add(kZipResource, ZipImage().Add("unit.kq", {std::istreambuf_iterator<char>(file), {}}).Scrambled());
    ASSERT_EQ(RGetResFile(library.Refnum())->RGetMemFileHandle(&image), kNoErr);
    // The stream is a temporary and closes at the end of the statement, so the library is complete
    // on disk before it is opened below.
    std::ofstream(folder + "Motor.jqlibp").write(reinterpret_cast<char*>(*image), DSGetHandleSize(image));
    DSDisposeHandle(image);

    TDR pane;
    EXPECT_EQ(GetConnectorPaneTypeOfFile(&pane, context, packed, PathRef::GetTypeFromExtension("unit.kq")), kNoErr);
    EXPECT_TRUE(pane.IsValid());
    CloseJQContextObj(&context);
}

// The name of a unit in a program's file must not lead to a file outside of it.
TEST_F(LoadInstrumentTest, OpensOnlyTheUnitsInAProgramFile)
{
    JQContext* context = Open("Cell");
    const std::string folder = RootFolder() + "/c/";
    // A sound unit that would load if the name in the archive were followed. Without it the test
    // would pass just because there was nothing to find.
    std::ofstream(folder + "outside.kq") << FileOfAddOne();
    int32_t archive = 0;
    UHandle data = DSNewHandle(1), image = nullptr;
    ASSERT_EQ(ArchiveCreateInMemory(&archive), kNoErr);
    // Put together with the folder of the program's file, the name goes one level up:
    // /c/units.brx/../outside.kq is /c/outside.kq.
    ASSERT_EQ(ArchiveAddMemoryFile(archive, data, PText("../outside.kq"), {1, 1, MakeQuadChar("TEXT"), 0x10008000, true, kAddTopLevel}, nullptr, nullptr), kNoErr);
    // The image has to be fetched before the archive is closed, as the archive exists only in
    // memory.
    ASSERT_EQ(RGetResFile(archive)->RGetMemFileHandle(&image), kNoErr);
    std::ofstream(folder + "units.brx").write(reinterpret_cast<char*>(*image), DSGetHandleSize(image));
    DSDisposeHandle(image);
    ASSERT_EQ(RCloseFile(archive), kNoErr);
    const PathRef file("/c/units.brx", PathRef::kStringUnix), outside("/c/outside.kq", PathRef::kStringUnix);
    EXPECT_EQ(OpenTopLevelKQs(context, &file, LoadStateFlags::kNoDialog), kCorruptErr);
    Gexon* const unit = FindKQByIdentity(LinkIdentity::LinkIdentityFromPath(&outside, context));
    EXPECT_FALSE(unit);
    // Reached with a unit only if the check above failed. It is removed so that the context can
    // still be closed in order.
    if (unit)
        RemoveUnit(unit);
    CloseJQContextObj(&context);
}

// -- Out of memory

TEST_F(LoadInstrumentTest, TakesAUnitFromItsBytes)
{
    JQContext* context = Open("Cell");
    const PathRef path("/c/Box.jqclass/Box.ctl", PathRef::kStringUnix);
    const LinkIdentity identity = LinkIdentity::LinkIdentityFromPath(&path, context);
    const std::string image = FileOfAddOne();
    AutoDSHandle<UHandle> bytes, damaged;
    ASSERT_EQ(DSCopyBlockToHandle(bytes.Slot(), image.data(), image.size()), kNoErr);
    ASSERT_EQ(DSCopyBlockToHandle(damaged.Slot(), image.data(), 100), kNoErr);
    LoadState load(identity, LoadStateFlags::kNoDialog | LoadStateFlags::kLoadUDClassPrivData);
    // Kept for comparison, since both loads get the same LoadState and must leave its flags as the
    // caller set them.
    const LoadStateFlags flags = load.flags;
    MgErr err = kNoErr;
    // The first 100 bytes of the file aren't enough for a unit. The failure comes first on
    // purpose: the same state and error variable then have to serve for a load that works.
    EXPECT_FALSE(ExtractAndLoadKQFromHandle(&err, identity, damaged, &load));
    EXPECT_NE(err, kNoErr);
    Gexon* const unit = ExtractAndLoadKQFromHandle(&err, identity, bytes, &load);
    ASSERT_TRUE(unit) << err << testing::PrintToString(m_lines.Take());
    EXPECT_EQ(err, kNoErr);
    EXPECT_TRUE(unit->m_persistFlags2 & kKQClassPrivateData);
    // The unit was built from bytes in memory, so no source stays attached to it.
    EXPECT_FALSE(unit->m_loadSource);
    EXPECT_TRUE(load.flags == flags);
    // Empties the lines, so that the count below covers only the next call.
    m_lines.Take();
    // A unit with this identity is already in memory, so that unit is returned and the damaged
    // bytes do no harm. One line is written about it.
    EXPECT_EQ(ExtractAndLoadKQFromHandle(&err, identity, damaged, &load), unit);
    EXPECT_EQ(m_lines.Take().size(), 1u);
    RemoveUnit(unit);
    CloseJQContextObj(&context);
}

TEST_F(LoadInstrumentTest, OpensCountedBytesAsAResourceFile)
{
    std::string buffer = std::string(4, '\0') + FileOfAddOne();
    // The count covers the file without its own four bytes: a file of 1000 bytes makes a buffer of
    // 1004 with the count 1000.
    WriteBE32(buffer.data(), buffer.size() - 4);
    int32_t refnum = 0, exists = 0;
    ASSERT_EQ(OpenMemResFileFromBuffer(buffer.data(), buffer.size(), &refnum), kNoErr);
    EXPECT_EQ(RExists(refnum, MakeQuadChar("JQSR"), 0, &exists), kNoErr);
    EXPECT_TRUE(exists);
    EXPECT_EQ(RCloseFile(refnum), kNoErr);
    EXPECT_EQ(OpenMemResFileFromBuffer(nullptr, 0, &refnum), kArgErr);
    EXPECT_EQ(OpenMemResFileFromBuffer(buffer.data(), buffer.size() - 1, &refnum), kArgErr);  // the file's header counts one byte more than there is
    // A count of 0 contradicts the bytes that follow it, so the buffer is refused although its
    // length is right.
    WriteBE32(buffer.data(), 0);
    EXPECT_EQ(OpenMemResFileFromBuffer(buffer.data(), buffer.size(), &refnum), kArgErr);
}

TEST_F(LoadInstrumentTest, RemovesWhatAnEarlierEngineLeft)
{
    const std::filesystem::path folder = std::string(RootFolder()) + "/c/tmp";
    // The first two names have a number, an underscore, another number and the extension after the
    // prefix. The other two lack part of that and have to stay. The streams create no folders, so
    // c/tmp must be there already.
    for (const char* name : {"instextr77_0.kq", "instextr77_12.kq", "own.kq", "instextr.txt"})
        std::ofstream(folder / name) << "x";
    // The name fits the pattern, but it belongs to a folder, and only files are removed.
    std::filesystem::create_directory(folder / "instextr1_0.kq");
    EXPECT_EQ(RemoveInstanceExtractionFiles(), kNoErr);
    // A directory is listed in no particular order. The set sorts the names, so they can be
    // compared with a fixed list.
    std::set<std::string> left;
    for (const auto& entry : std::filesystem::directory_iterator(folder))
        left.insert(entry.path().filename());
    EXPECT_EQ(left, (std::set<std::string>{"instextr.txt", "instextr1_0.kq", "own.kq"}));
}

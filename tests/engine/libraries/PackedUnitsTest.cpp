// Program units in a packed library are loaded with it, and run like others.
#include "engine/support/Pumps.h"
#include "engine/support/RunningEngine.h"
#include "libraries/LibraryLoader.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include "loading/OpenInstrument.h"
#include "panels/units/KQImage.h"
#include "server/AppRefCore.h"
#include "server/cinterface/Calls.h"
#include "server/refs/KQRef.h"
#include "support/ClassFiles.h"
#include "support/PackedFile.h"
#include <algorithm>

namespace {

// Builds library files with torque.kq and other units packed inside, opens them in a running
// engine, and checks what loads, runs, links and unloads. SetUp writes a default /c/Motors.jqlibp,
// so a test that needs another layout overwrites that file before its first load. Most tests then
// open a unit by path, either the member itself or a caller outside the library, and judge it by
// IsBad and by the number that it computes. Tests that load the same path repeatedly wait until no
// link objects are left, because a library still in memory would hide the new file.
class PackedUnits : public RunningEngine {
protected:
    PackedUnits() : RunningEngine("numStatusItemsToLog=1\n") {}
    // The base class goes first, and the default library is written last. Its member has no facts
    // of its own, so it is open to callers from outside.
    void SetUp() override
    {
        RunningEngine::SetUp();
        SetMeaningsOfClassFiles();
        PutLibrary("");
    }

    static std::string BytesOf(const std::string& unit) { return PackedFile::BytesOf(std::string(UNIT_FILES) + "/" + unit); }

    // Writes a library that holds the types of its member.
    static void PutLibrary(const std::string& factsOfMember, QuadChar missing = MakeQuadChar("VCTP"))
    {
        // The types must be moved into the library before Write runs, because Write puts them into
        // the file.
        PackedFile library;
        // Changed passes an open copy of the bytes to the callback and returns the edited result.
        // The unit file on disk stays as it is.
        const std::string member = PackedFile::Changed(BytesOf("torque.kq"), [&](int32_t file) {
            // Take removes the list from the member and returns it, so the member can get its
            // types from the library alone. With the default for missing nothing else is taken
            // out, as VCTP is already gone by then.
            library.types = PackedFile::Take(file, MakeQuadChar("VCTP"));
            if (missing != MakeQuadChar("VCTP"))
                (void)PackedFile::Take(file, missing);
        });
        library.zip.Add("torque.kq", member, ":torque.kq");
        library.Write("/c/Motors.jqlibp", PackedFile::Item("torque.kq", "KQ", "torque.kq", factsOfMember));
    }
    static void PlaceCaller()
    {
        std::filesystem::remove(std::string(RootFolder()) + "/c/drives.kq");  // left by the test before
        Place("drives.kq");
    }

    // Uses EXPECT because a fatal assertion can't be used in a function that returns a value. A
    // failed load may therefore return null, and callers have to check the unit before they use
    // it.
    Gexon* Open(const char* path)
    {
        const PathRef place(path, PathRef::kStringUnix);
        Gexon* unit = nullptr;
        EXPECT_EQ(OpenInstrument(GetMyComputerJQContext(), &place, &unit, LoadStateFlags::kNoDialog), kNoErr) << Lines();
        return unit;
    }
    // Terminal 0 takes the input and terminal 1 gives the result. The expected numbers tell which
    // code ran: torque.kq turns 7 into 701.
    void ExpectForce(Gexon* unit, int32_t current, int32_t force)
    {
        Set(unit, 0, current);
        RunToEnd(unit);
        EXPECT_EQ(Get<int32_t>(unit, 1), force);
    }
};

TEST_F(PackedUnits, AreOpenedByTheirPath)
{
    Gexon* const unit = Open("/c/Motors.jqlibp/torque.kq");
    ASSERT_TRUE(unit);
    // The lines are taken right after the load, before running the unit can add others.
    const std::vector<DebugLine> lines = m_lines.Take();
    const DebugLine load{0, "Loading: Motors.jqlibp:torque.kq (Main Application Instance) /c/Motors.jqlibp/torque.kq"};
    EXPECT_NE(std::find(lines.begin(), lines.end(), load), lines.end()) << testing::PrintToString(lines);
    // The name of a member starts with its library, so equal file names in two libraries stay
    // distinct.
    EXPECT_EQ(unit->m_identity.GetDelimitedName(), "Motors.jqlibp:torque.kq");
    ExpectForce(unit, 7, 701);
    // A second open finds the unit in memory and returns the same object instead of loading a
    // copy.
    EXPECT_EQ(Open("/c/Motors.jqlibp/torque.kq"), unit);
}

TEST_F(PackedUnits, HaveTheirOwnTypesIfTheSharedListIsEmpty)
{
    // Here the member keeps its own VCTP and library.types is never filled.
    PackedFile library;
    library.zip.Add("torque.kq", BytesOf("torque.kq"), ":torque.kq");
    const std::string bytes = library.Image(PackedFile::Item("torque.kq", "KQ", "torque.kq"));
    // Adds a DATA resource without any bytes. The unit must still load and compute 701 with the
    // types from its own file.
    PackedFile::Put("/c/Motors.jqlibp", PackedFile::Changed(bytes, [](int32_t file) { PackedFile::AddResource(file, MakeQuadChar("DATA"), 0, ""); }));
    Gexon* const unit = Open("/c/Motors.jqlibp/torque.kq");
    ASSERT_TRUE(unit);
    ExpectForce(unit, 7, 701);
}

// Viewers and debuggers read a member's file without its library.
TEST_F(PackedUnits, BringTheSharedTypesToViewers)
{
    // Only the callback's side effect is wanted, so the changed copy is thrown away.
    const auto typesOf = [](const std::string& bytes) {
        std::string types;
        (void)PackedFile::Changed(bytes, [&](int32_t file) { types = PackedFile::Take(file, MakeQuadChar("VCTP")); });
        return types;
    };
    Gexon* const unit = Open("/c/Motors.jqlibp/torque.kq");
    ASSERT_TRUE(unit);
    AutoDSHandle<UHandle> image;
    ASSERT_EQ(GetKQImage(unit, kThisPlatform, false, image.Slot()), kNoErr);
    // The packed member was stored without its types, so they can equal those of the original unit
    // only if the image got them back from the library.
    EXPECT_EQ(typesOf({*image.Get(), *image.Get() + DSGetHandleSize(image)}), typesOf(BytesOf("torque.kq")));
}

// The library is loaded with its caller, and unloaded with it.
TEST_F(PackedUnits, AreCalledFromOutside)
{
    PlaceCaller();
    Gexon* const unit = Open("/c/drives.kq");
    ASSERT_TRUE(unit);
    // Opening succeeds even if a call can't be linked, so the state of the unit has to be checked
    // separately.
    EXPECT_FALSE(unit->IsBad()) << Lines();
    ExpectForce(unit, 3, 301);
    RemoveUnit(unit);
    // Nothing but the caller held the library and its member, so no link object may remain.
    EXPECT_TRUE(WatchLinkObjs(kLinkBaseType).empty());
}

// A library lets its friends call members that it keeps from others. It proves itself to them by a number that they know.
TEST_F(PackedUnits, AreCalledByMembersOfFriends)
{
    // The friend's path starts from the library file as if it were a folder:
    // /c/Motors.jqlibp/../Drives.jqlibp gives /c/Drives.jqlibp.
    const std::string number = "73697874-6565-6E20-6C65-74746572732E", friends = ClassFile::Item("Friends", "Friends List", ClassFile::Item("Drives.jqlibp", "Friended Library", "", "../Drives.jqlibp"));
    const auto put = [&](const std::string& itsNumber, const std::string& itsFriends) {
        PackedFile motors, drives;
        motors.zip.Add("torque.kq", BytesOf("torque.kq"), ":torque.kq");
        motors.Write("/c/Motors.jqlibp", PackedFile::Property("FQ.Lib.FriendGUID", "Str", itsNumber) + itsFriends +
                                             PackedFile::Item("torque.kq", "KQ", "torque.kq", PackedFile::Property("FQ.LibItem.Scope", "Int", "4")));
        drives.zip.Add("gears.kq", BytesOf("gears.kq"), ":gears.kq");
        drives.Write("/c/Drives.jqlibp", PackedFile::Item("gears.kq", "KQ", "gears.kq"));
    };
    PlaceCaller();
    // Only the first case meets all conditions. Each of the others breaks one: the caller is
    // outside the friend library, no friends are listed, or the number is a different one.
    const struct { const char *number, *friends, *caller; bool may; } cases[] = {
        {number.c_str(), friends.c_str(), "/c/Drives.jqlibp/gears.kq", true}, {number.c_str(), friends.c_str(), "/c/drives.kq", false},
        {number.c_str(), "", "/c/Drives.jqlibp/gears.kq", false}, {"00000000-0000-0000-0000-000000000001", friends.c_str(), "/c/Drives.jqlibp/gears.kq", false}};
    for (const auto& [itsNumber, itsFriends, caller, may] : cases) {
        SCOPED_TRACE(std::string(caller) + itsNumber + itsFriends);
        put(itsNumber, itsFriends);
        const PathRef path(caller, PathRef::kStringUnix);
        uint32_t ref = 0;
        // The reference is granted even for a unit that can't run. A refused call shows in IsBad,
        // not in the error.
        ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &ref), kNoErr) << Lines();
        Gexon* const unit = TargetKQ(ref);
        EXPECT_EQ(unit->IsBad(), !may) << Lines();
        // The result differs from the 301 that drives.kq gives for the same input, so it also
        // shows that gears.kq was the caller.
        if (may)
            ExpectForce(unit, 3, 10000301);
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
        // Both libraries are rewritten at the same paths in the next round, so the old ones have
        // to be gone from memory first.
        RunUntil([] { return WatchLinkObjs(kLinkBaseType).empty(); });
    }
}

// The same for a class.
TEST_F(PackedUnits, AreMembersOfClassesWhoseFriendsCallThem)
{
    const std::string number = "73697874-6565-6E20-6C65-74746572732E", another = "00000000-0000-0000-0000-000000000001";
    // Goes up two levels, as the class lies inside the library:
    // /c/Motors.jqlibp/Pump.jqclass/../../Drives.jqlibp gives /c/Drives.jqlibp.
    const std::string friends = ClassFile::Item("Friends", "Friends List", ClassFile::Item("Drives.jqlibp", "Friended Library", "", "../../Drives.jqlibp"));
    enum Scope { kPublic = 1, kCommunity = 4 };
    // The last case has neither the number nor a friend, yet it may call, because a public member
    // needs no proof.
    const struct { const std::string &number, friends; Scope scope; bool may; } cases[] = {
        {number, friends, kCommunity, true}, {number, "", kCommunity, false}, {another, friends, kCommunity, false}, {another, "", kPublic, true}};
    for (const auto& each : cases) {
        // The distance from the start of the array is the index of the case. This needs each to be
        // a reference, not a copy.
        SCOPED_TRACE(&each - cases);
        const int32_t speed = 3;
        ClassFile pump("Pump.jqclass", ClassData("speed"), &speed);
        // The library, the friends and the members must all be set before Text turns the class
        // into bytes below.
        pump.library = "Motors.jqlibp";
        pump.more = PackedFile::Property("FQ.Lib.FriendGUID", "Str", each.number) + each.friends;
        pump.members = {{"wells.kq", false, each.scope, FactsOfMember({{TDRInt32("hours"), 0}, {TDRInt32("flow"), kTerminalOutput}})}};
        PackedFile motors, drives;
        motors.zip.Add("Pump.jqclass", pump.Text(), ":Pump.jqclass").Add("wells.kq", BytesOf("wells.kq"), ":Pump.jqclass:wells.kq");
        // The library lists just the class. Its member wells.kq is packed beside it and described
        // by the class file.
        motors.Write("/c/Motors.jqlibp", PackedFile::Item("Pump.jqclass", "JQClass", "Pump.jqclass"));
        drives.zip.Add("dredges.kq", BytesOf("dredges.kq"), ":dredges.kq");
        drives.Write("/c/Drives.jqlibp", PackedFile::Item("dredges.kq", "KQ", "dredges.kq"));
        const PathRef path("/c/Drives.jqlibp/dredges.kq", PathRef::kStringUnix);
        uint32_t ref = 0;
        ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &ref), kNoErr) << Lines();
        EXPECT_EQ(TargetKQ(ref)->IsBad(), !each.may) << Lines();
        // The default speed is 3, so an input of 7 must give 7 * 3 = 21.
        if (each.may)
            ExpectForce(TargetKQ(ref), 7, 21);
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
        RunUntil([] { return WatchLinkObjs(kLinkBaseType).empty(); });
    }
}

// For example the type that a member uses.
TEST_F(PackedUnits, HideWhatTheirLibraryKeepsForItself)
{
    // The first is the number of a method, the other two are positions in its parameter list. That
    // is why the array below has kHidden + 1 = 14 entries, of which two are filled.
    constexpr int32_t kDependencies = 1146, kNames = 1, kHidden = 13;
    for (const bool isHidden : {false, true}) {
        PackedFile library;
        library.zip.Add("steers.kq", BytesOf("steers.kq"), ":steers.kq");
        // The empty last argument is the only difference between the two rounds.
        library.zip.Add("speed.ctl", BytesOf("speed.kq"), isHidden ? "" : ":speed.ctl");
        library.Write("/c/Motors.jqlibp", PackedFile::Item("steers.kq", "KQ", "steers.kq") + PackedFile::Item("speed.ctl", "KQ", "speed.ctl"));
        Gexon* const unit = Open("/c/Motors.jqlibp/steers.kq");
        ASSERT_TRUE(unit);
        uint32_t ref = 0;
        uint8_t text[256] = {};
        ASSERT_EQ(KQRefGetByPtr(unit, &ref, kKQRefTrusted, text, nullptr), kNoErr);
        for (uint8_t alsoHidden : {0, 1}) {
            LStrArrayHandle names = nullptr;
            JQObjParamRec parameters[kHidden + 1];
            parameters[kNames].data = &names, parameters[kHidden].data = &alsoHidden;
            EXPECT_EQ(KQRefDoMethod(ref, {.method = kDependencies, .count = kHidden + 1, .parameters = parameters, .caller = kLocalCaller}), kNoErr);
            // Expects one name in three of the four combinations. It is zero only if the type is
            // hidden and the caller didn't ask for hidden ones. A handle that is still null counts
            // as no names.
            EXPECT_EQ(names ? (*names)->count : 0, !isHidden || alsoHidden) << Lines();
            EXPECT_EQ(LStrArrayResize(&names, 0), kNoErr);
        }
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
        RunUntil([] { return WatchLinkObjs(kLinkBaseType).empty(); });
    }
}

// After a failure the library can be replaced by a better one, without starting the engine anew.
TEST_F(PackedUnits, AreReadAgainAfterAFailure)
{
    // Takes CONP out of the member as well, so that its load fails although the library has the
    // types.
    PutLibrary("", MakeQuadChar("CONP"));
    const PathRef path("/c/Motors.jqlibp/torque.kq", PathRef::kStringUnix);
    Gexon* unit = nullptr;
    EXPECT_NE(OpenInstrument(GetMyComputerJQContext(), &path, &unit, LoadStateFlags::kNoDialog), kNoErr);
    // The failed load may leave nothing behind, or the next open would find the old library
    // instead of reading the file.
    EXPECT_TRUE(WatchLinkObjs(kLinkBaseType).empty());
    PutLibrary("");
    unit = Open("/c/Motors.jqlibp/torque.kq");
    ASSERT_TRUE(unit);
    ExpectForce(unit, 7, 701);
}

// Clients get only the number of an error, so the log has to name the file.
TEST_F(PackedUnits, AreNamedWhenTheirFileIsDamaged)
{
    PlaceCaller();
    // In the first pair the damage is in the library, but the log must name the member that was
    // asked for.
    for (const auto& [file, unit] : {std::pair("/c/Motors.jqlibp", "/c/Motors.jqlibp/torque.kq"), std::pair("/c/drives.kq", "/c/drives.kq")}) {
        std::string bytes = PackedFile::BytesOf(std::string(RootFolder()) + file);
        // Flipping one bit in the first byte is enough to make the file unreadable.
        bytes[0] ^= 1;
        PackedFile::Put(file, bytes);
        // Drops the lines of the setup and of the round before, so that the search below can't
        // match an older message.
        m_lines.Take();
        const PathRef path(unit, PathRef::kStringUnix);
        uint32_t ref = 0;
        const MgErr err = KQRefGetByPath(kLocalAppRef, &path, {.options = kKQRefTrusted}, &ref);
        // The file exists, so an error that says it wasn't found would mislead.
        EXPECT_TRUE(err && err != kNotFoundErr) << err;
        EXPECT_NE(Lines().find("can't load " + std::string(unit) + ": this is no program unit, or it is damaged"), std::string::npos);
    }
}

// A member that turns out to be damaged after it has found its library releases the library. That must not unload it during its own load.
TEST_F(PackedUnits, StayWhenOneOfThemIsDamaged)
{
    constexpr QuadChar kLinks = MakeQuadChar("LIkq");
    PackedFile file;
    file.zip.Add("torque.kq", BytesOf("torque.kq"), ":torque.kq");
    // Cuts the last four bytes off the list of links, so reading fails only at its end, after the
    // earlier part is read.
    const std::string damaged = PackedFile::Changed(BytesOf("winds.kq"), [=](int32_t unit) {
        const std::string links = PackedFile::Take(unit, kLinks);
        PackedFile::AddResource(unit, kLinks, 0, links.substr(0, links.size() - 4));
    });
    file.zip.Add("winds.kq", damaged, ":winds.kq");
    file.Write("/c/Motors.jqlibp", PackedFile::Item("torque.kq", "KQ", "torque.kq") + PackedFile::Item("winds.kq", "KQ", "winds.kq"));
    const PathRef path("/c/Motors.jqlibp", PathRef::kStringUnix);
    const LinkIdentity identity = LinkIdentity::LinkIdentityFromPath(&path, GetMyComputerJQContext());
    LoadState load(identity, LoadStateFlags::kNoDialog);
    MgErr err = kNoErr;
    LinkObj* const library = LoadLibraryForRef(&err, identity, &load);
    ASSERT_TRUE(library) << err;
    ASSERT_EQ(LinkObjFindByName(identity, kLibraryLinkObjType), library);
    // Only torque.kq is left. The damaged member is gone, but the library was loaded all the same.
    EXPECT_EQ(WatchLinkObjs(kAnyKQLinkObjType).size(), 1u);
    EXPECT_TRUE(library->Purge(0, 1));
    // The purge of the library also takes its remaining member with it.
    EXPECT_TRUE(WatchLinkObjs(kLinkBaseType).empty());
}

TEST_F(PackedUnits, AreNotCalledFromOutsideIfTheyArePrivate)
{
    PutLibrary(PackedFile::Property("FQ.LibItem.Scope", "Int", "2"));
    PlaceCaller();
    Gexon* const unit = Open("/c/drives.kq");
    ASSERT_TRUE(unit);
    // The caller itself loads without an error, but it can't run, as its call to the private
    // member is refused.
    EXPECT_TRUE(unit->IsBad());
    RemoveUnit(unit);
}

TEST_F(PackedUnits, AreFoundByOutsideCode)
{
    constexpr QuadChar kLibrary = MakeQuadChar("LIBP"), kArchive = MakeQuadChar("JQAR");
    struct Case {
        const char* path;
        QuadChar wanted;
        int32_t exists;
        QuadChar kind;
    };
    // The kind is both input and output. Zero accepts any kind and is replaced by the one found,
    // while a kind that was asked for stays as it was, even without a match. The result is 0 for
    // nothing, 1 for a file or member and 2 for a folder, which leaves the kind at zero.
    for (const Case& c : {Case{"/c/Motors.jqlibp/torque.kq", 0, 1, kLibrary}, Case{"/c/Motors.jqlibp/torque.kq", kLibrary, 1, kLibrary},
                          Case{"/c/Motors.jqlibp/torque.kq", kArchive, 0, kArchive}, Case{"/c/Motors.jqlibp/none.kq", 0, 0, 0},
                          Case{"/c/Motors.jqlibp", kArchive, 1, kArchive}, Case{"/c", 0, 2, 0}}) {
        const PathRef path(c.path, PathRef::kStringUnix);
        QuadChar kind = c.wanted;
        EXPECT_EQ(FExistsUseContainer(&path, &kind, nullptr), c.exists) << path.Name();
        EXPECT_EQ(kind, c.kind) << path.Name();
    }
    // A null path counts as something that doesn't exist, and the kind may be null too.
    EXPECT_EQ(FExistsUseContainer(nullptr, nullptr, nullptr), 0);
}

}  // namespace

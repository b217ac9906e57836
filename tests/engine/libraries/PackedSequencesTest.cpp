// Members of packed libraries are opened, run and closed in two applications while the files change, in random order. A model says what
// users should see. One of the files was renamed after it was built. The members call each other from library to library, also through
// units outside, share a class, and define types for all of them. Clients open them, too. Now and then one allocation or one step with
// a file fails, a file changes in the middle of a load, or an application ends.
#include "classes/api/UDClassAPILinkObj.h"
#include "classes/data/ClassMutation.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "context/ContextIterators.h"
#include "context/IPaths.h"
#include "engine/support/ClientEngine.h"
#include "engine/support/GuestContext.h"
#include "engine/support/Pumps.h"
#include "linker/graph/LinkTable.h"
#include "remotecall/TSServer.h"
#include "server/AppRefCore.h"
#include "server/refs/KQRef.h"
#include "server/ThisApp.h"
#include "support/ClassFiles.h"
#include "support/Disturbance.h"
#include "support/PackedFile.h"
#include "units/clones/CloneNames.h"
#include "units/graph/BrokenReasons.h"
#include <map>
#include <memory>
#include <optional>
#include <set>

namespace {

// These prefixes are compared as text. The contents of Renamed.jqlibp still carry the name
// Motors.jqlibp inside, so the model translates names in Unit::Callees while the files stay as
// they were built.
constexpr const char *kMotors = "Motors.jqlibp", *kDrives = "Drives.jqlibp", *kRenamed = "Renamed.jqlibp";  // built under the name of the first one
// Two of the paths end in the same file name. An application holds one library of a name, so while
// one of these two is loaded there, opening a member of the other must give an error.
constexpr const char* kFiles[] = {"/c/Motors.jqlibp", "/c/other/Motors.jqlibp", "/c/Renamed.jqlibp", "/c/Drives.jqlibp"};

// What a unit is made of. Classes and type definitions are listed as callees, but do nothing.
struct Source {
    // No chain of callees in kSources leads back to its start, which lets Unit::IsGood and
    // Unit::Run recurse without a guard. A new source must keep it so.
    std::vector<std::string> callees = {};  // their whole names
    // The values are multiples of 10000000, far above what the factors can add with the inputs
    // used here, so a wrong result shows which unit was left out or run in place of another.
    int32_t bonus = 0;                      // added to the results of the callees
    // It also decides whether the unit counts its runs. A unit with a factor of 600 returns 6001
    // for the input 10 on its first run and 6002 on its second.
    int32_t factor = 0;                     // multiplies the input; 0: the unit only returns what its callees return
    std::string type = {};                  // what Motors.jqlibp defined when the unit was made

    // Pump has neither callees nor a factor either, but its type is empty, so it isn't taken for a
    // definition.
    bool IsDefinition() const { return callees.empty() && !factor && !type.empty(); }
};
constexpr const char *kMotorsType = "Motors.jqlibp:speed.ctl", *kDrivesType = "Drives.jqlibp:speed.ctl";
// The values repeat what the files themselves compute, so both must change together. The factor
// 500 of whirl is the speed that ReadContents writes into Pump.jqclass, and the 600 of steers is
// built into its own file.
const std::map<std::string, Source> kSources{{"torque", {{}, 0, 100}},
                                             {"brake", {{}, 0, 200}},
                                             {"ratio", {{}, 0, 300}},
                                             {"valve", {{}, 0, 400}},
                                             {"Pump", {}},
                                             {"whirl", {{"Motors.jqlibp:Pump.jqclass"}, 0, 500}},
                                             {"stirs", {{"Motors.jqlibp:whirl.kq", "Motors.jqlibp:Pump.jqclass"}, 70000000}},
                                             {"speed", {{}, 0, 0, "I32"}},
                                             {"pace", {{}, 0, 0, "DBL"}},
                                             {"tempo", {{}, 0, 0, "DBL"}},
                                             {"steers", {{kMotorsType}, 0, 600, "I32"}},
                                             {"strolls", {{kMotorsType}, 0, 700, "DBL"}},
                                             {"cruises", {{kMotorsType}, 0, 800, "I32"}},
                                             {"shifts", {{kMotorsType, kDrivesType}, 0, 900, "I32"}},
                                             {"drives", {{"Motors.jqlibp:torque.kq"}}},
                                             {"gears", {{"Motors.jqlibp:torque.kq"}, 10000000}},
                                             {"spins", {{"Drives.jqlibp:ratio.kq"}, 20000000}},
                                             {"mill", {{"Motors.jqlibp:Pipes.jqlib:valve.kq"}, 30000000}},
                                             {"winds", {{"Motors.jqlibp:torque.kq"}, 40000000}},
                                             {"hoist", {{"drives.kq"}, 50000000}},
                                             {"press", {{"Motors.jqlibp:torque.kq", "Motors.jqlibp:Pipes.jqlib:valve.kq"}, 60000000}}};

struct Member {
    // A key of kSources, which can differ from the member's name: ":torque.kq" may be made from
    // "brake", and then gives 200 times the input instead of 100 times.
    std::string source;
    bool isPrivate = false;  // only its own packed library may call it
};

struct Unit {
    // It is the name by which the library is loaded, so members of the renamed file have
    // Renamed.jqlibp here.
    std::string library;  // the packed library that holds the unit; empty: none does
    Member made;
    // The keys are the present names, as Callees() gives them. An entry stays once it is found,
    // and keeps its callee in memory through Mark.
    std::map<std::string, std::shared_ptr<Unit>> callees;  // those that have been found
    std::vector<uint32_t> refs, clientRefs;                // clients got theirs over the network
    // It starts at 0 whenever the unit is loaded anew, so a result also tells whether the engine
    // kept the old unit in memory or loaded it again.
    int32_t runs = 0;

    bool IsOpen() const { return !refs.empty() || !clientRefs.empty(); }
    const Source& Itself() const { return kSources.at(made.source); }
    // In Renamed.jqlibp "Motors.jqlibp:torque.kq" becomes "Renamed.jqlibp:torque.kq", while
    // "Drives.jqlibp:ratio.kq" and "drives.kq" stay. For units elsewhere nothing changes, so they
    // go on looking for the old name.
    std::vector<std::string> Callees() const  // by their present names
    {
        std::vector<std::string> names = Itself().callees;
        for (std::string& name : names)
            if (library == kRenamed && name.starts_with(kMotors))
                name.replace(0, std::strlen(kMotors), kRenamed);
        return names;
    }
    // Comparing the counts is enough because no source lists a callee twice, and renaming doesn't
    // make two names equal.
    bool Waits() const { return callees.size() < Itself().callees.size(); }
    // A private callee is found and bound all the same. It makes its caller bad instead of leaving
    // it waiting.
    bool MayCall(const Unit& other) const { return !other.made.isPrivate || other.library == library; }
    // Only definitions can fail to fit. Drives.jqlibp has one possible source for its speed.ctl,
    // so its callers were all made for that one. Its type DBL must not be compared with the
    // caller's, which speaks of Motors.jqlibp: shifts has I32 there and would wrongly count as
    // bad.
    bool Fits(const Unit& other) const { return !other.Itself().IsDefinition() || other.library == kDrives || other.Itself().type == Itself().type; }
    // A unit is as good as all that it calls, directly or not: if torque is gone, drives is bad,
    // and so is hoist, which calls drives.
    bool IsGood() const
    {
        return !Waits() && std::ranges::all_of(callees, [this](const auto& callee) { return MayCall(*callee.second) && Fits(*callee.second) && callee.second->IsGood(); });
    }
    // This changes the counters of the unit and of its callees, so it must be called once for each
    // real run and not for runs that the engine refuses. On a first run with the input 10, gears
    // gives 10000000 + 100 * 10 + 1 = 10001001.
    int32_t Run(int32_t input)
    {
        int32_t result = Itself().bonus + (Itself().factor ? Itself().factor * input + ++runs : 0);
        for (const auto& [name, callee] : callees)
            result += callee->Run(input);
        return result;
    }
};
using UnitPtr = std::shared_ptr<Unit>;

using Members = std::map<std::string, Member>;  // by their names inside of the library

// The context and the reference belong to the engine, the two maps to the model. Functions that
// take an App expect an element of m_apps, since some compare its address.
struct App {
    JQContext* context;
    uint32_t ref;
    // The keys are full names, such as "Motors.jqlibp:Pipes.jqlib:valve.kq". One name stands for
    // one unit, from whichever file it came.
    std::map<std::string, UnitPtr> units;
    // A library is entered before its members are bound, because Bind reads its path here, and
    // because libraries that need each other would otherwise be loaded twice.
    std::map<std::string, std::string> libraries;  // the packed ones in memory, and their paths
};

// The fixture runs the same steps on the engine and on a model of it, then compares the names and
// states that both hold. The model is made of m_disk, for the files, and of the maps in m_apps,
// for the memory. TCP is enabled for the client that SetUp connects.
class PackedSequences : public ClientEngine {
protected:
    PackedSequences() : ClientEngine("server.tcp.enabled=True\nserver.tcp.port=0\nserver.tcp.access=\"+127.0.0.1\"\n") {}
    // The order matters at the end: m_objects is counted after the client and the guest
    // application have begun, so that what belongs to them is part of the number to which the
    // tests return.
    void SetUp() override
    {
        ClientEngine::SetUp();
        SetMeaningsOfClassFiles();
        std::filesystem::create_directories(RootFolder() + std::string("/c/other"));
        RemoveLibraries();  // left by the test before
        for (const char* const unit : {"drives.kq", "press.kq", "mill.kq", "cruises.kq"}) {
            std::filesystem::remove(RootFolder() + std::string("/c/") + unit);
            Place(unit);
        }
        // Plant.jqlib is an ordinary library that lists mill.kq and the packed library beside it.
        // That is why the unit opened from /c/mill.kq is expected as "Plant.jqlib:mill.kq".
        PackedFile::Put("/c/Plant.jqlib", PackedFile::Description(PackedFile::Item("mill.kq", "KQ", "../mill.kq") + PackedFile::Item(kMotors, "Library", "../Motors.jqlibp")));
        EXPECT_EQ(Component<IPaths>::Get().SetKQSearchPaths({}), kNoErr);  // each of two files with one name is only found at its place
        m_apps[0] = {GetMyComputerJQContext(), kLocalAppRef, {}, {}};
        TSAllowIncomingConnections();
        m_client = ClientEngine::Open(PortForCallers());
        BeginGuest();
        m_objects = WatchLinkObjs(kLinkBaseType).size();
    }
    // The lines are taken last, since what is searched for is written while the engine shuts down
    // in ClientEngine::TearDown.
    void TearDown() override
    {
        EndGuest();
        EXPECT_EQ(JQAppRefRelease(m_client), kNoErr);
        ClientEngine::TearDown();
        for (const DebugLine& line : m_lines.Take())  // lines about resource files that were never closed
            EXPECT_EQ(line.text.find("shut down with open files"), std::string::npos) << line.text;
    }
    // Assigning a new App also empties the model of the application before, so EndGuest has to
    // read the old references first.
    void BeginGuest()
    {
        JQContext* const guest = OpenGuestContext();
        m_apps[1] = {guest, guest->GetThisApp()->CreateJQAppReference(), {}, {}};
    }
    // Closing takes the address of the member, so the old pointer is kept aside. It serves only to
    // ask whether that context is still valid. References that the application still had open must
    // have ended with it, so releasing them has to fail.
    void EndGuest()
    {
        const JQContext* const ended = m_apps[1].context;
        EXPECT_EQ(CloseJQContextObj(&m_apps[1].context) | JQAppRefRelease(m_apps[1].ref), kNoErr);
        RunUntil([=] { return !JQContext::IsValidContext(ended); });
        for (const auto& [name, unit] : m_apps[1].units)
            for (const uint32_t ref : unit->refs)
                EXPECT_EQ(KQRefRelease(ref), kBadKQRefErr) << name;
    }

    // -- Files

    struct Contents { std::string whole, withoutTypes, types; };
    // A unit is returned in two forms: whole, and split into its types and the rest, for libraries
    // that store the types once. Pump is made here and has no types, so its two other strings are
    // empty.
    static Contents ReadContents(const std::string& source)
    {
        if (source == "Pump") {
            const int32_t speed = 500;
            ClassFile pump("Pump.jqclass", ClassData("speed"), &speed);
            // The class names Motors.jqlibp as its library whatever file it is put into, as a file
            // does that was renamed after it was built.
            pump.library = kMotors;
            return {pump.Text(), "", ""};
        }
        Contents contents{PackedFile::BytesOf(std::string(UNIT_FILES) + "/" + source + ".kq"), "", ""};
        // The types are a by-product of the call: while the resource is taken out of the copy, its
        // bytes are kept in contents.types.
        contents.withoutTypes = PackedFile::Changed(contents.whole, [&](int32_t file) { contents.types = PackedFile::Take(file, MakeQuadChar("VCTP")); });
        return contents;
    }
    // Each source is read once for the whole test program. The references remain valid when more
    // are added, because a map doesn't move its elements.
    static const Contents& ContentsOf(const std::string& source)
    {
        static std::map<std::string, Contents> all;
        const auto known = all.find(source);
        return known != all.end() ? known->second : all[source] = ReadContents(source);
    }
    // The library holds the types when those of all members are the same.
    static std::string CommonTypes(const Members& members)
    {
        // Equal types fall together in the set. One element means that all agree; no members, or a
        // class beside a unit with types, give an empty string, and each member then keeps its own
        // types.
        std::set<std::string> types;
        for (const auto& [name, member] : members)
            types.insert(ContentsOf(member.source).types);
        return types.size() == 1 ? *types.begin() : "";
    }
    // Returns the file of a library with these members. One of them may be damaged.
    static std::string ImageOf(const Members& members, const std::string& damaged = "", const std::string& itsBytes = "")
    {
        PackedFile file;
        // A damaged member is passed in whole, with its own types, so the library must not hold
        // types for all in that case.
        file.types = damaged.empty() ? CommonTypes(members) : "";
        std::string items, pipes, scopeOfPipes;
        for (const auto& [name, member] : members) {
            // Names begin with a colon, also those of members that lie directly in the library.
            // For ":Pipes.jqlib:valve.kq" the last colon is at 12, for ":torque.kq" at 0, and so a
            // position other than 0 means that the member is in Pipes.jqlib.
            const std::string simple = name.substr(name.rfind(':') + 1), scope = member.isPrivate ? PackedFile::Property("FQ.LibItem.Scope", "Int", "2") : "";
            const bool isInPipes = name.rfind(':');
            const Contents& contents = ContentsOf(member.source);
            // The entry has the simple name, so two members may not share one. The full name
            // inside of the library goes along with it.
            file.zip.Add(simple, name == damaged ? itsBytes : file.types.empty() ? contents.whole : contents.withoutTypes, name);
            (isInPipes ? pipes : items) += PackedFile::Item(simple, member.source == "Pump" ? "JQClass" : "KQ", isInPipes ? "../" + simple : simple, isInPipes ? "" : scope);
            scopeOfPipes = isInPipes ? scope : scopeOfPipes;  // a library is private with all that it holds
        }
        // The inner library exists only if it has a member. It names Motors.jqlibp as its
        // container, also in the file that is called Renamed.jqlibp.
        if (!pipes.empty()) {
            file.zip.Add("Pipes.jqlib", PackedFile::Description(PackedFile::Property("FQ.Lib.ContainingLib", "Str", kMotors) + pipes), ":Pipes.jqlib");
            items += PackedFile::Item("Pipes.jqlib", "Library", "Pipes.jqlib", scopeOfPipes);
        }
        return file.Image(items);
    }
    // Motors.jqlibp and Renamed.jqlibp draw from the same members; Drives.jqlibp has its own. The
    // result may be empty. The names stay the same from file to file while sources and scopes
    // change, so a mix-up of old and new content shows in results or in good and bad.
    static Members AnyMembers(Sequence& sequence, const std::string& library)
    {
        Members members;
        // A member is left out one time in four, and one in four of the rest is private. Left-out
        // members make their callers wait, private ones make callers from other libraries bad.
        const auto add = [&](const char* name, const char* source) {
            if (sequence.Below(4))
                members[name] = {source, sequence.OneIn(4)};
        };
        if (library == kDrives) {
            add(":ratio.kq", "ratio");
            add(":gears.kq", "gears");
            add(":speed.ctl", "tempo");
            add(":shifts.kq", "shifts");
            return members;
        }
        add(":torque.kq", sequence.Below(2) ? "torque" : "brake");
        add(":Pipes.jqlib:valve.kq", "valve");
        // Stopping here one time in four makes sure that libraries with common types, which
        // ImageOf stores in another way, come up often enough.
        if (sequence.OneIn(4))
            return members;  // these all have the same types
        add(":spins.kq", "spins");
        add(":winds.kq", "winds");
        add(":hoist.kq", "hoist");
        // The definition and the units made for it are drawn separately, so a library may define
        // DBL while its steers.kq was made for I32. Such a unit is bad but can still be opened.
        add(":speed.ctl", sequence.Below(3) ? "speed" : "pace");
        add(":steers.kq", sequence.Below(3) ? "steers" : "strolls");
        add(":Pump.jqclass", "Pump");
        add(":whirl.kq", "whirl");
        add(":stirs.kq", "stirs");
        return members;
    }
    // The new content of a path. Without bytes, the file is deleted.
    struct NewFile {
        std::string path, text, bytes;
        // A damaged file counts like none, because the model can't say what the engine would make
        // of it.
        std::optional<Members> members;  // none if the file is deleted or damaged
        bool isWrittenOver;              // without deleting the old file, which the engine may have open

        // Written over, the file is changed under an engine that may still read it; otherwise the
        // old file is removed first and a new one takes its path. Empty bytes leave just the
        // removal, so a deletion must not be marked as written over.
        void Put() const
        {
            if (!isWrittenOver)
                std::filesystem::remove(RootFolder() + path);
            if (!bytes.empty())
                PackedFile::Put(path, bytes);
        }
    };
    // The file is only described here, and not yet written, so that OpenDisturbed can put it in
    // place in the middle of a load.
    static NewFile AnyFile(Sequence& sequence)
    {
        const std::string path = sequence.OneOf(kFiles);
        // Only the file name decides which members are possible, so both places of Motors.jqlibp
        // get the same kind of content.
        const Members members = AnyMembers(sequence, path.substr(path.rfind('/') + 1));
        std::string text = path + " becomes", bytes = ImageOf(members);
        for (const auto& [name, member] : members)
            text += " " + name + "=" + member.source + (member.isPrivate ? " (private)" : "");
        switch (sequence.Below(8)) {
        case 0: return {path, path + " is deleted", "", {}, false};
        // The length is at least 1 and less than the whole. An empty string would mean a deletion,
        // and the full length would be a file that the model takes for damaged though it isn't.
        case 1: return {path, text + ", and is cut off", bytes.substr(0, 1 + sequence.Below(uint32_t(bytes.size() - 1))), {}, false};
        default: return {path, text, bytes, members, sequence.OneIn(3)};
        }
    }
    // This changes what later loads will find. Units that an application already has in memory
    // keep their old content, since the model copied it when they were loaded.
    void Note(const NewFile& file)
    {
        m_disk.erase(file.path);
        if (file.members)
            m_disk[file.path] = *file.members;
    }
    // The files and the model's m_disk are emptied together, as one without the other would make
    // each later comparison wrong.
    void RemoveLibraries()
    {
        for (const char* const path : kFiles)
            std::filesystem::remove(RootFolder() + std::string(path));
        m_disk.clear();
    }
    void Replace(Sequence& sequence)
    {
        const NewFile file = AnyFile(sequence);
        sequence.Note(file.text + (file.isWrittenOver ? ", in its place" : ""));
        file.Put();
        Note(file);
    }

    // -- The model's memory

    // Finds or loads the unit of that full name, with its library. The path is that of the file that holds the unit.
    UnitPtr Need(App& app, const std::string& name, const std::string& path)
    {
        // For "Motors.jqlibp:torque.kq" this is 6. The library is then the first 6 + 7 = 13
        // characters, and the rest, ":torque.kq" with its colon, is the key in Members.
        const size_t end = name.find(".jqlibp:");
        // What is in memory is found by its name alone, from whatever path it was loaded. A caller
        // in another folder gets it too, and the path only matters for what has yet to be loaded.
        if (app.units.contains(name))
            return app.units.at(name);
        // A single unit lies in /c/ and is found only there, unless the empty path says that its
        // place doesn't matter. The source is what stands between the first colon and the last
        // dot: "Plant.jqlib:mill.kq" gives "mill". Without a colon, npos + 1 is 0, and "drives.kq"
        // gives "drives".
        if (end == std::string::npos)
            return path == "/c/" + name || path.empty() ? AddUnit(app, name, "", {name.substr(name.find(':') + 1, name.rfind('.') - name.find(':') - 1)}) : nullptr;
        const std::string library = name.substr(0, end + 7);
        // A library is loaded if none of its name is there and its file holds the wanted member.
        // If the file lacks that member, nothing of it is loaded, not even for the other members.
        if (const auto file = m_disk.find(path); !app.libraries.contains(library) && file != m_disk.end() && file->second.contains(name.substr(end + 7)))
            LoadLibrary(app, library, path, file->second);
        return app.units.contains(name) ? app.units.at(name) : nullptr;
    }
    // The unit is entered before its callees are looked for, so that units loaded on the way
    // already find it. Members of libraries aren't bound here but in LoadLibrary, once all their
    // siblings are there.
    UnitPtr AddUnit(App& app, const std::string& name, const std::string& library, const Member& made)
    {
        const auto unit = std::make_shared<Unit>(Unit{library, made, {}, {}, {}});
        app.units[name] = unit;
        if (library.empty())
            Bind(app, unit);
        // This comes after the unit's own callees, and for everybody: the new unit may be what
        // others in the application have waited for.
        BindWaiting(app);
        return unit;
    }
    // Units that missed a callee get it once it is loaded.
    static void BindWaiting(App& app)
    {
        // It works by name alone, without folders or files. Nothing is loaded here, so app.units
        // doesn't change while it is walked through.
        for (const auto& [name, unit] : app.units)
            for (const std::string& callee : unit->Callees())
                if (app.units.contains(callee))
                    unit->callees[callee] = app.units.at(callee);
    }
    // Callees are looked for beside the unit's own file, or beside its library's.
    void Bind(App& app, const UnitPtr& unit)
    {
        // A member of /c/other/Motors.jqlibp looks in /c/other/, where "drives.kq" isn't found
        // although it lies in /c/. For "Motors.jqlibp:torque.kq" only the part before the colon is
        // added to the folder, which gives the path of the library's file.
        const std::string own = unit->library.empty() ? "/c/" : app.libraries.at(unit->library), folder = own.substr(0, own.rfind('/') + 1);
        // Need may load further units and come back here for them, and BindWaiting may meanwhile
        // have filled in some callees of this unit. Callees that were found before are skipped,
        // the others stay unbound, and the unit waits.
        for (const std::string& callee : unit->Callees())
            if (!unit->callees.contains(callee))
                if (const UnitPtr found = Need(app, callee, folder + callee.substr(0, callee.find(':'))))
                    unit->callees[callee] = found;
    }
    void LoadLibrary(App& app, const std::string& library, const std::string& path, const Members& contents)
    {
        // Entered first: from here on, a unit that needs this library while its members are being
        // bound finds it as loaded and doesn't start again.
        app.libraries[library] = path;
        std::vector<UnitPtr> members;
        // All members are added before the first one is bound, so that binding doesn't depend on
        // their order.
        for (const auto& [name, member] : contents)
            members.push_back(AddUnit(app, library + name, library, member));
        for (const UnitPtr& member : members)
            Bind(app, member);
    }
    // The set also ends the recursion. Members of one library lead to each other in circles, and
    // each unit is followed just the first time.
    static void Mark(App& app, const UnitPtr& unit, std::set<UnitPtr>* used)
    {
        if (!unit || !used->insert(unit).second)
            return;
        for (const auto& [name, callee] : unit->callees)
            Mark(app, callee, used);
        for (const auto& [name, other] : app.units)
            if (!unit->library.empty() && other->library == unit->library)
                Mark(app, other, used);  // a packed library remains in memory as a whole
    }
    // Open units are the starting points, and everything they reach stays, as with a garbage
    // collector. It has to run after each opening or closing, or the model would hold units that
    // the engine has let go.
    static void DropUnused(App& app)
    {
        std::set<UnitPtr> used;
        std::set<std::string> libraries;
        for (const auto& [name, unit] : app.units)
            if (unit->IsOpen())
                Mark(app, unit, &used);
        // Single units add an empty name here, which does no harm, as no library is entered under
        // it.
        for (const UnitPtr& unit : used)
            libraries.insert(unit->library);
        std::erase_if(app.units, [&](const auto& entry) { return !used.contains(entry.second); });
        std::erase_if(app.libraries, [&](const auto& entry) { return !libraries.contains(entry.first); });
    }

    // -- What users do

    struct Target { const char *path, *name, *library; };
    // Each entry has the path to open, the full name that the unit gets, and the file that holds
    // it, empty for single units. Path and name differ for valve.kq, whose path leaves out
    // Pipes.jqlib, and for mill.kq, whose path says nothing of Plant.jqlib.
    static const Target& AnyTarget(Sequence& sequence)
    {
        static constexpr Target kTargets[] = {{"/c/drives.kq", "drives.kq", ""},
                                            {"/c/press.kq", "press.kq", ""},
                                            {"/c/cruises.kq", "cruises.kq", ""},
                                            {"/c/Motors.jqlibp/steers.kq", "Motors.jqlibp:steers.kq", "/c/Motors.jqlibp"},
                                            {"/c/other/Motors.jqlibp/steers.kq", "Motors.jqlibp:steers.kq", "/c/other/Motors.jqlibp"},
                                            {"/c/Motors.jqlibp/speed.ctl", "Motors.jqlibp:speed.ctl", "/c/Motors.jqlibp"},
                                            {"/c/Drives.jqlibp/shifts.kq", "Drives.jqlibp:shifts.kq", "/c/Drives.jqlibp"},
                                            {"/c/mill.kq", "Plant.jqlib:mill.kq", ""},
                                            {"/c/Motors.jqlibp/torque.kq", "Motors.jqlibp:torque.kq", "/c/Motors.jqlibp"},
                                            {"/c/other/Motors.jqlibp/torque.kq", "Motors.jqlibp:torque.kq", "/c/other/Motors.jqlibp"},
                                            {"/c/Motors.jqlibp/spins.kq", "Motors.jqlibp:spins.kq", "/c/Motors.jqlibp"},
                                            {"/c/Motors.jqlibp/winds.kq", "Motors.jqlibp:winds.kq", "/c/Motors.jqlibp"},
                                            {"/c/Motors.jqlibp/hoist.kq", "Motors.jqlibp:hoist.kq", "/c/Motors.jqlibp"},
                                            {"/c/other/Motors.jqlibp/hoist.kq", "Motors.jqlibp:hoist.kq", "/c/other/Motors.jqlibp"},
                                            {"/c/Motors.jqlibp/whirl.kq", "Motors.jqlibp:whirl.kq", "/c/Motors.jqlibp"},
                                            {"/c/Motors.jqlibp/stirs.kq", "Motors.jqlibp:stirs.kq", "/c/Motors.jqlibp"},
                                            {"/c/Motors.jqlibp/valve.kq", "Motors.jqlibp:Pipes.jqlib:valve.kq", "/c/Motors.jqlibp"},
                                            {"/c/Renamed.jqlibp/torque.kq", "Renamed.jqlibp:torque.kq", "/c/Renamed.jqlibp"},
                                            {"/c/Renamed.jqlibp/steers.kq", "Renamed.jqlibp:steers.kq", "/c/Renamed.jqlibp"},
                                            {"/c/Renamed.jqlibp/hoist.kq", "Renamed.jqlibp:hoist.kq", "/c/Renamed.jqlibp"},
                                            {"/c/Renamed.jqlibp/stirs.kq", "Renamed.jqlibp:stirs.kq", "/c/Renamed.jqlibp"},
                                            {"/c/Renamed.jqlibp/valve.kq", "Renamed.jqlibp:Pipes.jqlib:valve.kq", "/c/Renamed.jqlibp"},
                                            {"/c/Drives.jqlibp/gears.kq", "Drives.jqlibp:gears.kq", "/c/Drives.jqlibp"},
                                            {"/c/Drives.jqlibp/ratio.kq", "Drives.jqlibp:ratio.kq", "/c/Drives.jqlibp"}};
        return sequence.OneOf(kTargets);
    }
    static MgErr OpenFile(const App& app, const PathRef& path, uint32_t* ref)
    {
        return KQRefGetByPath(app.ref, &path, {.options = kKQRefTrusted}, ref);
    }
    // A failure is reported but doesn't stop the test, and the reference is then 0. Tests that go
    // on to use the unit check HasFailure first.
    uint32_t Opened(const App& app, const std::string& path)
    {
        uint32_t ref = 0;
        EXPECT_EQ(OpenFile(app, PathRef(path, PathRef::kStringUnix), &ref), kNoErr) << path << Lines();
        return ref;
    }
    // Each call counts as a run, so a second call for the same unit gives 1 more: 6001, then 6002.
    int32_t ResultOf(uint32_t ref)  // of a run with the input 10
    {
        Set(TargetKQ(ref), 0, 10);
        RunToEnd(TargetKQ(ref));
        return Get(TargetKQ(ref), 1);
    }
    // The engine acts first and the model follows. Both must agree whether the unit can be opened
    // at all. A bad unit opens without an error; only one that isn't found, or whose library is in
    // memory from another path, gives one.
    void Open(Sequence& sequence, App& app)
    {
        const Target& place = AnyTarget(sequence);
        const PathRef path(place.path, PathRef::kStringUnix);
        // The client is connected to the first application, so units in the other one are opened
        // only from here.
        const bool byClient = &app == &m_apps[0] && sequence.OneIn(3);
        uint32_t ref = 0;
        MgErr err = kNoErr;
        if (byClient) {
            const auto answer = AskForUnit(m_client, place.path, TDR());
            err = answer.err;
            ref = answer.ref;
        } else {
            err = OpenFile(app, path, &ref);
        }
        sequence.Note((byClient ? "a client opens " : "open ") + std::string(place.path) + AppName(app) + ": " + std::to_string(err));
        // For single units this looks up a name like "drives.kq", and for mill.kq "Plant.jqlib".
        // Neither is ever among the packed libraries, so they pass.
        const auto loaded = app.libraries.find(std::string(place.name).substr(0, std::string(place.name).find(':')));
        const bool isAnother = loaded != app.libraries.end() && loaded->second != place.library;  // an application has only one of a name
        const UnitPtr unit = isAnother ? nullptr : Need(app, place.name, place.library);
        EXPECT_EQ(err == kNoErr, unit != nullptr) << place.path;
        // If the two disagree, the check above has failed already, and the unit isn't entered as
        // open.
        if (!err && unit)
            (byClient ? unit->clientRefs : unit->refs).push_back(ref);
        DropUnused(app);
    }
    // Tells whether some unit in the application would bind, and so keep, what a disturbed load
    // leaves behind.
    static bool SomebodyWaits(const App& app)
    {
        return std::ranges::any_of(app.units, [](const auto& unit) { return unit.second->Waits(); });
    }
    // Opens a unit while something fails, and closes it at once. Nothing of it may remain in memory.
    void OpenDisturbed(Sequence& sequence, App& app)
    {
        const Target& place = AnyTarget(sequence);
        const PathRef path(place.path, PathRef::kStringUnix);
        // Half of the time the failure comes within the first 40 steps, so that the beginning of a
        // load is hit often, and otherwise anywhere up to 3000. The step may also lie beyond the
        // end of the load, and then nothing fails.
        const int32_t step = int32_t(sequence.Below(sequence.OneIn(2) ? 40 : 3000));
        std::string text = "allocation " + std::to_string(step) + " fails";
        uint32_t ref = 0;
        MgErr err = kNoErr;
        const bool somebodyWaits = SomebodyWaits(app);  // a waiting unit would keep a library that lacks what couldn't be read
        // While a unit waits, only allocations fail. A failing read or a changing file could leave
        // it with a library whose content the model can't tell.
        switch (somebodyWaits ? 0 : sequence.Below(3)) {
        case 0: {
            const FailingAllocation failing(step);
            err = OpenFile(app, path, &ref);
            break;
        }
        case 1:
            text = "file step " + std::to_string(step) + " fails";
            FileFaults::FailAfter(step);
            err = OpenFile(app, path, &ref);
            FileFaults::Stop();
            break;
        default:
            // The file and the counter are static because the callback is a plain function
            // pointer, and a lambda can only become one if it captures nothing.
            static NewFile file;
            static int32_t left;
            file = AnyFile(sequence);
            left = int32_t(sequence.Below(60));
            text = file.text + " at file step " + std::to_string(left);
            // The counter falls with each step and goes on below 0, so the file is put in place
            // once. With left = 2 that is at the third step.
            gFileRefuseProc = [](FileStep, uint32_t*) {
                if (left-- == 0)
                    file.Put();
                return 0;
            };
            err = OpenFile(app, path, &ref);
            gFileRefuseProc = nullptr;
            // A value of 0 or more means that the load ended before its step came. The file is
            // written now, so that the disk agrees with what Note enters in the model.
            if (left >= 0)
                file.Put();
            Note(file);
        }
        sequence.Note("open " + std::string(place.path) + AppName(app) + " while " + text + ": " + std::to_string(err));
        // Whether the unit could be opened depends on where the failure struck, so the error is
        // noted but not judged. The Check after the step finds what remained.
        if (!err) {
            EXPECT_EQ(KQRefRelease(ref), kNoErr);
        }
        if (somebodyWaits)
            LoadWhatStayed(app);
    }
    // Damages the file itself, or a member in it. Opening it then gives an error or a unit, and nothing of either may remain in memory.
    static std::string AnyDamagedImage(Sequence& sequence, const std::string& library)
    {
        const Members members = AnyMembers(sequence, library);
        // Without members there is nothing to pick from, so the damage goes to the file as a
        // whole.
        if (sequence.OneIn(3) || members.empty())
            return Damaged(sequence, ImageOf(members));
        auto damaged = members.begin();
        std::advance(damaged, sequence.Below(uint32_t(members.size())));
        return ImageOf(members, damaged->first, Damaged(sequence, ContentsOf(damaged->second.source).whole));
    }
    // The bytes must not be empty. The result may still load, for a changed byte can be one that
    // nobody looks at, or two changes of the same byte can cancel out. So callers accept an error
    // as well as a unit.
    static std::string Damaged(Sequence& sequence, std::string bytes)
    {
        // What is left may be nothing at all, but is shorter than the original.
        if (sequence.OneIn(4))
            return bytes.substr(0, sequence.Below(uint32_t(bytes.size())));
        // The mask isn't 0, so each round really changes the byte it hits.
        for (uint32_t left = 1 + sequence.Below(3); left > 0; left--)
            bytes[sequence.Below(uint32_t(bytes.size()))] ^= char(1 + sequence.Below(255));
        return bytes;
    }
    // The target must lie in a packed library, and nobody may be waiting; otherwise this becomes
    // an ordinary Open, so that the step isn't lost.
    void OpenDamaged(Sequence& sequence, App& app)
    {
        const Target& place = AnyTarget(sequence);
        const std::string file = place.library;
        if (file.empty() || SomebodyWaits(app))  // a waiting unit would keep the sound members
            return Open(sequence, app);
        const std::string bytes = AnyDamagedImage(sequence, file.substr(file.rfind('/') + 1));
        // Removing the file first gives the damaged one a new place on the disk, instead of
        // changing bytes under an application that may have the old one open.
        std::filesystem::remove(RootFolder() + file);
        PackedFile::Put(file, bytes);
        uint32_t ref = 0;
        const MgErr err = OpenFile(app, PathRef(place.path, PathRef::kStringUnix), &ref);
        sequence.Note("open " + std::string(place.path) + AppName(app) + " in a damaged file: " + std::to_string(err));
        // Success and a reference go together: there must be no reference with an error, and no
        // success without one.
        EXPECT_NE(err == kNoErr, ref == 0);
        if (!err) {
            EXPECT_EQ(KQRefRelease(ref), kNoErr);
        }
        // Whatever lay at the path before is gone as well, so the model forgets it and later loads
        // find no file there.
        std::filesystem::remove(RootFolder() + file);
        m_disk.erase(file);
    }
    // True for a unit that the model doesn't have but that one of its units calls. If the engine
    // has such a unit, its caller has kept it.
    static bool IsMissed(const App& app, const std::string& name)
    {
        return !app.units.contains(name) && std::ranges::any_of(app.units, [&](const auto& unit) { return std::ranges::count(unit.second->Callees(), name) > 0; });
    }
    // Units that have waited for a library or for a single unit keep it if it was loaded completely.
    void LoadWhatStayed(App& app)
    {
        // The engine is asked what it kept, and the model then loads the same. A library's name
        // sorts before those of its members, so they are in the model by the time their turn
        // comes. The whole file is taken, so a library that the engine holds incompletely shows as
        // a difference in Check.
        for (const auto& [name, path] : Seen(app))
            if (name.ends_with(".jqlibp") && !app.libraries.contains(name) && m_disk.contains(path))
                LoadLibrary(app, name, path, m_disk.at(path));
            else if (IsMissed(app, name))
                Need(app, name, "");
        // Anything that was loaded into the model but isn't held by an open unit goes again, as it
        // should have in the engine.
        DropUnused(app);
    }
    // References that were still open in the application aren't closed before. EndGuest checks
    // that they are dead afterwards.
    void Restart(Sequence& sequence)
    {
        sequence.Note("the other application ends, and begins anew");
        EndGuest();
        BeginGuest();
    }
    std::string AppName(const App& app) const { return &app == &m_apps[0] ? "" : " in the other application"; }
    // If nothing is open, the name is empty and the pointer null, so callers test the second part.
    // The pair is a copy, which remains usable after DropUnused has removed the unit from the map.
    static std::pair<std::string, UnitPtr> AnyOpened(Sequence& sequence, App& app)
    {
        std::vector<std::pair<std::string, UnitPtr>> opened;
        for (const auto& entry : app.units)
            if (entry.second->IsOpen())
                opened.push_back(entry);
        return opened.empty() ? std::pair<std::string, UnitPtr>() : opened[sequence.Below(uint32_t(opened.size()))];
    }
    // References of clients are closed first, and only a unit without them is closed from here. A
    // close must succeed even if an allocation fails during it, since nobody could try again
    // later.
    void Close(Sequence& sequence, App& app, const std::string& name, const UnitPtr& unit)
    {
        if (!unit->clientRefs.empty()) {
            sequence.Note("a client closes " + name);
            EXPECT_EQ(KQRefRelease(unit->clientRefs.back()), kNoErr);
            unit->clientRefs.pop_back();
            return DropUnused(app);
        }
        // The highest number stands for no failure at all.
        const int32_t allocation = sequence.OneIn(3) ? int32_t(sequence.Below(300)) : INT32_MAX;
        sequence.Note("close " + name + AppName(app) + (allocation < INT32_MAX ? " while allocation " + std::to_string(allocation) + " fails" : ""));
        const uint32_t ref = unit->refs.back();
        MgErr err = kNoErr;
        {
            // The block ends the disturbance before the result is checked, so that the checks and
            // the model have memory again.
            const FailingAllocation failing(allocation);
            err = KQRefRelease(ref);
        }
        EXPECT_EQ(err, kNoErr);
        unit->refs.pop_back();
        DropUnused(app);
    }
    void Run(Sequence& sequence, App& app, const std::string& name, const UnitPtr& unit)
    {
        // Without a local reference there is nothing here to run with, so the client's reference
        // is used to read the name over the network.
        if (unit->refs.empty()) {
            sequence.Note("a client asks " + name + " for its name");
            EXPECT_EQ(ReadText(unit->clientRefs.back(), kClassUnit, kUnitName), name);
            return;
        }
        sequence.Note("run " + name + AppName(app));
        Gexon* const target = TargetKQ(unit->refs.back());
        // The engine must refuse to run bad units and definitions. The model isn't run either, so
        // that its counters stay equal to those of the engine.
        if (!unit->IsGood() || unit->Itself().IsDefinition()) {
            EXPECT_NE(ContextRunKQ(target, 0, false, 0), kNoErr);
            return;
        }
        const int32_t input = int32_t(sequence.Below(100));
        Set(target, 0, input);
        RunToEnd(target);
        // The model runs after the engine, with the same input and just once, which raises the
        // counters of all units that took part. Callees shared with other units keep the higher
        // count for their later runs.
        EXPECT_EQ(Get(target, 1), unit->Run(input)) << name;
    }
    // The other application gets one step in three.
    void Step(Sequence& sequence)
    {
        App& app = m_apps[sequence.OneIn(3)];
        const auto [name, unit] = AnyOpened(sequence, app);
        // With nothing open, only the first five cases can come up, so closing and running always
        // get a unit. Otherwise, of ten steps, about two change files, three open something, three
        // close and two run.
        switch (sequence.Below(unit ? 10 : 5)) {
        case 0: return sequence.OneIn(8) ? Restart(sequence) : Replace(sequence);
        case 1: return Replace(sequence);
        case 2: return sequence.OneIn(3) ? OpenDamaged(sequence, app) : OpenDisturbed(sequence, app);
        case 3:
        case 4: return Open(sequence, app);
        case 5:
        case 6:
        case 7: return Close(sequence, app, name, unit);
        default: return Run(sequence, app, name, unit);
        }
    }

    // -- What users see

    using View = std::map<std::string, std::string>;
    // This asks the engine itself. Units are entered as good or bad, packed libraries with their
    // path, and classes and ordinary libraries with an empty text, just as Expected builds it from
    // the model.
    static View Seen(const App& app)
    {
        View view;
        for (TestSetIterator all(app.context); all; ++all)
            if (!(*all)->IsClone() && (*all)->m_identity.FileName().find('@') == std::string::npos && !((*all)->m_persistFlags2 & kKQClassPrivateData))  // nor other engines' units
                view[(*all)->m_identity.GetDelimitedName()] = (*all)->IsBad() ? "bad" : "good";
        // The watchers cover the libraries of all applications, so those of the others are left
        // out by their context.
        for (const LinkObjWatcher& library : WatchLinkObjs(kLibraryLinkObjType))
            if (library.Get()->Identity().GetContext() == app.context)
                view[library.Get()->Identity().GetDelimitedName()] = library.Get()->IsJQLibp() ? library.Get()->GetPath()->ToString(PathRef::kStringUnix) : "";
        return view;
    }
    // This is only for the text of a failed check, to tell why units were bad at that moment.
    static std::string WhyBad(const App& app)
    {
        std::vector<std::string> reasons;
        for (TestSetIterator all(app.context); all; ++all)
            if ((*all)->IsBad()) {
                reasons.push_back((*all)->m_identity.GetDelimitedName() + ":");
                (void)GetKQBrokenReasons(*all, &reasons);  // as far as they can be found
            }
        return testing::PrintToString(reasons);
    }
    // The libraries of the model are names with paths already, which is the form that Seen gives
    // for packed ones.
    static View Expected(const App& app)
    {
        View view(app.libraries.begin(), app.libraries.end());
        for (const auto& [name, unit] : app.units) {
            view[name] = name.ends_with(".jqclass") ? "" : unit->IsGood() ? "good" : "bad";
            // The colon in the search keeps ".jqlibp:" from matching.
            // "Motors.jqlibp:Pipes.jqlib:valve.kq" gives "Motors.jqlibp:Pipes.jqlib", and the 6
            // characters kept are ".jqlib" without the colon.
            if (const size_t end = name.rfind(".jqlib:"); end != std::string::npos)
                view[name.substr(0, end + 6)] = "";  // the library around it that isn't packed
        }
        return view;
    }
    // Both applications are compared after each step, also the one that the step didn't touch,
    // because a change in one must not show in the other.
    void Check()
    {
        for (const App& app : m_apps) {
            RunForAWhileUntil([&] { return Seen(app) == Expected(app); });  // what was closed may still be ending
            EXPECT_EQ(Seen(app), Expected(app)) << AppName(app) << WhyBad(app) << Lines();
        }
        m_lines.Take();
    }

    // -- Without memory, each allocation in turn

    // Opens a file, and closes it at once.
    DisturbedCall OpenWithoutMemory(const std::string& file, int32_t after)
    {
        const PathRef path(file, PathRef::kStringUnix);
        uint32_t ref = 0;
        DisturbedCall call{};
        {
            const FailingAllocation failing(after);
            // The parts of a braced list are evaluated from left to right, so the question whether
            // an allocation failed comes after the opening, and still within the life of the
            // failing object.
            call = {OpenFile(m_apps[0], path, &ref), FailingAllocation::HasFailed()};
        }
        if (!call.err) {
            EXPECT_EQ(KQRefRelease(ref), kNoErr);
        }
        return call;
    }
    // After an error without anything new in memory, the waiting units must be as before; in all
    // other cases the whole library must be there. With 3 names in alone and 7 in whole, 5 seen
    // names are compared with whole and fail, so a half-loaded library is found.
    void CheckAloneOrWhole(const View& alone, const View& whole, MgErr err)
    {
        RunForAWhileUntil([&] { return Seen(m_apps[0]) == whole || Seen(m_apps[0]) == alone; });
        const View seen = Seen(m_apps[0]);
        EXPECT_EQ(seen, err && seen.size() <= alone.size() ? alone : whole) << err << Lines();
    }
    // Waits until the engine has as many objects as when SetUp ended. A test that repeats its loop
    // needs this, or the next round would find units of the last one in memory.
    void AwaitNothing()
    {
        RunUntil([this] { return WatchLinkObjs(kLinkBaseType).size() == m_objects; });
        m_lines.Take();
    }

    // The first is the engine's own application, the second the guest, which Restart can replace.
    App m_apps[2];
    uint32_t m_client = 0;  // reference to the first application over the network
    size_t m_objects = 0;
    // What a load would find now, by path. The members of a library in memory can differ from
    // these, if the file was replaced since.
    std::map<std::string, Members> m_disk;  // only sound files
};

// Whichever allocation fails: if the member can be opened at all, it is the right one, and nothing remains in memory once it is closed.
TEST_F(PackedSequences, LeaveNothingWhenMemoryIsShort)
{
    // The library calls for Drives.jqlibp, which isn't on the disk here. So spins.kq is bad, but
    // can be opened, and the search for its callee is also disturbed.
    PackedFile::Put("/c/Motors.jqlibp", ImageOf({{":torque.kq", {"torque"}}, {":spins.kq", {"spins"}}}));
    const PathRef path("/c/Motors.jqlibp/spins.kq", PathRef::kStringUnix);
    ForEachFailingAllocation([&] {
        uint32_t ref = 0;
        const MgErr err = OpenFile(m_apps[0], path, &ref);
        if (!err) {
            EXPECT_EQ(TargetKQ(ref)->m_identity.GetDelimitedName(), "Motors.jqlibp:spins.kq");
            EXPECT_EQ(KQRefRelease(ref), kNoErr);
        }
        RunForAWhileUntil([this] { return WatchLinkObjs(kLinkBaseType).size() <= m_objects; });
        EXPECT_EQ(Seen(m_apps[0]), View()) << err << Lines();
        // The result tells the loop whether the opening succeeded under this failure.
        return !err;
    }, 3);
}

// A unit that waits for a member gets it when the library is loaded, and keeps that library, even an incomplete one. So a library must be
// loaded completely or not at all, also when a unit calls two members, and the second is looked for after the first couldn't be loaded.
TEST_F(PackedSequences, AreWholeOrNotThere)
{
    // The two members have different waiting callers: drives.kq needs torque.kq and mill.kq needs
    // valve.kq. If only one of the members were loaded, one of the callers would stay bad, which
    // matches neither view.
    const std::string image = ImageOf({{":torque.kq", {"torque"}}, {":Pipes.jqlib:valve.kq", {"valve"}}});
    const View alone{{"drives.kq", "bad"}, {"Plant.jqlib", ""}, {"Plant.jqlib:mill.kq", "bad"}};
    const View whole{{"drives.kq", "good"}, {"Plant.jqlib", ""}, {"Plant.jqlib:mill.kq", "good"}, {kMotors, "/c/Motors.jqlibp"},
                     {"Motors.jqlibp:torque.kq", "good"}, {"Motors.jqlibp:Pipes.jqlib", ""}, {"Motors.jqlibp:Pipes.jqlib:valve.kq", "good"}};
    for (const char* const opened : {"/c/Motors.jqlibp/valve.kq", "/c/press.kq"}) {
        bool wasHit = true;
        // The failure moves further into the load each time, until a load ends before its turn
        // comes. Then all reachable allocations were tried, in steps of 23 unless there is time
        // for each one.
        for (int32_t after = 0; wasHit && !HasFailure(); after += SoakTime() ? 1 : 23) {
            SCOPED_TRACE(std::string(opened) + " after " + std::to_string(after) + " allocations");
            uint32_t drives = 0, mill = 0;
            // The file must be gone while the two callers are opened, so that they wait for it. It
            // is written again before the disturbed opening.
            std::filesystem::remove(RootFolder() + std::string("/c/Motors.jqlibp"));
            ASSERT_EQ(OpenFile(m_apps[0], PathRef("/c/drives.kq", PathRef::kStringUnix), &drives), kNoErr);
            ASSERT_EQ(OpenFile(m_apps[0], PathRef("/c/mill.kq", PathRef::kStringUnix), &mill), kNoErr);
            PackedFile::Put("/c/Motors.jqlibp", image);
            const auto [err, wasShort] = OpenWithoutMemory(opened, after);
            CheckAloneOrWhole(alone, whole, err);
            wasHit = wasShort;
            EXPECT_EQ(KQRefRelease(drives) | KQRefRelease(mill), kNoErr);
            AwaitNothing();
        }
    }
}

// Files that need each other are loaded together. If memory runs out for the first, a unit may keep the second, which still needs the first.
TEST_F(PackedSequences, ComeAgainForThoseThatStay)
{
    const View alone{{"press.kq", "bad"}};
    const View both{{"press.kq", "good"}, {kMotors, "/c/Motors.jqlibp"}, {"Motors.jqlibp:torque.kq", "good"},
                    {"Motors.jqlibp:Pipes.jqlib", ""}, {"Motors.jqlibp:Pipes.jqlib:valve.kq", "good"}};
    // The extra member closes the circle. In the first case spins.kq needs Drives.jqlibp, whose
    // gears.kq needs Motors.jqlibp; in the second hoist.kq needs drives.kq, which needs torque.kq.
    // So press.kq, by keeping Motors.jqlibp, keeps the opened file too.
    const struct { const char *opened, *member; View more; } cases[] = {
        {"/c/Drives.jqlibp/gears.kq", "spins", {{kDrives, "/c/Drives.jqlibp"}, {"Drives.jqlibp:ratio.kq", "good"}, {"Drives.jqlibp:gears.kq", "good"}}},
        {"/c/drives.kq", "hoist", {{"drives.kq", "good"}}}};
    PackedFile::Put("/c/Drives.jqlibp", ImageOf({{":gears.kq", {"gears"}}, {":ratio.kq", {"ratio"}}}));
    for (const auto& [opened, member, more] : cases) {
        const std::string file = std::string(":") + member + ".kq", motors = ImageOf({{":torque.kq", {"torque"}}, {file, {member}}, {":Pipes.jqlib:valve.kq", {"valve"}}});
        // The expected whole is press.kq with its two members, the extra member, and what that one
        // holds in turn.
        View whole = both;
        whole[kMotors + file] = "good";
        whole.insert(more.begin(), more.end());
        bool wasHit = true;
        for (int32_t after = 0; wasHit && !HasFailure(); after += SoakTime() ? 1 : 29) {
            SCOPED_TRACE(std::string(opened) + " after " + std::to_string(after) + " allocations");
            uint32_t press = 0;
            std::filesystem::remove(RootFolder() + std::string("/c/Motors.jqlibp"));
            ASSERT_EQ(OpenFile(m_apps[0], PathRef("/c/press.kq", PathRef::kStringUnix), &press), kNoErr);
            PackedFile::Put("/c/Motors.jqlibp", motors);
            const auto [err, wasShort] = OpenWithoutMemory(opened, after);
            CheckAloneOrWhole(alone, whole, err);
            wasHit = wasShort;
            EXPECT_EQ(KQRefRelease(press), kNoErr);
            AwaitNothing();
        }
    }
}

// A member may also wait for a unit outside of any library. It must either keep that unit, or nothing of the unit may remain in memory.
TEST_F(PackedSequences, KeepUnitsThatTheyWaitedFor)
{
    const std::string library = "/c/other/Motors.jqlibp";  // with no drives.kq beside it
    // The model's disk is filled by hand, because the test uses Need and LoadWhatStayed without
    // going through Replace.
    m_disk[library] = {{":hoist.kq", {"hoist"}}, {":torque.kq", {"torque"}}};
    PackedFile::Put(library, ImageOf(m_disk.at(library)));
    bool wasHit = true;
    for (int32_t after = 0; wasHit && !HasFailure(); after++) {
        SCOPED_TRACE("after " + std::to_string(after) + " allocations");
        uint32_t hoist = 0;
        ASSERT_EQ(OpenFile(m_apps[0], PathRef(library + "/hoist.kq", PathRef::kStringUnix), &hoist), kNoErr);
        // The model loads the same library. Its hoist.kq looks for /c/other/drives.kq, doesn't
        // find it and waits, until the test opens the one in /c/.
        const UnitPtr unit = Need(m_apps[0], "Motors.jqlibp:hoist.kq", library);
        unit->refs.push_back(hoist);
        const auto [err, wasShort] = OpenWithoutMemory("/c/drives.kq", after);
        wasHit = wasShort;
        // If the engine still has drives.kq, it can only be because hoist.kq took it, and the
        // model takes it over. Check then compares the two.
        LoadWhatStayed(m_apps[0]);
        // After a successful opening the waiting unit must have its callee, even if an allocation
        // failed on the way.
        EXPECT_TRUE(err || unit->IsGood());
        Check();
        EXPECT_EQ(KQRefRelease(hoist), kNoErr);
        unit->refs.clear();
        DropUnused(m_apps[0]);
        Check();
    }
}

// One library is held by two members, one opened here and one by a client over the network. When
// both are released, the library and all of its members must go.
TEST_F(PackedSequences, GoWhenAClientWasTheLast)
{
    PackedFile::Put("/c/Motors.jqlibp", ImageOf({{":torque.kq", {"torque"}}, {":Pipes.jqlib:valve.kq", {"valve"}}}));
    const PathRef path("/c/Motors.jqlibp/valve.kq", PathRef::kStringUnix);
    uint32_t ref = 0;
    ASSERT_EQ(OpenFile(m_apps[0], path, &ref), kNoErr);
    const uint32_t clients = OpenUnit(m_client, "/c/Motors.jqlibp/torque.kq", TDR());
    EXPECT_EQ(KQRefRelease(clients) | KQRefRelease(ref), kNoErr);
    RunUntil([this] { return WatchLinkObjs(kLinkBaseType).size() == m_objects; });
}

// Each application has the library as it was when it was opened there. Units that were made for another type than it defines can't run.
TEST_F(PackedSequences, DefineTypesInEachApplicationByItself)
{
    // Both files have the same member names. The first defines I32 and holds steers, which gives
    // 600 times the input; the second defines DBL and holds strolls, which gives 700 times.
    const Members before{{":speed.ctl", {"speed"}}, {":steers.kq", {"steers"}}}, after{{":speed.ctl", {"pace"}}, {":steers.kq", {"strolls"}}};
    App &one = m_apps[0], &other = m_apps[1];
    PackedFile::Put("/c/Motors.jqlibp", ImageOf(before));
    const uint32_t steers = Opened(one, "/c/Motors.jqlibp/steers.kq"), cruises = Opened(one, "/c/cruises.kq");
    uint32_t others = Opened(other, "/c/Motors.jqlibp/steers.kq");
    EXPECT_EQ(ResultOf(steers), 6001);
    EXPECT_EQ(ResultOf(others), 6001);
    EXPECT_EQ(KQRefRelease(others), kNoErr);
    // The old library must have left this application first. Otherwise the next opening would be
    // answered from memory and not from the new file.
    RunUntil([&] { return Seen(other).empty(); });

    PackedFile::Put("/c/Motors.jqlibp", ImageOf(after));
    others = Opened(other, "/c/Motors.jqlibp/steers.kq");
    const uint32_t othersCruises = Opened(other, "/c/cruises.kq");
    // 700 * 10 + 1 is the new content. The first application still runs the old one, for the
    // second time, and gives 600 * 10 + 2.
    EXPECT_EQ(ResultOf(others), 7001);
    EXPECT_EQ(ResultOf(steers), 6002);
    EXPECT_EQ(ResultOf(cruises), 8001);
    // cruises.kq was made for I32, but the library in this application now defines DBL. In the
    // first application the same file still runs.
    EXPECT_TRUE(TargetKQ(othersCruises)->IsBad());
    for (const uint32_t ref : {steers, cruises, others, othersCruises})
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
    AwaitNothing();
}

// The file's name is part of its members' names. In a renamed file the members call each other as before, and have the same types and
// classes. Units outside still look for the old name.
TEST_F(PackedSequences, WorkUnderAnotherName)
{
    const std::string file = RootFolder() + std::string("/c/Motors.jqlibp"), renamed = RootFolder() + std::string("/c/Renamed.jqlibp");
    PackedFile::Put("/c/Motors.jqlibp", ImageOf({{":torque.kq", {"torque"}}, {":winds.kq", {"winds"}}, {":speed.ctl", {"speed"}}, {":steers.kq", {"steers"}},
                                                 {":Pipes.jqlib:valve.kq", {"valve"}}, {":Pump.jqclass", {"Pump"}}, {":whirl.kq", {"whirl"}}, {":stirs.kq", {"stirs"}}}));
    std::vector<uint32_t> refs;
    // The file is loaded in the first application under its old name and then, renamed, in the
    // second. The first keeps its units in memory all the while.
    for (const bool isRenamed : {false, true}) {
        const std::string library = isRenamed ? kRenamed : kMotors;
        SCOPED_TRACE(library);
        if (isRenamed)
            std::filesystem::rename(file, renamed);
        App& app = m_apps[isRenamed];
        // With the input 10 and all callees on their first run, winds.kq gives 40000000 + 100 * 10
        // + 1, and stirs.kq gives 70000000 + 500 * 10 + 1 through whirl.kq.
        for (const auto& [member, result] : {std::pair("winds.kq", 40001001), {"steers.kq", 6001}, {"valve.kq", 4001}, {"stirs.kq", 70005001}}) {
            refs.push_back(Opened(app, "/c/" + library + "/" + member));
            ASSERT_FALSE(HasFailure() || TargetKQ(refs.back())->IsBad()) << member << WhyBad(app);
            EXPECT_EQ(ResultOf(refs.back()), result) << member;
        }
        View whole{{library, "/c/" + library}, {library + ":Pipes.jqlib", ""}, {library + ":Pump.jqclass", ""}};
        for (const char* const member : {":torque.kq", ":winds.kq", ":speed.ctl", ":steers.kq", ":Pipes.jqlib:valve.kq", ":whirl.kq", ":stirs.kq"})
            whole[library + member] = "good";
        EXPECT_EQ(Seen(app), whole) << WhyBad(app);
    }
    // Only the renamed file exists at this point, so the unit outside finds no Motors.jqlibp,
    // though the same torque.kq is in memory under the other name.
    const uint32_t drives = Opened(m_apps[1], "/c/drives.kq");
    EXPECT_TRUE(TargetKQ(drives)->IsBad());
    std::filesystem::copy_file(renamed, file);
    // Opening a member under the old name brings in a second library beside the renamed one, and
    // the waiting drives.kq must be bound to that.
    refs.push_back(Opened(m_apps[1], "/c/Motors.jqlibp/torque.kq"));
    EXPECT_FALSE(TargetKQ(drives)->IsBad()) << "the unit is bad while the library has both names: " << WhyBad(m_apps[1]);
    refs.push_back(drives);
    for (const uint32_t ref : refs)
        EXPECT_EQ(KQRefRelease(ref), kNoErr);
    AwaitNothing();
    std::filesystem::remove(renamed);
}

// Returns a library with a pump, a turbo that inherits from it and overrides its method, and a unit that calls the method of both.
static std::string ImageWithPumps(int32_t speed, int32_t boost, const std::string& moreOfPump = "")
{
    const auto unit = [](const char* name) { return PackedFile::BytesOf(std::string(UNIT_FILES) + "/" + name + ".kq"); };
    ClassFile pump("Pump.jqclass", ClassData("speed"), &speed), turbo("Turbo.jqclass", ClassData("boost"), &boost);
    pump.library = turbo.library = kMotors;
    pump.more = moreOfPump;
    pump.members = {{"surge.kq", true, 1, FactsOfMethod("Motors.jqlibp:Pump.jqclass")}};
    turbo.parent = "Pump.jqclass";
    // Both classes have a method surge.kq. The second is stored in a folder of its own, because
    // two entries of the file can't have one name.
    turbo.members = {{"surge.kq", true, 1, FactsOfMethod("Motors.jqlibp:Turbo.jqclass"), "turbo/"}};
    PackedFile file;
    file.zip.Add("Pump.jqclass", pump.Text(), ":Pump.jqclass").Add("Turbo.jqclass", turbo.Text(), ":Turbo.jqclass");
    file.zip.Add("surge.kq", unit("surge"), ":Pump.jqclass:surge.kq").Add("turbo/surge.kq", unit("boosts"), ":Turbo.jqclass:surge.kq");
    file.zip.Add("floods.kq", unit("floods"), ":floods.kq").Add("whirl.kq", unit("whirl"), ":whirl.kq");
    return file.Image(PackedFile::Item("Pump.jqclass", "JQClass", "Pump.jqclass") + PackedFile::Item("Turbo.jqclass", "JQClass", "Turbo.jqclass") +
                      PackedFile::Item("floods.kq", "KQ", "floods.kq") + PackedFile::Item("whirl.kq", "KQ", "whirl.kq"));
}

// Two files that were built under one name, with different data in their classes, can be in memory together. Members have the classes of
// their own file, and a caller outside has those of the library whose name it knows.
TEST_F(PackedSequences, HaveTheirOwnClassesUnderAnotherName)
{
    PackedFile::Put("/c/Renamed.jqlibp", ImageWithPumps(3, 7));
    PackedFile::Put("/c/Motors.jqlibp", ImageWithPumps(40, 90));
    std::filesystem::remove(RootFolder() + std::string("/c/irrigates.kq"));
    Place("irrigates.kq");
    // The results fit the data of each file with the input 10. For speed 3 and boost 7, floods.kq
    // gives 30 * 1000000 + 37; for 40 and 90 it gives 400 * 1000000 + 490. irrigates.kq gives
    // 80000000 + 40 * 10 + 1 and so uses Motors.jqlibp, while the whirl.kq of the renamed file
    // gives 3 * 10 + 1.
    const struct { const char* path; int32_t result; } cases[] = {
        {"/c/Renamed.jqlibp/floods.kq", 30000037}, {"/c/Motors.jqlibp/floods.kq", 400000490}, {"/c/irrigates.kq", 80000401}, {"/c/Renamed.jqlibp/whirl.kq", 31}};
    // The second round opens the units in reverse, so that each of the two libraries is once the
    // first in memory. The results must not depend on that.
    for (const bool isFromBehind : {false, true}) {
        std::vector<uint32_t> refs;
        for (size_t i = 0; i < std::size(cases); i++) {
            const auto& [path, result] = cases[isFromBehind ? std::size(cases) - 1 - i : i];
            refs.push_back(Opened(m_apps[0], path));
            ASSERT_FALSE(HasFailure() || TargetKQ(refs.back())->IsBad()) << path << WhyBad(m_apps[0]) << Lines();
            EXPECT_EQ(ResultOf(refs.back()), result) << path;
        }
        for (const uint32_t ref : refs)
            EXPECT_EQ(KQRefRelease(ref), kNoErr);
        AwaitNothing();
    }
    for (const char* const path : {"/c/Renamed.jqlibp", "/c/irrigates.kq"})
        std::filesystem::remove(RootFolder() + std::string(path));
}

// A class's file describes the former versions of its data, under the name that the library had then.
TEST_F(PackedSequences, KnowFormerClassesUnderAnotherName)
{
    // Looks the class up in the first application by its library's present name, and returns null
    // if it isn't in memory.
    const auto classIn = [this](const std::string& library) {
        QualifiedName name("Pump.jqclass");
        EXPECT_EQ(name.InsertPart(library, 0), kNoErr);
        UDClassLibrary* const found = FindClassLibraryLinkObj(LinkIdentity(name, m_apps[0].context, nullptr));
        return found ? found->GetClass() : nullptr;
    };
    PackedFile::Put("/c/Motors.jqlibp", ImageWithPumps(3, 7));
    const uint32_t before = Opened(m_apps[0], "/c/Motors.jqlibp/floods.kq");
    OMUDClass* const pump = classIn(kMotors);
    ASSERT_TRUE(pump) << Lines();
    MutationRecord former, now;
    // Both records are made from the class as it is, and one is then given an older version. So
    // the history has a former entry without a second build of the class.
    ASSERT_EQ(former.InitFromUDClass(pump) | now.InitFromUDClass(pump), kNoErr);
    former.version = {0, 1, 0, 0};
    std::vector<MutationRecord> records;
    records.push_back(std::move(former));
    records.push_back(std::move(now));
    const auto history = std::make_shared<MutationHistory>();
    history->SetRecords(std::move(records), {});
    pump->HistoryCache().Set(pump->GetIdentity(), history);
    ASSERT_EQ(StoreClassGenealogy(pump), kNoErr);
    std::string text;
    // The text becomes the value of an XML property in the class's file, so the characters with a
    // meaning there have to be written as entities.
    for (const char c : pump->GetLibrary()->Genealogy())
        text += c == '<' ? "&lt;" : c == '>' ? "&gt;" : c == '&' ? "&amp;" : std::string(1, c);

    // The new file has the same data, and a history that was written while the library was called
    // Motors.jqlibp. It is read under the name Renamed.jqlibp.
    PackedFile::Put("/c/Renamed.jqlibp", ImageWithPumps(3, 7, ClassFile::Property("FQ.JQClass.Geneology", "Str", text)));
    const uint32_t after = Opened(m_apps[0], "/c/Renamed.jqlibp/floods.kq");
    UDClassHistoryCache::History found;
    EXPECT_EQ(GetCurrentMutationHistory(classIn(kRenamed), &found), kNoErr);
    // Both records must be found. If the old library name weren't recognized, the former one would
    // be lost.
    EXPECT_EQ(found ? found->Records().size() : 0, 2u) << Lines();
    EXPECT_EQ(KQRefRelease(before) | KQRefRelease(after), kNoErr);
    AwaitNothing();
    std::filesystem::remove(RootFolder() + std::string("/c/Renamed.jqlibp"));
}

// A member's file says which caller has which clone of it.
TEST_F(PackedSequences, KeepTheirClonesUnderAnotherName)
{
    HandleOutputBuf buffer(100);
    JQDataWriter writer(&buffer, gJQAPIVersion, GetNonSwappingEndianizer());
    for (const uint32_t word : {MakeQuadChar("CLNM"), 1u, 7u, 2u, 0u})  // one: the clone 7, for the caller's second node
        writer.WriteU32(word);
    // The caller is stored with the name that the library had when it was built. The test expects
    // it back under the present one.
    QualifiedName caller("winds.kq");
    ASSERT_EQ(caller.InsertPart(kMotors, 0) | caller.Flatten(&writer), kNoErr);
    const AutoDSHandle<UHandle> names(buffer.GetHandle(true));
    const std::string torque = PackedFile::Changed(ContentsOf("torque").whole, [&](int32_t file) {
        PackedFile::AddResource(file, MakeQuadChar("CLNM"), 0, {reinterpret_cast<const char*>(*names.Get()), DSGetHandleSize(names)});
    });
    // The parameters for a damaged member serve here to put in a changed one, which carries the
    // additional resource.
    PackedFile::Put("/c/Renamed.jqlibp", ImageOf({{":torque.kq", {"torque"}}}, ":torque.kq", torque));
    const uint32_t ref = Opened(m_apps[0], "/c/Renamed.jqlibp/torque.kq");
    ASSERT_TRUE(!HasFailure() && TargetKQ(ref)->m_nameMap && TargetKQ(ref)->m_nameMap->Count() == 1) << Lines();
    EXPECT_EQ(TargetKQ(ref)->m_nameMap->At(0)->caller.GetDelimitedName(), "Renamed.jqlibp:winds.kq");
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    AwaitNothing();
    std::filesystem::remove(RootFolder() + std::string("/c/Renamed.jqlibp"));
}

// A damaged member may have lost the name of its library, or refer to another one.
TEST_F(PackedSequences, LeaveNothingWhenAMemberBelongsToNobody)
{
    const Members members{{":Pipes.jqlib:valve.kq", {"valve"}}, {":hoist.kq", {"hoist"}}, {":torque.kq", {"torque"}}};
    const std::string sound = ContentsOf("hoist").whole;
    // The first stray has lost the resource with its library's name. In the second, a letter of a
    // callee's library is changed, from ".jqlibp" to ".jqnibp". The length remains, so the lengths
    // stored around it still hold.
    const std::string strays[] = {
        PackedFile::Changed(sound, [](int32_t file) { (void)PackedFile::Take(file, MakeQuadChar("LIBN")); }),
        PackedFile::Changed(sound, [](int32_t file) {
            constexpr QuadChar kLinks = MakeQuadChar("LIkq");
            std::string links = PackedFile::Take(file, kLinks);
            links[links.find(".jqlibp") + 3] = 'n';
            PackedFile::AddResource(file, kLinks, 0, links);
        }),
    };
    // The stray is opened itself, reached through an undamaged sibling, and opened in a file with
    // another name.
    for (const std::string& stray : strays)
        for (const std::string member : {"/c/Motors.jqlibp/torque.kq", "/c/Motors.jqlibp/hoist.kq", "/c/Renamed.jqlibp/hoist.kq"}) {
            uint32_t ref = 0;
            const std::string library = member.substr(0, member.rfind('/'));
            PackedFile::Put(library, ImageOf(members, ":hoist.kq", stray));
            // An error is as good as a unit here. What counts is that nothing remains afterwards.
            if (!OpenFile(m_apps[0], PathRef(member, PathRef::kStringUnix), &ref)) {
                EXPECT_EQ(KQRefRelease(ref), kNoErr);
            }
            AwaitNothing();
            // The same path with a proper file must open at once, which shows that the failed load
            // has left nothing that stands in its way.
            PackedFile::Put(library, ImageOf(members));
            EXPECT_EQ(OpenFile(m_apps[0], PathRef(member, PathRef::kStringUnix), &ref), kNoErr);
            EXPECT_EQ(KQRefRelease(ref), kNoErr);
            AwaitNothing();
        }
}

// A library inside of the packed one may also have lost the name of its own library, or have a wrong one.
TEST_F(PackedSequences, LeaveNothingWhenALibraryInThemBelongsToNobody)
{
    const std::string valve = PackedFile::Item("valve.kq", "KQ", "../valve.kq");
    // These are no name, the library's own full name, its name without the outer library, and last
    // the right one, which should load like any other.
    for (const std::string container : {"", "Motors.jqlibp:Pipes.jqlib", "Pipes.jqlib", kMotors}) {
        SCOPED_TRACE(container);
        PackedFile file;
        file.zip.Add("torque.kq", ContentsOf("torque").whole, ":torque.kq");
        file.zip.Add("valve.kq", ContentsOf("valve").whole, ":Pipes.jqlib:valve.kq");
        file.zip.Add("Pipes.jqlib", PackedFile::Description((container.empty() ? "" : PackedFile::Property("FQ.Lib.ContainingLib", "Str", container)) + valve), ":Pipes.jqlib");
        file.Write("/c/Motors.jqlibp", PackedFile::Item("torque.kq", "KQ", "torque.kq") + PackedFile::Item("Pipes.jqlib", "Library", "Pipes.jqlib"));
        for (const char* const member : {"/c/Motors.jqlibp/valve.kq", "/c/Motors.jqlibp/torque.kq"}) {
            uint32_t ref = 0;
            if (!OpenFile(m_apps[0], PathRef(member, PathRef::kStringUnix), &ref)) {
                // If the member opens, its library must be known by the name and path of the file,
                // whatever the inner library says about its container.
                EXPECT_EQ(Seen(m_apps[0]).at(kMotors), "/c/Motors.jqlibp");
                EXPECT_EQ(KQRefRelease(ref), kNoErr);
            }
            AwaitNothing();
        }
    }
}

// A member that has lost the name of its library doesn't count: the search goes on in the next folder.
TEST_F(PackedSequences, AreFoundBehindADamagedOne)
{
    // The only member of the first file has no library name, so that file offers nothing that
    // drives.kq could use.
    const std::string stray = PackedFile::Changed(ContentsOf("torque").whole, [](int32_t file) { (void)PackedFile::Take(file, MakeQuadChar("LIBN")); });
    const Members members{{":torque.kq", {"torque"}}};
    for (const char* const folder : {"/c/search1", "/c/search2"})
        std::filesystem::create_directories(RootFolder() + std::string(folder));
    PackedFile::Put("/c/search1/Motors.jqlibp", ImageOf(members, ":torque.kq", stray));
    PackedFile::Put("/c/search2/Motors.jqlibp", ImageOf(members));
    // The order of the two folders is what is tested. The next SetUp empties the search paths
    // again.
    EXPECT_EQ(Component<IPaths>::Get().SetKQSearchPaths({PathRef("/c/search1/*", PathRef::kStringUnix), PathRef("/c/search2/*", PathRef::kStringUnix)}), kNoErr);
    uint32_t drives = 0;
    EXPECT_EQ(OpenFile(m_apps[0], PathRef("/c/drives.kq", PathRef::kStringUnix), &drives), kNoErr);
    EXPECT_FALSE(TargetKQ(drives)->IsBad()) << WhyBad(m_apps[0]) << Lines();
    // The path shows which of the two files was taken. Nothing of the first may be in memory
    // beside it.
    EXPECT_EQ(Seen(m_apps[0]), View({{"drives.kq", "good"}, {kMotors, "/c/search2/Motors.jqlibp"}, {"Motors.jqlibp:torque.kq", "good"}}));
    EXPECT_EQ(KQRefRelease(drives), kNoErr);
    AwaitNothing();
    for (const char* const folder : {"/c/search1", "/c/search2"})
        std::filesystem::remove_all(RootFolder() + std::string(folder));
}

TEST_F(PackedSequences, HoldWhatTheirFilesHeld)
{
    RunSequences(3, [this](Sequence& sequence) {
        RemoveLibraries();  // left by the sequence before
        // Each step is checked at once, and the sequence stops at the first failure, since from
        // there on the model and the engine would differ anyway.
        for (int32_t i = 0; i < 80 && !HasFailure(); i++) {
            Step(sequence);
            Check();
        }
        // Everything still open is closed in random order, in both applications. The pair is
        // fetched anew each time, because one unit can have several references and closing can
        // remove others from the model.
        for (App& app : m_apps)
            for (auto opened = AnyOpened(sequence, app); opened.second; opened = AnyOpened(sequence, app))
                Close(sequence, app, opened.first, opened.second);
        if (!HasFailure())
            Check();
        // The views leave out clones and objects of other kinds, so finally the number of all
        // linked objects must return to what it was before the first step.
        if (!HasFailure())
            RunUntil([this] { return WatchLinkObjs(kLinkBaseType).size() == m_objects; });
    });
}

}  // namespace

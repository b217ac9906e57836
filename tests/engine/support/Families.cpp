/*
 * Writes families of classes to disk, with their methods, libraries and a program that calls them,
 * and computes in memory what such calls should return. The files are made from a few descriptions
 * and code blocks in which names and numbers are replaced, so a new variant mostly means new
 * replacements. WriteClasses writes data, methods and libraries, and WriteProgram a unit with two
 * calls. CallMethod and RunMethod are the model, whose arithmetic has to agree with the code
 * blocks. Both halves use WhoHas to find the class that a method comes from, and NewObject for the
 * layout of an object.
 */
#include "engine/support/Families.h"
#include "codeblock/CodeBlock.h"
#include "config/KQFlags.h"
#include "engine/support/Pumps.h"
#include "exec/systems/ESystem.h"
#include "types/kinds/containers/TDArray.h"
#include "unitfile/LinkBlock.h"
#include "unitfile/UnitFile.h"
#include <algorithm>
#include <set>

namespace fs = std::filesystem;

// -- Files

using Names = std::vector<std::pair<std::string, std::string>>;  // pairs of a name in the descriptions and its replacement

// Replaces all names at once, because a new name may be the same as another old one.
static std::string Renamed(const std::string& text, const Names& names)
{
    std::string renamed;
    for (size_t at = 0; at < text.size();) {
        // The first pair that fits at this place wins, so a name that begins with another one must
        // be listed before it. Old names must not be empty, or the loop wouldn't advance.
        const auto name = std::ranges::find_if(names, [&](const auto& each) { return text.compare(at, each.first.size(), each.first) == 0; });
        renamed += name == names.end() ? text.substr(at, 1) : name->second;
        // Continues behind the old name, so that the replacement itself isn't searched. Thus Kin
        // can become Heir while Heir becomes Kin.
        at += name == names.end() ? 1 : name->first.size();
    }
    return renamed;
}

static std::string ReadAll(const std::string& file)
{
    std::ifstream in(file, std::ios::binary);
    // A missing file is reported, but the test goes on with an empty text.
    EXPECT_TRUE(in) << file;
    return {std::istreambuf_iterator<char>(in), {}};
}
static std::string DescriptionNamed(const std::string& name) { return ReadAll(std::string(gSourceFolder) + "/tests/engine/support/units/" + name + ".unit"); }

static void WriteResources(const std::string& path, const UnitResources& resources)
{
    const PathRef place(path, PathRef::kStringUnix);
    int32_t refnum = 0;
    fs::create_directories(fs::path(RootFolder() + path).parent_path());
    // Removes an earlier file, so that none of its resources remain beside the new ones.
    fs::remove(RootFolder() + path);
    EXPECT_EQ(RCreateFile(&place, true, MakeQuadChar("JQIN"), MakeQuadChar("JQIN"), 0666), kNoErr) << path;
    EXPECT_EQ(ROpenFile(&place, kFMReadWrite, &refnum, nullptr, nullptr), kNoErr);
    for (const auto& [type, contents] : resources) {
        UHandle handle = nullptr;
        EXPECT_EQ(DSCopyBlockToHandle(&handle, contents.data(), contents.size()), kNoErr);
        EXPECT_EQ(RAdd(handle, refnum, type, ResourceNumber(type), nullptr), kNoErr);
    }
    EXPECT_EQ(RCloseFile(refnum), kNoErr);
}

// Moves the record of the unit's library behind all others, and lets the records of methods remember the opposite of whether they are in the same
// class, as if that had changed since. Records contain no length, and their parts begin at multiples of two or four bytes.
static std::string WithLibraryLast(const std::string& block)
{
    constexpr size_t kHeader = 14, kKind = 6;  // sizes of what precedes the records, and of a record's mark and kind
    constexpr size_t kIsSameClass = 8;
    // Looking up a kind that isn't listed throws, rather than letting the cursor run on with a
    // wrong size.
    static const std::map<std::string, size_t> kSizes = {{"KQLB", 0}, {"KQPI", 15}, {"KQKQ", 27}};  // of what follows the name and the path
    // Rounds up to a multiple: align(21, 4) is 24, and align(24, 4) stays 24.
    const auto align = [](size_t at, size_t to) { return (at + to - 1) / to * to; };
    struct Record {
        std::string kind, names, path, rest;
    };
    std::vector<Record> records;
    size_t at = kHeader;
    // Returns the next bytes and moves the cursor behind them.
    const auto take = [&](size_t size) { return block.substr(std::exchange(at, at + size), size); };
    // Each record begins with the bytes 0 and 2, and the first place without them ends the list.
    // The literal needs its length because it starts with a zero byte.
    while (block.compare(at, 2, std::string("\0\2", 2)) == 0) {
        Record record;
        record.kind = take(kKind);
        at = align(at, 4);
        // The count of names is kept with them. Each name is a byte for its length and that many
        // letters.
        record.names = take(4);
        for (uint32_t parts = ReadBE32(record.names.data()); parts > 0; parts--)
            record.names += take(1 + uint8_t(block[at]));
        at = align(at, 2);
        // The length of the path is in its second word and leaves out twelve bytes.
        record.path = take(12 + ReadBE32(&block[at + 4]));
        if (record.kind.ends_with("KQPI"))
            at = align(at, 4);
        record.rest = take(kSizes.at(record.kind.substr(2)));
        if (record.kind.ends_with("KQPI"))
            record.rest[kIsSameClass] ^= 1;
        records.push_back(record);
    }
    // Stable, so that the other records keep their order.
    std::ranges::stable_partition(records, [](const Record& record) { return !record.kind.ends_with("KQLB"); });
    std::string moved = block.substr(0, kHeader);
    for (const Record& record : records) {
        moved += record.kind;
        // The padding can't be copied, since it depends on where the record now begins. The 15
        // bytes at the end of a KQPI record start at a multiple of four, so the next record begins
        // 3 bytes past one; after its mark and kind it needs 3 bytes of padding.
        moved.resize(align(moved.size(), 4));
        moved += record.names;
        moved.resize(align(moved.size(), 2));
        moved += record.path;
        if (record.kind.ends_with("KQPI"))
            moved.resize(align(moved.size(), 4));
        moved += record.rest;
    }
    // What follows the records is appended unchanged.
    return moved + block.substr(at);
}

// The names of called methods are replaced in the code, too.
static void WriteUnit(const std::string& path, const std::string& code, const Names& methodsInCode, const std::string& description,
                      const DescriptionText& others, bool namesLibraryLast = false)
{
    CodeBlock block = CodeBlock::Load(UNIT_FILES + "/" + code + ".code");
    // The code is treated as plain bytes, so a replacement may also change its length.
    const std::string bytes = Renamed(std::string(block.code.begin(), block.code.end()), methodsInCode);
    block.code.assign(bytes.begin(), bytes.end());
    UnitResources resources = MakeUnitResources(ReadDescription(description, others), block);
    for (auto& [type, contents] : resources)
        if (namesLibraryLast && type == MakeQuadChar("LIkq"))
            contents = WithLibraryLast(contents);
    WriteResources(path, resources);
}

static std::string FileOfClass(const std::string& cls) { return cls + ".jqclass"; }

static std::string WholeName(const Family& family, const std::string& cls)
{
    // A library is given by its whole name, outermost first and separated by colons, so a class in
    // B within A is A:B:Name.jqclass.
    const std::string& library = family.at(cls).library;
    return (library.empty() ? "" : library + ":") + FileOfClass(cls);
}

// Returns the description of a method for units that call it.
static std::string MethodAsSeen(const Family& family, const std::string& cls, const std::string& method, const std::string& kind)
{
    // The kind becomes the last line of the description. For an ordinary method it is empty.
    return Renamed(DescriptionNamed("elder_area"), {{"Elder.jqclass", WholeName(family, cls)}, {"elder/area", cls + "/" + method}}) + kind + "\n";
}

// The method may be inherited, so its kind is looked up where it is defined. If no class above has
// it, at() throws.
static std::string KindOf(const Family& family, const std::string& cls, const std::string& method) { return family.at(WhoHas(family, cls, method)).methods.at(method).kind; }

// Returns the description of the ordinary unit that a method calls.
static std::string DescribeCalledUnit(const Family& family, const std::string& cls, const FamilyMethod& method)
{
    // This unit is no member of the class, so it names the class in a "class" line instead of a
    // "library" line.
    return Renamed(DescriptionNamed("elder_area"), {{"library Elder.jqclass", "class " + WholeName(family, cls)}, {"Elder.jqclass", WholeName(family, cls)},
                                                    {"elder/area", method.unit}, {"number I32 1", "number I32 " + std::to_string(method.unitsNumber)}});
}

static void WriteMethod(const Family& family, const std::string& cls, const std::string& name)
{
    const FamilyMethod& method = family.at(cls).methods.at(name);
    if (!method.unit.empty())
        WriteUnit("/c/" + method.unit + ".kq", "elder_area", {}, DescribeCalledUnit(family, cls, method), {});
    const bool isSubroutine = method.kind == "subroutine";
    // A method with a next one uses "kin_cost", whatever its kind. Otherwise "kin" calls something
    // and "elder" doesn't, and the kind picks the ending: a subroutine that calls its parent uses
    // "kin_rate".
    const std::string code = !method.next.empty() ? "kin_cost" : std::string(method.callsParent || !method.unit.empty() ? "kin" : "elder") + (isSubroutine ? "_rate" : "_area");
    // The word "subroutine" is taken out of the description, because the method's own kind is
    // appended below.
    Names names = {{"number I32 1", "number I32 " + std::to_string(method.number)}, {"subroutine", ""}};
    for (const char* const own : {"Elder", "Kin"})
        names.emplace_back(own + std::string(".jqclass"), WholeName(family, cls));
    for (const char* const own : {"elder/area", "elder/rate", "kin/area", "kin/rate", "kin/cost"})
        names.emplace_back(own, cls + "/" + name);
    const std::string description = Renamed(DescriptionNamed(code), names) + method.kind + "\n";
    WriteUnit("/c/" + cls + "/" + name + ".kq", code, {{"area.kq", method.next + ".kq"}}, description, [&](const std::string& other) {
        // A method with a unit of its own refers to nothing else here, so the name asked for
        // doesn't matter.
        if (!method.unit.empty())
            return DescribeCalledUnit(family, cls, method);
        // "kin_area" stands for the next method, seen from this class. Any other name stands for
        // the method of the same name that is inherited, so the search begins at the parent.
        const std::string called = other == "kin_area" ? method.next : name, owner = other == "kin_area" ? cls : WhoHas(family, family.at(cls).parent, name);
        return MethodAsSeen(family, owner, called, KindOf(family, owner, called));
    }, method.namesClassLast);
}

// Returns what a class remembers of a method of this kind. If the method is of another kind, the class has to be compiled again.
static std::string FactsOfKind(const std::string& kind)
{
    const bool isSubroutine = kind == "subroutine";
    // An empty kind has no flags. Any kind besides "subroutine" and "reentrant" counts as
    // reentrant with shared clones.
    const KQPersistFlags1 flags = isSubroutine ? kKQSubroutine : kind.empty() ? KQPersistFlags1::kNone : kind == "reentrant" ? kKQReentrant : kKQReentrant | kKQSharedClones;
    return ClassFile::Property("FQ.ClassItem.Flags", "Int", std::to_string(flags.GetBits())) +
           (isSubroutine ? ClassFile::Property("FQ.ClassItem.Priority", "Int", std::to_string(kSubroutinePriority)) : "");
}

// Returns the entry by which a library or a class names the library around it.
static std::string Around(const std::string& library)
{
    if (library.empty())
        return "";
    // The path has just the last part of the name: for A:B it is ../B, as all libraries lie in the
    // same folder.
    return ClassFile::Property("FQ.Lib.ContainingLib", "Str", library) +
           ClassFile::Property("FQ.Lib.ContainingLibPath", "Str", "../" + library.substr(library.rfind(':') + 1));
}

static void WriteLibraries(const Family& family)
{
    std::map<std::string, std::set<std::string>> members;  // of each library, by its whole name
    for (const auto& [name, cls] : family) {
        std::string inner = FileOfClass(name);
        // Goes from the innermost library outwards. A class in A:B is entered in A:B, then B is
        // entered in A, and the empty name ends the loop. The set keeps a library with several
        // classes from being listed twice.
        for (std::string library = cls.library; !library.empty();) {
            members[library].insert(inner);
            const size_t end = library.rfind(':');
            inner = library.substr(end + 1);  // the whole name if nothing is around it
            library.resize(end == library.npos ? 0 : end);
        }
    }
    for (const auto& [library, files] : members) {
        const size_t end = library.rfind(':');
        std::string items;
        for (const std::string& file : files)
            items += ClassFile::Item(file, file.ends_with(".jqclass") ? "JQClass" : "Library", "", "../" + file);
        // The file is named by the last part alone, so libraries need different last parts even if
        // they lie in different ones.
        std::ofstream(RootFolder() + "/c/" + library.substr(end + 1))
            << "<?xml version='1.0' encoding='UTF-8'?><Library JQVersion='10008000'>" + Around(library.substr(0, end == library.npos ? 0 : end)) + items + "</Library>";
    }
}

// Returns the file of the control that describes the class's data, with its reference to the class that they contain.
static std::string DataOf(const Family& family, const std::string& name)
{
    const FamilyClass& cls = family.at(name);
    if (cls.holds.empty())
        return PrivateDataControl(ClassData("count"), &cls.start).Image();
    uint8_t held[256];
    QualifiedName parts;
    EXPECT_EQ(parts.FromString(WholeName(family, cls.holds)) | QualifiedNameToPStrHack(parts, held), kNoErr);
    // Has the same layout as the cluster below: the count, then the handle of the array. A null
    // handle is an empty array.
    const struct {
        int32_t count;
        UHandle objects;
    } values = {cls.start, nullptr};
    const TDR objects = TDRArray(1, TDRUDClassInst(0, nullptr, held, nullptr));
    PrivateDataControl control(TDRCluster(TDWCluster("data") << TDWInt32("count") << objects), &values);
    TMTypeList noTypes;
    UnitDescription unit;
    unit.file = FileOfClass(name) + "/" + name + ".ctl";
    LinkBlock links(noTypes, MakeQuadChar("JQCC"), unit);
    // Names the held class in the links of the control, under the same whole name as in its type.
    links.BeginClass(WholeName(family, cls.holds));
    control.links = links.End();
    return control.Image();
}

void WriteClasses(const Family& family)
{
    for (const auto& [name, cls] : family) {
        ClassFile file(FileOfClass(name));
        // Data, parent and members all have to be in place before Write.
        file.image = DataOf(family, name);
        file.parent = cls.parent.empty() ? "" : WholeName(family, cls.parent);
        file.more = Around(cls.library);
        for (const auto& [method, how] : cls.methods) {
            WriteMethod(family, name, method);
            // The facts about the kind must agree with the method just written, or the class would
            // have to be compiled again.
            file.members.push_back({method + ".kq", true, how.isPrivate ? 2 : 1, FactsOfMethod(WholeName(family, name).c_str(), true) + FactsOfKind(how.kind), name + "/"});
        }
        file.Write();
    }
    WriteLibraries(family);
}

void WriteProgram(const Family& family, const std::string& file, const std::array<FamilyCall, 2>& calls)
{
    // The number of levels is the size of the object's data, so a level that holds objects counts
    // twice.
    Names names = {{"heirs_levels  I32 1", "heirs_levels I32 " + std::to_string(NewObject(family, calls[0].object).data.size())},
                   {"others_levels I32 1", "others_levels I32 " + std::to_string(NewObject(family, calls[1].object).data.size())},
                   {"Kin.jqclass", WholeName(family, calls[0].wire)}, {"Heir.jqclass", WholeName(family, calls[0].object)},
                   {"Elder.jqclass", WholeName(family, calls[1].wire)}, {"Other.jqclass", WholeName(family, calls[1].object)}};
    std::string description = Renamed(DescriptionNamed("kin_asks"), names);
    std::set<std::string> classes;
    // After the replacement, several lines may name the same class. Each is cut out with the line
    // break before it, so the rest stays intact, and the set drops repetitions.
    for (size_t at; (at = description.find("\nclass ")) != description.npos;) {  // each is listed once
        const size_t end = description.find('\n', at + 1);
        classes.insert(description.substr(at, end - at));
        description.erase(at, end - at);
    }
    for (const std::string& line : classes)
        description += line;
    WriteUnit("/c/" + file, "kin_asks", {{"area.kq", calls[0].method + ".kq"}, {"cost.kq", calls[1].method + ".kq"}}, description + "\n", [&](const std::string& other) {
        // The comparison serves as the index: 1 for "kin_cost", 0 for the other call. The method
        // is described as seen from the class of the wire, although the object may belong to an
        // heir that overrides it.
        const FamilyCall& call = calls[other == "kin_cost"];
        return MethodAsSeen(family, call.wire, call.method, KindOf(family, call.wire, call.method));
    });
}

// -- The model

std::vector<std::string> Ancestry(const Family& family, const std::string& cls)
{
    if (cls.empty())
        return {};
    // The parents come first, so the result runs from the root down to cls. NewObject and
    // RunMethod depend on this order.
    std::vector<std::string> above = Ancestry(family, family.at(cls).parent);
    above.push_back(cls);
    return above;
}

std::string WhoHas(const Family& family, const std::string& cls, const std::string& method)
{
    // Returns the nearest class that defines the method, beginning with cls itself, or an empty
    // name if there is none.
    return cls.empty() || family.at(cls).methods.contains(method) ? cls : WhoHas(family, family.at(cls).parent, method);
}

FamilyObject NewObject(const Family& family, const std::string& cls)
{
    FamilyObject object{cls, {}};
    for (const std::string& level : Ancestry(family, cls)) {
        // With a root that starts at 5 and an heir that starts at 7 and holds objects, the data is
        // 5, 7, 0. The zero stands for the empty array.
        object.data.push_back(uint32_t(family.at(level).start));
        if (!family.at(level).holds.empty())
            object.data.push_back(0);
    }
    return object;
}

static uint32_t RunMethod(const Family& family, FamilyObject* object, const std::string& cls, const std::string& name, int32_t depth)
{
    const FamilyMethod& method = family.at(cls).methods.at(name);
    // The data of the parent precedes that of the class, so its size is the index of this count.
    // Calls below don't resize the data, so the reference stays valid.
    uint32_t& count = object->data[NewObject(family, family.at(cls).parent).data.size()];
    uint32_t result = 0;
    if (!method.unit.empty())
        result = 3 * (uint32_t(method.unitsNumber) + (count += uint32_t(method.unitsNumber)));
    else if (!method.next.empty())
        result = depth > 0 ? 5 * CallMethod(family, object, method.next, depth - 1) : 0;
    else
        result = method.callsParent ? 3 * RunMethod(family, object, WhoHas(family, family.at(cls).parent, name), name, depth) : uint32_t(method.number);
    // The own count is raised after the calls, which may have changed it. With number 4 and count
    // 10, a method without calls returns 4 + 14 = 18. An heir that calls it with number 2 and
    // count 1 returns 3 * 18 + 3 = 57.
    return result + (count += uint32_t(method.number));
}

uint32_t CallMethod(const Family& family, FamilyObject* object, const std::string& method, int32_t depth)
{
    return RunMethod(family, object, WhoHas(family, object->cls, method), method, depth);
}

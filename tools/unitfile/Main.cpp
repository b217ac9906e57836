// Makes the files of program units.
//     unitfile headers FOLDER UNIT...   writes the C headers that the units' code includes. Unchanged headers keep their date
//     unitfile write FOLDER UNIT...     writes the units' files, from their descriptions and the code blocks in the folder
#include "codeblock/PairedHalves.h"
#include "core/memory/MemoryManager.h"
#include "objects/JQObjClasses.h"
#include "objects/RefObject.h"
#include "targetfile/TargetFile.h"
#include "text/strings/StringUtils.h"
#include "types/core/TDHooks.h"
#include "types/core/TypeManager.h"
#include "unitfile/UnitFile.h"
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <set>

namespace fs = std::filesystem;

static void StartServices()
{
    StartFileServices();
    SetDSAlignment(8);
    SetJQObjectManagerForTDCore(GetJQObjectManagerForTDCore());
    SetReferenceManagerForTDCore(GetReferenceManagerForTDCore());
    if (const MgErr err = TypeManagerService()->Init())
        throw err;
}

static std::string ReadText(const char* file)
{
    std::ifstream in(file, std::ios::binary);
    if (!in)
        throw std::runtime_error("the file can't be read");
    return {std::istreambuf_iterator<char>(in), {}};
}

static UnitDescription ReadUnit(const fs::path& unit)
{
    return ReadDescription(ReadText(unit.c_str()), [&](const std::string& other) {
        if (const fs::path folder = fs::path(other).parent_path(); !folder.empty() && folder != ".")
            throw std::runtime_error("\"" + other + "\" is in another folder. Give the name alone, and put the unit's two files, or links to them, beside this one");
        const fs::path beside = unit.parent_path() / (other + ".unit");
        if (!fs::exists(beside))
            throw std::runtime_error("there is no " + other + ".unit in the same folder");
        return ReadText(beside.c_str());
    });
}

// -- Units that call themselves. Such a call waits for the end of the one before, unless there are instances from a pool.

struct Caller {
    std::vector<std::string> callees;
    Instances instances = Instances::kOne;
};

static Caller CallerOf(const UnitDescription& description)
{
    const bool isMethod = description.library.ends_with(".jqclass");
    Caller caller{{}, isMethod ? Instances::kPool : description.instances};
    for (const UnitCall& call : description.calls)
        caller.callees.push_back(call.unit);
    return caller;
}

// Each unit is read once, however many call it.
static const Caller& CallerBeside(const fs::path& unit, const std::string& name)
{
    static std::map<fs::path, Caller> known;
    const fs::path beside = unit.parent_path() / (name + ".unit");
    const auto [found, isNew] = known.try_emplace(beside);
    if (isNew)
        try {
            found->second = CallerOf(ReadUnit(beside));
        } catch (const std::exception&) {  // reported when that unit is made
        }
    return found->second;
}

// Adds the names of the units by way of which the unit calls itself. Returns false if there are none.
static bool FindWayBack(const fs::path& unit, const Caller& first, const Caller& last, std::vector<std::string>* way, std::set<std::string>* seen)
{
    for (const std::string& name : last.callees) {
        if (name == unit.stem())
            return true;
        const Caller& callee = CallerBeside(unit, name);
        const bool waits = first.instances == Instances::kOne || callee.instances != Instances::kPool;
        if (!waits || !seen->insert(name).second)
            continue;
        way->push_back(name);
        if (FindWayBack(unit, first, callee, way, seen))
            return true;
        way->pop_back();
    }
    return false;
}

static void CheckCalls(const fs::path& unit, const Caller& caller)
{
    std::vector<std::string> way;
    std::set<std::string> seen;
    if (caller.instances == Instances::kPool || !FindWayBack(unit, caller, caller, &way, &seen))
        return;
    std::string others;
    JoinStdStrings(way, " and ", &others);
    throw std::runtime_error("the unit calls itself" + (way.empty() ? "" : " through " + others) + ", so it needs a line \"reentrant pool\"");
}

static UnitDescription Describe(const fs::path& unit)
{
    UnitDescription description = ReadUnit(unit);
    CheckCalls(unit, CallerOf(description));
    return description;
}

// -- Files

static void WriteHeader(const fs::path& unit, const fs::path& header)
{
    const std::string text = CodeHeader(unit.filename(), Describe(unit));
    if (fs::exists(header) && ReadText(header.c_str()) == text)
        return;
    if (!std::ofstream(header).write(text.data(), text.size()).flush())
        throw std::runtime_error("cannot write " + header.string());
}

static std::vector<FileResource> ResourcesOf(const UnitDescription& description, fs::path file, std::vector<FileResource> unitsInside = {})
{
    CodeBlock code = CodeBlock::Load(file.replace_extension("code").c_str());
    if (description.hasPairedAddresses)
        PairHalves(&code);
    std::string inside;
    for (const FileResource& unit : unitsInside)
        inside += unit.contents;
    std::vector<FileResource> resources;
    for (const auto& [type, bytes] : MakeUnitResources(description, code, inside))
        resources.push_back({type, ResourceNumber(type), bytes});
    std::ranges::move(unitsInside, std::back_inserter(resources));
    return resources;
}

// Returns the units that are stored inside of another unit's file, and a table of their names.
static std::vector<FileResource> UnitsInside(const fs::path& unit, const fs::path& file, const UnitDescription& description)
{
    constexpr QuadChar kUnitInside = MakeQuadChar("KQNS");
    constexpr size_t kNameSize = 256;
    const fs::path part = file.string() + ".part";
    std::vector<FileResource> inside;
    std::set<std::string> names;
    std::string table;
    for (const UnitCall& call : description.calls)
        if (call.isInside && names.insert(call.unit + ".kq").second) {
            UnitDescription inner = Describe(unit.parent_path() / (call.unit + ".unit"));
            inner.isInside = true;
            WriteResourceFile(part, MakeQuadChar("JQIN"), ResourcesOf(inner, file.parent_path() / (call.unit + ".kq")));
            inside.push_back({kUnitInside, int32_t(names.size()), ReadText(part.c_str())});
            const std::string name = call.unit + ".kq";
            table += char(name.size()) + name + std::string(kNameSize - 1 - name.size(), '\0');
        }
    fs::remove(part);
    if (!names.empty())
        inside.push_back({kUnitInside, 0, std::string{0, 0, char(names.size() >> 8), char(names.size())} + table});
    return inside;
}

static void WriteUnit(const fs::path& unit, const fs::path& file)
{
    const UnitDescription description = Describe(unit);
    WriteResourceFile(file, MakeQuadChar("JQIN"), ResourcesOf(description, file, UnitsInside(unit, file, description)));
}

static int Fail(const char* unit, const std::string& what)
{
    std::fprintf(stderr, "unitfile: %s: %s\n", unit, what.c_str());
    return 1;
}

static int Make(const std::string& command, const char* unit, const fs::path& folder)
{
    const fs::path made = folder / fs::path(unit).stem();
    try {
        if (command == "headers")
            WriteHeader(unit, made.string() + ".h");
        else
            WriteUnit(unit, made.string() + ".kq");
        return 0;
    } catch (const std::exception& error) {
        return Fail(unit, error.what());
    } catch (MgErr err) {
        return Fail(unit, "error " + std::to_string(err));
    }
}

int main(int argc, char** argv)
{
    const std::string command = argc > 3 ? argv[1] : "";
    if (command != "headers" && command != "write")
        return Fail("usage", "unitfile headers FOLDER UNIT..., or unitfile write FOLDER UNIT...");
    StartServices();
    int status = 0;
    for (int i = 3; i < argc; i++)
        status |= Make(command, argv[i], argv[2]);
    return status;
}

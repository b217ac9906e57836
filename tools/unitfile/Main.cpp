// unitfile header UNIT HEADER        makes the C header that the unit's code includes
// unitfile write UNIT CODEBLOCK FILE makes the unit's file from its description and its code
#include "core/memory/MemoryManager.h"
#include "objects/JQObjClasses.h"
#include "objects/RefObject.h"
#include "targetfile/TargetFile.h"
#include "types/core/TDHooks.h"
#include "types/core/TypeManager.h"
#include "unitfile/UnitFile.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>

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
        throw std::runtime_error("it cannot be read");
    return {std::istreambuf_iterator<char>(in), {}};
}

static UnitDescription Describe(const fs::path& unit)
{
    UnitDescription description = ReadDescription(ReadText(unit.c_str()), [&](const std::string& other) {
        const fs::path beside = unit.parent_path() / (other + ".unit");
        if (!fs::exists(beside))
            throw std::runtime_error("there is no unit \"" + other + "\" beside it");
        return ReadText(beside.c_str());
    });
    const bool callsItself = std::ranges::find(description.calls, unit.stem().string(), &UnitCall::unit) != description.calls.end();
    if (callsItself && description.instances == Instances::kOne)
        throw std::runtime_error("a unit that calls itself needs a line \"reentrant\"");
    return description;
}

static void WriteHeader(const char* unit, const char* header)
{
    const std::string text = CodeHeader(fs::path(unit).filename(), Describe(unit));
    if (!std::ofstream(header).write(text.data(), text.size()).flush())
        throw std::runtime_error(std::string("cannot write ") + header);
}

static void WriteUnit(const char* unit, const char* block, const fs::path& file)
{
    std::vector<FileResource> resources;
    for (const auto& [type, bytes] : MakeUnitResources(Describe(unit), CodeBlock::Load(block)))
        resources.push_back({type, ResourceNumber(type), bytes});
    WriteResourceFile(file, MakeQuadChar("JQIN"), resources);
}

static int Fail(const char* unit, const std::string& what)
{
    std::fprintf(stderr, "unitfile: %s: %s\n", unit, what.c_str());
    return 1;
}

int main(int argc, char** argv)
{
    const std::string command = argc > 1 ? argv[1] : "";
    try {
        StartServices();
        if (command == "header" && argc == 4)
            WriteHeader(argv[2], argv[3]);
        else if (command == "write" && argc == 5)
            WriteUnit(argv[2], argv[3], argv[4]);
        else
            return Fail("usage", "unitfile header UNIT HEADER, or unitfile write UNIT CODEBLOCK FILE");
        return 0;
    } catch (const std::exception& error) {
        return Fail(argv[2], error.what());
    } catch (MgErr err) {
        return Fail(argv[2], "error " + std::to_string(err));
    }
}

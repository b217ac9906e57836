#include "unitfile/UnitFile.h"
#include "codeblock/CodeRecord.h"
#include "core/ByteOrder.h"
#include "core/digests/Digest.h"
#include "core/memory/MemoryManager.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/variants/JQDataOptions.h"
#include "unitfile/DatumTypes.h"
#include "unitfile/Layout.h"
#include <zlib.h>

constexpr uint32_t kUnitVersion = 0x10008000;

static std::string Compressed(const std::string& plain)
{
    uLongf size = compressBound(plain.size());
    std::string block(4 + size, '\0');
    WriteBE32(&block[0], plain.size());
    if (compress(reinterpret_cast<Bytef*>(&block[4]), &size, reinterpret_cast<const Bytef*>(plain.data()), plain.size()) != Z_OK)
        throw std::bad_alloc();
    block.resize(4 + size);
    return block;
}

static std::string TakeBytes(MgErr err, UHandle handle)
{
    if (err)
        throw err;
    std::string bytes(reinterpret_cast<const char*>(*handle), DSGetHandleSize(handle));
    DSDisposeHandle(handle);
    return bytes;
}

static std::string FlatTypes(JQDataOptions options, const TMTypeList& list, const int32_t* extras)
{
    UHandle handle = nullptr;
    const MgErr err = FlattenListOfTypes(&options, &list, extras, &handle, false, nullptr);
    return TakeBytes(err, handle);
}

// The place of a type in the unit's list, which is how everything else in the file names it.
static JQDataOptions ByPlaceIn(TMTypeList& types) { return JQDataOptions(&types, nullptr, kUnitVersion, false, false); }

static std::string FlatMap(const UnitLayout& layout, TMTypeList& types)
{
    TMTypeList entries;
    for (size_t i = 0; i < layout.Flags().size(); i++)
        if (const MgErr err = entries.AddTD(types.GetTD(i)))
            throw err;
    return FlatTypes(ByPlaceIn(types), entries, layout.Flags().data());
}

static std::string FlatPane(const UnitLayout& layout, TMTypeList& types)
{
    JQDataOptions options = ByPlaceIn(types);
    UHandle handle = nullptr;
    const MgErr err = FlattenSingleTD(&options, layout.ConnectorPane(), &handle, nullptr);
    return TakeBytes(err, handle);
}

// The unit's own record. The signature tells whether callers were made for this connector pane.
static std::string Header(const std::string& pane)
{
    std::string header(136, '\0');
    const std::pair<int, uint32_t> words[] = {{0, kUnitVersion}, {28, 1}, {32, 0x00010002}, {36, 0xFFFFFFFF}, {112, 0x1000}};
    for (auto [place, value] : words)
        WriteBE32(&header[place], value);
    MD5Digest digest;
    ComputeScrambledMD5(&digest, pane.data(), pane.size());
    for (int place : {52, 120})
        UnscrambleDigestTo(&digest, reinterpret_cast<uint8_t*>(&header[place]));
    return header;
}

static std::string EmptyLinks(const char* refer)
{
    const char head[] = {0, 1};
    return std::string(head, 2) + refer + std::string(8, '\0') + std::string("\0\3", 2);
}

UnitResources MakeUnitResources(const UnitDescription& unit, const CodeBlock& code)
{
    const UnitLayout layout(unit);
    TMTypeList types(layout.Types());
    const std::string pane = FlatPane(layout, types);
    std::string version(4, '\0');
    WriteBE32(&version[0], kUnitVersion);
    return {
        {MakeQuadChar("JQSR"), Header(FlatTypes(JQDataOptions(kUnitVersion), types, nullptr))},
        {MakeQuadChar("vers"), version},
        {MakeQuadChar("VCTP"), Compressed(FlatTypes(JQDataOptions(kUnitVersion), types, nullptr))},
        {MakeQuadChar("TM80"), Compressed(FlatMap(layout, types))},
        {MakeQuadChar("CONP"), pane},
        {MakeQuadChar("DFDS"), Compressed(layout.FlatDefaults(PlaceOf(code, "Begin")))},
        {MakeQuadChar("KQCD"), Compressed(CodeRecord(code))},
        {MakeQuadChar("LIds"), EmptyLinks("KQDS")},
        {MakeQuadChar("LIkq"), EmptyLinks("JQIN")},
    };
}

static std::string TerminalAccess(const UnitDatum& terminal, const TerminalPlace& place, uint32_t i)
{
    const std::string type = FindDatumType(terminal.type).cType;
    if (terminal.use == DatumUse::kInput)
        return "static inline " + type + " Get_" + terminal.name + "(void) { return **(" + type + "**)UNIT_AT(" + std::to_string(place.pointer) + "); }\n";
    return "static inline void Set_" + terminal.name + "(" + type + " value) { *(" + type + "*)UNIT_AT(" + std::to_string(place.value) +
           ") = value; ShowOutput(" + std::to_string(i) + ", &value); }\n";
}

std::string CodeHeader(const std::string& name, const UnitDescription& unit)
{
    const UnitLayout layout(unit);
    std::string text = "/* Made from " + name + ": change that file instead. */\n#pragma once\n#include \"unitfile/UnitCode.h\"\n\n";
    uint32_t i = 0;
    for (const UnitDatum* terminal : unit.Terminals()) {
        text += TerminalAccess(*terminal, layout.Terminal(i), i);
        i++;
    }
    i = 0;
    for (const UnitDatum* kept : unit.Kept())
        text += "#define " + kept->name + " (*(" + FindDatumType(kept->type).cType + "*)UNIT_AT(" + std::to_string(layout.Kept(i++)) + "))\n";
    text += "\n/* The code that the unit's own source has to define. */\n";
    for (const std::string& clump : unit.clumps)
        text += "ResumePoint " + clump + "(struct QElement* element);\n";
    text += "\nstatic const struct UnitClump kClumps[] = {";
    i = 0;
    for (const std::string& clump : unit.clumps)
        text += "{" + std::to_string(layout.Clump(i++)) + ", " + clump + "}, ";
    text += "};\nUNIT_ENTRY(kClumps)\n";
    i = 0;
    for (const std::string& clump : unit.clumps)
        text += "static inline void Start_" + clump + "(void) { StartClump(" + std::to_string(layout.Clump(i++)) + "); }\n";
    return text;
}

/*
 * Turns a UnitDescription into two results that have to fit together: the binary resources of a
 * unit and the text of the C header that its code includes. Both start from a UnitLayout of the
 * description, and the header carries that layout's places and type entries as plain numbers, so
 * header and resources must come from the same description. On the binary side one type list is
 * shared by the flattening steps, and the main record is made last, because its signature covers
 * the other parts. On the text side small functions return pieces of C, which CodeHeader joins in
 * an order that lets later pieces use the names of earlier ones.
 */
#include "unitfile/UnitFile.h"
#include "codeblock/CodeRecord.h"
#include "config/KQFlags.h"
#include "core/ByteOrder.h"
#include "core/JQGuid.h"
#include "core/digests/Digest.h"
#include "core/memory/MemoryManager.h"
#include "files/paths/PathFunctions.h"
#include "text/streams/InputBuf.h"
#include "types/core/descriptors/QualifiedName.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "unitfile/ExtraResources.h"
#include "unitfile/Layout.h"
#include "unitfile/LinkAccess.h"
#include "unitfile/LinkRecords.h"
#include "unitfile/NumberTypes.h"
#include "unitfile/VariableRecords.h"
#include <cstring>
#include <map>
#include <set>
#include <zlib.h>

// Small blocks get no code tables of their own: these save less than a tenth of the file, but reading them takes as long as unpacking the block.
static std::string Compressed(const std::string& plain)
{
    // The unpacked size decides: a block of 4095 bytes gets the fixed codes, one of 4096 bytes
    // zlib's default strategy.
    constexpr size_t kSmall = 4096;
    constexpr int kUsualMemory = 8;
    z_stream stream{};
    if (deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, MAX_WBITS, kUsualMemory, plain.size() < kSmall ? Z_FIXED : Z_DEFAULT_STRATEGY) != Z_OK)
        throw std::bad_alloc();
    // The first four bytes hold the unpacked size, which isn't part of zlib's data. deflateBound
    // depends on the settings of the stream, so it has to be called after deflateInit2.
    std::string block(4 + deflateBound(&stream, plain.size()), '\0');
    WriteBE32(&block[0], plain.size());
    // zlib declares its input as modifiable, but deflate just reads it, so the cast doesn't
    // endanger the constant string.
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(plain.data()));
    stream.avail_in = plain.size();
    stream.next_out = reinterpret_cast<Bytef*>(&block[4]);
    stream.avail_out = block.size() - 4;
    (void)deflate(&stream, Z_FINISH);  // always ends, as there is room for the longest block
    // total_out counts the packed bytes without the size in front: 100 packed bytes make a block
    // of 104.
    block.resize(4 + stream.total_out);
    (void)deflateEnd(&stream);
    return block;
}

// `extras` is either null or holds one number per type of the list, in the same order. `options`
// is taken by value because the engine wants a pointer to options that it may change.
static std::string FlatTypes(JQDataOptions options, const TMTypeList& list, const int32_t* extras)
{
    UHandle handle = nullptr;
    const MgErr err = FlattenListOfTypes(&options, &list, extras, &handle, false, nullptr);
    return TakeBytes(err, handle);
}

// Pairs types with their flags by index: flag i belongs to type i of `types`. With three flags and
// five types, the new list holds types 0 to 2, and the numbers of the flags go along as the
// extras.
static std::string FlatMap(const UnitLayout& layout, TMTypeList& types)
{
    TMTypeList entries;
    for (size_t i = 0; i < layout.Flags().size(); i++)
        if (const MgErr err = entries.AddTD(types.GetTD(i)))
            throw err;
    return FlatTypes(ByPlaceIn(types), entries, layout.Flags().data());
}

// The pane is flattened as a single type instead of a list, but with options made from the same
// `types` as for the map and the defaults.
static std::string FlatPane(const UnitLayout& layout, TMTypeList& types)
{
    JQDataOptions options = ByPlaceIn(types);
    UHandle handle = nullptr;
    const MgErr err = FlattenSingleTD(&options, layout.ConnectorPane(), &handle, nullptr);
    return TakeBytes(err, handle);
}

// The layout decides what is written and in which order; this function supplies the stream. The
// writer's error is asked for once, after the last write, and goes to TakeBytes together with the
// buffer's handle.
static std::string FlatDefaults(const UnitLayout& layout, TMTypeList& types, const EntryPoints& code)
{
    HandleOutputBuf buffer{1024};
    JQDataOptions options = ByPlaceIn(types);
    JQDataWriter writer(&options, &buffer, GetNonSwappingEndianizer());
    layout.WriteDefaults(writer, code);
    return TakeBytes(writer.GetError(), buffer.GetHandle(1));
}

// Returns the options as the engine's flags.
static uint32_t OptionFlags(const UnitOptions& options)
{
    // These flags share the word at 4 of the main record with those for the kind of unit and its
    // instances, so Header joins them with an "or". Without options the result is 0 and changes
    // nothing there.
    return (options.isShown ? kKQShowsPanelWhenCalled.m_bits : 0) | (options.isClosed ? kKQClosesPanelAfterCall.m_bits : 0) |
           (options.isSuspended ? kKQSuspendOnCall.m_bits : 0);
}
static uint32_t OtherOptionFlags(const UnitDescription& unit)
{
    // Compilers also inline units that nobody has told them to, if these have instances of their own and can't be debugged.
    const bool isInlinedUnasked = unit.instances != Instances::kOne && unit.nodes.empty();
    // This choice matters just for units with isInlined. One with instances of its own and no
    // nodes gets kKQInlinedIfPossible; with a single node, or as Instances::kOne, it gets
    // kKQInlined.
    const uint32_t inlined = isInlinedUnasked ? kKQInlinedIfPossible.m_bits : kKQInlined.m_bits;
    return (unit.options.isCleared ? kKQClearsIndicators.m_bits : 0) | (unit.options.isInlined ? inlined : 0);
}

// The digest goes byte by byte into the memory of the GUID, with no regard to its number fields.
// Copying the GUID with memcpy, as Header does, therefore keeps the digest's order of bytes.
static JQGuidType SignatureOf(const std::string& bytes)
{
    MD5Digest digest;
    JQGuidType signature;
    ComputeScrambledMD5(&digest, bytes.data(), bytes.size());
    UnscrambleDigestTo(&digest, reinterpret_cast<uint8_t*>(&signature));
    return signature;
}

// Returns the signature of a unit's code, by which callers that contain a copy of it know whether it has changed. Here it stands only for
// the connector pane.
static JQGuidType SignatureOfCode(const TDR& pane)
{
    // The list has the pane as its one type and no extras, so nothing else of the unit enters the
    // signature. Header uses this for the unit itself and WriteInlining for a callee: equal panes
    // give equal signatures on both sides.
    TMTypeList types;
    if (const MgErr err = types.AddTD(pane.GetTDImpPtr()))
        throw err;
    return SignatureOf(FlatTypes(JQDataOptions(kUnitVersion), types, nullptr));
}

// Returns the unit's main record. Its first signature covers the whole file: by it, hosts and the engine know whether two files contain the
// same unit. `others` are all other parts of the file.
static std::string Header(const std::string& others, const UnitDescription& unit)
{
    constexpr uint32_t kReentrant = 0x20, kPool = 0x80, kCanBeDebugged = 0x40000200, kStrictDefinition = 0x300000, kSubroutine = 0x20000, kInside = 0x10000000;
    const Instances instances = unit.instances;
    const bool isDefinition = !unit.definition.file.empty();
    // A definition wins over a subroutine: a unit that is both gets kStrictDefinition alone. Its
    // kind in the word at 32 is then kControl too, whatever unit.kind says.
    const uint32_t kind = isDefinition ? kStrictDefinition : unit.isSubroutine ? kSubroutine : 0;
    // Units with one instance add no bit here, those with a pool add 0x20 and 0x80, together 0xA0,
    // and the others just 0x20.
    const uint32_t flags = kind | (instances == Instances::kOne ? 0 : instances == Instances::kPool ? kReentrant | kPool : kReentrant);
    // Places that aren't written below stay zero. The second signature takes the bytes from 120 to
    // 135 and so ends exactly with the record.
    std::string header(136, '\0');
    // Pairs of a byte offset in the record and the number to store there with its highest byte
    // first. The word at 32 holds two numbers, the priority in the upper 16 bits: priority 2 and a
    // kind with the number 1 give 0x00020001.
    const std::pair<int, uint32_t> words[] = {
        {0, kUnitVersion},
        {4, flags | OptionFlags(unit.options)},
        {8, OtherOptionFlags(unit) | (unit.isInside ? kInside : 0)},
        {24, unit.nodes.empty() ? 0 : kCanBeDebugged},
        {28, 1},
        {32, uint32_t(unit.priority) << 16 | uint32_t(isDefinition ? UnitKind::kControl : unit.kind)},
        {36, uint32_t(unit.options.system)},
        {112, 0x1000},
    };
    for (auto [place, value] : words)
        WriteBE32(&header[place], value);
    // Both signatures are computed before either is stored, so the one of the file is taken from a
    // header with zeros in both places. Storing ofCode first would change ofFile. The code's
    // signature still depends on the pane, which reaches the file's signature through `others`.
    const JQGuidType ofFile = SignatureOf(header + others), ofCode = SignatureOfCode(unit.ConnectorPane());
    std::memcpy(&header[52], &ofFile, sizeof ofFile);
    std::memcpy(&header[120], &ofCode, sizeof ofCode);
    return header;
}

// -- What the unit calls

// Returns the numbers of the calls, by the called unit. Calls of methods aren't included.
static std::map<std::string, std::vector<uint32_t>> CallsByUnit(const UnitDescription& unit)
{
    // The map sorts by name, so the order of the link records doesn't depend on which unit is
    // called first. A unit gets an entry only together with its first call; callers rely on this
    // when they take element 0 without a check.
    std::map<std::string, std::vector<uint32_t>> calls;
    for (uint32_t i = 0; i < unit.calls.size(); i++)
        if (!unit.calls[i].IsDispatched())
            calls[unit.calls[i].unit].push_back(i);
    return calls;
}

// Returns the called methods, by their class and file.
static std::map<std::pair<std::string, std::string>, LinkBlock::ParentCalls> CalledMethods(const UnitDescription& unit)
{
    std::map<std::pair<std::string, std::string>, LinkBlock::ParentCalls> methods;
    for (const UnitCall& call : unit.calls)
        if (call.IsMethod()) {
            const auto how = call.callsParent ? LinkBlock::kOnlyParentCalls : LinkBlock::kNoParentCalls;
            // emplace leaves an existing entry alone and returns it, so a later call of the same
            // method can be compared with it. A plain call followed by one of the parent turns
            // kNoParentCalls into kSomeParentCalls, and no further call changes that again.
            const auto [method, isNew] = methods.emplace(std::pair(call.library, call.FileName()), how);
            if (!isNew && method->second != how)
                method->second = LinkBlock::kSomeParentCalls;
        }
    return methods;
}

// Writes whether the caller contains the callee's code. If so, the code's signature follows as a text, which compilers write on machines that
// store the lowest byte of a number first.
static void WriteInlining(JQDataWriter& writer, const UnitCall& call)
{
    // A caller without the callee's code gets just this Boolean, with no text behind it.
    writer.WriteBool(call.isInlined);
    if (!call.isInlined)
        return;
    // A GUID as text has 32 digits and 4 hyphens, 36 characters, and the array has one more for
    // the closing zero. The zero isn't written, hence the "- 1" below.
    char text[37];
    JQGuidType signature = SignatureOfCode(call.pane);
    // Only the first three fields are numbers whose bytes need turning round: 0x11223344 becomes
    // 0x44332211. The last eight bytes of a GUID are single bytes and keep their order.
    signature.data1 = __builtin_bswap32(signature.data1);
    signature.data2 = __builtin_bswap16(signature.data2);
    signature.data3 = __builtin_bswap16(signature.data3);
    (void)GUIDToText(&signature, text);  // it can't fail
    writer.WriteBytes(text, sizeof text - 1);
}

// The records are added to one block in a fixed order: the unit's own links, library, classes,
// called methods, called units, type definitions and variables. End returns the bytes, so it comes
// after the last record.
static std::string UnitLinks(const UnitDescription& unit, const UnitLayout& layout, TMTypeList& types)
{
    const auto byUnit = CallsByUnit(unit);
    const auto methods = CalledMethods(unit);
    LinkBlock block(types, MakeQuadChar("JQIN"), unit);
    WriteLinksOfUnit(block, unit);
    if (!unit.library.empty())
        block.BeginLibrary(unit.library);
    for (const std::string& name : unit.classes)
        block.BeginClass(name);
    for (const auto& [method, parentCalls] : methods)
        block.BeginClass(method.first, method.second, parentCalls);
    // A called unit gets one record however often it is called, with the data of its first call.
    // It gets none if isCopied holds for all its calls; one other call is enough to bring it back.
    // WriteInlining continues the record that Begin has opened, so it must follow directly.
    for (const auto& [name, calls] : byUnit)
        if (!std::ranges::all_of(calls, [&](uint32_t call) { return unit.calls[call].isCopied; }))
            WriteInlining(block.Begin(MakeQuadChar("KQKQ"), unit.calls[calls[0]]), unit.calls[calls[0]]);
    for (const TypeDefinition& definition : unit.definitions)
        block.BeginUnit(MakeQuadChar("KQCC"), definition.library, definition.file, definition.type.td);
    for (const UnitVariable& variable : unit.variables)
        block.WriteVariable(variable);
    return block.End();
}

// Lists the callees again, this time with the places in the data space where the calls keep them.
// Units whose first call is inlined are dropped before the block is filled, so that first call
// decides for the others of the same unit.
static std::string DataSpaceLinks(const UnitDescription& unit, const UnitLayout& layout, TMTypeList& types)
{
    auto byUnit = CallsByUnit(unit);
    std::erase_if(byUnit, [&](const auto& calls) { return unit.calls[calls.second[0]].isInlined; });
    LinkBlock block(types, MakeQuadChar("KQDS"), unit);
    WriteLinksOfDataSpace(block, unit, layout);
    for (const auto& [name, calls] : byUnit) {
        JQDataWriter& writer = block.Begin(MakeQuadChar("DSDS"), unit.calls[calls[0]]);
        // Two lists follow, each with its length in front: the places for all calls of the unit,
        // then those of the ready calls once more. If calls 2 and 5 go to the unit and 5 is ready,
        // this writes 2, the places of 2 and 5, then 1 and the place of 5.
        writer.WriteU32(calls.size());
        for (const uint32_t call : calls)
            writer.WriteI32(layout.Call(call).callee);
        // The stream needs the number before the places, so the ready calls are counted in a pass
        // of their own.
        const auto ready = std::ranges::count_if(calls, [&](uint32_t call) { return unit.calls[call].isReady; });
        writer.WriteU32(ready);
        for (const uint32_t call : calls)
            if (unit.calls[call].isReady)
                writer.WriteI32(layout.Call(call).callee);
    }
    // The index ties a variable of the description to its record in the layout; both are in the
    // same order.
    for (uint32_t i = 0; i < unit.variables.size(); i++)
        WriteVariableOfDataSpace(block.BeginRecord(), unit.variables[i], layout.Variable(i).record);
    return block.End();
}

// Returns the names of the libraries around the unit, which are part of the unit's name.
static std::string LibraryNames(const UnitDescription& unit)
{
    // The name is written without a type list, so the writer takes the version alone. A unit
    // outside of libraries gets this block as well, made from the empty name.
    HandleOutputBuf buffer{64};
    JQDataWriter writer(&buffer, kUnitVersion, GetNonSwappingEndianizer());
    const MgErr err = NameOf(unit.library).Flatten(&writer);
    return TakeBytes(err, buffer.GetHandle(1));
}

UnitResources MakeUnitResources(const UnitDescription& unit, const CodeBlock& code, const std::string& unitsInside)
{
    const UnitLayout layout(unit);
    // This one list is passed on to the flattening functions below, so that the places of types
    // which they write refer to the same list.
    TMTypeList types(layout.Types());
    // Looks up a function of the compiled code by its name. The lambda refers to `code`, so it may
    // be used only while that exists; it goes to the layout along with the two places that are
    // looked up right here.
    const auto placeOf = [&](const std::string& name) { return int32_t(PlaceOf(code, name.c_str())); };
    // Both get the type list as modifiable, and the list itself is written into VCTP further down.
    // Keep them ahead of it, so that VCTP is made from the list as they leave it.
    const std::string pane = FlatPane(layout, types), defaults = FlatDefaults(layout, types, {placeOf("UnitBegin"), placeOf("UnitResume"), placeOf});
    std::string version(4, '\0');
    WriteBE32(&version[0], kUnitVersion);
    // The initializers run from top to bottom. Types, map and defaults are packed and carry their
    // unpacked size in front; version, pane, links and library name are stored as they are.
    UnitResources resources = {
        {MakeQuadChar("vers"), version},
        {MakeQuadChar("VCTP"), Compressed(FlatTypes(JQDataOptions(kUnitVersion), types, nullptr))},
        {MakeQuadChar("TM80"), Compressed(FlatMap(layout, types))},
        {MakeQuadChar("CONP"), pane},
        {MakeQuadChar("DFDS"), Compressed(defaults)},
        {MakeQuadChar("LIds"), DataSpaceLinks(unit, layout, types)},
        {MakeQuadChar("LIkq"), UnitLinks(unit, layout, types)},
        {MakeQuadChar("LIBN"), LibraryNames(unit)},
    };
    // A unit without code has no KQCD at all, rather than an empty one.
    if (unit.hasCode)
        resources.emplace_back(MakeQuadChar("KQCD"), Compressed(CodeRecord(code)));
    // This comes before the bytes are gathered for the signature, which otherwise wouldn't cover
    // the extra resources.
    AddExtraResources(unit, &resources);
    // The units inside come first, then the bytes of the resources in their order, without their
    // type codes. Reordering the resources therefore changes the signature of the file even if
    // their contents stay the same.
    std::string others = unitsInside;
    for (const auto& [type, bytes] : resources)
        others += bytes;
    // The main record is made last but stands first. It isn't in the list yet when the loop above
    // runs, so it doesn't enter `others`; Header adds its own bytes to the signature.
    resources.emplace(resources.begin(), MakeQuadChar("JQSR"), Header(others, unit));
    return resources;
}

// -- The header for the unit's code

static std::string At(int32_t place) { return "UNIT_AT(" + std::to_string(place) + ")"; }
// For a double at 64 this gives (*(double*)UNIT_AT(64)). That is an lvalue in C, so the other
// functions can put it on either side of "=" or take its address.
static std::string Datum(const DatumType& type, int32_t place) { return std::string("(*(") + type.cType + "*)" + At(place) + ")"; }

// Defines a macro by which the code uses a kept value. With __extension__ in front, the macro can't continue the statement before
// it, so the compiler reports a missing semicolon.
static std::string Macro(const std::string& name, const DatumType& type, int32_t place)
{
    // A kept double Sum at 64 becomes "#define Sum __extension__ (*(double*)UNIT_AT(64))", so the
    // code reads and assigns it like a variable.
    return "#define " + name + " __extension__ " + Datum(type, place) + "\n";
}

// An enum makes this a constant expression in C. The static tables with PanelText rows need that;
// a variable couldn't stand in their initializers.
static std::string TypeEntry(const std::string& name, uint32_t entry) { return "enum { TypeOf_" + name + " = " + std::to_string(entry) + " };\n"; }

// Makes one initializer of a struct PanelText: number, type entry, four places and the hook. Input
// 2, called Name, with places 40, 48, 56 and 64 and no hooks gives {2, TypeOf_Name, 40, 48, 56,
// 64, 0}. The cast is needed as the hook's parameter has the input's own type.
static std::string PanelText(const UnitDatum& input, const TerminalPlace& place, uint32_t i)
{
    std::string text = "{" + std::to_string(i) + ", TypeOf_" + input.name;
    for (const int32_t at : {place.pointer, place.operate, place.status, place.copies})
        text += ", " + std::to_string(at);
    return text + ", " + (input.panel.hasHooks ? "(PanelHook)FromPanel_" + input.name : "0") + "}";
}

// Returns the functions with which the code reads an input: the caller's value or, without a caller, the panel's present one.
static std::string InputAccess(const UnitDatum& input, const TerminalPlace& place, uint32_t i)
{
    // place.pointer holds the address of the value, not the value itself, hence the two stars in
    // `given`. `isSet` is an "if" without a body: the statement that is put behind it runs only if
    // the value was set on the panel.
    const std::string type = input.type.cType, given = "**(" + type + "**)" + At(place.pointer), value = std::to_string(place.operate),
                      status = std::to_string(place.status), isSet = "if (IsSetOnPanel(" + std::to_string(place.pointer) + ", " + value + ", " + status + ")) ";
    // `body` is what stands between the braces of Get_. A part that adds another function first
    // closes the braces and leaves its own open, because the last line of this function closes
    // them for whichever comes last.
    std::string body = "return " + given + ";";
    // A view has a return type and a getter of its own, so it leaves before the rest. It gets
    // neither Reset_ nor Local_.
    if (input.panel.isView)
        return "const struct " + input.type.items + "View* Get_" + input.name + "(void) { return ViewOf(" + std::to_string(i) + ", " + std::to_string(place.pointer) + ", " + value + ", " + status + "); }\n";
    // The first matching branch wins, so a changed input keeps the plain Get_ and gains Place_ but
    // doesn't read the panel. For the others the order is session, flat with hooks, other flat
    // types, then texts. With hooks, the panel's value passes through FromPanel_ before it is
    // returned. An input that matches no branch returns the caller's value.
    if (input.isChanged)
        body += " }\nstatic inline " + type + "* Place_" + input.name + "(void) { return *(" + type + "**)" + At(place.pointer) + ";";
    else if (input.type.flat && input.type.IsSession())
        body = isSet + "CopyFromPanel(" + std::to_string(i) + ", " + At(place.operate) + "); " + body;
    else if (input.type.flat && input.panel.hasHooks)
        body = type + " value = " + given + "; " + isSet + "{ ReadDCOTransferData(gDataSpace, " + std::to_string(i) + ", &value, kTheNewest, 0, 0); FromPanel_" + input.name + "(gDataSpace, &value); } return value;";
    else if (input.type.flat)
        body = type + " value = " + given + "; " + isSet + "ReadFlatTransferData(gDataSpace, " + std::to_string(i) + ", &value, 0, 0); return value;";
    else if (place.copies)
        body = "static const struct PanelText text = " + PanelText(input, place, i) + "; return TextFromPanel(&text);";
    // This stands outside the chain above, so a changed flat input gets Reset_ besides Get_ and
    // Place_.
    if (input.type.flat && !input.panel.hasHooks && !input.type.IsSession())  // only on the panel: a caller's value stays
        body += " }\nstatic inline void Reset_" + input.name + "(" + type + " value) { WriteFlatTransferData(gDataSpace, " + std::to_string(i) + ", &value, 0, 0);";
    // Local_ reads without the test in isSet, so it gives the panel's value even where Get_
    // returns the one that place.pointer leads to.
    if (input.isLocal)
        body += " }\nstatic inline " + type + " Local_" + input.name + "(void) { " + type + " value; ReadFlatTransferData(gDataSpace, " + std::to_string(i) + ", &value, 0, 0); return value;";
    return type + " Get_" + input.name + "(void) { " + body + " }\n";
}

// The text refers to a variable called "value", so it works only inside a function that has one,
// such as Set_. The output's way to the panel decides first; the type matters just for outputs
// that don't go by procedures.
static std::string ShowCall(const UnitDatum& output, uint32_t i)
{
    const std::string arguments = "(" + std::to_string(i) + ", &value";
    if (output.panel.GoesByProcedures())
        return "ShowByProcedure" + arguments + (output.panel.isAlwaysShown ? ", kLetsPanelDecide);" : ", kEvenUnwatchedByCode);");
    return (output.type.flat && !output.type.IsSession() ? "ShowOutput" : "ShowCopy") + arguments + ");";
}

// Declares the functions that the unit's code must define for the terminal.
static std::string PanelRoutines(const UnitDatum& terminal)
{
    const std::string& type = terminal.type.cType;
    std::string text;
    // CodeHeader puts these prototypes before the terminal's access functions, because Get_ of an
    // input with hooks calls FromPanel_.
    if (terminal.panel.hasHooks)
        text += "int ToPanel_" + terminal.name + "(struct DSHeader* dataSpace, " + type + "* value);\nint FromPanel_" + terminal.name +
                "(struct DSHeader* dataSpace, " + type + "* value);\n";
    // With "const" behind the type, the value that `from` points to is constant even if the type's
    // C name ends in a star.
    if (terminal.panel.isCopiedByCode)
        text += "int Copy_" + terminal.name + "(struct DSHeader* dataSpace, void* element, " + type + " const* from, " + type + "* to);\n";
    return text;
}

// Returns the statements that store a value in an output, which then owns it.
static std::string OutputStorage(const UnitDatum& output, const TerminalPlace& place, uint32_t i)
{
    // The statements here make up the body of Set_, so "value" in them is its parameter. takeOver
    // stays empty for flat types, as these have no handles whose owner could change.
    const std::string type = output.type.cType, number = std::to_string(i), entry = "TypeOf_" + output.name, shown = ShowCall(output, i),
                      takeOver = output.type.flat ? "" : "TakeOverHandles(TYPE_WITH_HANDLES(value), &value); ";
    // Conditional outputs go through the engine, whatever else holds for them. No place of the
    // unit takes their handles, so these are freed once the value is written.
    if (output.isConditional)
        return takeOver + "WriteDCOTransferData(gDataSpace, " + number + ", &value, kTheNewest, 0, 0, 0); " + (output.type.flat ? "" : "FreeValue(" + entry + ", &value, sizeof value);");
    // An output that shares an input's place is written through the pointer to the caller's value.
    // No IS_SET follows, and GiveOutputs has no line for such an output either, as the caller's
    // value is changed directly.
    if (output.sharedInput >= 0)
        return "PutInPlace(TYPE_WITH_HANDLES(value), *(void**)" + At(place.pointer) + ", &value, sizeof value); " + shown;
    const std::string datum = Datum(output.type, place.value), isSet = output.isCopiedOut ? "" : " IS_SET(" + std::to_string(place.status) + ") = 1;";
    // Assigning a flat value leaves "value" as it was, so it can be shown afterwards. In the last
    // line, for values with handles, showing comes first, before PutHandles gets the address of
    // the value.
    if (output.type.flat)
        return datum + " = value;" + isSet + (output.isCopiedOut ? "" : " " + shown);
    return takeOver + (output.isCopiedOut ? "" : shown + " ") + "PutHandles(" + entry + ", &" + datum + ", &value, sizeof value);" + isSet;
}

// Returns the beginning of a call, up to the arguments that differ by kind of chart.
// TerminalAccess adds the terminal's number, the chart's place and the value. Single points get no
// waveform entry.
static std::string DrawingCall(const TDR& type, uint32_t waveformEntry)
{
    const std::string waveform = std::to_string(waveformEntry) + ", ";
    return type.IsArrayOnly() ? "DrawLines(" + waveform : type.IsAnalogWaveform() ? "DrawWaveform(" + waveform : "DrawPoint(";
}

static std::string TerminalAccess(const UnitDatum& terminal, const UnitLayout& layout, uint32_t i)
{
    const DatumType& type = terminal.type;
    const TerminalPlace place = layout.Terminal(i);
    // TypeOf_ comes first since the functions behind it use that name. The text then ends in
    // "static inline ", to which InputAccess adds the return type.
    std::string text = TypeEntry(terminal.name, layout.TerminalEntry(i)) + "static inline ";
    if (terminal.use == DatumUse::kInput)
        return text + InputAccess(terminal, place, i);
    text += "void Set_" + terminal.name + "(" + type.cType + " value) { " + OutputStorage(terminal, place, i) + " }\n";
    // Draw_ stores the value as Set_ does and then draws it. For an array terminal 3 with waveform
    // entry 12 and its chart at 200, the second statement is DrawLines(12, 3, 200, &value).
    if (terminal.isChart)
        text += "static inline void Draw_" + terminal.name + "(" + type.cType + " value) { Set_" + terminal.name + "(value); " +
                DrawingCall(type.td, layout.WaveformEntry(i)) + std::to_string(i) + ", " +
                std::to_string(layout.Chart(i)) + ", &value); }\n";
    return text;
}

// Returns the bytes of a number or Boolean in memory. They can differ from the flattened ones: an "EXT" is a double there.
static std::string BytesInMemory(const DatumType& type, const std::string& text)
{
    // The text is flattened and read back through the engine's own reader, which thereby does the
    // conversion to the form in memory.
    const std::string flat = FlatValue(type, text);
    MemInputBuf buffer(flat.data(), flat.size());
    JQDataReader reader(&buffer, kUnitVersion, nullptr, GetNonSwappingEndianizer(), 0);
    // Numbers and Booleans have to fit into these 32 bytes; the alignment lets the reader store
    // wide types directly.
    alignas(16) char datum[32] = {};
    reader.ReadData(type.td, datum, 1);
    // The string is made from a range, so it keeps zero bytes. Made from the pointer alone, it
    // would end at the first one.
    return {datum, datum + type.Size()};
}

// Returns the statement that gives the caller an output which the run hasn't set.
static std::string DefaultOutput(const UnitDatum& output, const std::string& to, int32_t session)
{
    // `to` is a C expression for the caller's address, such as "call[3].value". The result has no
    // semicolon, as it is an argument of GIVE_OUTPUT or SWAP_OUTPUT.
    const std::string place = "*(" + output.type.cType + "*)" + to;
    // Without a given value a flat output becomes zero. One with handles can't be filled like
    // that, so the engine inflates its type's default data.
    if (output.value.empty())
        return output.type.flat ? place + " = (" + output.type.cType + "){0}" : "InflateDefDataDSTM(gDataSpace->typeMap, TypeOf_" + output.name + ", " + to + ")";
    if (output.HasSessionAsDefault())
        return place + " = " + Datum(output.type, session);
    // A text is used as it stands and set by SetTextTo, whereas a number is first converted to its
    // bytes in memory and copied.
    const bool isText = output.type.td.IsString();
    const std::string bytes = isText ? output.value : BytesInMemory(output.type, output.value), size = std::to_string(bytes.size());
    std::string text;
    // The bytes become octal escapes with three digits each: 65 gives \101 and 200 gives \310. C
    // reads at most three octal digits, so a digit behind an escape can't be taken for part of it.
    // The loop variable is unsigned, since a negative char would give wrong digits.
    for (const uint8_t byte : bytes)
        text += {'\\', char('0' + byte / 64), char('0' + byte / 8 % 8), char('0' + byte % 8)};
    // The size goes along since the bytes may contain zeros. The commas are inside the parentheses
    // of the call, so the macro around it sees a single argument.
    return isText ? "SetTextTo(" + to + ", (struct GivenText){\"" + text + "\", " + size + "})" : "memcpy(" + to + ", \"" + text + "\", " + size + ")";
}

// Returns the functions that take the inputs from a caller, and give it the outputs.
static std::string CalleesSide(const UnitLayout& layout, const std::vector<UnitDatum>& terminals)
{
    // One pass fills the bodies of two C functions: TakeInputs, which prepares a run, and
    // GiveOutputs, which hands over results.
    std::string inputs, outputs;
    for (uint32_t i = 0; i < terminals.size(); i++) {
        const DatumType& type = terminals[i].type;
        const TerminalPlace place = layout.Terminal(i);
        const std::string number = std::to_string(i);
        // Views are tested first, because an input that is a view would match the next branch too.
        // Outputs with isCopiedOut need their place at the start and get no line in GiveOutputs.
        // An output that shares an input's place needs neither.
        if (terminals[i].panel.isView)
            inputs += "    TakeView(&call[" + number + "], (void**)" + At(place.pointer) + ", " + At(place.operate) + ", " + number + ");\n";
        else if (terminals[i].use == DatumUse::kInput)
            inputs += "    TakeInput(&call[" + number + "], " + At(place.pointer) + ", " + At(place.operate) + ");\n";
        else if (terminals[i].isCopiedOut)
            inputs += "    TakePlaceOfOutput(&call[" + number + "], " + At(place.pointer) + ", " + At(place.operate) + ");\n";
        else if (terminals[i].sharedInput < 0) {
            const std::string to = "call[" + number + "].value", status = std::to_string(place.status);
            // The flag is cleared when a call begins, and Set_ sets it. GiveOutputs can thus tell
            // a value of this run from one that an earlier run left in the same place.
            inputs += "    IS_SET(" + status + ") = 0;\n";
            outputs += std::string("    ") + (type.flat ? "GIVE_OUTPUT(" : "SWAP_OUTPUT(") + type.cType + ", " + to + ", " + At(place.value) + ", " + status + ", " + DefaultOutput(terminals[i], to, place.session) + ")\n";
        }
    }
    return "\nstatic void TakeInputs(struct KQParam* call)\n{\n" + inputs + "}\nstatic void GiveOutputs(struct KQParam* call)\n{\n" + outputs + "}\n";
}

// Returns the name by which a function that calls the unit takes this input. The function has variables of its own, such as "call".
static std::string ParamName(const UnitDatum& input) { return input.name + "_"; }

// Returns the statement that starts the callee: a certain unit, or the one that implements the method for the value's class.
static std::string Entrance(const UnitCall& call, const CallPlace& place)
{
    if (!call.IsDispatched())
        return (call.isSubroutine ? "EnterSubroutine(" : "EnterUnit(") + std::to_string(place.callee) + ", next)";
    // The name is passed with its length in one byte in front, written as three octal digits: 12
    // characters give \014. With all three digits present, a name that begins with a digit isn't
    // drawn into the escape. The length must not exceed 255.
    const std::string file = call.FileName(), length{char('0' + file.size() / 64), char('0' + file.size() / 8 % 8), char('0' + file.size() % 8)};
    // The value whose class decides is a parameter of Call_. Unwired inputs don't become
    // parameters, so the input at the dispatch terminal has to be wired.
    return "EnterMethod(" + ParamName(call.terminals[DispatchTerminal(call.terminals, call.library)]) + ", \"\\" + length + file + "\", " + std::to_string(place.method) + ", next)";
}

namespace {

// C expressions for the places of a call's record and values. If several clumps can make the call at the same time, each clump has
// its own places.
class CallPlaces {
public:
    CallPlaces(const UnitLayout& layout, const std::string& name, uint32_t call) : m_first(layout.Call(call)), m_name(name), m_call(std::to_string(call)), m_isShared(layout.CallCopies() > 1)
    {
        // Rows are collected only if clumps have places of their own. A row is the record followed
        // by the values: a record at 100 with values at 120 and 128 gives {100, 120, 128}, so
        // terminal t is in column 1 + t.
        for (uint32_t clump = 0; m_isShared && clump < layout.CallCopies(); clump++) {
            const CallPlace place = layout.Call(call, clump);
            m_rows += "{" + std::to_string(place.record);
            for (const int32_t value : place.values)
                m_rows += ", " + std::to_string(value);
            m_rows += "}, ";
        }
    }
    const CallPlace& First() const { return m_first; }
    // Two values make the declaration kPlaces_Name[][3]. Without shared calls there is no table,
    // and the functions below write the numbers themselves.
    std::string Table() const { return m_isShared ? "static const int kPlaces_" + m_name + "[][" + std::to_string(1 + m_first.values.size()) + "] = {" + m_rows + "};\n" : ""; }
    // Own places are those of the clump that makes the call. Result and Param lead to the places of the clump that has made it.
    std::string Record(bool isInlined) const { return m_isShared && !isInlined ? "kPlaces_" + m_name + "[OwnCallRecord(" + m_call + ")][0]" : std::to_string(m_first.record); }
    // Declares the C variable "places", on which Wishes, OwnRecord and Own rely. Its text
    // therefore has to open the body of Call_.
    std::string Begin() const { return m_isShared ? "const int* places = kPlaces_" + m_name + "[OwnCallRecord(" + m_call + ")];\n    " : ""; }
    // Passes the record of the calling clump and that of the first clump, which is row 0, column 0
    // of the table.
    std::string Wishes() const { return m_isShared ? "    TakeWishes(places[0], kPlaces_" + m_name + "[0][0]);\n" : ""; }
    std::string OwnRecord() const { return m_isShared ? "places[0]" : std::to_string(m_first.record); }
    std::string Own(uint32_t terminal) const { return "UNIT_AT(" + (m_isShared ? "places[" + std::to_string(1 + terminal) + "]" : std::to_string(m_first.values[terminal])) + ")"; }
    // The macros for results are used outside of Call_, where "places" doesn't exist, so they look
    // up the row themselves.
    std::string Result(uint32_t terminal) const { return "UNIT_AT(" + (m_isShared ? Caller() + "[" + std::to_string(1 + terminal) + "]" : std::to_string(m_first.values[terminal])) + ")"; }
    std::string Param(int32_t terminal) const
    {
        // Terminals begin after nine 32-bit words and take two words each: terminal 0 is at 36
        // bytes from the start of the record, terminal 1 at 44. This must agree with the record
        // that BeginCall returns as struct KQParam.
        const int32_t place = sizeof(uint32_t) * (9 + 2 * terminal);
        return "UNIT_AT(" + (m_isShared ? Caller() + "[0] + " + std::to_string(place) : std::to_string(m_first.record + place)) + ")";
    }

private:
    std::string Caller() const { return "kPlaces_" + m_name + "[CallRecordOf(" + m_call + ")]"; }

    const CallPlace m_first;
    const std::string m_name, m_call;
    const bool m_isShared;
    std::string m_rows;
};

}  // namespace

// Returns the terminal's entry in the record of the call: the place of the caller's value. If the callee's own value is used, its
// place is filled in when the callee is known.
static std::string ParamValue(const UnitCall& call, const CallPlaces& places, uint32_t i)
{
    const UnitDatum& terminal = call.terminals[i];
    const CallPlace& first = places.First();
    // A place of 0 means that the caller has none for this terminal. An unwired terminal with a
    // place takes a copy of the callee's value there; one without a place is left to the callee.
    if (!call.IsWired(i))
        return first.values[i] ? places.Own(i) + ", kCopyOfCallees" : "0, kInCallee";
    // A wired terminal without a place of its own passes the parameter itself, which then has to
    // be an address already.
    return (first.values[i] ? places.Own(i) : ParamName(terminal)) + ", 0";
}

// Collects the pieces of Call_ separately and joins them at the end: `results` are the macros and
// the table in front of it, `params` its parameters, `body` and `shared` its statements. `names`
// and `checks` are for the macro of the same name behind it.
static std::string CallersSide(const UnitLayout& layout, const UnitCall& call, uint32_t number)
{
    const CallPlaces places(layout, call.name, number);
    const CallPlace& place = places.First();
    std::string results = places.Table(), params, body, shared, names, checks;
    bool takesRecords = false;  // commas in (struct Point){7, 8} would end the argument of a macro, so it has no names from there on
    for (uint32_t i = 0; i < call.terminals.size(); i++) {
        const UnitDatum& terminal = call.terminals[i];
        const DatumType& type = terminal.type;
        const std::string name = ParamName(terminal);
        const bool isInput = terminal.use == DatumUse::kInput, isShared = terminal.sharedInput >= 0, isWired = call.IsWired(i);
        const bool isAddress = terminal.IsGivenByAddress();
        // Only wired inputs become parameters. takesRecords stays true once a record is passed by
        // value: the inputs from there on are missing in `names` and go through the "..." of the
        // macro without a check.
        if (isInput && isWired) {
            params += type.cType + (isAddress ? "* " : " ") + name + ", ";
            takesRecords |= !isAddress && type.cType.starts_with("struct ");
            names += takesRecords ? "" : name + ", ";
            checks += isAddress && !takesRecords ? "CHECK_KEPT(" + name + "), " : "";
        } else if (isShared && isWired)
            results += "#define " + call.name + "_" + terminal.name + " __extension__ (**(" + type.cType + "**)" + places.Param(terminal.sharedInput) + ")\n";
        else if (isWired)
            results += "#define " + call.name + "_" + terminal.name + " __extension__ (*(" + type.cType + "*)" + places.Result(i) + ")\n";
        // The record of the call keeps addresses, and a parameter of Call_ ends with its return. A
        // value that isn't passed by address is therefore copied into the caller's own place.
        if (isInput && isWired && !isAddress)
            body += "    *(" + type.cType + "*)" + places.Own(i) + " = " + name + ";\n";
        const std::string param = "    call[" + std::to_string(i) + "]";
        // These entries copy the address from the input's entry, so they are kept apart and
        // written after `body` has filled it. Output 2 that shares input 0 gives call[2] = (struct
        // KQParam){call[0].value, 0}.
        if (isShared && isWired)
            shared += param + " = (struct KQParam){call[" + std::to_string(terminal.sharedInput) + "].value, 0};\n";
        else
            body += param + " = (struct KQParam){" + ParamValue(call, places, i) + "};\n";
    }
    // Completes the entries of unwired terminals, so it follows all the others. A dispatched call
    // leaves it out, as its callee isn't known before EnterMethod has looked at the class.
    if (!call.unwired.empty() && !call.IsDispatched())
        shared += "    UseCalleesValues(**(struct DSHeader***)" + At(place.callee) + ");\n";
    // The macro follows the function of the same name, whose definition it would otherwise
    // rewrite. C doesn't expand a macro within itself, so the inner Call_ is the function:
    // Call_Find(Text_, next) becomes (CHECK_KEPT(Text_), Call_Find(Text_, next)). Without
    // terminals the C variable "call" is left out, because nothing would use it.
    return "\n/* \"return Call_" + call.name + "(..., Next);\" runs the unit \"" + call.unit + "\", then Next. */\n" + results +
           "static inline MUST_BE_RETURNED ResumePoint Call_" + call.name + "(" + params + "ResumePoint (*next)(struct QElement*))\n{\n    " + places.Begin() +
           (call.terminals.empty() ? "" : "struct KQParam* call = ") + "BeginCall(" + places.OwnRecord() + ", " +
           std::to_string(call.terminals.size()) + ");\n" + places.Wishes() + body + shared + "    return " + Entrance(call, place) + ";\n}\n" +
           (checks.empty() ? "" : "#define Call_" + call.name + "(" + names + (takesRecords ? "...) (" : "next) (") + checks + "Call_" + call.name + "(" + names + (takesRecords ? "__VA_ARGS__))\n" : "next))\n"));
}

// Returns the code for shared variables: for loading, reserving and disposing of the unit, and for access while it runs.
static std::string Variables(const UnitDescription& unit, const UnitLayout& layout)
{
    // Without variables the same names are still defined, but do nothing, so code that uses them
    // needn't ask.
    if (unit.variables.empty())
        return "\n#undef UNIT_PROCS\n#define UNIT_PROCS(dataSpace)\nstatic inline void DisposeVariables(struct DSHeader* dataSpace) {}\n";
    std::string table, accesses;
    for (uint32_t i = 0; i < unit.variables.size(); i++) {
        const UnitVariable& variable = unit.variables[i];
        const std::string place = std::to_string(layout.Variable(i).record), type = std::to_string(layout.Variable(i).type);
        // variable.kind is the index and must be from 0 to 3; 0 and 2 are both plain variables
        // here. The array is made anew for each variable because the last name depends on the
        // variable's address.
        const char* const kinds[] = {"kPlainVariable", "kChannelVariable", "kPlainVariable",
                                     variable.address.empty() ? "kFifoVariable" : "kNetworkFifoVariable"};
        table += "{" + place + ", " + type + ", " + kinds[variable.kind] + "}, ";
        // The macro Watch_ has the name of a function and passes the time through TIME_LIMIT. C
        // leaves the inner Watch_ alone, so that one is the function. For a variable Level with
        // its record at 300, Level_error stands for (*ErrorOfVariable(300)).
        accesses += "UNIT_VARIABLE(" + variable.name + ", " + variable.type.cType + ", " + place + ", " + type + ")\n#define " +
                    variable.name + "_error (*ErrorOfVariable(" + place + "))\n#define Watch_" + variable.name + "(milliseconds, next) Watch_" + variable.name +
                    "(TIME_LIMIT(milliseconds), next)\n";
    }
    return "\n/* Shared variables. */\nstatic const struct VariablePlace kVariables_[] = {" + table + "};\nUNIT_VARIABLES(kVariables_)\n" + accesses;
}

// callRecord is C text rather than a number, since a call that several clumps can make finds its
// record at run time. For plain nodes it is "0", which gives for example StopOf(80, 4, 0, 0).
static std::string NodeStops(const std::string& name, int32_t node, uint32_t wire, int32_t place, const std::string& callRecord)
{
    std::string stop = "StopOf(";
    for (const int32_t argument : {place, node, int32_t(wire)})
        stop += std::to_string(argument) + ", ";
    stop += callRecord + ")";
    const std::string next = "(ResumePoint (*next)(struct QElement*)) { return ";
    return "static inline ResumePoint At_" + name + next + "EnterNode(" + stop + ", kBeforeNode, next); }\n" +
           "static inline ResumePoint After_" + name + next + "StopAfter(" + stop + ", next); }\n";
}

static std::string Nodes(const UnitDescription& unit, const UnitLayout& layout)
{
    // Without nodes even the calls get no stops.
    if (unit.nodes.empty())
        return {};
    std::string text = "\n/* Around a node: \"return At_Sum(Next);\", and behind it \"return After_Sum(Next);\". */\n";
    for (uint32_t i = 0; i < unit.nodes.size(); i++)
        text += NodeStops(unit.nodes[i].name, unit.NodeNumber(i), unit.nodes[i].wire, layout.Stop(unit.NodeNumber(i)), "0");
    // Calls have stops like nodes, but with wire 0 and the record of the call. An inlined call has
    // no kPlaces_ table, because CodeHeader skips CallersSide for it, so Record must be told to
    // write the number.
    for (uint32_t i = 0; i < unit.calls.size(); i++)
        text += NodeStops(unit.calls[i].name, unit.CallNumber(i), 0, layout.Stop(unit.CallNumber(i)), CallPlaces(layout, unit.calls[i].name, i).Record(unit.calls[i].isInlined));
    return text;
}

static std::string Tables(const UnitDescription& unit, const UnitLayout& layout)
{
    std::string calls, methods, charts;
    // Counts through the calls of the first clump, then those of the next: with three calls and
    // two copies, n = 4 is call 1 of clump 1. Without calls the loop ends at once, before anything
    // is divided by their number.
    for (uint32_t n = 0; n < unit.calls.size() * layout.CallCopies(); n++) {
        const uint32_t i = n % unit.calls.size();
        // A call that opens its panel gets those two flags even if isSkipped is set as well.
        calls += "{" + std::to_string(layout.Call(i, n / unit.calls.size()).record) + ", " + std::to_string(unit.CallNumber(i)) +
                 (unit.calls[i].opensPanel ? ", kCallShowsPanel | kCallOpensPanel}, " : unit.calls[i].isSkipped ? ", kCallCopiesWhenBusy}, " : ", 0}, ");
    }
    // The place 0 stands for "none" here and for the charts, so such entries are left out of the
    // tables.
    for (uint32_t i = 0; i < unit.calls.size(); i++)
        if (const int32_t method = layout.Call(i).method)
            methods += std::to_string(method) + ", ";
    for (size_t i = 0, terminals = unit.Terminals().size(); i < terminals; i++)
        if (const int32_t chart = layout.Chart(i))
            charts += std::to_string(chart) + ", ";
    return "static const struct UnitCallSite kCalls_[] = {" + calls + "};\nstatic const int kMethods_[] = {" + methods + "};\nstatic const int kCharts_[] = {" + charts + "};\n";
}

// Returns the functions for the lines "first" and "measure", for which the engine has tables.
static std::string Counted(const UnitDescription& unit, const UnitLayout& layout)
{
    constexpr std::string_view kInNanoseconds = "2";
    std::string text;
    // The flags lie next to each other: if Firsts() is 500, the third line's flag is at 502.
    for (uint32_t i = 0; i < unit.firsts.size(); i++)
        text += "static inline int First_" + unit.firsts[i] + "(void) { return TakeFlag(" + std::to_string(layout.Firsts() + i) + "); }\n";
    for (uint32_t i = 0; i < unit.measured.size(); i++)
        for (const char* const when : {"Begin", "End"})
            text += "static inline void " + std::string(when) + "_" + unit.measured[i] + "(void) { GeneratedCodeProfiler_" + when + "Callback(" + At(layout.Measured()) + ", " +
                    std::to_string(i) + ", " + std::string(kInNanoseconds) + "); }\n";
    // These constants exist even if nothing is measured; the count is then 0.
    return text + "enum { kMeasured_ = " + std::to_string(layout.Measured()) + ", kMeasuredCount = " + std::to_string(unit.measured.size()) + " };\n";
}

static std::string Once(const UnitDescription& unit)
{
    // Both branches define kRunsOnce and RunOnce_, so code that uses them compiles either way.
    if (unit.once.empty())
        return "enum { kRunsOnce = 0 };\nstatic inline ResumePoint RunOnce_(struct QElement* element) { return 0; }\n";
    return "ResumePoint " + unit.once + "(struct QElement* element);\nenum { kRunsOnce = 1 };\n#define RunOnce_ " + unit.once + "\n";
}

static std::string Clumps(const UnitDescription& unit, const UnitLayout& layout)
{
    std::string prototypes, table, starts;
    for (uint32_t i = 0; i < unit.clumps.size(); i++) {
        const std::string place = std::to_string(layout.Clump(i));
        // The prototypes stand before kClumps in the header, as that table holds the functions'
        // addresses.
        prototypes += "ResumePoint " + unit.clumps[i] + "(struct QElement* element);\n";
        table += "{" + place + ", " + unit.clumps[i] + "}, ";
        // The compiler reports a clump that nothing starts, as the function isn't "inline". The first one starts by itself.
        starts += std::string("static ") + (i ? "" : "inline ") + "void Start_" + unit.clumps[i] + "(void) { StartClump(" + std::to_string(i) + ", \"" + unit.clumps[i] + "\", " + unit.clumps[i] + "); }\n";
    }
    // The tables come before UNIT_ENTRY, which names them. CallsOf steps from clump to clump by a
    // fixed size: with MadeCalls() at 600 and a size of 8, clump 2 adds 16 to that place.
    // IsWritten tests the bits of waysOfCode, so several ways can hold at once.
    return "\n/* The code that the unit's own source has to define. */\n" + prototypes + "\nstatic const struct UnitClump kClumps[] = {" + table +
           "};\n" + Tables(unit, layout) + Counted(unit, layout) + Once(unit) + "enum { kIsSubroutine = " + (unit.isSubroutine ? "1" : "0") + " };\n" +
           "static inline int IsWritten(enum WayOfCode way) { return " + std::to_string(unit.waysOfCode) + " & way; }\n" +
           "static unsigned* CallsOf(unsigned clump) { return (unsigned*)(" + At(layout.MadeCalls()) + " + " + std::to_string(layout.MadeCallsSize()) + " * clump); }\n" +
           "static inline int HasSeveralClumps(void) { return " + (unit.clumps.size() > 1 ? "1" : "0") + "; }\n" +
           "UNIT_ENTRY(kClumps, kCalls_, kMethods_, kCharts_, " + std::to_string(layout.Signals()) + ")\n" + starts;
}

// Wraps the rows in a C function that returns them and their number. The number is needed because
// the table has no end mark, and it is 0 if there are no rows.
static std::string Table(const std::string& type, const std::string& function, const std::vector<std::string>& rows)
{
    std::string text;
    for (const std::string& row : rows)
        text += row + ", ";
    return "static inline const " + type + "* " + function + "(int* count)\n{\n    static const " + type + " rows[] = {" + text + "};\n    *count = " +
           std::to_string(rows.size()) + ";\n    return rows;\n}\n";
}

// Takes 64-bit numbers so that signed places and unsigned entries can stand in one list without a
// narrowing conversion. It needs at least one number, as the first one brings the opening brace:
// 40 and 8 give {40, 8}.
static std::string Row(std::initializer_list<int64_t> numbers)
{
    std::string row;
    for (const int64_t number : numbers)
        row += (row.empty() ? "{" : ", ") + std::to_string(number);
    return row + "}";
}

// Writes the tables that say which values hold handles.
static std::string HandleTables(const UnitLayout& layout, const std::vector<UnitDatum>& terminals)
{
    std::vector<std::string> texts, given, ofTypes, owned[2];
    for (uint32_t i = 0; i < terminals.size(); i++) {
        const TerminalPlace place = layout.Terminal(i);
        if (place.copies)
            texts.push_back(PanelText(terminals[i], place, i));
        // A row names the place of the pointer to the caller's value and the offset of a handle
        // within that value. Views are left out.
        if (terminals[i].use == DatumUse::kInput && !terminals[i].panel.isView)
            for (const HandlePlace& handle : HandlesIn(terminals[i].type.td))
                given.push_back(Row({place.pointer, handle.place}));
    }
    for (const auto& [name, type] : layout.TypesInC()) {
        // The handles of a type have the entries right behind its own: a type with entry 10 and
        // two handles gives rows with 11 and 12. The counter rises before it is used, so the
        // layout has to number them in the same order as HandlesIn.
        uint32_t own = type.entry;
        for (const HandlePlace& handle : HandlesIn(TDR(layout.Types().GetTD(type.declared))))
            ofTypes.push_back(Row({type.entry, handle.place, ++own, IsFixedArray(handle.type)}));
    }
    // The Boolean serves as the index: owned[0] becomes OwnedHandles, owned[1] FixedArrays.
    for (const bool areFixed : {false, true})
        for (const int32_t place : layout.OwnedHandles(areFixed))
            owned[areFixed].push_back(std::to_string(place));
    return Table("struct PanelText", "PanelTexts", texts) + Table("struct GivenHandle", "GivenHandles", given) +
           Table("struct HandleOfType", "HandlesOfTypes", ofTypes) + Table("int", "OwnedHandles", owned[false]) +
           Table("int", "FixedArrays", owned[true]);
}

// Lists what the code calls a value with handles, and its fields and elements that hold some: list, list[] and list[].name.
static std::string NamesWithHandles(const std::string& name, const TDR& type)
{
    // Ends the recursion at types without handles, so plain numbers within a record don't appear
    // in the list.
    if (!type.DataShapeOne())
        return {};
    std::string names = " " + name, field;
    // An array has one kind of element, so a single "[]" stands for all of them. Whatever isn't an
    // array is walked as a cluster below.
    if (type.IsArray())
        return names + NamesWithHandles(name + "[]", TDRArray(type).GetEltTD());
    const TDRCluster record(type);
    // GetName returns an error code, so the "!" means success; a field whose name can't be had is
    // skipped together with what is in it.
    for (uint32_t i = 0; i < record.GetNumElts(); i++)
        if (!record.GetEltTD(i).GetName(field))
            names += NamesWithHandles(name + "." + field, record.GetEltTD(i));
    return names;
}

// For the check of values that would share their texts.
static std::string ListOfNames(const UnitDescription& unit)
{
    std::string names;
    // Inputs are listed as the code reads them, with Get_ and the parentheses, and kept values by
    // their macro's name. Outputs and events are left out.
    for (const UnitDatum& datum : unit.data)
        if (datum.use != DatumUse::kOutput && datum.use != DatumUse::kEvents)
            names += NamesWithHandles(datum.use == DatumUse::kInput ? "Get_" + datum.name + "()" : datum.name, datum.type.td);
    // Results of calls follow, but only wired ones, since the others have no macro. The index
    // comes from the terminal's address in the vector, so the loop has to go by reference; a copy
    // would give a meaningless index.
    for (const UnitCall& call : unit.calls)
        for (const UnitDatum& terminal : call.terminals)
            if (terminal.use == DatumUse::kOutput && call.IsWired(&terminal - call.terminals.data()))
                names += NamesWithHandles(call.name + "_" + terminal.name, terminal.type.td);
    return "/* With texts or arrays:" + names + " */\n";
}

// A kept value may be called like a type that another unit defines, and its macro would replace the type's own name in this one.
static std::string TypesInC(const UnitLayout& layout)
{
    std::string names, types, declared;
    for (const auto& [name, type] : layout.TypesInC()) {
        // Typedefs and _Generic use names made from the entry, such as Type12_. _Generic accepts
        // no two compatible types, so the layout may list a C type only once.
        const std::string number = std::to_string(type.entry);
        names += "typedef " + name + " Type" + number + "_;\n";
        types += "Type" + number + "_: " + number + ", ";
        // Only types whose declared entry differs need a line of their own; TYPE_OF_NEW hands the
        // rest on to TYPE_WITH_HANDLES.
        if (type.declared != type.entry)
            declared += "Type" + number + "_: " + std::to_string(type.declared) + ", ";
    }
    return names + "#define TYPE_WITH_HANDLES(value) _Generic((value), " + types + "default: kHasNoHandles)\n" +
           "#define TYPE_OF_NEW(value) _Generic((value), " + declared + "default: TYPE_WITH_HANDLES(value))\n";
}

std::string CodeHeader(const std::string& name, const UnitDescription& unit)
{
    const UnitLayout layout(unit);
    const std::vector<UnitDatum> terminals = unit.Terminals(), kept = unit.Kept();
    std::string text = "/* Made from " + name + ": change that file instead. */\n#pragma once\n#include \"unitfile/UnitCode.h\"\n\n";
    // The declarations come first, as the typedefs and functions below use these types.
    for (const DatumType& type : unit.types)
        text += type.declaration;
    text += TypesInC(layout);
    for (uint32_t i = 0; i < terminals.size(); i++)
        text += PanelRoutines(terminals[i]) + TerminalAccess(terminals[i], layout, i);
    text += ListOfNames(unit) + HandleTables(layout, terminals) + "enum { kTypeOfPath = " + std::to_string(layout.PathEntry()) + " };\n";
    // An inlined call gets no Call_ function and no macros for its results.
    for (uint32_t i = 0; i < unit.calls.size(); i++)
        if (!unit.calls[i].isInlined)
            text += CallersSide(layout, unit.calls[i], i);
    // The stops in Nodes refer to the kPlaces_ tables, so they must follow the callers' side.
    text += Nodes(unit, layout) + CalleesSide(layout, terminals) + Variables(unit, layout) + LinkAccess(unit, layout) + Clumps(unit, layout) + "\n";
    // Lets the C compiler compare its size of a type with the one the layout counted on; a
    // difference would shift the values behind it. These lines precede the macros, which could
    // otherwise replace a word in the type's name.
    for (const UnitDatum& datum : kept)
        text += "_Static_assert(sizeof(" + datum.type.cType + ") == " + std::to_string(datum.type.Size()) + ", \"" + datum.name + "\");\n";
    for (uint32_t i = 0; i < kept.size(); i++)  // last, because functions above may have arguments with the names of these macros
        text += Macro(kept[i].name, kept[i].type, layout.Kept(i)) + TypeEntry(kept[i].name, layout.KeptEntry(i)) + "enum { NamesOf_" + kept[i].name +
                " = " + std::to_string(CountNames(kept[i].type)) + " };\n";
    return text;
}

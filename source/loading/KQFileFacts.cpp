/*
 * Reads single resources out of a unit's file and turns them into facts such as versions,
 * signatures, texts and types. Functions that open a file hand a small reader function down to
 * ReadFrom, which opens the source, runs the reader and closes the source again. A reader must
 * therefore copy what it needs before it returns. Tagged data and connector panes are read
 * according to the file's version, so that is taken from the header first.
 */
#include "loading/KQFileFacts.h"
#include "context/JQContext.h"
#include "core/ByteOrder.h"
#include "core/JQExcept.h"
#include "core/VersionText.h"
#include "core/memory/MemoryManager.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceNames.h"
#include "loading/KQFiles.h"
#include "loading/KQFileVersion.h"
#include "loading/LoadSources.h"
#include "loading/TypeListResources.h"
#include "loading/TypeResources.h"
#include "text/strings/StringUtils.h"
#include "types/core/saved/TMTypeList.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/TagDataTable.h"
#include "units/Gexon.h"
#include "units/instances/InstanceNames.h"
#include "units/OptionsToRead.h"
#include <cstring>

bool IsKQTemplateFileName(const PathRef& path)
{
    const QuadChar type = HasRezExt(&path);
    return type == MakeQuadChar("sQCC") || type == MakeQuadChar("sKQN");
}

// Opens the file that holds the unit, which may be the file of another unit or of its class.
static MgErr OpenSource(const LinkIdentity& unit, LoadInstrumentSource** source)
{
    const MgErr err = OpenKQFileSourceAtPath(source, unit, true);
    // A nonzero result from OpenKQSourceForIdentity counts as success and clears the first error.
    // With zero, the caller gets the error from the attempt at the path.
    return err && OpenKQSourceForIdentity(unit, source) ? kNoErr : err;
}

template <class Open, class Read> static MgErr ReadFrom(Open open, Read read)
{
    return CodeOf([&] {
        LoadInstrumentSource* source = nullptr;
        if (const MgErr err = open(&source))
            return err;
        // The inner CodeOf turns an exception from the reader into an error code, so that the
        // source is closed in that case too. The outer one does the same for `open`, after which
        // there is nothing to close.
        const MgErr err = CodeOf([&]() -> MgErr { return read(source); });
        (void)source->Close(nullptr);  // it was only read
        return err;
    });
}

template <class Read> static MgErr ReadFromUnit(const LinkIdentity& unit, Read read)
{
    return ReadFrom([&](LoadInstrumentSource** source) { return OpenSource(unit, source); }, read);
}

template <class Read> static MgErr ReadFromFile(const PathRef& path, JQContext* context, Read read)
{
    return CodeOf([&] { return ReadFromUnit(LinkIdentity::LinkIdentityFromPath(&path, context), read); });
}

// Reads `size` bytes of a resource. Fails if the resource is shorter.
static MgErr ReadBytes(LoadInstrumentSource* source, QuadChar type, uint32_t offset, void* out, uint32_t size)
{
    UHandle data = nullptr;
    if (const MgErr err = source->GetHandle(type, 0, &data))
        return err;
    if (DSGetHandleSize(data) < offset + size)
        return kCorruptErr;
    std::memcpy(out, *data + offset, size);
    return kNoErr;
}

MgErr GetKQVersionOfFile(const PathRef& path, OrNull<uint32_t*> versionOut, OrNull<std::string*> text)
{
    // Nothing is opened in this case, so kNoErr doesn't show that the file exists.
    if (!versionOut && !text)
        return kNoErr;
    uint32_t version = 0;
    const MgErr err = ReadFromFile(path, gMyComputerJQContext, [&](LoadInstrumentSource* source) {
        return ReadBytes(source, kKQHeaderResource, 0, &version, sizeof(version));
    });
    if (err)
        return err;
    if (versionOut)
        *versionOut = version;
    return text ? CodeOf([&] { *text = VersionToString(version, kVersionText); }) : kNoErr;
}

MgErr GetKQRevisionFromFile(const PathRef& path, int32_t* revision)
{
    constexpr int32_t kHistoryFormat = 2;
    // The third word is the revision, and the first must be 2: the words 2, 0, 17 give revision
    // 17, while 3, 0, 17 give kFailureErr. A resource shorter than 12 bytes gives kCorruptErr, but
    // a missing one is no error.
    int32_t history[3] = {kHistoryFormat, 0, 0};
    const MgErr err = ReadFromFile(path, gMyComputerJQContext, [&](LoadInstrumentSource* source) {
        return ReadBytes(source, MakeQuadChar("HIST"), 0, history, sizeof(history));
    });
    if (err && err != kResourceNotFoundErr)
        return err;
    if (!err && history[0] != kHistoryFormat)
        return kFailureErr;
    *revision = err ? 0 : history[2];
    return kNoErr;
}

static LinkIdentity InstanceAt(const PathRef& path)
{
    // The last part of the path is the instance's name and the rest is the owner's file:
    // Folder/A.kq/B means the instance B in Folder/A.kq.
    const PathRef owner = path.Parent();
    return ComputeInstanceIdentity(LinkIdentity::LinkIdentityFromPath(&owner, gMyComputerJQContext), path.Name());
}

static auto ReadsSignatures(JQGuidType* first, OrNull<JQGuidType*> second)
{
    return [=](LoadInstrumentSource* source) {
        MgErr err = kNoErr;
        // A null pointer is skipped. The first error stops the reading, so `second` can fail after
        // `first` has been filled.
        for (const auto& [out, offset] : {std::pair(first, 0x34u), std::pair(second, 0x50u)})
            if (out && !err)
                err = ReadBytes(source, kKQHeaderResource, offset, out, sizeof(*out));
        return err;
    };
}

MgErr GetKQSignatureFromImage(std::span<const uint8_t> file, JQGuidType* signature)
{
    const auto open = [=](LoadInstrumentSource** source) {
        UHandle copy = nullptr;
        const MgErr err = DSCopyBlockToHandle(&copy, file.data(), uint32_t(file.size()));
        // With kTakesHandle the copy passes to the source, so it isn't released here.
        return err ? err : OpenKQSourceFromHandle(source, copy, kTakesHandle);
    };
    return ReadFrom(open, ReadsSignatures(signature, nullptr));
}

MgErr GetKQSignaturesFromFile(const PathRef& path, JQGuidType* first, OrNull<JQGuidType*> second, bool isInstance)
{
    const auto read = ReadsSignatures(first, second);
    // InstanceAt runs before ReadFromUnit can catch anything, so it needs a CodeOf of its own.
    return isInstance ? CodeOf([&] { return ReadFromUnit(InstanceAt(path), read); }) : ReadFromFile(path, gMyComputerJQContext, read);
}

// Returns an empty text if the resource is missing.
static std::string ReadText(LoadInstrumentSource* source, QuadChar type, uint32_t countSize)
{
    UHandle data = nullptr;
    // Other errors also give an empty text, so GetKQDescriptionFromFile doesn't report them.
    if (source->GetHandle(type, 0, &data))
        return "";
    const uint32_t size = DSGetHandleSize(data);
    // The text follows its count, which is one byte or a big-endian word of four. A count that
    // goes past the end is cut to what is there: a Pascal string in six bytes with the count 9
    // gives five characters. A resource too short for the count itself gives an empty text.
    const uint32_t count = size < countSize ? 0 : countSize == 1 ? **data : ReadBE32(*data);
    return std::string(reinterpret_cast<const char*>(*data) + countSize, size < countSize ? 0 : std::min(count, size - countSize));
}

MgErr GetKQDescriptionFromFile(const PathRef& path, KQDescription* description)
{
    return ReadFromFile(path, gMyComputerJQContext, [&](LoadInstrumentSource* source) {
        constexpr uint32_t kPascalString = 1, kLongString = 4;
        *description = {ReadText(source, MakeQuadChar("TITL"), kPascalString), ReadText(source, MakeQuadChar("STRG"), kLongString),
                        ReadText(source, MakeQuadChar("HLPT"), kLongString), PathRef()};
        Path help = nullptr;
        const MgErr err = source->GetPath(MakeQuadChar("HLPP"), 0, &help);
        // The path must be taken over before FDestroyPath, which runs after a failure too. A
        // missing path is no error; if another error is returned, the texts are already set.
        if (!err)
            description->helpPath = *help;
        FDestroyPath(&help);
        return err == kResourceNotFoundErr ? kNoErr : err;
    });
}

MgErr ReadTaggedData(LoadInstrumentSource* source, const LinkIdentity& unit, uint32_t version, TagDataTable* tags)
{
    UHandle data = nullptr;
    // Without this resource `tags` stays as it is, and the result is kNoErr.
    if (const MgErr err = source->GetHandle(MakeQuadChar("KQTS"), 0, &data))
        return err == kResourceNotFoundErr ? kNoErr : err;
    MemInputBuf buffer(*data, DSGetHandleSize(data));
    JQDataOptions options = OptionsToRead(unit, version);
    JQDataReader reader(&options, &buffer, GetNonSwappingEndianizer(), 0);
    return tags->UnFlatten(&reader, 1);
}

MgErr ReadTaggedDataOfFile(const PathRef& path, OrNull<JQContext*> context, TagDataTable* tags)
{
    return CodeOf([&] {
        const LinkIdentity unit = LinkIdentity::LinkIdentityFromPath(&path, context);
        return ReadFromUnit(unit, [&](LoadInstrumentSource* source) {
            uint32_t version = 0;
            const MgErr err = ReadBytes(source, kKQHeaderResource, 0, &version, sizeof(version));
            return err ? err : ReadTaggedData(source, unit, version, tags);
        });
    });
}

static MgErr ReadConnectorPaneTypeFromSource(LoadInstrumentSource* source, const LinkIdentity& unit, TDR* type)
{
    uint32_t version = 0;
    if (const MgErr err = ReadBytes(source, kKQHeaderResource, 0, &version, sizeof(version)))
        return err;
    // The type list must be filled before the connector pane is read, because the options for that
    // refer to it.
    TMTypeList types;
    if (const MgErr err = ReadSrcTypesOfFile(unit, source, version, &types))
        return err;
    const MgErr err = ReadTypeResourceFromSource(OptionsToRead(unit, version, &types), type, source, kConnectorPaneResource, 0);
    return err == kResourceNotFoundErr ? kNoErr : err;
}

MgErr GetConnectorPaneTypeOfFile(TDR* type, OrNull<JQContext*> context, const PathRef& path, QuadChar wantedOrAny)
{
    *type = TDR();
    return CodeOf([&]() -> MgErr {
        const LinkIdentity identity = LinkIdentity::LinkIdentityFromPath(&path, context);
        // A nonzero result ends the call with kNoErr and a null type, so callers must look at
        // *type and not only at the error.
        if (GetKQFileType(identity, wantedOrAny, nullptr))
            return kNoErr;
        if (Gexon* const unit = FindOriginalKQByIdentity(identity)) {
            *type = unit->GetCPTM();
            return kNoErr;
        }
        return ReadFromUnit(identity, [&](LoadInstrumentSource* source) { return ReadConnectorPaneTypeFromSource(source, identity, type); });
    });
}

/*
 * Turns lists of descriptors into handles or resources and back, in one of two forms. The record
 * form has a 4-byte number of records, the records, and then the list itself as indices of them.
 * The index form has no records: it stores the list's position in a shared type list, or an index
 * collected beforehand. The options select the form when writing; when reading, it depends on
 * whether they have a shared list. Writing goes through FlattenTypes and Flatten, reading through
 * ReadSavedTypes, whatever the entry point.
 */
#include "types/core/saved/TDFlatten.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "files/resources/ResourceManager.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/core/saved/TMTypeList.h"
#include <algorithm>

static const Endianizer* OrDefault(OrNull<const Endianizer*> endianizer) { return endianizer ? endianizer : GetNonSwappingEndianizer(); }

// Writing

using Types = std::span<const TDImpPtr>;

// Finds `types` as an unbroken sequence in the shared list, or appends them. `position` is that of their first type, counted from 1.
static MgErr FindOrAppend(Types types, TMTypeList& shared, int32_t* position)
{
    const Types known = shared.GetTypes();
    // The types must lie side by side, because only the first position is stored. With A B C in
    // the shared list, B C is found at place 1 and gets position 2; C D isn't found, so both are
    // appended and get position 4.
    const size_t place = std::search(known.begin(), known.end(), types.begin(), types.end()) - known.begin();
    *position = place + 1;
    MgErr err = kNoErr;
    if (place == known.size())
        for (size_t i = 0; i < types.size() && !err; ++i)
            err = shared.AddTD(types[i]);
    return err;
}

static MgErr WriteCollectedIndex(TDDataWriter& writer, bool single)
{
    // The indices form a queue: each successful call uses up the front one, so descriptors must be
    // written in the order of the queue.
    std::list<int32_t>& indices = writer.GetDataOptions()->collectedIndices;
    if (!single || indices.empty()) {
        DBG_REPORT(kDWarn, "invalid call");
        return kFailureErr;
    }
    writer.WriteVariableSizeField(indices.front());
    indices.pop_front();
    return kNoErr;
}

static MgErr WriteSharedIndices(TDDataWriter& writer, Types types, bool single)
{
    TMTypeList* const shared = writer.GetDataOptions()->sharedTypes;
    int32_t first = 0;
    if (shared && !types.empty())  // without a shared list readers ignore the index
        if (const MgErr err = FindOrAppend(types, *shared, &first))
            return err;
    // A single descriptor has no count, because the reader assumes 1. If there is none, position 0
    // is still written; the reader subtracts 1, and GetTD(-1) gives the null descriptor. An empty
    // list that isn't single is just the count 0.
    if (!single)
        writer.WriteVariableSizeField(types.size());
    if (single || !types.empty())
        writer.WriteVariableSizeField(first);
    return kNoErr;
}

static MgErr WriteIndices(TDDataWriter& writer, Types types, OrNull<const int32_t*> extras, bool single)
{
    const bool collected = writer.GetDataOptions()->collectIndices;
    const MgErr err = collected ? WriteCollectedIndex(writer, single) : WriteSharedIndices(writer, types, single);
    for (size_t i = 0; extras && !err && i < types.size(); ++i)
        writer.WriteVariableSizeField(extras[i]);
    return err;
}

static MgErr WriteRecords(TDDataWriter& writer, Types types, OrNull<const int32_t*> extras)
{
    // The records come before the list, because their indices are known only once they have been
    // handled.
    std::vector<int32_t> indices(types.size());
    writer.WriteU32(0);  // placeholder for the number of records, which isn't known yet
    for (size_t i = 0; i < types.size(); ++i)
        if (const MgErr err = TDR(types[i]).FlattenTDForSaving(&writer, &indices[i]))
            return err;
    // Unlike in the index form, the count is written even for a single descriptor, and each extra
    // directly follows its index. ReadEntries expects both.
    writer.WriteVariableSizeField(types.size());
    for (size_t i = 0; i < types.size(); ++i) {
        writer.WriteVariableSizeField(indices[i]);
        if (extras)
            writer.WriteVariableSizeField(extras[i]);
    }
    // This is only reported here; Flatten asks the writer for its error next and returns it.
    if (writer.GetError())
        DBG_REPORT(kDWarnInternal, "Saving type descriptors encountered an error!");
    return kNoErr;
}

static MgErr Flatten(JQDataOptions* options, Types types, OrNull<const int32_t*> extras, UHandle* handle, bool single,
                     const Endianizer* endianizer)
{
    HandleOutputBuf buffer(16 * types.size());
    TDDataWriter writer(options, &buffer, endianizer);
    const bool asIndices = options->UsesTypeIndices();
    MgErr err = asIndices ? WriteIndices(writer, types, extras, single) : WriteRecords(writer, types, extras);
    if (!err)
        err = writer.GetError();
    // Returning before the handle is assigned leaves the caller's variable unchanged on failure.
    if (err)
        return err;
    const UHandle flat = buffer.GetHandle(true);
    if (!flat)
        return kMemErr;
    // Fills in the placeholder at the start, now that the number of records is known. The index
    // form has no placeholder, so this would overwrite its first bytes.
    if (!asIndices)
        endianizer->Write(writer.GetNumTypes(), *flat);
    *handle = flat;
    return kNoErr;
}

static MgErr FlattenTypes(JQDataOptions* options, Types types, OrNull<const int32_t*> extras, UHandle* handle, bool single,
                          OrNull<const Endianizer*> endianizer)
{
    if (!handle) {
        DBG_REPORT(kDWarn, "FlattenListOfTypes : Do not pass hdl as NULL in FlattenListOfTypes");
        return kFailureErr;
    }
    return CodeOf([&] { return Flatten(options, types, extras, handle, single, OrDefault(endianizer)); });
}

MgErr FlattenListOfTypes(JQDataOptions* options, OrNull<const TMTypeList*> list, OrNull<const int32_t*> extras, UHandle* newHandle, bool single,
                         OrNull<const Endianizer*> endianizer)
{
    return FlattenTypes(options, list ? list->GetTypes() : Types(), extras, newHandle, single, endianizer);
}

MgErr FlattenSingleTD(JQDataOptions* options, const TDR& tdOrNone, UHandle* newHandle, OrNull<const Endianizer*> endianizer)
{
    // An invalid descriptor gives a span of length 0, so it is saved as an empty list.
    return FlattenTypes(options, Types(&tdOrNone.GetTDImpPtr(), tdOrNone.IsValid()), nullptr, newHandle, true, endianizer);
}

// Reading

// Reads the entries of a type list. With a shared list they are positions in it; otherwise they refer to the types just read.
static void ReadEntries(TDDataReader& reader, SavedForm form, std::vector<SavedType>& entries)
{
    const TMTypeList* const shared = reader.GetDataOptions()->sharedTypes;
    const int32_t count = shared && form.single ? 1 : reader.ReadVariableSizeField();
    const int32_t first = shared && count ? reader.ReadVariableSizeField() - 1 : 0;
    // The types lie side by side in the shared list, so there can't be more of them than it has.
    // The 1 lets a single null descriptor through when that list is empty.
    if (shared && count > std::max(1, shared->GetNumTypes()))
        reader.SetError(kCorruptErr);
    // The count comes from the input, so it doesn't decide alone how much memory is reserved.
    entries.reserve(std::min<uint32_t>(count, TDDataReader::kMostlyEnough));
    for (int32_t i = 0; i < count && !reader.GetError(); ++i) {
        // Computed without overflow, because `first` comes from the input and may be any number.
        const TDImpPtr& td = shared ? shared->GetTD(int32_t(uint32_t(first) + uint32_t(i))) : reader.ReadTypeRef();
        entries.push_back({td, form.withExtras ? reader.ReadVariableSizeField() : 0});
    }
}

static MgErr ReadList(TDDataReader& reader, SavedForm form, std::vector<SavedType>& entries)
{
    if (!reader.GetDataOptions()->sharedTypes)
        reader.ReadTypes();
    // Loaders expect kMemErr for a type that cannot be read. kCorruptErr only means that the data end early.
    if (reader.GetError())
        return reader.GetBuffer()->GetSize() ? kMemErr : kCorruptErr;
    // The entries refer to the types by index, so they come after them. Errors from here on are
    // returned unchanged.
    ReadEntries(reader, form, entries);
    return reader.GetError();
}

MgErr ReadSavedTypes(const JQDataOptions& options, OrNull<const void*> data, uint32_t size, std::vector<SavedType>* entries, SavedForm form,
                     OrNull<const Endianizer*> endianizer)
{
    JQDataOptions own = options;  // readers change their options for a while
    MemInputBuf buffer(data, size);
    TDDataReader reader(&own, &buffer, OrDefault(endianizer), 0);
    return CodeOf([&] { return ReadList(reader, form, *entries); });
}

static MgErr Append(const std::vector<SavedType>& entries, TMTypeList* list, OrNull<int32_t**> extras)
{
    // Getting all the room first means that AppendTD below needn't grow the list, which matters
    // because its result isn't checked. With 3 types in the list and 2 entries, room for 5 is
    // reserved.
    if (const MgErr err = list->Reserve(list->GetNumTypes() + entries.size()))
        return err;
    if (extras) {
        *extras = static_cast<int32_t*>(DSNewPtr(entries.size() * sizeof(int32_t)));
        if (!*extras)
            return kMemErr;
        std::ranges::transform(entries, *extras, &SavedType::extra);
    }
    for (const SavedType& entry : entries)
        list->AppendTD(entry.td);
    return kNoErr;
}

MgErr UnFlattenTypeListHandle(const JQDataOptions& options, UHandle handle, TMTypeList* list, OrNull<int32_t**> extras, bool single,
                              OrNull<const Endianizer*> endianizer)
{
    return handle ? UnFlattenTypeList(options, *handle, DSGetHandleSize(handle), list, extras, single, endianizer) : kArgErr;
}

MgErr UnFlattenTypeList(const JQDataOptions& options, OrNull<const void*> data, uint32_t size, TMTypeList* list, OrNull<int32_t**> extras,
                        bool single, OrNull<const Endianizer*> endianizer)
{
    if (!list)
        return kArgErr;
    std::vector<SavedType> entries;
    // Asking for extras tells the reader that the data contain them. If the two disagree, an extra
    // is taken for an index or the reverse.
    const MgErr err = ReadSavedTypes(options, data, size, &entries, {.withExtras = bool(extras), .single = single}, endianizer);
    return err ? err : Append(entries, list, extras);
}

MgErr UnFlattenOneType(const JQDataOptions& options, UHandle handle, TDR* td, OrNull<const Endianizer*> endianizer)
{
    if (!handle)
        return kArgErr;
    std::vector<SavedType> entries;
    if (const MgErr err = ReadSavedTypes(options, *handle, DSGetHandleSize(handle), &entries, {.single = true}, endianizer))
        return err;
    // `single` fixes the count at 1 only with a shared list. In the record form the count comes
    // from the data, so it is checked here.
    if (entries.size() > 1) {
        DBG_REPORT(kDWarn, "UnFlattenOneType : We're only supposed to have one type.");
        return kFailureErr;
    }
    *td = TDR(entries.empty() ? GNullTD().GetTDImpPtr() : entries.front().td);
    return kNoErr;
}

// Resources

static MgErr AddToResourceFile(MgErr err, UHandle handle, int32_t resID, int32_t resFile, QuadChar resType)
{
    // Once added, the handle is left to the resource file; after a failure it is disposed of here,
    // since the callers don't keep it.
    if (!err)
        err = RAdd(handle, resFile, resType, resID, nullptr);
    if (err)
        DSDisposeHandle(handle);
    return err;
}

MgErr FlattenTypeListToResource(JQDataOptions* options, int32_t resId, int32_t resFile, QuadChar resType,
                                OrNull<const TMTypeList*> list, OrNull<const int32_t*> extras, bool single)
{
    UHandle handle = nullptr;
    const MgErr err = FlattenListOfTypes(options, list, extras, &handle, single, nullptr);
    return AddToResourceFile(err, handle, resId, resFile, resType);
}

MgErr FlattenSingleTDToResource(JQDataOptions* options, int32_t resId, int32_t resFile, QuadChar resType, const TDR& tdOrNone)
{
    UHandle handle = nullptr;
    const MgErr err = FlattenSingleTD(options, tdOrNone, &handle, nullptr);
    return AddToResourceFile(err, handle, resId, resFile, resType);
}

MgErr UnFlattenOneTypeFromResource(const JQDataOptions& options, int32_t resId, int32_t resFile, QuadChar resType, TDR* td)
{
    UHandle handle = nullptr;
    // A null handle without an error ends as kArgErr in UnFlattenOneType.
    const MgErr err = RGet(resFile, resType, resId, &handle);
    return err ? err : UnFlattenOneType(options, handle, td, nullptr);
}

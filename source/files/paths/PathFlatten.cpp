#include "files/paths/PathFlatten.h"
#include "core/ByteOrder.h"
#include "files/paths/PathErrors.h"
#include "files/paths/PathFunctions.h"
#include "files/paths/PathItem.h"
#include "hyx/Exception.h"
#include "hyx/Utf8.h"
#include "text/streams/Endianizer.h"
#include "text/streams/InputBuf.h"
#include "text/streams/OutputBuf.h"
#include "text/strings/CString.h"
#include "text/strings/StringUtils.h"
#include <limits>

static constexpr QuadChar kTag = MakeQuadChar("PTH0");
static constexpr QuadChar kTagOfLongNames = MakeQuadChar("PTH1");
static constexpr uint32_t kHeaderSize = 8;        // the tag and the length of what follows
static constexpr uint32_t kTypeAndCountSize = 4;  // size of the type and the count, with which the rest begins

// Returns 0 if the path has no flattened form.
static uint32_t FlattenedSize(const PathItemChain& elements)
{
    if (elements.Count() > std::numeric_limits<int16_t>::max())
        return 0;
    size_t size = kHeaderSize + kTypeAndCountSize;
    for (const PathItemElement* element : elements) {
        if (element->Name().size() > std::numeric_limits<uint8_t>::max())
            return 0;
        size += 1 + element->Name().size();
    }
    return size;
}

static void WriteHeader(uint8_t* to, uint32_t length, int16_t type, int16_t count, const Endianizer* endianizer)
{
    WriteBE32(to, kTag);
    endianizer->Write4ByteVal(&length, to + 4);
    endianizer->Write2ByteVal(&type, to + 8);
    endianizer->Write2ByteVal(&count, to + 10);
}

static void WritePath(uint8_t* to, OrNull<ConstPath> path, uint32_t size, const Endianizer* endianizer)
{
    if (!path)
        return WriteHeader(to, 0, 0, 0, endianizer);
    const PathItemChain elements(path->Item());
    WriteHeader(to, size - kHeaderSize, int16_t(PathTypeCode(path)), int16_t(elements.Count()), endianizer);
    to += kHeaderSize + kTypeAndCountSize;
    for (const PathItemElement* element : elements)
        to += 1 + *StdStringToPStr(element->Name(), to);
}

uint32_t FlattenPathToOutputBuf(OrNull<ConstPath> path, OrNull<OutputBuf*> output, const Endianizer* endianizer)
{
    uint32_t size = 0;
    (void)CodeOf([&] {  // without memory the size is 0, which reports the error
        size = FlattenedSize(PathItemChain(path ? path->Item() : nullptr));
        MgErr err = kNoErr;  // the buffer also keeps the error for its user
        if (uint8_t* to = output && size > 0 ? output->GetDataPointer(size, err) : nullptr)
            WritePath(to, path, size, endianizer);
        return kNoErr;
    });
    return size;
}

uint32_t FFlattenPath(OrNull<ConstPath> path, OrNull<void*> destination)
{
    StaticOutputBuf output(destination, std::numeric_limits<int32_t>::max());
    return FlattenPathToOutputBuf(path, destination ? &output : nullptr, GetNonSwappingEndianizer());
}

static const uint8_t* Take(InputBuf* input, uint32_t size, OrNull<const char*> detail)
{
    if (input->Has(size)) [[likely]]
        return input->BytesAhead::Take(size);
    MgErr err = kNoErr;
    const uint8_t* data = input->GetDataPointer(size, err);
    if (err)
        ThrowPathError(err, detail);
    return data;
}

static constexpr char kSizeMismatch[] = "PathRef unflatten constructor, flattened size didn't match";

// Appends the names of a path. Loading a program reads thousands of paths, mostly through folders that other
// paths have named already. So the lock is taken once for all names, and only the path's last item gets a
// reference.
static MgErr AppendNames(PathRef* path, const uint8_t* names, int32_t count)
{
    const ThMutexHolder lock(PathItemElement::mMutex);
    PathItemElement* item = path->Item();
    for (; count > 0; --count, names += 1 + *names) {
        const std::string_view name(reinterpret_cast<const char*>(names) + 1, *names);
        if (!item || name.empty() || name[0] == '.') {  // such a name may lead elsewhere
            path->SetItem(item, kLockIsHeld);
            if (const MgErr err = path->TryAppend(name, kLockIsHeld))
                return err;
            item = path->Item();
            continue;
        }
        const uint32_t hash = TextHash(name.data(), uint32_t(name.size()), false);
        if (PathItemElement* const child = PathItemElement::FindChild(item, name, hash)) {
            item = child;
            continue;
        }
        item = PathItemStorage::CreateElement(name, hash, item);
        if (!item)
            return kMemErr;
        path->AdoptItem(item, kLockIsHeld);
    }
    if (item != path->Item())
        path->SetItem(item, kLockIsHeld);
    return kNoErr;
}

static PathRef ReadShortNames(InputBuf* input, const Endianizer* endianizer, int32_t length)
{
    if (length < int32_t(kTypeAndCountSize)) {
        Take(input, kTypeAndCountSize, "error unflattening PTH0 data, small size");
        return PathRef(PathRef::kNull);
    }
    const uint8_t* at = Take(input, uint32_t(length), "PathRef unflatten constructor, read header");
    const uint8_t* const end = at + length;
    PathRef::PathType kind;
    if (PathKindFromCode(PathCode(uint16_t(endianizer->ReadAWord(at))), &kind))
        return PathRef();
    PathRef path(kind);
    const int32_t count = endianizer->ReadAWord(at + 2);
    const uint8_t* const names = at + kTypeAndCountSize;
    at = names;
    for (int32_t left = count; left > 0; --left, at += 1 + *at)
        if (at == end || end - at <= *at)
            ThrowPathError(kCorruptErr, kSizeMismatch);
    if (const MgErr err = AppendNames(&path, names, count))
        ThrowPathError(err, "PathRef unflatten constructor, append name");
    return path;
}

// Converts a long name from UTF-8. A name that isn't UTF-8, or that has characters unknown to the system's
// text, is returned unchanged.
static std::string SystemTextOf(const uint8_t* name, uint32_t size)
{
    const std::string text(name, name + size);
    try {
        const auto wide = fq::hyx::ConvertUtf8ToWide(text.data(), size);
        const std::string converted = WideToNarrowString({wide.get(), fq::hyx::Utf8Length(text.data(), size)});
        return converted.empty() ? text : converted;
    } catch (const fq::hyx::exception::InvalidSequence&) {
        return text;
    }
}

static PathRef ReadLongNames(InputBuf* input, const Endianizer* endianizer, int32_t length)
{
    PathRef::PathType kind;
    if (PathKindFromFourCC(ReadBE32(Take(input, 4, "PathRef unflatten constructor, subcode read")), &kind))
        ThrowPathError(kArgErr, "PathRef unflatten constructor, path type");
    PathRef path(kind);
    for (length -= 4; length > 0;) {
        const int16_t size =
            endianizer->ReadAWord(Take(input, 2, "PathRef unflatten constructor, name element length read"));
        if (size < 0)
            ThrowPathError(kCorruptErr, "PathRef unflatten constructor, name element length negative");
        const uint8_t* name = Take(input, uint32_t(size), "PathRef unflatten constructor, name element data read");
        path.Append(SystemTextOf(name, uint32_t(size)));
        length -= 2 + size;
    }
    if (length < 0)
        ThrowPathError(kCorruptErr, kSizeMismatch);
    return path;
}

PathRef::PathRef(InputBuf* input, const Endianizer* endianizer) : PathRef()
{
    if (!input || !endianizer)
        ThrowPathError(kArgErr, "PathRef unflatten constructor, NULL parameter");
    const uint8_t* header = Take(input, kHeaderSize, "PathRef unflatten constructor, header read");
    const QuadChar tag = ReadBE32(header);
    const int32_t length = endianizer->ReadALong(header + 4);
    if (tag == kTag)
        *this = ReadShortNames(input, endianizer, length);
    else if (tag == kTagOfLongNames)
        *this = ReadLongNames(input, endianizer, length);
    else
        ThrowPathError(kCorruptErr, "PathRef unflatten constructor, corrupt flattened format");
}

MgErr UnflattenPathFromInputBuf(InputBuf* input, OrNull<Path*> out, const Endianizer* endianizer)
{
    return CodeOf([&]() -> MgErr {
        const PathRef path(input, endianizer);
        if (path.IsOfType(PathRef::kNull))
            return out && *out ? kArgErr : kNoErr;
        return out ? path.CopyToPath(out) : kNoErr;
    });
}

// Returns 0 if the path can't be read.
static uint32_t Unflatten(OrNull<const void*> source, OrNull<Path*> out, uint32_t size)
{
    MemInputBuf input(source, size);
    return UnflattenPathFromInputBuf(&input, out, GetNonSwappingEndianizer()) ? 0 : input.GetBytesRead();
}

uint32_t FUnFlattenPath(const void* source, OrNull<Path*> out)
{
    return Unflatten(source, out, std::numeric_limits<int32_t>::max());
}

uint32_t FUnFlattenPathSized(OrNull<const void*> source, OrNull<Path*> out, uint32_t size)
{
    const uint32_t read = Unflatten(source, out, size);
    return read > 0 ? read : size + 1;
}

#include "files/resources/JQResFile.h"
#include "core/memory/AutoDeletor.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "files/resources/JQResource.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

ThMutex gRsrcRights;
static int32_t gUID = 128;  // next unique id, shared by all files
static constexpr int32_t kMaxUID = 0x7FFFFFF;

JQResFile::~JQResFile()
{
    (void)RCloseFile();
    Forget();
}

MgErr JQResFile::Writable() const
{
    return !m_open ? kNotResourceFileErr : m_attributes & kResFileReadOnly ? kPermissionErr : kNoErr;
}

MgErr JQResFile::Open()
{
    ThMutexHolder lock(gRsrcRights);
    if (MgErr err = m_map.ReadHeader(*m_store))
        return err;
    if (MgErr err = m_map.Read(*m_store))
        return err;
    m_map.header.lineEnds = 0x0D0A;
    m_map.header.version = 3;
    m_attributes = m_store->isReadOnly ? kResFileReadOnly : kResNoAttributes;
    m_open = true;
    return kNoErr;
}

void JQResFile::CreateInMemory(const RsrcHeader& header)
{
    m_map.header = header;
    m_attributes = kResFileChanged;
    m_open = true;
}

void JQResFile::Forget()
{
    for (ResTypeList& list : m_map.types)
        for (ResEntry& entry : list.entries)
            delete std::exchange(entry.loaded, nullptr);
    m_map.types.clear();
    m_names.clear();
    m_namesKnown = false;
}

MgErr JQResFile::RCloseFile()
{
    ThMutexHolder lock(gRsrcRights);
    if (!m_open)
        return kNotResourceFileErr;
    if (MgErr err = RUpdateFile())
        return err;
    Forget();
    m_open = false;
    return m_store->Close();
}

// Returns the position and the length of a block. The whole block must lie inside the data.
MgErr JQResFile::BlockAt(uint32_t dataOffset, uint32_t* length)
{
    const RsrcHeader& header = m_map.header;
    if (header.dataSize < 4 || dataOffset > header.dataSize - 4)
        return kEndOfFileErr;
    if (MgErr err = m_store->Get(m_map.base + header.dataOffset + dataOffset, length, 4))
        return err;
    return *length > header.dataSize - 4 - dataOffset || *length > INT32_MAX ? kEndOfFileErr : kNoErr;
}

MgErr JQResFile::Load(_ResourceType type, ResEntry& entry, Resource** out)
try {
    if (!entry.loaded) {
        uint32_t length = 0;
        if (MgErr err = BlockAt(entry.dataOffset, &length))
            return err;
        uint32_t at = m_map.base + m_map.header.dataOffset + entry.dataOffset + 4;
        if (const uint8_t* image = m_store->Image()) {
            entry.loaded = new JQResource(this, type, entry.id, image + at, int32_t(length));
        } else {
            AutoDSHandle<UHandle> data(DSNewHandle(length));
            if (!data)
                return kMemErr;
            if (MgErr err = m_store->Get(at, *data, length))
                return err;
            entry.loaded = new JQResource(this, type, entry.id, data);
            data.Detach();
        }
    }
    *out = entry.loaded;
    return kNoErr;
} catch (const std::bad_alloc&) {
    return kMemErr;
}

MgErr JQResFile::RGet(_ResourceType type, int32_t id, Resource** out)
{
    if (!out)
        return kArgErr;
    *out = nullptr;
    ThMutexHolder lock(gRsrcRights);
    if (!m_open)
        return kNotResourceFileErr;
    ResEntry* entry = m_map.Find(type, id);
    return entry ? Load(type, *entry, out) : kResourceNotFoundErr;
}

MgErr JQResFile::RGetInd(_ResourceType type, int32_t number, Resource** out)
{
    if (!out)
        return kArgErr;
    *out = nullptr;
    ThMutexHolder lock(gRsrcRights);
    if (!m_open)
        return kNotResourceFileErr;
    ResTypeList* list = m_map.FindType(type);
    if (!list || number < 1 || size_t(number) > list->entries.size())
        return kResourceNotFoundErr;
    return Load(type, list->entries[size_t(number) - 1], out);
}

static std::string NameKey(_ResourceType type, const std::string& name) { return std::string(reinterpret_cast<char*>(&type), 4) + name; }

void JQResFile::FindNames()
{
    m_names.clear();
    for (const ResTypeList& list : m_map.types)
        for (const ResEntry& entry : list.entries)
            // a damaged file can list a type twice; entries of the second list can't be found
            if (entry.hasName && m_map.Find(list.type, entry.id) == &entry)
                m_names.emplace(NameKey(list.type, entry.name), entry.id);  // if names are equal, the lowest id is kept
    m_namesKnown = true;
}

MgErr JQResFile::RGetNamed(_ResourceType type, ConstPStr name, Resource** out)
{
    if (!out || !name)
        return kArgErr;
    *out = nullptr;
    ThMutexHolder lock(gRsrcRights);
    if (!m_open)
        return kNotResourceFileErr;
    return CodeOf([&]() -> MgErr {
        if (!m_namesKnown)
            FindNames();
        auto found = m_names.find(NameKey(type, StdStringFromPStr(name)));
        return found == m_names.end() ? kResourceNotFoundErr : Load(type, *m_map.Find(type, found->second), out);
    });
}

MgErr JQResFile::RExists(_ResourceType type, int32_t id, int32_t* out)
{
    if (!out)
        return kArgErr;
    *out = 0;
    ThMutexHolder lock(gRsrcRights);
    if (!m_open)
        return kNotResourceFileErr;
    *out = m_map.Find(type, id) != nullptr;
    return *out ? kNoErr : kResourceNotFoundErr;
}

MgErr JQResFile::RIsLoaded(_ResourceType type, int32_t id, bool* out)
{
    if (!out)
        return kArgErr;
    *out = false;
    ThMutexHolder lock(gRsrcRights);
    if (!m_open)
        return kNotResourceFileErr;
    ResEntry* entry = m_map.Find(type, id);
    *out = entry && entry->loaded;
    return entry ? kNoErr : kResourceNotFoundErr;
}

// Returns a text from a list of Pascal strings that follows a 16-bit count.
static ConstPStr StringAt(const uint8_t* data, uint32_t size, int32_t index)
{
    int16_t count = 0;
    if (size < sizeof(count))
        return nullptr;
    std::memcpy(&count, data, sizeof(count));
    uint32_t at = sizeof(count);
    for (int32_t i = 1; i <= count && at < size && data[at] < size - at; at += 1 + data[at], i++)
        if (i == index)
            return data + at;
    return nullptr;
}

MgErr JQResFile::RGetIndStringPtr(ConstPStr* out, int32_t id, int32_t number, _ResourceType type)
{
    if (!out)
        return kArgErr;
    *out = nullptr;
    ThMutexHolder lock(gRsrcRights);
    Resource* list = nullptr;
    if (MgErr err = RGet(type, id, &list))
        return err;
    *out = StringAt(list->GetData(), uint32_t(list->GetSize()), number);
    return *out ? kNoErr : kResourceNotFoundErr;
}

MgErr JQResFile::GetResourceForHandle(UHandle handle, Resource** out)
{
    if (!out)
        return kArgErr;
    ThMutexHolder lock(gRsrcRights);
    JQResource* found = FindResourceOfHandle(handle);
    *out = found && found->IsOf(this) ? found : nullptr;
    return *out ? kNoErr : kResourceNotFoundErr;
}

MgErr JQResFile::RAdd(UHandle handle, _ResourceType type, int32_t id, OrNull<ConstPStr> nameOrNone)
try {
    if (!handle)
        return kDuplicateResourceErr;
    if (MgErr err = DSCheckHandle(handle)) {
        DBG_REPORT(kDWarnInternal, "RAdd of non-DS Handle");
        return err;
    }
    ThMutexHolder lock(gRsrcRights);
    if (MgErr err = Writable())
        return err;
    // A handle may belong to only one file, since two would both dispose of it.
    ResEntry* entry = FindResourceOfHandle(handle) ? nullptr : m_map.Insert(type, id, nameOrNone);
    if (!entry)
        return kDuplicateResourceErr;
    try {
        entry->loaded = new JQResource(this, type, id, handle);
    } catch (...) {
        m_map.Remove(type, id);
        throw;
    }
    m_namesKnown = false;
    MarkChanged();
    return kNoErr;
} catch (...) {
    return GetExceptionInCatch(_fileName_, __LINE__).err();
}

MgErr JQResFile::RAddPtr(const void* data, int32_t size, _ResourceType type, int32_t id, OrNull<ConstPStr> nameOrNone)
{
    if (!data || size < 0)
        return kDuplicateResourceErr;
    UHandle copy = nullptr;
    if (MgErr err = DSCopyBlockToHandle(&copy, data, uint32_t(size)))
        return err;
    MgErr err = RAdd(copy, type, id, nameOrNone);
    if (err)
        DSDisposeHandle(copy);
    return err;
}

MgErr JQResFile::Replace(_ResourceType type, int32_t id, const void* data, uint32_t size)
{
    ThMutexHolder lock(gRsrcRights);
    if (MgErr err = Writable())
        return err;
    Resource* resource = nullptr;
    if (RGet(type, id, &resource))
        return kDuplicateResourceErr;
    UHandle handle = resource->GetSharedDSHandle();
    if (!handle || DSCopyBlockToHandle(&handle, data, size))
        return kDuplicateResourceErr;
    return resource->RChanged();
}

MgErr JQResFile::RReplacePtr(const void* data, int32_t size, _ResourceType type, int32_t id)
{
    return data && size >= 0 ? Replace(type, id, data, uint32_t(size)) : kDuplicateResourceErr;
}

MgErr JQResFile::RReplaceDSHandle(UHandle handle, _ResourceType type, int32_t id)
{
    return handle ? Replace(type, id, *handle, DSGetHandleSize(handle)) : kDuplicateResourceErr;
}

MgErr JQResFile::RRemove(Resource* resource)
{
    ThMutexHolder lock(gRsrcRights);
    int32_t id = 0;
    _ResourceType type = 0;
    if (!m_open)
        return kNotResourceFileErr;
    if (!resource || resource->RGetInfo(&id, &type, nullptr))
        return kResourceNotFoundErr;
    ResEntry* entry = m_map.Find(type, id);
    if (!entry || entry->loaded != resource)
        return kResourceNotFoundErr;
    if (MgErr err = Writable())
        return err;
    if (entry->attributes & kResProtected)
        return kResourceNotFoundErr;
    delete std::exchange(entry->loaded, nullptr);
    m_map.Remove(type, id);
    m_namesKnown = false;
    MarkChanged();
    return kNoErr;
}

MgErr JQResFile::RCount(_ResourceType type, int32_t* out)
{
    if (!out)
        return kArgErr;
    *out = 0;
    ThMutexHolder lock(gRsrcRights);
    if (!m_open)
        return kNotResourceFileErr;
    if (ResTypeList* list = m_map.FindType(type))
        *out = int32_t(list->entries.size());
    return kNoErr;
}

MgErr JQResFile::RCountTypes(int32_t* out)
{
    if (!out)
        return kArgErr;
    ThMutexHolder lock(gRsrcRights);
    *out = int32_t(m_map.types.size());
    return m_open ? kNoErr : kNotResourceFileErr;
}

MgErr JQResFile::RGetIndType(_ResourceType* out, int32_t number)
{
    if (!out)
        return kArgErr;
    *out = 0;
    ThMutexHolder lock(gRsrcRights);
    if (!m_open)
        return kNotResourceFileErr;
    if (number < 1 || size_t(number) > m_map.types.size())
        return kResourceNotFoundErr;
    *out = m_map.types[size_t(number) - 1].type;
    return kNoErr;
}

int32_t JQResFile::RUniqueID(_ResourceType type)
{
    ThMutexHolder lock(gRsrcRights);
    if (!m_open)
        return kNotResourceFileErr;
    if (m_map.types.empty())
        return 128;
    int32_t id = gUID;
    while (id <= kMaxUID && m_map.Find(type, id))
        id++;
    if (id > kMaxUID)
        return 0;
    gUID = std::max(gUID + 1, 128);
    return id;
}

MgErr JQResFile::RGetModDate(const PathRef&, uint32_t* date, OrNull<Bool32*> readOnly)
{
    if (!date) {
        DBG_REPORT(kDWarnInternal, "JQResFile::RGetModDate modDate is NULL");
        return kArgErr;
    }
    ThMutexHolder lock(gRsrcRights);
    return m_open ? m_store->GetModDate(date, readOnly) : kNotResourceFileErr;
}

MgErr JQResFile::RGetFileAttrs(ResAttribute* out)
{
    if (!out)
        return kArgErr;
    ThMutexHolder lock(gRsrcRights);
    *out = m_attributes;
    return m_open ? kNoErr : kNotResourceFileErr;
}

MgErr JQResFile::RSetFileAttrs(ResAttribute attributes)
{
    ThMutexHolder lock(gRsrcRights);
    if (MgErr err = Writable()) {
        DBG_REPORT(kDWarnInternal, "Tried to call RSetFileAttrs on a readonly file");
        return err;
    }
    m_attributes = attributes;
    return kNoErr;
}

MgErr JQResFile::RPreAllocFile(int32_t size)
{
    ThMutexHolder lock(gRsrcRights);
    if (MgErr err = Writable()) {
        DBG_REPORT(kDWarnInternal, "Tried to call RPreAllocFile on a readonly file");
        return err;
    }
    uint32_t end = m_store->Size();
    if (size < 0 || uint32_t(size) > UINT32_MAX - end)
        return kArgErr;
    static constexpr std::array<uint8_t, 16384> zeros{};
    for (uint32_t left = uint32_t(size), at = end; left > 0;) {
        uint32_t count = std::min(left, uint32_t(zeros.size()));
        if (MgErr err = m_store->Write(at, zeros.data(), count)) {
            (void)m_store->SetSize(end);
            return err;
        }
        at += count;
        left -= count;
    }
    return m_store->Flush();
}

MgErr JQResFile::RGetUHandleOwnership(UHandle* newHandle)
{
    if (!newHandle)
        return kArgErr;
    ThMutexHolder lock(gRsrcRights);
    *newHandle = m_store->TakeHandle();
    return *newHandle ? kNoErr : kFailureErr;
}

MgErr JQResFile::RGetMemFileHandle(UHandle* newHandle)
{
    if (!newHandle)
        return kArgErr;
    *newHandle = nullptr;
    ThMutexHolder lock(gRsrcRights);
    if (!m_open)
        return kNotResourceFileErr;
    if (!m_store->isMemory || m_store->isReadOnly)
        return MakeImage(newHandle);
    if (MgErr err = RUpdateFile())
        return err;
    return RGetUHandleOwnership(newHandle) ? MakeImage(newHandle) : kNoErr;
}

// -- Writing. The header of a file points at its contents. So new contents are first written to an unused
// part of the file, and then one write changes the header. This is done twice: first behind the old contents,
// and then at the start of the file, where the old contents were. If it is interrupted at any point, the file
// is complete, either old or new.

MgErr JQResFile::ReadBlock(const ResEntry& entry, std::vector<uint8_t>* block)
{
    uint32_t length = 0;
    const JQResource* resource = entry.loaded && entry.loaded->HoldsData() ? entry.loaded : nullptr;
    const uint8_t* loaded = resource ? resource->GetData() : nullptr;
    if (resource)
        length = uint32_t(resource->GetSize());
    else if (MgErr err = BlockAt(entry.dataOffset, &length))
        return err;
    block->assign(BlockSize(length), 0);
    std::memcpy(block->data(), &length, 4);
    if (!length)
        return kNoErr;
    if (loaded) {
        std::memcpy(block->data() + 4, loaded, length);
        return kNoErr;
    }
    return m_store->Read(m_map.base + m_map.header.dataOffset + entry.dataOffset + 4, block->data() + 4, length);
}

static std::vector<ResEntry*> Entries(ResFileMap& map)
{
    std::vector<ResEntry*> entries;
    for (ResTypeList& list : map.types)
        for (ResEntry& entry : list.entries)
            entries.push_back(&entry);
    // Unchanged blocks keep their order, so that as many as possible needn't be written again.
    std::ranges::stable_sort(entries, {}, [](const ResEntry* entry) {
        return std::pair(entry->unsaved, entry->unsaved ? 0 : entry->dataOffset);
    });
    return entries;
}

// Returns how many bytes at the start of the data are already as they must be.
uint32_t JQResFile::KeptInPlace()
{
    uint32_t kept = 0, length = 0;
    if (m_map.header.dataOffset != sizeof(RsrcHeader))
        return 0;
    for (ResEntry* entry : Entries(m_map)) {
        if (entry->unsaved || entry->dataOffset != kept || BlockAt(kept, &length))
            break;
        kept += BlockSize(length);
    }
    return std::min(kept, m_map.header.dataSize);
}

// Appends all blocks behind the kept bytes, and stores their new positions in the entries.
MgErr JQResFile::Append(std::vector<uint8_t>* dataInOut, uint32_t keptSize)
{
    const size_t before = dataInOut->size();
    std::vector<uint8_t> block;
    std::vector<std::pair<ResEntry*, uint32_t>> places;
    for (ResEntry* entry : Entries(m_map)) {
        if (!entry->unsaved && entry->dataOffset < keptSize)
            continue;
        if (MgErr err = ReadBlock(*entry, &block))
            return err;
        places.push_back({entry, keptSize + uint32_t(dataInOut->size() - before)});
        dataInOut->insert(dataInOut->end(), block.begin(), block.end());
    }
    for (auto [entry, place] : places)
        entry->dataOffset = place;
    return kNoErr;
}

// Returns the file's contents from `place` on: the blocks, and behind them the map.
std::vector<uint8_t> JQResFile::PlaceMap(uint32_t place, uint32_t dataSize)
{
    RsrcHeader& header = m_map.header;
    header.dataOffset = sizeof(RsrcHeader);
    header.mapOffset = place + dataSize;
    header.dataSize = header.mapOffset - header.dataOffset;
    std::vector<uint8_t> map = m_map.types.empty() ? std::vector<uint8_t>() : m_map.Flatten();
    header.mapSize = uint32_t(map.size());
    if (!map.empty())
        std::memcpy(map.data(), &header, sizeof(header));
    return map;
}

MgErr JQResFile::CopyImage(UHandle* out)
{
    std::vector<uint8_t> image(sizeof(RsrcHeader));
    if (MgErr err = Append(&image, 0))
        return err;
    std::vector<uint8_t> map = PlaceMap(uint32_t(sizeof(RsrcHeader)), uint32_t(image.size() - sizeof(RsrcHeader)));
    std::memcpy(image.data(), &m_map.header, sizeof(RsrcHeader));
    image.insert(image.end(), map.begin(), map.end());
    return DSCopyBlockToHandle(out, image.data(), uint32_t(image.size()));
}

MgErr JQResFile::MakeImage(UHandle* out)
{
    return CodeOf([&] {
        ResFileMap asItWas = m_map;
        const MgErr err = CodeOf([&] { return CopyImage(out); });
        m_map = std::move(asItWas);
        return err;
    });
}

// Writes the blocks at `place` and the map behind them, and then the header, which makes them valid.
MgErr JQResFile::WriteTail(uint32_t place, const std::vector<uint8_t>& data, ResFileMap* onDiskInOut)
{
    std::vector<uint8_t> map = PlaceMap(place, uint32_t(data.size()));
    ResFileMap written = m_map;  // copied before the first write: if memory ran out later, the file would be half written
    if (MgErr err = data.empty() ? kNoErr : m_store->Write(place, data.data(), uint32_t(data.size())))
        return err;
    if (MgErr err = map.empty() ? kNoErr : m_store->Write(m_map.header.mapOffset, map.data(), uint32_t(map.size())))
        return err;
    if (MgErr err = m_store->Flush())
        return err;
    if (MgErr err = m_store->Write(0, &m_map.header, sizeof(RsrcHeader)))
        return err;
    if (MgErr err = m_store->Flush())
        return err;
    *onDiskInOut = std::move(written);
    return kNoErr;
}

static void MoveEntries(ResFileMap& map, uint32_t from, uint32_t distance)
{
    for (ResTypeList& list : map.types)
        for (ResEntry& entry : list.entries)
            if (entry.dataOffset >= from)
                entry.dataOffset += distance;
}

MgErr JQResFile::WriteContents(ResFileMap* onDiskInOut)
{
    uint32_t kept = KeptInPlace(), end = m_store->Size();
    uint32_t place = uint32_t(sizeof(RsrcHeader)) + kept;
    std::vector<uint8_t> data;
    if (MgErr err = Append(&data, kept))
        return err;
    uint64_t needed = uint64_t(place) + data.size() + m_map.Flatten().size();
    if (needed > INT32_MAX)
        return kDiskFullErr;
    // A file in memory is overwritten in place, so allocate all the room first.
    if (m_store->isMemory && needed > end)
        if (MgErr err = m_store->SetSize(uint32_t(needed)))
            return err;
    if (end > place && !m_store->isMemory) {
        uint32_t aside = (std::max(end, uint32_t(needed)) + 3) & ~3u;
        MoveEntries(m_map, kept, aside - place);
        if (MgErr err = WriteTail(aside, data, onDiskInOut))
            return err;
        MoveEntries(m_map, kept, place - aside);
    }
    if (MgErr err = WriteTail(place, data, onDiskInOut))
        return err;
    return m_store->SetSize(m_map.header.mapOffset + m_map.header.mapSize);
}

MgErr JQResFile::RUpdateFile()
try {
    ThMutexHolder lock(gRsrcRights);
    if (!m_open)
        return kNotResourceFileErr;
    if (!(m_attributes & kResFileChanged))
        return kNoErr;
    ResFileMap onDisk = m_map;
    if (MgErr err = CodeOf([&] { return WriteContents(&onDisk); })) {
        m_map = std::move(onDisk);  // blocks that aren't loaded are read from their new positions
        return err;
    }
    for (ResTypeList& list : m_map.types)
        for (ResEntry& entry : list.entries)
            entry.unsaved = false;
    m_attributes &= ~kResFileChanged;
    return kNoErr;
} catch (...) {
    return GetExceptionInCatch(_fileName_, __LINE__).err();
}

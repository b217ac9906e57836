/*
 * Reads resources through a chain and hands them out as raw pointers, strings or paths;
 * RFReadWrite adds and creates through a file. A reader either opened its chain itself, and then
 * closes and deletes it, or works on one it does not own, which m_opened tells apart. Typed
 * getters build on GetResourcePtr or on the chain and turn a lack of data into an error code. A
 * refnum for older callers is published on first request and withdrawn by the reader's destructor.
 */
#include "files/resources/RFReader.h"
#include "core/DebugStream.h"
#include "files/paths/PathFlatten.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceRefnums.h"
#include "text/strings/LString.h"
#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

RFReader::~RFReader()
{
    // Withdraw the refnum while the chain still exists, since closing may delete it. A chain that
    // was not opened here stays open.
    if (m_refnum)
        UnpublishChain(m_refnum);
    if (m_opened)
        (void)Close();
}

RFReader* NewRFReader(int32_t resFile) { return new RFReader(resFile); }

MgErr RFReader::OpenFile(DiskPath path, ResOpenMode mode, OrNull<QuadChar*> type, OrNull<QuadChar*> creator)
{
    ResFile* file = nullptr;
    // The earlier file is closed before the new one is tried, so if opening fails the reader is
    // left without a chain. A chain it did not open is merely replaced on success.
    if (m_opened)
        (void)Close();
    if (MgErr err = ResFileFactory::ROpenFile(path, mode, &file, type, creator))
        return err;
    m_chain = file;
    m_opened = true;
    return kNoErr;
}

MgErr RFReader::Close()
{
    // Emptying m_chain first makes a second call return kNotFoundErr instead of closing twice.
    ResChain* chain = std::exchange(m_chain, nullptr);
    if (!chain)
        return kNotFoundErr;
    MgErr err = chain->RCloseFile();
    // An owned chain is deleted even if closing it failed; the error is still returned.
    if (std::exchange(m_opened, false))
        delete chain;
    return err;
}

ResChain* RFReader::GetChain() const
{
    if (!m_chain)
        DBG_REPORT(kDWarnInternal, "Uninitialized RFReader");
    return m_chain;
}

static MgErr Show(MgErr err, const Resource* resource, OrNull<const uint8_t**> data, OrNull<int32_t*> size)
{
    // On an error the outputs become null and 0 and the resource is not touched. The data pointer
    // is borrowed from the resource, so it must not be freed or used after that resource is
    // released.
    if (data)
        *data = err ? nullptr : resource->GetData();
    if (size)
        *size = err ? 0 : resource->GetSize();
    return err;
}

MgErr RFReader::GetResourcePtr(_ResourceType type, int32_t id, OrNull<const uint8_t**> data, OrNull<int32_t*> size) const
{
    Resource* resource = nullptr;
    return Show(m_chain ? m_chain->RGet(type, id, &resource) : kResourceNotFoundErr, resource, data, size);
}

MgErr RFReader::GetNamedResourcePtr(_ResourceType type, ConstPStr name, OrNull<const uint8_t**> data, OrNull<int32_t*> size) const
{
    Resource* resource = nullptr;
    return Show(m_chain ? m_chain->RGetNamed(type, name, &resource) : kResourceNotFoundErr, resource, data, size);
}

MgErr RFReader::GetString(int32_t id, PStr text) const
{
    const uint8_t* data = nullptr;
    int32_t size = 0;
    text[0] = 0;
    if (MgErr err = GetResourcePtr(MakeQuadChar("STR "), id, &data, &size))
        return err;
    // The length comes from the size of the resource, not from its first byte, which is skipped: 6
    // bytes give a length of 5, none give 0, and 300 are cut to 255. The caller's buffer needs
    // room for up to 256 bytes.
    text[0] = uint8_t(std::clamp(size - 1, 0, 255));
    std::memcpy(text + 1, data + 1, text[0]);
    return kNoErr;
}

MgErr RFReader::GetIndString(PStr text, int32_t id, int32_t number) const
{
    ConstPStr found = nullptr;
    text[0] = 0;
    if (MgErr err = m_chain ? m_chain->RGetIndStringPtr(&found, id, number, MakeQuadChar("STR#")) : kResourceNotFoundErr)
        return err;
    std::memcpy(text, found, 1 + found[0]);
    return kNoErr;
}

// Returns a text from a list: a 32-bit count, then for each text its length and its bytes, padded to a
// multiple of 4.
static const LStr* LStringAt(const uint8_t* data, uint32_t size, int32_t index)
{
    uint32_t count = 0, length = 0, at = 4;
    if (size < 4)
        return nullptr;
    std::memcpy(&count, data, 4);
    // Texts are counted from 1, so index 0 finds nothing. The loop stops when no whole length
    // field is left, whatever the count claims; this also keeps the subtraction below from
    // wrapping.
    for (uint32_t i = 1; i <= count && size >= 4 && at <= size - 4; i++) {
        std::memcpy(&length, data + at, 4);
        if (length > size - 4 - at)
            return nullptr;
        if (int32_t(i) == index)
            return reinterpret_cast<const LStr*>(data + at);
        // Adds the 4 bytes of the length field and the padded text: a length of 5 gives 12 & ~3 =
        // 12, which is 4 + 8.
        at += (length + 7) & ~3u;
    }
    return nullptr;
}

MgErr RFReader::GetIndLString(LStrHandle* text, int32_t id, int32_t number, _ResourceType type) const
{
    const uint8_t* data = nullptr;
    int32_t size = 0;
    if (!text)
        return kArgErr;
    if (MgErr err = GetResourcePtr(type, id, &data, &size))
        return err;
    const LStr* found = LStringAt(data, uint32_t(size), number);
    return found ? LStrFromPtr(text, found->cnt, found->str) : kResourceNotFoundErr;
}

MgErr RFReader::GetPath(_ResourceType type, int32_t id, Path* path) const
{
    const uint8_t* data = nullptr;
    int32_t size = 0;
    if (!path)
        return kArgErr;
    MgErr err = GetResourcePtr(type, id, &data, &size);
    // A result above the size means that the flattened path runs past the end of the resource.
    if (!err && FUnFlattenPathSized(data, path, uint32_t(size)) > uint32_t(size))
        err = kCorruptErr;
    // A failed lookup comes here too, with *path as the caller passed it, so it must be
    // initialized beforehand.
    if (err)
        FDestroyPath(path);
    return err;
}

int32_t RFReader::MapToObsoleteRsrcFile()
{
    // 0 stands for no refnum, so a call made without a chain returns 0 and a later one can still
    // publish.
    if (!m_refnum && m_chain)
        m_refnum = PublishChain(m_chain, nullptr);
    return m_refnum;
}

ResFile* RFReadWrite::GetResFile() const
{
    if (!m_file)
        DBG_REPORT(kDWarnInternal, "Uninitialized RFReadWrite");
    return m_file;
}

MgErr RFReadWrite::AddFromPtr(const void* data, int32_t size, _ResourceType type, int32_t id, OrNull<ConstPStr> nameOrNone)
{
    return m_file ? m_file->RAddPtr(data, size, type, id, nameOrNone) : kNotResourceFileErr;
}

MgErr RFReadWrite::Create(DiskPath path, bool replace, QuadChar creator, QuadChar type, int32_t permissions)
{
    // Only creates the file; this object is not attached to it.
    return ResFileFactory::RCreateFile(path, replace, creator, type, permissions);
}

int32_t RFReadWrite::MapToObsoleteRsrcFile()
{
    if (!m_refnum && m_file)
        m_refnum = PublishChain(m_file, m_file);
    return m_refnum;
}

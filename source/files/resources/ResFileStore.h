// The bytes behind a resource file: an open file, a handle, or an image that somebody else keeps.
#pragma once
#include "files/resources/ResFile.h"
#include <cstring>
#include <memory>

class ResFileStore {
public:
    virtual ~ResFileStore() = default;
    virtual uint32_t Size() = 0;
    virtual MgErr Read(uint32_t offset, void* to, uint32_t size) = 0;  // kNotResourceFileErr beyond the end
    virtual MgErr Write(uint32_t offset, const void* from, uint32_t size) = 0;  // extends the file where needed
    virtual MgErr SetSize(uint32_t size) = 0;
    virtual MgErr Flush() = 0;  // what was written before cannot be lost by what is written later
    virtual MgErr Close() = 0;
    virtual const uint8_t* Image() { return nullptr; }  // of all bytes, when it stays where it is
    virtual MgErr GetModDate(uint32_t* date, OrNull<Bool32*> readOnly) = 0;
    virtual UHandle TakeHandle() { return nullptr; }  // the caller's from now on, while the store goes on using it
    virtual void Abandon() {}  // leaves the file or handle to whoever gave it

    // Bytes that were read already; null: Read has to fetch some of them. They stay there until the next call of Read or Write.
    const uint8_t* AtHand(uint32_t offset, uint32_t size) const
    {
        offset -= m_aheadOffset;
        return offset <= m_aheadSize && size <= m_aheadSize - offset ? m_ahead + offset : nullptr;
    }
    MgErr Get(uint32_t offset, void* to, uint32_t size)  // as Read, without a call for what is there
    {
        const uint8_t* const data = AtHand(offset, size);
        return data ? std::memcpy(to, data, size), kNoErr : Read(offset, to, size);
    }

    bool isReadOnly = false;
    bool isMemory = false;

protected:
    const uint8_t* m_ahead = nullptr;
    uint32_t m_aheadOffset = 0, m_aheadSize = 0;
};

std::unique_ptr<ResFileStore> FileStore(File fileGivenAway, bool readOnly);
[[nodiscard]] MgErr OpenFileStore(ConstPath path, ResOpenMode mode, std::unique_ptr<ResFileStore>* store);
std::unique_ptr<ResFileStore> HandleStore(OrNull<UHandle> dataGivenAway, bool readOnly);  // null: grows from nothing
std::unique_ptr<ResFileStore> ImageStore(const uint8_t* dataToKeep, uint32_t size);

// The bytes of a resource file: in an open file, in a handle, or in an image that other code keeps in memory.
#pragma once
#include "files/resources/ResFile.h"
#include <cstring>
#include <memory>

class ResFileStore {
public:
    virtual ~ResFileStore() = default;
    virtual uint32_t Size() = 0;
    virtual MgErr Read(uint32_t offset, void* to, uint32_t size) = 0;  // returns kNotResourceFileErr beyond the end
    virtual MgErr Write(uint32_t offset, const void* from, uint32_t size) = 0;  // extends the file if necessary
    virtual MgErr SetSize(uint32_t size) = 0;
    virtual MgErr Flush() = 0;  // makes earlier writes safe before later ones begin
    virtual MgErr Close() = 0;
    virtual const uint8_t* Image() { return nullptr; }  // all bytes, if they have a fixed place in memory; else null
    virtual MgErr GetModDate(uint32_t* date, OrNull<Bool32*> readOnly) = 0;
    virtual UHandle TakeHandle() { return nullptr; }  // gives the handle to the caller, but the store continues to use it
    virtual void Abandon() {}  // returns the file or handle to the code that provided it

    // Returns bytes that were read ahead, or null if Read must fetch some of them. They are valid until the next
    // call of Read or Write.
    const uint8_t* AtHand(uint32_t offset, uint32_t size) const
    {
        offset -= m_aheadOffset;
        return offset <= m_aheadSize && size <= m_aheadSize - offset ? m_ahead + offset : nullptr;
    }
    MgErr Get(uint32_t offset, void* to, uint32_t size)  // like Read, but faster for bytes that were read ahead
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
std::unique_ptr<ResFileStore> HandleStore(OrNull<UHandle> dataGivenAway, bool readOnly);  // null starts with an empty handle
std::unique_ptr<ResFileStore> ImageStore(const uint8_t* dataToKeep, uint32_t size);

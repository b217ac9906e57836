// The format in which values are sent to the data exchange and to network streams. Unlike the flattened form it is
// little-endian and describes the type of each value:
//
//   length of the whole (4 bytes) · types · data
//
// A type consists of a number for its kind and the details of that kind: the dimensions and element of an array, or
// the fields of a cluster. The data of all parts come after all types. Each length includes itself. Strings and
// arrays are padded to an even size.
#pragma once
#include "core/Flags.h"
#include "core/IUnknown.h"
#include "platform/OutsideApi.h"
#include "types/core/CFQLStr.h"
#include "types/core/variants/JqVariant.h"

// The destination of the bytes. Outside components implement and call this interface, so the order of its functions
// must not change.
class IFQBlob : public IUnknown {
public:
    virtual const void* GetReadPtr() const = 0;
    virtual int32_t GetSize() const = 0;
    virtual void* GetWritePtr() = 0;
    virtual int32_t SetSize(int32_t size, bool shrink) = 0;  // returns a result code; new bytes are undefined

protected:
    ~IFQBlob() = default;
};

// Base class for blobs without a reference count. Their owner determines how long they live.
class UncountedBlob : public IFQBlob {
public:
    int32_t QueryInterface(const _GUID& id, void** object) override { return kFailedResult; }
    uint32_t AddRef() override { return 0; }
    uint32_t Release() override { return 0; }
};

// Stores the bytes in a string that belongs to the blob.
class CFQLBlob final : public UncountedBlob {
public:
    explicit CFQLBlob(OrNull<LStrHandle> text) : m_text(text) {}  // copies the text
    const void* GetReadPtr() const override { return m_text.GetReadPtr(); }
    int32_t GetSize() const override { return m_text.GetSize(); }
    void* GetWritePtr() override { return m_text.GetWritePtr(); }
    int32_t SetSize(int32_t size, bool shrink) override { return m_text.SetSize(size, shrink); }

private:
    CFQLStr m_text;
};

// Stores the bytes in a block from the memory manager. The code that takes the block must dispose of it. A block
// passed to the constructor can't be resized.
class CFQLBlobNoDispose final : public UncountedBlob {
public:
    CFQLBlobNoDispose() = default;
    CFQLBlobNoDispose(void* blockToKeep, int32_t size) : m_block(blockToKeep), m_size(size), m_isForeign(true) {}
    const void* GetReadPtr() const override { return m_block; }
    int32_t GetSize() const override { return m_size; }
    void* GetWritePtr() override { return m_block; }
    int32_t SetSize(int32_t size, bool shrink) override;

private:
    void* m_block = nullptr;
    int32_t m_size = 0;
    bool m_isForeign = false;
};

// Flattens images, whose format only the vision component knows. If gVisionHelper is null, images can't be sent.
class IVisionHelper {
public:
    virtual const TDR& GetImageTD() = 0;
    virtual MgErr FlattenImage(const void* datum, std::string* bytes) = 0;
    virtual MgErr UnFlattenImage(const void* bytes, int32_t size, void* datum) = 0;

protected:
    ~IVisionHelper() = default;
};
inline constinit IVisionHelper* gVisionHelper = nullptr;
inline void SetVisionHelper(OrNull<IVisionHelper*> helperToKeep) { gVisionHelper = helperToKeep; }

enum FlexParts : int32_t {
    kFlexType = 0x1,
    kFlexData = 0x2,
    kFlexStream = 0x4,  // for network streams: variants are marked as such wherever they occur
};
FLAGS(FlexParts)
// Writes the type, the data or both, as `parts` says. Returns kArgErr if `parts` has neither, kFailureErr if a value
// can't be sent, or the error of the blob.
[[nodiscard]] MgErr JqVariantFlattenHelper(IFQBlob* blob, const TDR& type, OrNull<const void*> data, FlexParts parts);

enum FlexReading : int32_t {
    kFlexReadAll = 0,
    kFlexKeepNested = 0x1,      // a variant inside a variant remains a variant
    kFlexNoAttributes = 0x2,
};
FLAGS(FlexReading)
// A flattened value. The data may be stored apart from the type.
struct FlexPacket {
    const uint8_t* bytes;
    int32_t size;
    // Data without the length in front. Null if the data follow the type.
    const uint8_t* data = nullptr;
    int32_t dataSize = 0;
};
// Reads the type, the data or both; the other pointer is null. If *dataInOut is null, it becomes a new block that
// belongs to the caller; otherwise it must point to a cleared datum of the packet's type. Attributes are stored in
// `owner`, unless that is null.
// Returns kArgErr, kMemErr, or kFailureErr if the packet is damaged or has an unknown kind of value. After an error
// nothing has changed.
[[nodiscard]] MgErr UnFlattenFromKQFlexData(OrNull<TDR*> type, OrNull<void**> dataInOut, const FlexPacket& packet, FlexReading options,
                                            OrNull<JqVariant*> owner);

// These call JqVariant::GetFlexDataStr and SetFlexDataStr.
extern "C" {
OUTSIDE_API MgErr JqVarToHYXFlex(const JqVariant* variant, void** block, OrNull<int32_t*> size);  // the caller disposes of the block
OUTSIDE_API MgErr FlattenToKQFlexDataDLL(JqVariant** filledSlot, LStrHandle* text);
OUTSIDE_API MgErr HYXFlexToJqVar(const uint8_t* bytes, uint32_t size, JqVariant** slot);
}

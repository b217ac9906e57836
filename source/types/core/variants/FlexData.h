// The form in which values travel to the data exchange and to network streams. Unlike the flattened form it is
// little-endian, and says of every value what kind it is:
//
//   length of the whole (4 bytes) · types · data
//
// A type is a number for the kind, and what the kind needs: an array its dimensions and its element, a cluster its fields.
// The data of all parts follow all types. Every length counts itself. Texts and arrays are padded to an even size.
#pragma once
#include "core/Flags.h"
#include "core/IUnknown.h"
#include "platform/OutsideApi.h"
#include "types/core/CFQLStr.h"
#include "types/core/variants/JqVariant.h"

// Where the bytes go. Outside components make and use these, so the order stands.
class IFQBlob : public IUnknown {
public:
    virtual const void* GetReadPtr() const = 0;
    virtual int32_t GetSize() const = 0;
    virtual void* GetWritePtr() = 0;
    virtual int32_t SetSize(int32_t size, bool shrink) = 0;  // a result code; new bytes are undefined

protected:
    ~IFQBlob() = default;
};

// Neither kind is counted: it lives as long as its owner says.
class UncountedBlob : public IFQBlob {
public:
    int32_t QueryInterface(const _GUID& id, void** object) override { return kFailedResult; }
    uint32_t AddRef() override { return 0; }
    uint32_t Release() override { return 0; }
};

// Over a string of its own.
class CFQLBlob final : public UncountedBlob {
public:
    explicit CFQLBlob(OrNull<LStrHandle> text) : m_text(text) {}  // a copy
    const void* GetReadPtr() const override { return m_text.GetReadPtr(); }
    int32_t GetSize() const override { return m_text.GetSize(); }
    void* GetWritePtr() override { return m_text.GetWritePtr(); }
    int32_t SetSize(int32_t size, bool shrink) override { return m_text.SetSize(size, shrink); }

private:
    CFQLStr m_text;
};

// Over a block from the memory manager, which whoever takes it disposes of. A block of somebody else's keeps its size.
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

// Images have a form that only the component for them knows. Null: there is none, and no image can travel.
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
    kFlexStream = 0x4,  // for network streams: variants say what they are, wherever they stand
};
FLAGS(FlexParts)
// kArgErr: neither type nor data is asked for; kFailureErr: there is a value that cannot travel; or what the blob answers.
[[nodiscard]] MgErr JqVariantFlattenHelper(IFQBlob* blob, const TDR& type, OrNull<const void*> data, FlexParts parts);  // type, data or both

enum FlexReading : int32_t {
    kFlexReadAll = 0,
    kFlexKeepNested = 0x1,      // a variant in a variant stays one
    kFlexNoAttributes = 0x2,
};
FLAGS(FlexReading)
// One value of the packet's type. *data null: a new block for the caller, else a datum of that type, cleared; data null:
// only the type. The data may lie apart from the type. Attributes go to the owner, if there is one. After a failure
// nothing has changed. kArgErr, kMemErr; kFailureErr: broken, or a kind that nobody knows.
struct FlexPacket {
    const uint8_t* bytes;
    int32_t size;
    const uint8_t* data = nullptr;  // null: behind the type. Without the length in front
    int32_t dataSize = 0;
};
[[nodiscard]] MgErr UnFlattenFromKQFlexData(OrNull<TDR*> type, OrNull<void**> dataInOut, const FlexPacket& packet, FlexReading options,
                                            OrNull<JqVariant*> owner);  // type, dataInOut or both

// As JqVariant::GetFlexDataStr and SetFlexDataStr.
extern "C" {
OUTSIDE_API MgErr JqVarToHYXFlex(const JqVariant* variant, void** block, OrNull<int32_t*> size);  // for the caller to dispose
OUTSIDE_API MgErr FlattenToKQFlexDataDLL(JqVariant** filledSlot, LStrHandle* text);
OUTSIDE_API MgErr HYXFlexToJqVar(const uint8_t* bytes, uint32_t size, JqVariant** slot);
}

// Writes typed data and descriptors to a stream of flattened data.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "text/streams/BinDataWriter.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/core/descriptors/TDR.h"
#include <optional>

struct DSHeader;

// Keeps the first error, as its base class does.
class JQDataWriter : public BinDataWriter {
public:
    // `version` is the data version to write.
    JQDataWriter(OrNull<OutputBuf*> buffer, uint32_t version, const Endianizer* endianizer);
    // The caller's record must outlive the writer, which removes collected indices from it.
    JQDataWriter(JQDataOptions* dataOptions, OrNull<OutputBuf*> buffer, const Endianizer* endianizer);
    ~JQDataWriter() override;
    JQDataWriter(const JQDataWriter&) = delete;
    JQDataWriter& operator=(const JQDataWriter&) = delete;

    uint32_t GetVersion() const { return m_dataOptions->version; }
    JQDataOptions* GetDataOptions() const { return m_dataOptions; }

    // Overridden by the writer that moves the data of a running unit to another unit.
    virtual DSHeader* GetDsp() const { return nullptr; }
    virtual int32_t GetMode() const { return 0; }
    virtual bool IsRTDataWriter() const { return false; }

    // Each returns the number of bytes written, 0 after an error. They set kArgErr if data are nested more deeply
    // than a reader accepts.
    uint32_t WriteBool(uint8_t value) override;
    uint32_t WriteTD(const TDR& type);
    uint32_t WriteData(const TDR& typeOrNone, OrNull<const void*> datum, int32_t count);
    void WriteZeros(uint32_t size);

private:
    // Caches the last type written: thousands of variants in a row often hold the same type, or none.
    struct WrittenType {
        TDR type;
        uint32_t version;
        AutoDSHandle<UHandle> flat;
    };

    std::optional<JQDataOptions> m_ownOptions;
    JQDataOptions* m_dataOptions;
    int32_t m_nesting = 0;
    std::optional<WrittenType> m_lastType;  // unused if types are written as indices
};

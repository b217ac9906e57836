// Writes typed data and descriptors to a stream of flattened data.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "text/streams/BinDataWriter.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/core/descriptors/TDR.h"
#include <optional>

struct DSHeader;

// Keeps the first error, as its base does.
class JQDataWriter : public BinDataWriter {
public:
    // The version is the one to write for.
    JQDataWriter(OrNull<OutputBuf*> buffer, uint32_t version, const Endianizer* endianizer);
    // The caller's record has to outlive the writer, which takes collected indices out of it.
    JQDataWriter(JQDataOptions* dataOptions, OrNull<OutputBuf*> buffer, const Endianizer* endianizer);
    ~JQDataWriter() override;
    JQDataWriter(const JQDataWriter&) = delete;
    JQDataWriter& operator=(const JQDataWriter&) = delete;

    uint32_t GetVersion() const { return m_dataOptions->version; }
    JQDataOptions* GetDataOptions() const { return m_dataOptions; }

    // Of the writer that moves a running unit's data to another one.
    virtual DSHeader* GetDsp() const { return nullptr; }
    virtual int32_t GetMode() const { return 0; }
    virtual bool IsRTDataWriter() const { return false; }

    // Each returns the bytes written, 0 after an error. kArgErr: data nest so deeply that no reader would take them.
    uint32_t WriteBool(uint8_t value) override;
    uint32_t WriteTD(const TDR& type);
    uint32_t WriteData(const TDR& typeOrNone, OrNull<const void*> datum, int32_t count);
    void WriteZeros(uint32_t size);

private:
    // Thousands of variants in a row hold the same type, often none.
    struct WrittenType {
        TDR type;
        uint32_t version;
        AutoDSHandle<UHandle> flat;
    };

    std::optional<JQDataOptions> m_ownOptions;
    JQDataOptions* m_dataOptions;
    int32_t m_nesting = 0;
    std::optional<WrittenType> m_lastType;  // unless types travel as indices
};

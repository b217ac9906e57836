// Reads typed data and descriptors from a stream of flattened data.
#pragma once
#include "text/streams/BinDataReader.h"
#include "types/core/variants/DataDepth.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/core/descriptors/TDR.h"
#include <optional>

// Keeps the first error, as its base does. What may hold more of its own kind, such as a variant, reads that
// through ReadData: data that nest too deeply are an error there.
class JQDataReader : public BinDataReader {
public:
    // The version is that of the data. Options are for the readers of the kinds.
    // options: For the readers of the kinds, added up: kReadAnySize (TDArray.h) and kLoadedClassesOnly (FlatClassData.h).
    JQDataReader(InputBuf* buffer, uint32_t version, OrNull<const JQContext*> context, const Endianizer* endianizer, int32_t options);
    // The caller's record has to outlive the reader, which also changes it: temporary versions and collected
    // indices go there.
    JQDataReader(JQDataOptions* dataOptions, InputBuf* buffer, const Endianizer* endianizer, int32_t options);
    JQDataReader(const JQDataReader&) = delete;
    JQDataReader& operator=(const JQDataReader&) = delete;

    uint32_t GetVersion() const { return m_dataOptions->version; }
    const JQContext* GetContext() const { return m_dataOptions->context; }
    int32_t GetOptions() const { return m_options; }
    JQDataOptions* GetDataOptions() const { return m_dataOptions; }

    uint8_t ReadBool() override;      // not 0: true
    int32_t ReadVariableSizeField();  // a size or an index, in 2 or 4 bytes
    TDR ReadTD();                     // checked in; null after an error, too
    // Reads count data of the type and returns the bytes that they took. Without a datum they are passed over.
    int32_t ReadData(const TDR& typeOrNone, OrNull<void*> datum, int32_t count);
    // For whoever makes room for data before they are read. False: too much for this input.
    [[nodiscard]] bool TakeRoom(double bytes);
    // For so many data of the type, and what passOverRest reads behind them. False, with an error: they aren't there.
    [[nodiscard]] bool TakeRoomFor(const TDImp& type, int32_t count, OrNull<void (*)(JQDataReader* reader)> passOverRest = nullptr);
    void ShareRoom(OrNull<RoomForData*> room) { m_room = room; }  // with others who read the same input; it has to outlive the reader

protected:
    explicit JQDataReader(JQDataReader* outer);  // reads on where the other one stands

private:
    friend class JQDataReaderNesting;
    TDR ReadOldTD();
    TDR ReadTDByIndex();
    bool MustLookAhead(double room, bool holdsBoundedData);

    int32_t m_options;
    int32_t m_nesting = 0;
    uint32_t m_knownTo = 0;  // what lies before has been read over: it is there
    RoomForData* m_room = nullptr;
    std::optional<RoomForData> m_ownRoom;
    std::optional<JQDataOptions> m_ownOptions;
    JQDataOptions* m_dataOptions;
};

// For what may hold more of its own kind: one level deeper until the end of the scope. Too many levels are an error.
class JQDataReaderNesting {
public:
    explicit JQDataReaderNesting(JQDataReader* reader, int32_t levels = 1);
    ~JQDataReaderNesting() { m_reader->m_nesting -= m_levels; }
    JQDataReaderNesting(const JQDataReaderNesting&) = delete;
    JQDataReaderNesting& operator=(const JQDataReaderNesting&) = delete;

private:
    JQDataReader* m_reader;
    const int32_t m_levels;
};

// Reads with another version until the end of the scope.
class JQDataReaderVersionScope {
public:
    JQDataReaderVersionScope(JQDataReader* reader, uint32_t version)
        : m_options(reader->GetDataOptions()), m_saved(std::exchange(m_options->version, version))
    {
    }
    ~JQDataReaderVersionScope() { m_options->version = m_saved; }
    JQDataReaderVersionScope(const JQDataReaderVersionScope&) = delete;
    JQDataReaderVersionScope& operator=(const JQDataReaderVersionScope&) = delete;

private:
    JQDataOptions* m_options;
    uint32_t m_saved;
};

// Reads typed data and descriptors from a stream of flattened data.
#pragma once
#include "text/streams/BinDataReader.h"
#include "types/core/variants/DataDepth.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/core/descriptors/TDR.h"
#include <optional>

// Keeps the first error, as its base class does. Kinds whose data can contain more of the same kind, such as
// variants, read those through ReadData, which reports data nested too deeply as an error.
class JQDataReader : public BinDataReader {
public:
    // `version` is the version of the data. `options` are for the readers of the kinds: kReadAnySize (TDArray.h) and
    // kLoadedClassesOnly (FlatClassData.h), added up.
    JQDataReader(InputBuf* buffer, uint32_t version, OrNull<const JQContext*> context, const Endianizer* endianizer, int32_t options);
    // The caller's record must outlive the reader. The reader changes it: it stores temporary versions and the
    // collected indices there.
    JQDataReader(JQDataOptions* dataOptions, InputBuf* buffer, const Endianizer* endianizer, int32_t options);
    JQDataReader(const JQDataReader&) = delete;
    JQDataReader& operator=(const JQDataReader&) = delete;

    uint32_t GetVersion() const { return m_dataOptions->version; }
    const JQContext* GetContext() const { return m_dataOptions->context; }
    int32_t GetOptions() const { return m_options; }
    JQDataOptions* GetDataOptions() const { return m_dataOptions; }

    uint8_t ReadBool() override;      // any value but 0 is true
    int32_t ReadVariableSizeField();  // reads a size or an index, which takes 2 or 4 bytes
    TDR ReadTD();                     // returns a checked-in descriptor, or null after an error
    // Reads `count` data of the type and returns the number of bytes that they took. Without a datum the bytes are
    // skipped.
    int32_t ReadData(const TDR& typeOrNone, OrNull<void*> datum, int32_t count);
    // Call before allocating memory for data that are still to be read. Returns false if this input may not take that
    // much.
    [[nodiscard]] bool TakeRoom(double bytes);
    // Takes room for `count` data of the type. If they need much memory, first checks that the input really has them,
    // and what `passOverRest` reads after them. Returns false and sets an error if it doesn't.
    [[nodiscard]] bool TakeRoomFor(const TDImp& type, int32_t count, OrNull<void (*)(JQDataReader* reader)> passOverRest = nullptr);
    // Shares the limit on memory with other readers of the same input. `room` must outlive the reader.
    void ShareRoom(OrNull<RoomForData*> room) { m_room = room; }

protected:
    explicit JQDataReader(JQDataReader* outer);  // continues at the outer reader's position, one level deeper

private:
    friend class JQDataReaderNesting;
    TDR ReadOldTD();
    TDR ReadTDByIndex();
    bool MustLookAhead(double room, bool holdsBoundedData);

    int32_t m_options;
    int32_t m_nesting = 0;
    uint32_t m_knownTo = 0;  // input before this position was looked through in advance, so it is complete
    RoomForData* m_room = nullptr;
    std::optional<RoomForData> m_ownRoom;
    std::optional<JQDataOptions> m_ownOptions;
    JQDataOptions* m_dataOptions;
};

// For data that may contain more of their own kind: counts one level more until the end of the scope. Too many levels
// are an error.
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

// Switches the reader to another data version until the end of the scope.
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

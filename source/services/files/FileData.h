// Typed data that are read from files, in their flattened form.
#pragma once
#include "files/manager/FilePlaces.h"
#include "services/files/FileRefnums.h"
#include "text/streams/Endianizer.h"
#include "types/core/descriptors/ReleaseData.h"
#include "types/core/variants/JQDataOptions.h"

struct DataFormat {
    uint32_t version;
    const JQContext* context;  // of who reads; null: none
    const Endianizer* order;

    // Whether numbers, and booleans among them, lie in the file as they do in memory.
    bool IsAsInMemory() const { return !order->IsSwapping() && version > kLastBooleanU16Version; }
};

// One datum at the file's position, for who has the stream's lock. After an error it is empty.
[[nodiscard]] MgErr ReadFileDatum(File file, const TDR& type, OrNull<void*> datum, const DataFormat& format);

// Where a program reads. What it had no memory for is there for its next call.
class ReadingPlace {
public:
    explicit ReadingPlace(const UsedFile& file) : m_file(file), m_record(file->currentRecord), m_isKnown(!FMTell64(file->file, &m_at)) {}
    ~ReadingPlace()
    {
        if (!m_isOver)
            GoBack();
    }
    ReadingPlace(const ReadingPlace&) = delete;

    MgErr Leave(MgErr err)  // with what the reading gave
    {
        m_isOver = true;
        if (err == kMemErr || err == kNoMemoryForDataErr)
            GoBack();
        return err;
    }

private:
    void GoBack() const
    {
        m_file->currentRecord = m_record;
        if (m_isKnown)
            (void)SeekPlace(m_file->file, m_at);  // else it was read in vain
    }

    const UsedFile& m_file;
    const uint32_t m_record;
    int64_t m_at = 0;
    const bool m_isKnown;
    bool m_isOver = false;
};

// An array has as many elements as the sizes of its dimensions say; -1 in a single dimension: all that there are. kEndOfFileErr:
// there were fewer: the array has those, in whole rows, and counts tells its sizes. A datalog has its records for elements.
struct ArrayToRead {
    const UsedFile& file;
    TDR type;  // of the array
    int32_t* counts;  // one for each dimension; -1 in a single one: all
    uint32_t dimensions;
    UHandle* array;
    bool ofRecords;
};
[[nodiscard]] MgErr ReadBinaryArray(const ArrayToRead& to, const DataFormat& format);

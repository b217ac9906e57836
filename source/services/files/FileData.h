// Reads typed data from files, where they are stored in flattened form.
#pragma once
#include "files/manager/FilePlaces.h"
#include "services/files/FileRefnums.h"
#include "text/streams/Endianizer.h"
#include "types/core/descriptors/ReleaseData.h"
#include "types/core/variants/JQDataOptions.h"

struct DataFormat {
    uint32_t version;
    const JQContext* context;  // the reader's context; may be null
    const Endianizer* order;

    // Whether numbers and booleans are stored in the file as they are in memory.
    bool IsAsInMemory() const { return !order->IsSwapping() && version > kLastBooleanU16Version; }
};

// Reads one datum at the file's position. Call with the stream's lock held. After an error the datum is empty.
[[nodiscard]] MgErr ReadFileDatum(File file, const TDR& type, OrNull<void*> datum, const DataFormat& format);

// Remembers a program's reading position. If there is no memory for the data, the position is restored, so that the next
// call can read them again.
class ReadingPlace {
public:
    explicit ReadingPlace(const UsedFile& file) : m_file(file), m_record(file->currentRecord), m_isKnown(!FMTell64(file->file, &m_at)) {}
    ~ReadingPlace()
    {
        if (!m_isOver)
            GoBack();
    }
    ReadingPlace(const ReadingPlace&) = delete;

    MgErr Leave(MgErr err)  // call with the result of the read, which this returns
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
            (void)SeekPlace(m_file->file, m_at);  // if this fails, the data are lost to the next call
    }

    const UsedFile& m_file;
    const uint32_t m_record;
    int64_t m_at = 0;
    const bool m_isKnown;
    bool m_isOver = false;
};

// Reads an array whose dimensions have the sizes in `counts`. A size of -1, allowed only for a single dimension, reads
// everything that is left. Returns kEndOfFileErr if the file has fewer elements; the array then holds those that fill whole
// rows, and `counts` their number. The elements of a datalog are its records.
struct ArrayToRead {
    const UsedFile& file;
    TDR type;  // of the array
    int32_t* counts;  // one for each dimension, or -1
    uint32_t dimensions;
    UHandle* array;
    bool ofRecords;
};
[[nodiscard]] MgErr ReadBinaryArray(const ArrayToRead& to, const DataFormat& format);

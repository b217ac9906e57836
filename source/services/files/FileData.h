// Typed data that are read from files, in their flattened form.
#pragma once
#include "services/files/FileRefnums.h"
#include "text/streams/Endianizer.h"
#include "types/core/variants/JQDataOptions.h"

struct DataFormat {
    uint32_t version;
    const JQContext* context;
    const Endianizer* order;

    // Whether numbers, and booleans among them, lie in the file as they do in memory.
    bool IsAsInMemory() const { return !order->IsSwapping() && version > kLastBooleanU16Version; }
};

// One datum at the file's position, for who has the stream's lock. After an error it holds nothing.
[[nodiscard]] MgErr ReadFileDatum(File file, const TDR& type, void* datum, const DataFormat& format);
void EmptyDatum(const TDR& type, void* datum);

// An array has as many elements as the sizes of its dimensions say; -1 in a single dimension: all that there are. kEndOfFileErr:
// there were fewer: the array has those, in whole rows, and counts tells its sizes. A datalog has its records for elements.
struct ArrayToRead {
    const UsedFile& file;
    TDR type;  // of the array
    int32_t* counts;
    uint32_t dimensions;
    UHandle* array;
    bool ofRecords;
};
[[nodiscard]] MgErr ReadBinaryArray(const ArrayToRead& to, const DataFormat& format);

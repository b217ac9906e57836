// Data together with their type, for code that learns the type only when it runs.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDR.h"

class ATime128;

// A datum of any type. It belongs to the code that created it.
class JQDataPtr {
public:
    JQDataPtr() = default;
    JQDataPtr(const TDR& type, OrNull<void*> data) : m_type(type), m_data(data) {}

    const TDR& GetTD() const { return m_type; }
    void* GetData() const { return m_data; }
    // Returns the number of elements of an array or fields of a cluster, and 1 for any other type.
    int32_t NumElts() const;

    // Read and write numbers, converted as needed. A timestamp counts as its number of seconds.
    double GetDatumAsDouble() const;
    void GetDatumAsTimestamp(ATime128* time) const;
    void SetDatumFromDouble(double value) const;
    void SetDatumFromTimestamp(const ATime128& time) const;
    void ConvertNumTo(const TDR& numericType, void* datum) const;
    void ConvertNumFrom(const TDR& numericType, const void* datum) const;
    [[nodiscard]] MgErr CopyConvertFrom(const JQDataPtr& source, ConvertFlags flags) const;

    int32_t Deflate() const;  // releases what the datum holds and returns the number of bytes released

protected:
    TDR m_type;
    void* m_data = nullptr;
};

// An element of an array, which can be advanced to the elements after it.
class DataEltPtr : public JQDataPtr {
public:
    DataEltPtr(const TDR& type, OrNull<void*> data) : JQDataPtr(type, data), m_stride(type.DataSize()) {}
    DataEltPtr& operator+=(int32_t elements);
    DataEltPtr& operator++() { return *this += 1; }
    friend bool operator==(const DataEltPtr& a, const DataEltPtr& b) { return a.m_data == b.m_data; }

private:
    int32_t m_stride;
};

// An array, given by the address of its handle. The handle may be null.
class DataPtr : public JQDataPtr {
public:
    DataPtr(UHandle* array, const TDR& arrayType);

    // Sets the total number of elements. New ones have their default value.
    [[nodiscard]] MgErr ResizeArray(int32_t count);
    [[nodiscard]] MgErr SetNumElts(int32_t count);   // call only for arrays with one dimension

    // Return null if there are no data.
    DataEltPtr Begin() const;
    DataEltPtr End() const;

    // Copy the elements to and from plain numbers of a type code. GetElements stores the number of elements in *count
    // and fills the rest of the buffer with zeros. Without a buffer it stores only the count.
    void GetElements(NumberTypeCode typeCode, OrNull<void*> numbers, int32_t capacity, int32_t* count) const;
    [[nodiscard]] MgErr SetElements(NumberTypeCode typeCode, const void* numbers, int32_t count);

private:
    UHandle& Array() const { return *static_cast<UHandle*>(m_data); }
};

// A datum with memory of its own. It starts with the default value of its type.
class OwnedDatum : public JQDataPtr {
public:
    explicit OwnedDatum(const TDR& type);
    ~OwnedDatum() { Dispose(); }
    OwnedDatum(const OwnedDatum&) = delete;
    OwnedDatum& operator=(const OwnedDatum&) = delete;
    void Dispose();
};

// A one-dimensional array of numbers, with memory of its own.
class OwnedArrayDataPtr : public DataPtr {
public:
    explicit OwnedArrayDataPtr(NumberTypeCode typeCode);
    ~OwnedArrayDataPtr() { Deflate(); }
    OwnedArrayDataPtr(const OwnedArrayDataPtr&) = delete;
    OwnedArrayDataPtr& operator=(const OwnedArrayDataPtr&) = delete;

private:
    UHandle m_array = nullptr;
};

// A position among the elements of an array or the fields of a cluster. A datum of any other type is a single
// position.
class DataNodeIter : public JQDataPtr {
public:
    explicit DataNodeIter(const JQDataPtr& container);
    DataNodeIter Advance(int32_t count) const;

private:
    bool m_inArray = false;
    JQDataPtr m_cluster;  // null outside clusters
    int32_t m_index = 0;
};

CPP_API JQDataPtr GetElementDatum(const JQDataPtr& container, int32_t index);
// Returns null if the datum is not a cluster.
CPP_API DataNodeIter GetClusterFieldsBegin(const JQDataPtr& cluster);

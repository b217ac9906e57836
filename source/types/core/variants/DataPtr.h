// Data together with their type, for code that learns the type only when it runs.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDR.h"

class ATime128;

// A datum of any type. Whoever made it keeps it.
class JQDataPtr {
public:
    JQDataPtr() = default;
    JQDataPtr(const TDR& type, OrNull<void*> data) : m_type(type), m_data(data) {}

    const TDR& GetTD() const { return m_type; }
    void* GetData() const { return m_data; }
    int32_t NumElts() const;  // elements of an array or fields of a cluster; of any other type 1

    // Numbers, converted as far as needed. A time stamp counts as its seconds.
    double GetDatumAsDouble() const;
    void GetDatumAsTimestamp(ATime128* time) const;
    void SetDatumFromDouble(double value) const;
    void SetDatumFromTimestamp(const ATime128& time) const;
    void ConvertNumTo(const TDR& numericType, void* datum) const;
    void ConvertNumFrom(const TDR& numericType, const void* datum) const;
    [[nodiscard]] MgErr CopyConvertFrom(const JQDataPtr& source, ConvertFlags flags) const;

    int32_t Deflate() const;  // releases what the datum holds, and returns how many bytes

protected:
    TDR m_type;
    void* m_data = nullptr;
};

// An element of an array, and the way to those after it.
class DataEltPtr : public JQDataPtr {
public:
    DataEltPtr(const TDR& type, OrNull<void*> data) : JQDataPtr(type, data), m_stride(type.DataSize()) {}
    DataEltPtr& operator+=(int32_t elements);
    DataEltPtr& operator++() { return *this += 1; }
    friend bool operator==(const DataEltPtr& a, const DataEltPtr& b) { return a.m_data == b.m_data; }

private:
    int32_t m_stride;
};

// An array, by the address of its handle, which may be null.
class DataPtr : public JQDataPtr {
public:
    DataPtr(UHandle* array, const TDR& arrayType);

    [[nodiscard]] MgErr ResizeArray(int32_t count);  // all elements; new ones have their default value
    [[nodiscard]] MgErr SetNumElts(int32_t count);   // of an array with one dimension

    // Null without data.
    DataEltPtr Begin() const;
    DataEltPtr End() const;

    // Between the elements and plain numbers of a type code. Without a buffer only the count is stored; what is
    // left of the buffer is zeroed.
    void GetElements(NumberTypeCode typeCode, OrNull<void*> numbers, int32_t capacity, int32_t* count) const;
    [[nodiscard]] MgErr SetElements(NumberTypeCode typeCode, const void* numbers, int32_t count);

private:
    UHandle& Array() const { return *static_cast<UHandle*>(m_data); }
};

// A datum of its own, with the type's default value.
class OwnedDatum : public JQDataPtr {
public:
    explicit OwnedDatum(const TDR& type);
    ~OwnedDatum() { Dispose(); }
    OwnedDatum(const OwnedDatum&) = delete;
    OwnedDatum& operator=(const OwnedDatum&) = delete;
    void Dispose();
};

// An array of its own with one dimension, of numbers of a type code.
class OwnedArrayDataPtr : public DataPtr {
public:
    explicit OwnedArrayDataPtr(NumberTypeCode typeCode);
    ~OwnedArrayDataPtr() { Deflate(); }
    OwnedArrayDataPtr(const OwnedArrayDataPtr&) = delete;
    OwnedArrayDataPtr& operator=(const OwnedArrayDataPtr&) = delete;

private:
    UHandle m_array = nullptr;
};

// A place among the elements of an array or the fields of a cluster; any other datum stands alone.
class DataNodeIter : public JQDataPtr {
public:
    explicit DataNodeIter(const JQDataPtr& container);
    DataNodeIter Advance(int32_t count) const;

private:
    bool m_inArray = false;
    JQDataPtr m_cluster;  // null elsewhere
    int32_t m_index = 0;
};

OUTSIDE_API JQDataPtr GetElementDatum(const JQDataPtr& container, int32_t index);
OUTSIDE_API DataNodeIter GetClusterFieldsBegin(const JQDataPtr& cluster);  // null for any other type

// Between the engine's data and the elements that the module for network streams sends: sized blocks of bytes. The module asks
// which formats a stream's type can have, and for a converter of the one that both ends know.
#pragma once
#include "core/MgErr.h"
#include "hyx/AutoBuffer.h"
#include "hyx/Vector.h"
#include "types/core/descriptors/TDR.h"
#include <memory>

// The module defines these and calls what is made here, so the order of their operations stands.
namespace fq::nwstreams {

class IElement {
public:
    virtual uint32_t size() const = 0;
    virtual MgErr setSize(uint32_t size, bool unused) = 0;
    virtual uint8_t* bytes() = 0;
    virtual const uint8_t* bytes() const = 0;

protected:
    ~IElement() = default;
};

class IOutputIterator {
public:
    virtual IElement& element() = 0;
    virtual void commit() = 0;  // and on to the next one

protected:
    ~IOutputIterator() = default;
};

class IInputIterator {
public:
    virtual const IElement& next() = 0;
    virtual void rewind() = 0;
    virtual uint32_t count() = 0;

protected:
    ~IInputIterator() = default;
};

// One value lies at data; several in an array with one dimension more, whose handle does.
class IDataConverter {
public:
    virtual MgErr convertToNetwork(const void* data, IElement& element) = 0;
    virtual MgErr convertMultipleToNetwork(unsigned long count, const void* valueArray, IOutputIterator& elements) = 0;
    // These two for elements of one size, behind each other in a ring that holds a whole number of them.
    virtual MgErr convertMultipleContiguousToNetwork(unsigned long count, const void* valueArray, uint8_t* at, uint8_t* ringStart, const uint8_t* ringEnd) = 0;
    virtual MgErr convertToNative(const IElement& element, void* data) = 0;
    virtual MgErr convertMultipleToNative(IInputIterator& elements, void* valueArray) = 0;
    virtual MgErr convertMultipleContiguousToNative(unsigned long count, const uint8_t* at, const uint8_t* ringStart, const uint8_t* ringEnd, void* valueArray) = 0;
    virtual uint32_t getFixedDataSize() = 0;  // 0: they differ
    virtual void release() = 0;
    virtual ~IDataConverter() = default;
};

class IDataConverterFactory {
public:
    virtual MgErr getValidFormats(const hyx::BufferWrapper& flattenedType, hyx::Vector<uint8_t>* formats) = 0;
    // format: a StreamFormat, or one that this engine doesn't know.
    virtual MgErr getConverter(uint8_t format, const hyx::BufferWrapper& flattenedType, IDataConverter** converter) = 0;
    virtual ~IDataConverterFactory() = default;
};

}  // namespace fq::nwstreams

namespace fq::variable {

enum StreamFormat : uint8_t {
    kFlexFormat = 1,          // a value of any type, in the form of types/core/variants/FlexData.h
    kBigEndianFormat = 2,     // plain numbers, and arrays of them behind a length that counts itself
    kLittleEndianFormat = 3,  // the same
};

bool P2PIsRawType(const TDR& type);  // a number of at most 8 bytes

// The codes that conversions answer: kMemErr also for elements that can't be what they say, kStreamElementsDifferErr. These
// throw JQExcept for a type that the format doesn't have.
std::unique_ptr<nwstreams::IDataConverter> MakeRawConverter(const TDR& type, bool reverses);  // type: a P2PIsRawType, or an array of them
std::unique_ptr<nwstreams::IDataConverter> MakeFlexConverter(const TDR& type, const hyx::BufferWrapper& flattenedType);

nwstreams::IDataConverterFactory* GetP2PDataConverterFactory();

// An element's size and type as the module has them, without a value.
[[nodiscard]] MgErr ReadStreamType(const hyx::BufferWrapper& flattenedType, OrNull<TDR*> type);

// For elements without one size.
MgErr RefuseContiguous();

}  // namespace fq::variable

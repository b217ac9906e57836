// Converts between the engine's data and the elements that the module for network streams sends,
// which are sized blocks of bytes. The module asks which formats a stream's type can have, and then
// for a converter for a format that both ends support.
#pragma once
#include "core/MgErr.h"
#include "hyx/AutoBuffer.h"
#include "hyx/Vector.h"
#include "types/core/descriptors/TDR.h"
#include <memory>

// Interfaces of the module, which calls the objects that are made here. So the order of their
// functions must not change.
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
    virtual void commit() = 0;  // and moves on to the next element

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

// Converts values to elements, and back. data is the place of one value. valueArray is the place of
// an array's handle; the array has one dimension more than a value.
class IDataConverter {
public:
    virtual MgErr convertToNetwork(const void* data, IElement& element) = 0;
    virtual MgErr convertMultipleToNetwork(unsigned long count, const void* valueArray, IOutputIterator& elements) = 0;
    // These two are for elements of one size, stored without gaps in a ring buffer whose size is a
    // multiple of theirs.
    virtual MgErr convertMultipleContiguousToNetwork(unsigned long count, const void* valueArray, uint8_t* at, uint8_t* ringStart, const uint8_t* ringEnd) = 0;
    virtual MgErr convertToNative(const IElement& element, void* data) = 0;
    virtual MgErr convertMultipleToNative(IInputIterator& elements, void* valueArray) = 0;
    virtual MgErr convertMultipleContiguousToNative(unsigned long count, const uint8_t* at, const uint8_t* ringStart, const uint8_t* ringEnd, void* valueArray) = 0;
    virtual uint32_t getFixedDataSize() = 0;  // 0 if elements differ in size
    virtual void release() = 0;
    virtual ~IDataConverter() = default;
};

class IDataConverterFactory {
public:
    virtual MgErr getValidFormats(const hyx::BufferWrapper& flattenedType, hyx::Vector<uint8_t>* formats) = 0;
    // format is a StreamFormat, or a value that this engine doesn't know.
    virtual MgErr getConverter(uint8_t format, const hyx::BufferWrapper& flattenedType, IDataConverter** converter) = 0;
    virtual ~IDataConverterFactory() = default;
};

}  // namespace fq::nwstreams

namespace fq::variable {

enum StreamFormat : uint8_t {
    kFlexFormat = 1,          // a value of any type, in the form of types/core/variants/FlexData.h
    kBigEndianFormat = 2,     // plain numbers, and arrays of them after a length that includes itself
    kLittleEndianFormat = 3,  // like kBigEndianFormat, in the other byte order
};

bool P2PIsRawType(const TDR& type);  // a number of at most 8 bytes

// These make converters, and throw JQExcept if the format doesn't support the type.
// MakeRawConverter needs a type for which P2PIsRawType is true, or an array of it. Conversions
// return kStreamElementsDifferErr, or kMemErr, which also stands for elements with impossible
// sizes.
std::unique_ptr<nwstreams::IDataConverter> MakeRawConverter(const TDR& type, bool reverses);
std::unique_ptr<nwstreams::IDataConverter> MakeFlexConverter(const TDR& type, const hyx::BufferWrapper& flattenedType);

nwstreams::IDataConverterFactory* GetP2PDataConverterFactory();

// Reads the type of an element from the module's form, which contains no value.
[[nodiscard]] MgErr ReadStreamType(const hyx::BufferWrapper& flattenedType, OrNull<TDR*> type);

// The result of the contiguous conversions if elements differ in size.
MgErr RefuseContiguous();

}  // namespace fq::variable

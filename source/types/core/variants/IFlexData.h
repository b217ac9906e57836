// The interface through which outside modules read and fill variants. They call the functions by their position in
// the table, so the order must not change. The results are 0, an error code, or a result from core/IUnknown.h.
// kNoTypedAccessErr means that the value is of another kind.
#pragma once
#include "core/IUnknown.h"
#include "core/Types.h"

class IFQBlob;
class IFQStr;
class IFQWStr;
class IFlexDataItr;
class ISequentialStream;
class PathRef;

class IFlexData : public IUnknown {
public:
    virtual int32_t BeginTransaction(int32_t unused) = 0;
    virtual int32_t EndTransaction() = 0;

    virtual int32_t SetBool(Bool32 value) = 0;
    virtual int32_t GetBool(int32_t* value) const = 0;
    virtual int32_t SetI32(int32_t value) = 0;
    virtual int32_t GetI32(int32_t* value) const = 0;
    virtual int32_t SetUI32(uint32_t value) = 0;
    virtual int32_t GetUI32(uint32_t* value) const = 0;
    virtual int32_t SetI64(int64_t value) = 0;
    virtual int32_t GetI64(int64_t* value) const = 0;
    virtual int32_t SetUI64(uint64_t value) = 0;
    virtual int32_t GetUI64(uint64_t* value) const = 0;
    virtual int32_t SetF64(double value) = 0;
    virtual int32_t GetF64(double* value) const = 0;
    virtual int32_t SetC32(float real, float imaginary) = 0;
    virtual int32_t GetC32(float* real, float* imaginary) const = 0;
    virtual int32_t SetC64(double real, double imaginary) = 0;
    virtual int32_t GetC64(double* real, double* imaginary) const = 0;
    virtual int32_t SetFQStr(const IFQStr* text) = 0;
    virtual int32_t GetFQStr(IFQStr* text) const = 0;
    virtual int32_t SetFQWStr(const IFQWStr* text) = 0;  // not supported by JqVariant
    virtual int32_t GetFQWStr(IFQWStr* text) const = 0;  // not supported by JqVariant
    virtual int32_t SetFQBlob(const IFQBlob* bytes) = 0;  // not supported by JqVariant
    virtual int32_t GetFQBlob(IFQBlob* bytes) const = 0;  // not supported by JqVariant
    virtual int32_t SetFlexData(const IFlexData* source) = 0;
    virtual int32_t GetFlexData(IFlexData* destination) const = 0;
    virtual int32_t SetFlexDataStr(const IFQBlob* packet) = 0;  // the format is that of FlexData.h
    virtual int32_t GetFlexDataStr(IFQBlob* packet) const = 0;
    virtual int32_t Read(ISequentialStream* stream) = 0;  // not supported by JqVariant
    virtual int32_t Write(ISequentialStream* stream) const = 0;  // not supported by JqVariant

    // Types are FlexTag values (FlexFormat.h).
    virtual int32_t SetTopType(uint16_t type) = 0;  // not supported by JqVariant
    virtual uint16_t GetTopType() const = 0;        // 0 if there is no value
    virtual int32_t SetType(IFlexData* type) = 0;   // not supported by JqVariant
    virtual int32_t SetScalarArray(uint16_t type, int32_t dimensions, const int32_t* sizes, int32_t count, const void* elements, int32_t unused, int32_t unused2) = 0;
    // Not supported by JqVariant.
    virtual int32_t GetScalarArray(uint16_t type, int32_t count, void* elements, int32_t unused, int32_t unused2) = 0;
    virtual int32_t SetArrayShape(IFlexData* element, int32_t dimensions, int32_t* sizes) = 0;  // not supported by JqVariant
    virtual int32_t GetNumDims() const = 0;  // 0 if the value isn't an array
    virtual int32_t GetTotalEltCount() const = 0;
    virtual int32_t GetDimSize(int32_t dimension) const = 0;  // -1 if there is no such dimension
    virtual int32_t SetCluster(int32_t fields, IFlexData* type) = 0;  // not supported by JqVariant
    virtual int32_t GetFlexDataItr(IFlexDataItr** iterator) = 0;  // not supported by JqVariant

    virtual int32_t SetAttribute(const IFQStr* name, IFlexData* value) = 0;  // not supported by JqVariant
    virtual int32_t HasAttribute(const IFQStr* name) const = 0;  // always 1 for a JqVariant
    virtual int32_t DeleteAttribute(const IFQStr* name) = 0;  // has no effect on a JqVariant
    virtual int32_t DeleteAttributes() = 0;
    virtual int32_t GetAttribute(int32_t number, IFlexData** value) = 0;  // always fails: no value has numbered attributes
    virtual int32_t GetAttribute(const IFQStr* name, IFlexData** value) = 0;  // not supported by JqVariant
    virtual int32_t GetAttributeItr(IFlexDataItr** iterator) = 0;  // not supported by JqVariant

    virtual int32_t GetPath(PathRef** newPath) const = 0;  // gives a copy, which the caller disposes of
    virtual int32_t GetBool(uint8_t* value) const = 0;

    virtual int32_t Reserved1(void* unused2, int32_t unused) = 0;
    virtual int32_t Reserved2(void* unused2, int32_t unused) = 0;
    virtual int32_t Reserved3(void* unused2, int32_t unused) = 0;
    virtual int32_t Reserved4(void* unused2, int32_t unused) = 0;
    virtual ~IFlexData() = default;
};

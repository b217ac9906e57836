// Properties are named values of a file, its groups and its channels. These functions read and write them, and convert their
// types. All throw, and need the module.
#pragma once
#include "core/times/Clock.h"
#include "services/vantrel/Routines.h"
#include "types/core/variants/JqVariant.h"

using VntTypeCode = TDTypeCode;  // a known VntStoredType

int32_t VntDataTypeSize(VntTypeCode type);         // in bytes; throws kArgErr for an unknown type
const TDR& MapVNTDataTypeToTDR(VntStoredType type);  // if programs can't hold the type, reports it and returns null

// Property names that have a meaning for the engine.
#define VANTREL_PROPERTIES(X)                                                                                                             \
    X(kVntChannelLength, "FQ_ChannelLength") X(kVntDataTypeName, "FQ_DataType") X(kVntMinimumBufferSize, "FQ_MinimumBufferSize")          \
    X(kVntDiskCacheSize, "FQ_DiskCacheSize") X(kVntDiskGapSize, "FQ_DiskGapSize") X(kVntArrayColumn, "FQ_ArrayColumn")                    \
    X(kVntDigitalLine, "FQ_DigitalLine") X(kVntDigitalCompression, "FQ_DigitalCompression") X(kVntLineCount, "FQ_DigitalNumberOfLines")   \
    X(kVntLineNames, "FQ_LineNames") X(kVntUnit, "unit_string") X(kVntStartTime, "wf_start_time") X(kVntStartOffset, "wf_start_offset")  \
    X(kVntIncrement, "wf_increment") X(kVntSamples, "wf_samples") X(kVntTimePreference, "wf_time_pref") X(kVntXName, "wf_xname")          \
    X(kVntXUnit, "wf_xunit_string")
#define VANTREL_PROPERTY_NAME(constant, text) inline constexpr const char* constant = text;
VANTREL_PROPERTIES(VANTREL_PROPERTY_NAME)
#undef VANTREL_PROPERTY_NAME
#undef VANTREL_PROPERTIES

int32_t FindVantrelProperty(const char* name, VntFile file, VntObject object);  // -1 if the object has no such property

// One property of an object.
class VantrelProperty {
public:
    VantrelProperty(VntFile file, VntObject object, int32_t index);
    ~VantrelProperty();
    VantrelProperty(const VantrelProperty&) = delete;
    VantrelProperty& operator=(const VantrelProperty&) = delete;

    const std::string& Name() const { return m_name; }
    int32_t StoredType() const { return m_storedType; }
    const TDR& Type() const { return MapVNTDataTypeToTDR(m_storedType); }
    const void* Read();  // returns the value; throws kVntPropertyTypeErr if programs can't hold it

private:
    const int32_t m_file, m_object, m_index;
    std::string m_name;
    int32_t m_storedType = -1;
    alignas(8) uint8_t m_value[16] = {};
    LStrHandle m_text = nullptr;
};

void PropertyToVariant(JqVariant** slot, VntFile file, VntObject object, int32_t index);
// These return false and leave *value unchanged if the object has no property of that name and type.
bool GetVantrelProperty(const char* name, ATime128* value, VntFile file, VntObject object);
bool GetVantrelProperty(const char* name, double* value, VntFile file, VntObject object);
bool GetVantrelProperty(const char* name, int32_t* value, VntFile file, VntObject object);

void PutVantrelProperty(const char* name, const ATime128& value, VntFile file, VntObject object);
void PutVantrelProperty(const char* name, double value, VntFile file, VntObject object);
void PutVantrelProperty(const char* name, int32_t value, VntFile file, VntObject object);
void PutVantrelProperty(const char* name, const std::string& value, VntFile file, VntObject object);

// Sets a property for a program. Some names are settings of the file; those that describe an axis also set the waveform's
// own properties. Throws kVntReadOnlyErr, and kVntPropertyTypeErr if properties can't hold the value.
void SetVantrelProperty(const std::string& name, const void* value, const TDR& type, VntFile file, VntObject object);
void SetVantrelPropertiesFromAttributes(OrNull<const JqVariant*> variant, VntFile file, VntObject object);

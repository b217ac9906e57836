/*
 * Converts between the property values in a file and the data of programs. To read, a property is
 * found by name and wrapped in a VantrelProperty, which owns the memory of the value until it is
 * copied into a variant or a C++ variable. To write, SetVantrelProperty chooses by the type of the
 * value, diverts a few names to settings of the file or channel, and for names that describe an
 * axis also writes the waveform's own properties. kStoredTypes links the module's type codes to
 * sizes and descriptors for both this code and its callers.
 */
#include "services/vantrel/Properties.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "services/vantrel/Names.h"
#include "services/vantrel/VantrelLibrary.h"
#include "text/numbers/NumericSupport.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/JqVariantInterface.h"
#include <cstring>
#include <string_view>

// -- Types

namespace {

// Ties a type code of the module to its size in bytes and to the descriptor that programs use. The
// descriptor is given as a function, so the table can be constant and the descriptor is fetched
// only when needed.
struct StoredType {
    int32_t code, size;
    const TDR& (*type)();
};

// The way back from a descriptor to a code isn't unique: 9 and 25 both give GetfS. An entry with
// GNullTD has a known size, but programs can't hold its values.
constexpr StoredType kStoredTypes[] = {
    {0, 0, GetVoidTD}, {1, 1, GetiB},  {2, 2, GetiW},  {3, 4, GetiL},  {4, 8, GetiQ},           {5, 1, GetuB},     {6, 2, GetuW},
    {7, 4, GetuL},     {8, 8, GetuQ},  {9, 4, GetfS},  {10, 8, GetfD}, {11, 8, GetfX},          {25, 4, GetfS},    {26, 8, GetfD},
    {27, 8, GetfX},    {32, 4, GetStringTD},           {33, 1, GetBoolTD}, {68, 16, GetATime128TD}, {79, 8, GNullTD}, {-1, 0, GNullTD},
};

}  // namespace

static const StoredType* FindType(int32_t code)
{
    for (const StoredType& type : kStoredTypes)
        if (type.code == code)
            return &type;
    // Callers treat an unknown code differently: VntDataTypeSize throws, while MapVNTDataTypeToTDR
    // reports it and returns the null descriptor.
    return nullptr;
}

int32_t VntDataTypeSize(VntTypeCode type)
{
    const StoredType* const found = FindType(type);
    return found ? found->size : throw vntException(kArgErr);
}

const TDR& MapVNTDataTypeToTDR(VntStoredType type)
{
    const StoredType* const found = FindType(type);
    const TDR& td = found ? found->type() : GNullTD();
    if (!td)
        DBG_REPORT(kDWarn, "MapVNTDataTypeToTDR : Accessing invalid index");
    return td;
}

// There are two ranges because numbers with a unit have type codes of their own. Strings, Booleans
// and times are tested separately by the callers.
static bool IsPropertyNumber(TDTypeCode type) { return (type >= kTCInt8 && type <= kTCFloatExt) || (type >= kTCUnitFloat32 && type <= kTCUnitFloatExt); }

// -- Reading

int32_t FindVantrelProperty(const char* name, VntFile file, VntObject object)
{
    int32_t index = -1;
    gVantrel.VntPropGetIdByNameA(name, &index, file, object);
    return index;
}

VantrelProperty::VantrelProperty(VntFile file, VntObject object, int32_t index) : m_file(file), m_object(object), m_index(index)
{
    VntText name;
    // Fetches the name and type but not the value. So callers can list names and compare types
    // even for a property whose value Read would refuse.
    gVantrel.VntPropGetInfoA(name.Slot(), &m_storedType, file, object, index);
    m_name = name.Get() ? name.Get() : "";
}

VantrelProperty::~VantrelProperty() { DSDisposeHandle(m_text); }

// The result points into this object, for a string to the handle m_text and otherwise to m_value.
// It is valid only while the property lives and until the next Read, so callers copy it.
const void* VantrelProperty::Read()
{
    if (m_storedType == kVntString) {
        VntText text;
        gVantrel.VntPropGetA(text.Slot(), m_file, m_object, m_index);
        StoreVantrelText(text.Get() ? text.Get() : "", &m_text);
        return &m_text;
    }
    // The module isn't told how large m_value is, so only types that fit its 16 bytes may pass.
    // The largest, a time, fills all 16.
    if (!IsPropertyNumber(TDTypeCode(m_storedType)) && m_storedType != kVntBoolean && m_storedType != kVntTime)
        throw vntException(kVntPropertyTypeErr);
    gVantrel.VntPropGetA(m_value, m_file, m_object, m_index);
    return m_value;
}

void PropertyToVariant(JqVariant** slot, VntFile file, VntObject object, int32_t index)
{
    VantrelProperty property(file, object, index);
    // Read comes before the slot is touched, so a type that programs can't hold throws and leaves
    // the variant as it was.
    const void* const value = property.Read();
    OrThrow(SetJqVariantSlotContents(slot, value, property.Type()));
}

// The stored type must match exactly; nothing is converted. An int32 property that is asked for as
// a double counts as missing. T must have the size of the stored type, as that many bytes are
// copied, and must not be a string, whose handle belongs to the property.
template <class T> static bool Get(const char* name, T* value, VntDataType type, int32_t file, int32_t object)
{
    const int32_t index = FindVantrelProperty(name, file, object);
    if (index == -1)
        return false;
    VantrelProperty property(file, object, index);
    if (property.StoredType() != type)
        return false;
    std::memcpy(static_cast<void*>(value), property.Read(), sizeof *value);
    return true;
}

bool GetVantrelProperty(const char* name, ATime128* value, VntFile file, VntObject object) { return Get(name, value, kVntTime, file, object); }
bool GetVantrelProperty(const char* name, double* value, VntFile file, VntObject object) { return Get(name, value, kVntFloat64, file, object); }
bool GetVantrelProperty(const char* name, int32_t* value, VntFile file, VntObject object) { return Get(name, value, kVntInt32, file, object); }

// -- Writing

void PutVantrelProperty(const char* name, const ATime128& value, VntFile file, VntObject object)
{
    // The C++ type of the value picks the overload and so the stored type. A 1 put as int32_t
    // isn't found by the GetVantrelProperty for double.
    gVantrel.VntPropSetA(name, kVntTime, &value, file, object);
}


void PutVantrelProperty(const char* name, double value, VntFile file, VntObject object)
{
    gVantrel.VntPropSetA(name, kVntFloat64, &value, file, object);
}


void PutVantrelProperty(const char* name, int32_t value, VntFile file, VntObject object)
{
    gVantrel.VntPropSetA(name, kVntInt32, &value, file, object);
}

void PutVantrelProperty(const char* name, const std::string& value, VntFile file, VntObject object)
{
    gVantrel.VntPropSetA(name, kVntString, value.c_str(), file, object);
}

// Handles settings of the file or of a channel that programs write like properties. Returns false if the name is a real property.
static bool PutSetting(std::string_view name, OrNull<const void*> value, TDTypeCode typeCode, int32_t file, int32_t object)
{
    uint32_t number = 0;
    // Settings are unsigned 32-bit numbers, so the value is converted from whatever number type
    // the program used. If the name is no setting, the result is dropped and the caller stores the
    // original value.
    ConvertNum(typeCode, value, uL, &number);
    if (name == kVntMinimumBufferSize)
        gVantrel.VntObjRawMinBufSizeSet(number, file, object);
    else if (name == kVntDiskCacheSize)
        gVantrel.VntFileDiskPropSet(kVntCacheSize, number, file);
    else if (name == kVntDiskGapSize)
        gVantrel.VntFileDiskPropSet(kVntGapSize, number, file);
    else
        return false;
    return true;
}

// Only a time axis begins at a time; the start of other axes is a number.
static void MoveStartTime(int32_t file, int32_t object)
{
    ATime128 start;
    // The zero time written below marks the move as done. Without this test a second call would
    // read that zero and overwrite the offset saved by the first.
    if (!GetVantrelProperty(kVntStartTime, &start, file, object) || start == ATime128())
        return;  // it was moved by an earlier call
    PutVantrelProperty(kVntStartOffset, double(start), file, object);
    PutVantrelProperty(kVntStartTime, ATime128(), file, object);
}

static void DescribeAxis(const std::string& dimension, int32_t file, int32_t object)
{
    // The dimension "t" gives the name "Time" and the unit "s", and "f" gives "Frequency" and
    // "Hz". Others, such as "x", become the name themselves, and their unit isn't written.
    const bool isTime = dimension == "t", isFrequency = dimension == "f";
    PutVantrelProperty(kVntXName, isTime ? "Time" : isFrequency ? "Frequency" : dimension, file, object);
    if (isTime || isFrequency)
        PutVantrelProperty(kVntXUnit, isTime ? std::string("s") : std::string("Hz"), file, object);
    if (!isTime)
        MoveStartTime(file, object);
}

static void SetText(const std::string& name, const std::string& text, int32_t file, int32_t object)
{
    // The property is also stored under its own name, so programs can read back what they wrote.
    // The waveform's properties below are additional.
    PutVantrelProperty(name.c_str(), text, file, object);
    if (name == "FQ_ExpXDimension")
        DescribeAxis(text, file, object);
    else if (name == "FQ_UnitDescription")
        PutVantrelProperty(kVntUnit, text, file, object);
}

static void SetBoolean(const std::string& name, const uint8_t* value, int32_t file, int32_t object)
{
    gVantrel.VntPropSetA(name.c_str(), kVntBoolean, value, file, object);
    // The waveform keeps this choice as a word: true is stored as "relative", false as "absolute".
    if (name == "FQ_ExpIsRelativeTime")
        PutVantrelProperty(kVntTimePreference, std::string(*value ? "relative" : "absolute"), file, object);
}

void SetVantrelProperty(const std::string& name, const void* value, const TDR& type, VntFile file, VntObject object)
{
    // The file holds an enum as a plain number, so its code is reduced before it is tested and
    // handed to the module.
    const TDTypeCode typeCode = type.HasEnum() ? PlainTypeCode(type.GetTypeCode()) : type.GetTypeCode();
    // Both are worked out from the channel's data when they are read. A stored property of the
    // same name would hide the real value, as GetProperty looks for stored ones first.
    if (name == kVntChannelLength || name == kVntDataTypeName)
        throw vntException(kVntReadOnlyErr);
    if (type.IsStringOnly())
        return SetText(name, VantrelName(*static_cast<const LStrHandle*>(value)), file, object);
    if (type.IsTimestamp())
        return PutVantrelProperty(name.c_str(), *static_cast<const ATime128*>(value), file, object);
    // SetBoolean passes on a single byte, so 16-bit Booleans aren't taken here.
    if (type.IsBool() && !type.IsBoolU16())
        return SetBoolean(name, static_cast<const uint8_t*>(value), file, object);
    if (!IsPropertyNumber(typeCode))
        throw vntException(kVntPropertyTypeErr);
    // Settings are tried only after the type check, because PutSetting converts the value as a
    // number.
    if (!PutSetting(name, value, typeCode, file, object))
        gVantrel.VntPropSetA(name.c_str(), typeCode, value, file, object);
}

void SetVantrelPropertiesFromAttributes(OrNull<const JqVariant*> variant, VntFile file, VntObject object)
{
    if (!variant)
        return;
    // An attribute that can't be stored throws and ends the loop; those before it remain set.
    for (const auto& [name, value] : variant->GetAttributes())
        SetVantrelProperty(name, JqVariantGetDataPtr(value.get()), *JqVariantGetType(value.get()), file, object);
}

/*
 * Turns a datum into text by walking its type. Append passes the datum to the method for its kind,
 * and arrays, clusters and variants come back to Append for what they contain, so the recursion
 * follows the nesting of the data. The methods add to one string that the caller owns. Append
 * gives containers one level less than it got, and a container with no level left writes a short
 * form or nothing. Errors travel between the methods as exceptions and become an MgErr in
 * AppendDataAsText.
 */
#include "data/print/DataAsText.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "data/units/Units.h"
#include "files/paths/PathRef.h"
#include "text/numbers/NumToText.h"
#include "text/strings/StringUtils.h"
#include "text/times/TimeText.h"
#include "types/core/variants/DataPtr.h"
#include "types/core/variants/JqVariant.h"
#include "types/fixedpoint/FXPText.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/containers/StridedData.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/refnums/RefnumServices.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include "types/kinds/texts/TDString.h"
#include <cstdio>

namespace {

// Appends data as text. Throws the errors of its parts.
class DataText {
public:
    explicit DataText(std::string* text) : m_text(*text) {}
    void Append(const TDR& type, const void* data, int32_t depth);

private:
    // Output beyond 63 characters is cut by snprintf, so this suits numbers and short marks, not
    // text from the data.
    template <class... Values> void Print(const char* format, Values... values)
    {
        char buffer[64];
        std::snprintf(buffer, sizeof buffer, format, values...);
        m_text += buffer;
    }
    void Quoted(std::string_view text) { ((m_text += '"') += text) += '"'; }
    void QuotedHandle(OrNull<LStrHandle> text) { Quoted({reinterpret_cast<const char*>(LHStrBuf(text)), size_t(LHStrLen(text))}); }

    void Number(const TDR& type, OrNull<const void*> data, int16_t format);
    void Enum(const TDR& type, const void* data);
    void Text(const TDR& type, const void* data);
    void Path(const void* data);
    void Sizes(const StridedData& array, bool fromLast);
    void Array(const TDR& type, OrNull<const void*> data, int32_t left);
    void SubArray(const TDR& type, OrNull<const void*> data, int32_t left);
    void Element(const StridedData& array, int32_t index, int32_t left);
    void Cluster(const TDRCluster& type, const void* data, int32_t left);
    void Variant(OrNull<const JqVariant*> variant, int32_t depth);
    void Timestamp(const void* data);
    void FixedPoint(const TDRFixedPoint& type, const void* data);
    void Refnum(const TDR& type, const void* data);

    std::string& m_text;
};

void DataText::Number(const TDR& type, OrNull<const void*> data, int16_t format)
{
    char buffer[255];
    // The result of NumToTextEx is the number of characters to take from the buffer. The decimal
    // point is fixed here, whereas FixedPoint asks for GetDecimalPoint.
    m_text.append(buffer, NumToTextEx(data, NumType(PlainTypeCode(type.GetTypeCode())), &format, buffer, sizeof buffer, '.'));
    if (type.HasUnits())
        m_text += " " + UnitsToString(type);
}

// A value without an item is written as a number.
void DataText::Enum(const TDR& type, const void* data)
{
    // The number is converted instead of read directly, because its type may be narrower than 32
    // bits. The const_cast is needed for the parameter of JQDataPtr; the datum is just the source
    // of the conversion.
    uint32_t value = 0;
    JQDataPtr(type, const_cast<void*>(data)).ConvertNumTo(GetuL(), &value);
    const ConstPStr item = TDRBasicNumeric(type).GetEnum().GetString(value);
    m_text += item ? StdStringFromPStr(item) : std::to_string(value);
}

void DataText::Text(const TDR& type, const void* data)
{
    if (!type.IsSubStringOnly())
        return QuotedHandle(*static_cast<const LStrHandle*>(data));
    // NULL stands without quotes, which tells a substring without text from an empty one, written
    // as "".
    if (!static_cast<const SString*>(data)->text) {
        m_text += "NULL";
        return;
    }
    // The converted copy belongs to this method. CodeOf turns an exception into a code, so that
    // the handle is disposed before OrThrow passes the error on. Refnum does the same with its
    // name.
    LStrHandle whole = nullptr;
    OrThrow(type.CopyDataConvert(GetStringTD(), data, &whole, 0));
    const MgErr err = CodeOf([&] { return QuotedHandle(whole), kNoErr; });
    DSDisposeHandle(reinterpret_cast<UHandle>(whole));
    OrThrow(err);
}

void DataText::Path(const void* data)
{
    const ConstPath path = *static_cast<const ConstPath*>(data);
    Quoted(path ? path->ToString(PathRef::kStringDisplay) : std::string());
}

// Sizes of 3 and 4 give "[3x4]", or "[4x3]" with fromLast.
void DataText::Sizes(const StridedData& array, bool fromLast)
{
    m_text += '[';
    for (int32_t i = 0; i < array.numDims; i++)
        Print(i + 1 < array.numDims ? "%dx" : "%d", int(array.dims[fromLast ? array.numDims - 1 - i : i].size));
    m_text += ']';
}

// Both callers have checked that there is one dimension, so dims[0] describes the whole array.
// With more than one level left, each element gets its own line with its index; at the last level
// the elements share a line.
void DataText::Element(const StridedData& array, int32_t index, int32_t left)
{
    if (left > 1)
        Print("[%2d] -> ", int(index));
    Append(TDR(array.element), array.data + index * array.dims[0].stride, left);
    if (index + 1 < array.dims[0].size)
        m_text += left > 1 ? "\n" : ", ";
}

// Of longer arrays, only the first thousand elements and the last one are written.
void DataText::Array(const TDR& type, OrNull<const void*> data, int32_t left)
{
    constexpr int32_t kMostElements = 1000;
    const StridedData array(static_cast<const TDArrayBaseImp&>(*type.GetTDImpPtr()), data);
    Sizes(array, false);
    m_text += '\n';
    // The sizes are enough if no level is left, if there are several dimensions, or if the
    // elements are clusters that would each come out as "{...}".
    if (!left || array.numDims != 1 || (left == 1 && array.element->IsClust()))
        return;
    if (left == 1)
        m_text += '(';
    // This is -1 for an empty array. The loop then does nothing, and the last level writes "()".
    const int32_t last = array.dims[0].size - 1;
    for (int32_t i = 0; i <= last; i++) {
        // With 5000 elements, 0 to 999 are written, then i jumps from 1000 to 4999 and the mark
        // goes in before that element. With 1001 elements, i reaches 1000 as the last one: nothing
        // is skipped, so there is no mark.
        if (i >= kMostElements && i < last)
            i = last;
        if (i == last && i > kMostElements)
            m_text += " ... \n";
        Element(array, i, left);
    }
    if (left == 1)
        m_text += ')';
}

// Unlike Array, this writes the sizes only in place of the elements, not before them, and it
// writes every element, however many there are. Null data is reported and adds no text, but isn't
// an error for the caller.
void DataText::SubArray(const TDR& type, OrNull<const void*> data, int32_t left)
{
    if (!data) {
        DBG_REPORT(kDWarn, "Can't have empty data for subarray");
        return;
    }
    const StridedData array(static_cast<const TDArrayBaseImp&>(*type.GetTDImpPtr()), data);
    if (!left || array.numDims != 1 || (left == 1 && array.element->IsClust()))
        return Sizes(array, true);
    if (left == 1)
        m_text += '(';
    for (int32_t i = 0; i < array.dims[0].size; i++)
        Element(array, i, left);
    if (left == 1)
        m_text += ')';
}

// The level is spent once for the cluster, so all fields get the same depth. With maxDepth 2, a
// cluster in a cluster is reached with left at 0 and becomes "{...}", while numbers beside it are
// still written.
void DataText::Cluster(const TDRCluster& type, const void* data, int32_t left)
{
    if (!left) {
        m_text += "{...}";
        return;
    }
    m_text += '{';
    for (uint32_t i = 0; i < type.GetNumElts(); i++) {
        if (i)
            m_text += ", ";
        Append(type.GetEltTD(i), type.GetEltDataPtr(i, data), left);
    }
    m_text += '}';
}

// The value inside doesn't count as another level of nesting.
void DataText::Variant(OrNull<const JqVariant*> variant, int32_t depth)
{
    m_text += '<';
    if (variant)
        Append(variant->GetType(), variant->GetData(), depth);
    else
        m_text += "Empty";
    m_text += '>';
}

void DataText::Timestamp(const void* data)
{
    // Both handles start as null, because either call may fail before its handle is set and the
    // disposal below runs in any case.
    LStrHandle format = nullptr, text = nullptr;
    const MgErr err = CodeOf([&] {
        OrThrow(GetExpandedTimeFormat(nullptr, JQSubString("%c"), &format, 0));
        OrThrow(AbsTimeToText(JQSubString(format), static_cast<const ATime128*>(data), &text, 0, 0, 0));
        m_text.append(reinterpret_cast<const char*>(LHStrBuf(text)), LHStrLen(text));
        return kNoErr;
    });
    DSDisposeHandle(reinterpret_cast<UHandle>(format));
    DSDisposeHandle(reinterpret_cast<UHandle>(text));
    OrThrow(err);
}

void DataText::FixedPoint(const TDRFixedPoint& type, const void* data)
{
    constexpr int32_t kMostDigits = 31;
    const FXP value = type.Imp()->Value(data);
    // The digits follow the word length up to the limit: 16 for a 16-bit word, 31 for a 64-bit
    // one. The hexadecimal form follows in brackets.
    m_text += FXPToDecimalText(value, std::min(value.WordLength(), kMostDigits), kFXPEngineering, char(GetDecimalPoint()));
    ((m_text += " [0x") += FXPToHexText(value)) += ']';
}

void DataText::Refnum(const TDR& type, const void* data)
{
    const uint32_t refnum = *static_cast<const uint32_t*>(data);
    // Four forms: a number with "0x" and capital digits, the quoted name of a tag, the qualified
    // name of a class, or a bare number with small digits. The name of a tag needs the reference
    // manager; without one, the whole text fails with kNotSupportedErr.
    if (type.IsRCRefnum() && !type.IsRefnumTag()) {
        Print("0x%08X", unsigned(refnum));
    } else if (type.IsRCRefnum()) {
        LStrHandle name = nullptr;
        OrThrow(gReferenceManagerForTDCore ? gReferenceManagerForTDCore->CopyRsrcObjNameToStr(data, &name, kVariableSize) : kNotSupportedErr);
        const MgErr err = CodeOf([&] { return QuotedHandle(name), kNoErr; });
        DSDisposeHandle(reinterpret_cast<UHandle>(name));
        OrThrow(err);
    } else if (type.IsUDClassInst()) {
        std::string name;
        OrThrow(TDRUDClassInst(type).GetDAZu().GetQualifiedName().ToString(name));
        m_text += name;
    } else {
        Print("%08x", unsigned(refnum));
    }
}

void DataText::Append(const TDR& type, const void* data, int32_t depth)
{
    constexpr int16_t kDecimal = 0x40, kEngineering = 0x86, kScientific = 4;
    if (depth <= 0)
        return;
    // Scalars ignore left, so they are still written at depth 1, where containers already use
    // their short form.
    const int32_t code = type.GetTypeCode(), left = depth - 1;
    // This comes before the test of the type code, so that a type with item names isn't written as
    // a plain number.
    if (type.HasEnum())
        return Enum(type, data);
    if (IsBasicNumericCode(code))
        return Number(type, data, code != PlainTypeCode(TDTypeCode(code)) ? kScientific : type.IsInteger() ? kDecimal : kEngineering);
    switch (code) {
    case kTCBoolean: m_text += *static_cast<const uint8_t*>(data) ? "TRUE" : "FALSE"; return;
    case kTCString: case kTCTag: case kTCSubString: return Text(type, data);
    case kTCPath: return Path(data);
    case kTCArray: return Array(type, data, left);
    case kTCSubArray: return SubArray(type, data, left);
    case kTCCluster: return Cluster(TDRCluster(type), data, left);
    case kTCJqVariant:
        // A variant at the last level leaves no trace, not even its brackets. Otherwise it passes
        // on depth, not left, so a cluster in a variant shows as much as it would without the
        // variant.
        if (left)
            Variant(*static_cast<JqVariant* const*>(data), depth);
        return;
    case kTCMeasureData:
        if (type.IsTimestamp())
            return Timestamp(data);
        break;
    case kTCFixedPoint: return FixedPoint(TDRFixedPoint(type), data);
    case kTCRefnum: return Refnum(type, data);
    case kTCExtData: return;  // automation objects, which don't exist on this system
    case kTCArrayInterface: DBG_REPORT(kDWarn, "AppendDataAsText : array interfaces not handled"); return;
    }
    m_text += "<??" "?>";
}

}  // namespace

// A depth of 0 or less adds nothing and still returns kNoErr.
MgErr AppendDataAsText(std::string* text, const TDR& type, const void* data, int32_t maxDepth)
{
    return CodeOf([&] { return DataText(text).Append(type, data, maxDepth), kNoErr; });
}

MgErr JQVariantStyleUnknownTDRHandler(const TDR& type, const void* data, std::string* textInOut)
{
    // Enough for a container and its scalars: a cluster of the integer 5 and an array of 3
    // elements gives "{5, [3]", a line break and "}".
    constexpr int32_t kDepth = 2;
    // The text is collected apart, so that textInOut stays unchanged after an error.
    std::string own;
    const MgErr err = AppendDataAsText(&own, type, data, kDepth);
    if (!err)
        *textInOut += own;
    return err;
}

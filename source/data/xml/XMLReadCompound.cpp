// Reads arrays, clusters, variants and other values that contain values, and refnums.
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/times/Clock.h"
#include "data/DataImports.h"
#include "data/space/TempDatum.h"
#include "data/xml/XMLDataReader.h"
#include "data/xml/XMLDataWriter.h"
#include "text/numbers/KCode.h"
#include "text/numbers/TextToNum.h"
#include "text/strings/StringUtils.h"
#include "types/core/TDHooks.h"
#include "types/core/variants/DataPtr.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/containers/StridedData.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/refnums/TDRCRefnum.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include <algorithm>

// The readers start behind the label and take the end tag of their element themselves. Variants
// have no case here, since their text doesn't tell the type; ReadVariant gets that from a
// template.
void XMLDataReader::ReadValue(std::string_view tagName, const TDR& type, void* data)
{
    const TDTypeCode code = type.GetTypeCode();
    if (kTCEnumUInt8 <= code && code <= kTCEnumUInt32)
        return ReadEnum(tagName, type, data);
    if (IsBasicNumericCode(code))
        return ReadNumber(tagName, PlainTypeCode(code), data);
    switch (code) {
    case kTCBoolean: return ReadNumber(tagName, kTCUInt8, data);
    case kTCString: case kTCTag: case kTCPict: return ReadString(tagName, type, data);
    case kTCPath: return ReadPath(tagName, data);
    case kTCArray: return ReadArray(tagName, type, data);
    case kTCArrayInterface: return ReadArrayInterface(tagName, type, data);
    case kTCCluster: return ReadCluster(tagName, TDRCluster(type), data);
    case kTCMeasureData: return ReadMeasureData(tagName, type, data);
    case kTCFixedPoint: return ReadFixedPoint(type, data);
    case kTCRefnum: return type.IsUDClassInst() ? ReadObject(tagName, type, data) : ReadRefnum(tagName, type, data);
    default: break;
    }
}

// Arrays

// Checks the sizes before it takes memory: each element needs some characters, so the text can't have more elements
// than that.
void XMLDataReader::ReadArray(std::string_view tagName, const TDR& type, void* data)
{
    constexpr uint32_t kShortestElement = 5;
    const int32_t dimensions = TDRNumDims(type);
    int32_t sizes[kMaxDimensions], tooMany;
    for (int32_t i = 0; i < dimensions; i++)
        sizes[i] = ReadCount("Dimsize");
    const uint32_t count = NArrayElts(dimensions, sizes, &tooMany);
    // With 100 characters left, for example, more than 20 elements are refused.
    if (tooMany || count > (m_text.size() - m_position) / kShortestElement)
        OrThrow(kCorruptErr);
    if (sizes[0] == 0)
        SkipSample();
    ReadElements(type, data, sizes);
    ReadEndTag(tagName);
}

// Skips the sample element that an empty array has. It may contain such arrays itself.
void XMLDataReader::SkipSample()
{
    // Peeking doesn't consume the end tag, so it is still there for ReadEndTag in ReadArray. If
    // there is no sample, nothing is skipped.
    while (PeekTag(kXMLNoEndErr).kind != TagKind::kEnd)
        ReadElement();
}

// Returns the element's address in an array with these sizes, or null if the array has no room for it.
static uint8_t* PlaceOf(int32_t index, const int32_t* sizes, const StridedData& array)
{
    uint8_t* at = array.data;
    // Splits the index from the last dimension to the first, as the last one varies fastest in the
    // text. With sizes 2 and 3, index 4 gives place 4 % 3 = 1 in the last dimension, then 4 / 3 =
    // 1 and place 1 in the first. No size may be 0 here; that holds because the caller passes
    // indexes below the product of the sizes.
    for (int32_t i = array.numDims; i-- > 0; index /= sizes[i]) {
        const int32_t place = index % sizes[i];
        if (place >= array.dims[i].size)
            return nullptr;
        at += place * array.dims[i].stride;
    }
    return at;
}

// Bounded and fixed arrays take as many elements as they have room for. Elements that are missing in the text get their
// default value.
void XMLDataReader::ReadElements(const TDR& type, void* data, const int32_t* sizes)
{
    const auto& td = static_cast<const TDArrayImp&>(*type.GetTDImpPtr());
    // Must come before the StridedData is made, which describes the array's memory and sizes as
    // they are after this call.
    if (td.TakeSizes(sizes, static_cast<UHandle*>(data)))
        OrThrow(kCorruptErr);
    const StridedData to(td, data);
    const TDR element(to.element);
    // The count is the number of elements in the text, the room the number in the array. They
    // differ for bounded and fixed arrays.
    const int32_t count = NArrayElts(td.NumDims(), sizes, nullptr), room = to.CountFrom(0), size = element.DataSize();
    const bool fits = std::equal(sizes, sizes + to.numDims, to.dims, [](int32_t size, const auto& dimension) { return size == dimension.size; });
    // If the shapes differ, all places get the default value first and the elements from the text
    // then overwrite theirs. If they are equal, each place is read anyway and this is skipped.
    for (int32_t i = 0; i < room && !fits; i++)
        OrThrow(element.ResetToDefaultData(to.data + i * size));
    for (int32_t i = 0; i < count; i++) {
        // With equal shapes the elements follow each other in memory in the order of the text.
        // Otherwise each needs its own place: when a text of 2 by 3 is read into an array of 2 by
        // 2, the elements 2 and 5 have none.
        if (uint8_t* const place = fits ? to.data + i * size : PlaceOf(i, sizes, to)) {
            ReadData(element, place);
            continue;
        }
        // An element without a place must still be read, so that the position moves on to the next
        // one. Its value is dropped at the end of the pass.
        TempDatum surplus;
        surplus.Init(element);
        ReadData(element, OrThrow(surplus.GetData()));
    }
}

void XMLDataReader::ReadArrayInterface(std::string_view tagName, const TDR& type, void* data)
{
    // Reads into a temporary plain array and converts that at the end, so the caller's data isn't
    // touched if the text can't be read.
    const TDRArray plain{TDRArrayBase(type)};
    TempDatum array;
    array.Init(plain);
    ReadArray(tagName, plain, OrThrow(array.GetData()));
    OrThrow(plain.CopyDataConvert(type, array.GetData(), data, 0));
}

// Clusters

void XMLDataReader::ReadCluster(std::string_view tagName, const TDRCluster& type, void* data)
{
    // The fields are read one after the other in the order of the type, so a different number
    // can't be matched. ReadClusterData is the one that copes with added, removed or moved fields.
    if (ReadCount("NumElts") != int32_t(type.GetNumElts()))
        Fail(kXMLBadValueErr);
    for (uint32_t i = 0; i < type.GetNumElts(); i++)
        ReadData(type.GetEltTD(i), type.GetEltDataPtr(i, data));
    ReadEndTag(tagName);
}

// Names that old versions wrote, and that no type has today.
static bool IsFormerElementName(std::string_view name) { return name == "E8" || name == "E16" || name == "ExpressDynamic"; }

// Makes a list of the fields without reading their values, so that ReadClusterData can read them
// in another order. It stops at the cluster's end tag even if there are fewer fields than the
// count says.
std::vector<XMLDataReader::Field> XMLDataReader::ReadFields(uint32_t count)
{
    std::vector<Field> fields;
    while (fields.size() < count && PeekTag().kind != TagKind::kEnd) {
        const Tag tag = GetNextTag();
        if (!IsXMLElementName(tag.name) && !IsFormerElementName(tag.name))
            Fail(kXMLMismatchErr);
        std::string label;
        const uint32_t inside = m_position;
        if (tag.kind == TagKind::kStart) {
            label = ReadLabel();
            // Reading the label moved the position into the element. SkipToEndOf starts again
            // right behind the start tag.
            m_position = inside;
            SkipToEndOf(tag);
        }
        fields.push_back({tag.name, std::move(label), tag.start, false});
    }
    return fields;
}

// Returns false if the field's type has changed. The field then gets its default value, because its old number could
// have another meaning.
static bool IsXMLFieldOfType(std::string_view element, const TDR& type)
{
    const TDTypeCode code = PlainTypeCode(type.GetTypeCode());
    const bool isInteger = kTCInt8 <= code && code <= kTCUInt64;
    // XMLElementFits would take "I32" for a U32 or "U16" for an enum of that size. Here such a
    // field counts as changed.
    return isInteger ? element == XMLElementName(type) : XMLElementFits(element, type);
}

// Works in two passes: it lists the fields of the text, then looks for a match for each field of
// the type. Fields in the text that match nothing are ignored.
void XMLDataReader::ReadClusterData(const TDRCluster& type, void* data)
{
    if (FindFirstTag().name != "Cluster")
        Fail(kXMLMismatchErr);
    // A cluster without a label has no fields to read, and the data keeps its value.
    if (PeekTag().name != kXMLNameTag)
        return ReadEndTag("Cluster");
    ReadLabel();
    std::vector<Field> fields = ReadFields(ReadCount("NumElts"));
    // Reading the fields moves the position back and forth. It returns here at the end, behind the
    // last listed field, where the end tag is expected.
    const uint32_t end = m_position;
    for (uint32_t i = 0; i < type.GetNumElts(); i++) {
        const TDR fieldTD = type.GetEltTD(i);
        void* const field = type.GetEltDataPtr(i, data);
        const std::string label = StdStringFromPStr(fieldTD.GetName());
        // A field without a name takes the first unused one of its type. The mark keeps two fields
        // from sharing an element: of two DBL fields with the same label, the first gets the first
        // element and the second gets the next.
        const auto found = std::ranges::find_if(fields, [&](const Field& each) {
            return !each.used && (each.label == label || !fieldTD.HasName()) && IsXMLFieldOfType(each.element, fieldTD);
        });
        if (found == fields.end()) {
            // The old value must be deflated first, because InflateDefData is told that the datum
            // is new.
            fieldTD.DeflateDatum(field, true);
            OrThrow(fieldTD.InflateDefData(field, kForNewDatum, kClearsFirst));
            continue;
        }
        found->used = true;
        m_position = found->start;
        ReadData(fieldTD, field);
    }
    m_position = end;
    ReadEndTag("Cluster");
}

// Variants, whose text does not say their type

void XMLDataReader::ReadVariant(JqVariant** slot, OrNull<const JqVariant*> variantTemplate)
{
    const TDR type = variantTemplate ? variantTemplate->GetType() : GetVoidTD();
    if (PeekTag(kXMLNoValueErr).name == kXMLDefaultTag) {
        ReadElement();
        // There is no value to read, so the slot gets the copy of a null variant.
        OrThrow(CopyJqVariant(nullptr, slot, nullptr));
        return;
    }
    TempDatum value;
    value.Init(type);
    // A void type has no data, so a null address is an error for the other types alone.
    if (!type.IsVoid())
        OrThrow(value.GetData());
    ReadData(type, value.GetData(), variantTemplate ? variantTemplate->GetData() : nullptr);
    // The slot is set last, so it keeps its contents if reading the value fails.
    OrThrow(SetJqVariantSlotContents(slot, value.GetData(), type));
}

// Measurement data

void XMLDataReader::ReadMeasureData(std::string_view tagName, const TDR& type, void* data)
{
    // The value is stored as a cluster inside the element. Both branches consume that inner
    // element and leave the outer end tag for the last line.
    const TDR cluster = TDRMeasureData(type).GetMDTElement();
    if (tagName == kXMLOldWaveformTag)
        ReadOldWaveform(cluster, data);
    else
        ReadData(cluster, data);
    ReadEndTag(tagName);
}

// Before there were time stamps, a waveform began with its start time as a number of seconds and had it once more, as a
// cluster of its own.
static std::string WithTimestamp(std::string cluster)
{
    const auto find = [&](std::string_view text, size_t from) {
        // Throws if the text isn't found, so the positions below need no check. The comma
        // expression is there to give both branches a type.
        const size_t found = cluster.find(text, from);
        return found == cluster.npos ? (OrThrow(kXMLMismatchErr), found) : found;
    };
    constexpr std::string_view kEndOfNumber = "</DBL>", kEndOfCluster = "</Cluster>";
    const size_t number = find("<DBL>", 0), numberEnd = find(kEndOfNumber, number) + kEndOfNumber.size();
    const size_t value = find("<Val>", number) + 5, valueEnd = find("</Val>", value);
    double seconds;
    int16_t format = FixedKCode(0);
    // If the value ends behind the number's end tag, it belongs to a later element and the number
    // has none.
    if (valueEnd > numberEnd || !NarrowStringToNumCore(&cluster[value], int32_t(valueEnd - value), kTCFloat64, &seconds, &format, '.'))
        OrThrow(kXMLBadValueErr);

    // Searches backwards from the label to the start of the cluster that it names. A start before
    // the end of the number would be the waveform's own cluster.
    const size_t again = cluster.rfind("<Cluster>", find("<Name>hi res t0</Name>", numberEnd));
    if (again == cluster.npos || again < numberEnd)
        OrThrow(kXMLMismatchErr);
    // Erases up to the first end tag, so the second start time may not contain a cluster itself.
    // This comes before the number is replaced, because it lies behind the number and leaves the
    // positions there valid.
    cluster.erase(again, find(kEndOfCluster, again) + kEndOfCluster.size() - again);

    ATime128 start;
    JQDataPtr(GetAbsTimeTD(), &start).SetDatumFromDouble(seconds);
    std::string startText;
    // Uses the writer, so the new element has the form that the reader expects for a time stamp.
    XMLDataWriter(&startText).WriteData(GetAbsTimeTD(), &start);
    cluster.replace(number, numberEnd - number, startText);

    // One field was removed and one replaced by another, which leaves five of six. ReadCluster
    // would refuse the old number.
    constexpr std::string_view kSixFields = "<NumElts>6";
    cluster.replace(find(kSixFields, 0), kSixFields.size(), "<NumElts>5");
    return cluster;
}

void XMLDataReader::ReadOldWaveform(const TDR& cluster, void* data)
{
    XMLDataReader reader(WithTimestamp(std::string(ReadElement())), m_context);
    // The text is read by a second reader, which must go on counting levels from here. Starting at
    // 0, it would allow deeper nesting than the limit.
    reader.m_nesting = m_nesting;
    reader.ReadData(cluster, data);
}

// Refnums

void XMLDataReader::ReadRefnum(std::string_view tagName, const TDR& type, void* data)
{
    // The kind may be missing, in which case the value comes first and no kind is compared.
    const bool hasKind = PeekTag().name != kXMLValueTag;
    if (hasKind && ReadChild("RefKind", Empty::kHasBothTags) != XMLRefnumKind(TDRRefnum(type).GetDAZuKind()))
        Fail(kXMLMismatchErr);
    if (type.IsAnyUserDefinedRefKind() || type.IsJQObjRef()) {
        const char* const kind = type.IsJQObjRef() ? XMLJQObjKind(type) : TDRUDRefnum(type).GetUserDefinedDAZu().GetUDKindName();
        if (PlainFromXML(ReadChild("RefType", Empty::kHasBothTags), kXMLSpecialsOfNames) != (kind ? kind : ""))
            Fail(kXMLMismatchErr);
    }
    if (type.IsAutoRef() || type.IsDotNetRef())  // skips further details of the type
        m_position = std::min(m_text.find("<Val>", m_position), m_text.size());
    const std::string text = PlainFromXML(ReadVal(tagName), kXMLSpecialsOfNames);
    uint32_t refnum = 0;
    if (IsRefnumNamedInXML(type)) {
        if (!text.empty()) {  // empty if there was no object
            const AutoDSHandle<LStrHandle> name(NewLStrFromStdString(text));
            // The name is turned into a number by a hook that may not be set; reading such a
            // refnum then isn't supported. Without a name the refnum stays 0.
            OrThrow(gFindRefObjTDRProc ? gFindRefObjTDRProc(*OrThrow(name.Get()), &refnum, type) : kNotSupportedErr);
        }
    } else {
        int16_t format = kHexKCode;
        // "0x1A" is read as "1A", which gives 26. The prefix is tested first, so the length can't
        // become negative.
        if (!text.starts_with("0x") || !NarrowStringToNumCore(&text[2], int32_t(text.size()) - 2, kTCUInt32, &refnum, &format, '.'))
            Fail(kXMLBadValueErr);
        // The number must be readable, but it isn't kept for these refnums.
        if (type.IsRCRefnum())
            refnum = 0;
    }
    *static_cast<uint32_t*>(data) = refnum;
}

// Reads objects with their class's default value itself. The class reads all others.
void XMLDataReader::ReadObject(std::string_view tagName, const TDR& type, void* data)
{
    const uint32_t start = m_position;
    std::string name;
    OrThrow(TDRUDClassInstDAZu(TDRRefnum(type).GetDAZu()).GetQualifiedName().ToString(name));
    const uint32_t levels = ReadNumLevels();
    // The reads move the position, so their order must be that of the text: class name, version,
    // then the end tag. Anything else in between means that the object has data of its own.
    const bool isDefault = levels == 0 ? name == g_kUltBaseClassLinkNameC
                                       : levels == 1 && ReadClassName() == name && ReadTrimmed("Version") == "0.0.0.0" && PeekTag().kind == TagKind::kEnd;
    if (isDefault) {
        OrThrow(type.ResetToDefaultData(data));
    } else {
        // Goes back to before the number of levels, as the class reads the object from its
        // beginning. It must leave the end tag, which is read below.
        m_position = start;
        OrThrow(Component<IUDClassData>::Get().ReadXML(this, type, data));
    }
    ReadEndTag(tagName);
}

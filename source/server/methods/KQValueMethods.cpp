// Methods that read and set the values of a unit's controls and indicators by their labels.
#include "components/IRemotePanel.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "data/space/FlatBuffer.h"
#include "data/space/TempDatum.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/DCOCopy.h"
#include "exec/panel/DCOTransfer.h"
#include "exec/panel/PanelData.h"
#include "exec/panel/PanelValueCopy.h"
#include "server/methods/KQMethodTable.h"
#include "server/methods/PanelValues.h"
#include "server/properties/KQPropertyTable.h"
#include "server/running/RunKQMethod.h"
#include "text/strings/PString.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDFunction.h"
#include "units/Gexon.h"
#include <algorithm>

namespace {

constexpr uint32_t kFlatVersion = 0x07008000;  // version of the flattened values that clients send

[[noreturn]] void Fail(MgErr err) { throw JQExcept(err, nullptr, _fileName_, __LINE__); }

// The value of one control or indicator.
class PanelValue {
public:
    PanelValue(DSHeader* header, int32_t index) : m_header(header), m_element(DSFPElement(header, index)), m_type(DCOValueType(header, m_element)) {}

    const TDR& Type() const { return m_type; }
    // Returns the label that the type has, or else that of the terminal on the connector pane.
    std::string Label() const
    {
        const TDR named = m_type.GetName()[0] || m_element->connNum < 0 ? m_type : TDRFunction(m_header->unit->GetCPTM()).GetEltTD(uint32_t(m_element->connNum));
        return StdStringFromPStr(named.GetName());
    }
    bool IsInput() const { return !m_element->isIndicator; }

    PanelValueCopy NewCopy() const { return PanelValueCopy(m_element, m_type); }
    void Read(void* value) const
    {
        if (ReadDCOTransferData(m_header, m_element->dcoIdx, value, kTransferAlways, nullptr, nullptr))
            Fail(kMemErr);
    }
    void Show(TempDatum* value) const
    {
        if (ReadShownValue(m_header, m_element, m_type, value))
            Fail(kMemErr);
    }

    // Writes the value for the unit's code, and updates the panel and its watchers.
    void Write(const void* value) const
    {
        const int32_t index = m_element->dcoIdx;
        if (const OperateValue shown = OperateValueOf(m_header, index)) {
            TempDatum copy;
            copy.Init(m_type);
            OrThrow(m_type.CopyData(value, OrThrow(copy.GetData()), nullptr, 0));
            OrThrow(SwapOperateValue(m_header, index, copy.GetData()));
            OrThrow(DCOOperateValueChanged(m_header, index, false));
            Component<IRemotePanel>::Get().FPPUpdateFPDCO(m_header->owner, index);
        } else
            OrThrow(WriteDCOTransferData(m_header, index, value, kTransferPanel, nullptr, nullptr, 0));
    }

private:
    DSHeader* const m_header;
    const FPDCOInfoTableEntry* const m_element;
    const TDR m_type;
};

}  // namespace

static DSHeader* DataOf(const KQMethodCall& call)
{
    MarkKQRefMethodUse(&call.ref);
    DataSpace* const dataSpace = KQRefEffectiveDS(&call.ref, false);
    return dataSpace ? dataSpace->Header() : nullptr;
}

static int32_t CountOf(OrNull<DSHeader*> header) { return header && DSFPElements(header) ? header->fpElementCount : 0; }

// Finds a control or indicator by its label. If two have the same label, the first counts.
static PanelValue Find(const KQMethodCall& call)
{
    const std::string name = call.Text(1);
    if (name.empty()) {
        PPrintf(call.errorText, "no name provided");
        Fail(kArgErr);
    }
    DSHeader* const header = DataOf(call);
    for (int32_t i = 0; i < CountOf(header); i++)
        if (PanelValue value(header, i); value.Label() == name)
            return value;
    PPrintf(call.errorText, "\"%s\" not found", name.c_str());
    Fail(kArgErr);
}

static PanelValue Find(const KQMethodCall& call, const TDR& type, bool goesIntoVariants)
{
    if (!type) {
        DBG_REPORT(kDPrintf, "\"" << call.Text(1).c_str() << " has malformed type descriptor");
        Fail(kArgErr);
    }
    const PanelValue value = Find(call);
    if (!(goesIntoVariants && value.Type().IsJqVariant()) && value.Type().CmpTD(type, 0) & (kDiffNotConvertible | kDiffConvert)) {
        PPrintf(call.errorText, "\"%s\" type descriptor does not match", call.Text(1).c_str());
        Fail(kArgErr);
    }
    return value;
}

// -- Flattened

static void PutFlat(const KQMethodCall& call, const PanelValue& value, ValueCell out)
{
    const PanelValueCopy datum = value.NewCopy();
    value.Read(OrThrow(datum.GetData()));
    std::string flat(size_t(FlatSizeTDR(value.Type(), datum.GetData(), kFlatVersion)), '\0');
    FlattenDataToBuffer(flat.data(), value.Type(), datum.GetData(), kFlatVersion, call.caller.refnums);
    out.PutText(std::string_view(flat));
}

static MgErr ReadFlat(const KQMethodCall& call)
{
    if (!call.Has(0) && !call.Has(2))
        return kNoErr;
    const PanelValue value = Find(call);
    if (call.Has(0))
        PutFlat(call, value, call.Cell(0));
    if (call.Has(2))
        call.Cell(2).PutWords(FlatWords(value.Type()));
    return kNoErr;
}

static MgErr WriteFlat(const KQMethodCall& call)
{
    const PanelValue value = Find(call, TypeOfWords(call.Value<UHandle>(2), call.unit.GetContext()), false);
    const PanelValueCopy datum = value.NewCopy();
    if (!datum.GetData())
        return kMemErr;
    MgErr err = kNoErr;
    const std::string flat = call.Text(3);
    UnflattenDataFromBuffer(flat.data(), uint32_t(flat.size()), value.Type(), datum.GetData(), call.unit.GetContext(), &err, kFlatVersion,
                            GetNonSwappingEndianizer(), 0, nullptr, call.caller.refnums);
    if (!err)
        value.Write(datum.GetData());
    return err;
}

// -- As variants

static void PutVariant(const PanelValue& value, ValueCell out)
{
    TempDatum datum;
    value.Show(&datum);
    out.PutVariant(value.Type(), datum.GetData());
}

static MgErr ReadVariant(const KQMethodCall& call)
{
    if (call.Has(0))
        PutVariant(Find(call), call.Cell(0));
    return kNoErr;
}

static MgErr WriteVariant(const KQMethodCall& call)
{
    if (!call.Has(2))
        return kArgErr;
    const JqVariant* const given = call.Value<JqVariant*>(2);  // null stands for an empty variant
    const TDR type = given && given->GetType() ? given->GetType() : GetVoidTD();
    const PanelValue value = Find(call, type, true);
    // The control holds the variant itself. If that contains another variant, it has the form in which values are read, and is unpacked
    // below.
    if (value.Type().IsJqVariant() && !type.IsJqVariant()) {
        value.Write(&given);
        return kNoErr;
    }
    TempDatum datum;
    datum.Init(value.Type());
    const MgErr err = given && datum.GetData() ? given->GetContents(datum.GetData(), value.Type()) : kMemErr;
    if (!err)
        value.Write(datum.GetData());
    return err;
}

// -- All values of one group

template <class Record, class Put> static MgErr PutGroup(const KQMethodCall& call, const TDR& arrayType, Put put)
{
    if (!call.Has(0))
        return kNoErr;
    DSHeader* const header = DataOf(call);
    std::vector<PanelValue> group;
    for (int32_t i = 0; i < CountOf(header); i++)
        if (PanelValue value(header, i); value.IsInput() != call.Flag(1))
            group.push_back(value);
    UHandle& array = call.Cell(0).As<UHandle>();
    const TDRArrayBase type(arrayType);
    OrThrow(Set1DArraySizeFromTDR(type.GetEltTD(), &array, uint32_t(group.size())));
    for (int32_t i = 0; i < int32_t(group.size()); i++) {
        auto& record = *reinterpret_cast<Record*>(GetEltPtr(type, array, &i));
        ValueCell(&record.name).PutText(std::string_view(group[i].Label()));
        put(group[i], record);
    }
    return kNoErr;
}

static MgErr ReadAllFlat(const KQMethodCall& call)
{
    struct Record {
        LStrHandle name;
        UHandle type;
        LStrHandle data;
    };
    return PutGroup<Record>(call, GetFlatParamArrayTD(), [&](const PanelValue& value, Record& record) {
        PutFlat(call, value, ValueCell(&record.data));
        ValueCell(&record.type).PutWords(FlatWords(value.Type()));
    });
}

static MgErr ReadAllVariants(const KQMethodCall& call)
{
    struct Record {
        LStrHandle name;
        JqVariant* value;
    };
    return PutGroup<Record>(call, GetJqGetAllCtrlValsVariant1DTD(),
                            [](const PanelValue& value, Record& record) { PutVariant(value, ValueCell(&record.value)); });
}

std::span<const KQMethod> KQValueMethods()
{
    static constexpr KQMethod kTable[] = {
        {1009, "Write a flat value", Takes<GNullTD, GetStringTD, GetInt1DTD, GetStringTD>, WriteFlat},
        {1010, "Read a flat value", Takes<GetStringTD, GetStringTD, Out<GetInt1DTD>>, ReadFlat},
        {1020, "Read all flat values", Takes<GetFlatParamArrayTD, GetBoolTD>, ReadAllFlat},
        {1051, "Write a value", Takes<GNullTD, GetStringTD, GetJqVariantTD>, WriteVariant},
        {1052, "Read a value", Takes<GetJqVariantTD, GetStringTD>, ReadVariant},
        {1053, "Read all values", Takes<GetJqGetAllCtrlValsVariant1DTD, GetBoolTD>, ReadAllVariants},
        {1130, "Read a value", Takes<GetJqVariantTD, GetStringTD>, ReadVariant},
        {1136, "Read a value", Takes<GetJqVariantTD, GetStringTD>, ReadVariant},
    };
    static_assert(std::ranges::is_sorted(kTable, {}, &KQMethod::number));
    return kTable;
}

// Methods for values that clients store in the application, and for questions about types and variants.
#include "context/JQContext.h"
#include "core/JQExcept.h"
#include "core/times/Clock.h"
#include "data/flat/DiagramTypes.h"
#include "objects/JQObjClasses.h"
#include "server/methods/AppMethodTable.h"
#include "server/NetworkServers.h"
#include "server/objects/JQObjRef.h"
#include "server/properties/KQPropertyTable.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/BitSize.h"
#include "types/core/variants/JqVariant.h"
#include "types/core/variants/TagDataTable.h"
#include "types/flat/FlatWriter.h"
#include "types/kinds/containers/FunctionCompatibility.h"
#include "data/space/TempDatum.h"
#include "types/kinds/numbers/TDVoid.h"
#include <algorithm>

// -- By name, for the whole application, and for one context

static constinit TagDataTable* gGlobalData = nullptr;  // used on the main thread only

void DisposeGlobalData() { delete std::exchange(gGlobalData, nullptr); }

static TagDataTable& Existing(OrNull<TagDataTable*> table)
{
    static TagDataTable none;
    return table ? *table : none;
}

static MgErr StoreIn(TagDataTable*& table, const AppMethodCall& call)
{
    if (!table)
        table = new TagDataTable;
    return table->Set(call.Text(1), nullptr, call.Value<JqVariant*>(2));
}

static MgErr Fetch(const TagDataTable& table, const MethodCall& call, int32_t key, int32_t value)
{
    int32_t found = 0;
    const MgErr err = table.Get(call.Text(key), &found, nullptr, call.VariantPlace(value));
    call.GiveFlag(0, found);
    return err;
}

static MgErr StoreGlobal(const AppMethodCall& call) { return call.Has(2) ? StoreIn(gGlobalData, call) : kArgErr; }
static MgErr FetchGlobal(const AppMethodCall& call) { return Fetch(Existing(gGlobalData), call, 1, 2); }
static MgErr DeleteGlobal(const AppMethodCall& call) { return Existing(gGlobalData).DeleteElement(call.Text(1)) ? kNoErr : kArgErr; }

static MgErr StoreInContext(const AppMethodCall& call)
{
    const MgErr err = StoreIn(call.context.TagData(), call);
    call.GiveFlag(0, !err);
    return err;
}
static MgErr FetchFromContext(const AppMethodCall& call)
{
    const MgErr err = Fetch(Existing(call.context.TagData()), call, 1, 2);
    return err || call.context.TagData() ? err : kArgErr;
}
static MgErr CountInContext(const AppMethodCall& call)
{
    call.Give(0, uint32_t(Existing(call.context.TagData()).Count()));
    return kNoErr;
}
static MgErr DeleteFromContext(const AppMethodCall& call)
{
    call.GiveFlag(0, Existing(call.context.TagData()).DeleteElement(call.Text(1)));
    return kNoErr;
}

// -- Types

// Clients write types in an older form. But they may also pass on a type that they got from this engine: it has the present form, and some
// types are longer in that.
static TDR TypeInEitherForm(const AppMethodCall& call, int32_t i)
{
    Int16Array** const words = call.Value<Int16Array**>(i);
    TDR type;
    const bool isOlder = !GetTypeDescFromDiagram(words, &type, &call.context) &&
                         TDIterReadWrite::FlatTDSize(type, kDiagramTypeVersion) == uint16_t((*words)->words[0]);
    return isOlder ? type : TypeOfWords(call.Value<UHandle>(i), &call.context);
}

static MgErr CompareFlatTypes(const AppMethodCall& call)
{
    constexpr uint32_t kOnlyOne = 256;
    const TDR first = TypeInEitherForm(call, 1), second = TypeInEitherForm(call, 2);
    const int32_t flags = call.Value<uint16_t>(3);
    call.Give(0, first && second ? first.CmpTD(second, flags) : bool(first) != bool(second) ? kOnlyOne : 0);
    return kNoErr;
}

// Converts data between the versions that clients of version 4 know and this version.
static MgErr ConvertOldData(const AppMethodCall& call)
{
    if (!call.Has(4) && !call.Has(5))
        return kNoErr;
    if (!call.Has(2) || !call.Has(3))
        return kArgErr;
    return ConvertOldFlatData(call.Value<Int16Array**>(2), call.Has(4) ? &call.Cell(4).As<Int16Array**>() : nullptr, call.Value<LStrHandle>(3),
                              call.Has(5) ? &call.Cell(5).As<LStrHandle>() : nullptr, &call.context, call.Flag(1));
}

static TDR TypeAt(const MethodCall& call, int32_t i)
{
    const JqVariant* const variant = call.Value<JqVariant*>(i);
    return variant && variant->GetType() ? variant->GetType() : GetVoidTD();
}

static MgErr CompareVariantTypes(const AppMethodCall& call)
{
    if (!call.Has(0) || !call.Has(1) || !call.Has(2))
        return kArgErr;
    call.Give(0, TypeAt(call, 1).CmpTD(TypeAt(call, 2), call.Value<int32_t>(3)));
    return kNoErr;
}

static MgErr SizeOfVariant(const AppMethodCall& call)
{
    call.Give(0, uint32_t(BitAccurateDataSize(TypeAt(call, 1))));
    return kNoErr;
}

// Converts the first variant's value to the type of the second, and gives it the second variant's attributes.
static MgErr ConvertVariant(const AppMethodCall& call)
{
    const JqVariant *const value = call.Value<JqVariant*>(1), *const wanted = call.Value<JqVariant*>(2);
    if (!call.Has(0) || !value || !wanted)
        return kArgErr;
    const TDR type = TypeAt(call, 2);
    TempDatum datum;
    datum.Init(type);
    auto converted = std::make_unique<JqVariant>();
    OrThrow(converted->CopyFrom(*wanted));
    if (datum.GetData())
        OrThrow(value->GetContents(datum.GetData(), type));
    OrThrow(converted->SetContents(datum.GetData(), type, kKeepAttributes));
    JqVariant*& out = *call.VariantPlace(0);
    delete std::exchange(out, converted.release());
    return kNoErr;
}

static MgErr CheckFunctions(const AppMethodCall& call)
{
    const TDR expected = TypeAt(call, 3), actual = TypeAt(call, 4);
    if (!call.Value<JqVariant*>(3) || !call.Value<JqVariant*>(4) || expected.IsVoid() || actual.IsVoid())
        return kMissingValueErr;
    std::string why;
    call.GiveFlag(1, CheckFunctionTypeCompatibility(expected, actual, &why));
    call.GiveText(2, why);
    return kNoErr;
}

static MgErr NameOfClass(const AppMethodCall& call)
{
    const int32_t classId = call.Value<int32_t>(1);
    const int32_t index = GetObjInfoTableIdx(classId);
    const bool isInRange = (1 <= classId && classId <= 134) || (16384 <= classId && classId <= 16537);
    if (!isInRange)
        return kArgErr;
    call.GiveText(0, gJQObjs[std::max(index, 0)].name);  // a number without a class gets the name of the general class
    return kNoErr;
}

static MgErr CompareObjects(const AppMethodCall& call)
{
    const uint32_t a = call.Value<uint32_t>(1), b = call.Value<uint32_t>(2);
    call.GiveFlag(0, a && b && CompareJQObjRefs(a, b));
    return kNoErr;
}

// Returns the network traffic of panels: of those shown on other machines (kServers), or of those shown here.
template <bool kServers> static MgErr GiveNetLoad(const AppMethodCall& call)
{
    const uint32_t since = call.Value<ATime128>(1).GetSeconds32();
    if (call.Has(2))
        GetCurrentATime128(static_cast<ATime128*>(call.Place(2)));
    auto* const records = static_cast<UHandle*>(call.Place(3));
    if (!records)
        return kNoErr;
    const MgErr err = GetFPNetLoadTD().ResetToDefaultData(records);
    return err ? err : Component<IPanelServer>::Get().NetLoad(kServers, since, records);
}

std::span<const AppMethod> AppDataMethods()
{
    static constexpr AppMethod kTable[] = {
        {2018, "Convert old data", Takes<GNullTD, GetBoolTD, GetInt1DTD, GetStringTD, Out<GetInt1DTD>, Out<GetStringTD>>, ConvertOldData},
        {2028, "Compare flat types", Takes<GetuL, GetInt1DTD, GetInt1DTD, GetuW>, CompareFlatTypes},
        {2030, "Traffic of panels served", Takes<GNullTD, GetATime128TD, Out<GetATime128TD>, Out<GetFPNetLoadTD>>, GiveNetLoad<true>},
        {2034, "Traffic of panels shown", Takes<GNullTD, GetATime128TD, Out<GetATime128TD>, Out<GetFPNetLoadTD>>, GiveNetLoad<false>},
        {2046, "Compare objects", Takes<GetBoolTD, GetJQGenericObjRefTD, GetJQGenericObjRefTD>, CompareObjects},
        {2111, "Store a value", Takes<GNullTD, GetStringTD, GetJqVariantTD>, StoreGlobal},
        {2112, "Fetch a value", Takes<GetBoolTD, GetStringTD, Out<GetJqVariantTD>>, FetchGlobal},
        {2113, "Delete a value", Takes<GNullTD, GetStringTD>, DeleteGlobal},
        {2127, "Compare types", Takes<GetuL, GetJqVariantTD, GetJqVariantTD, GetuL>, CompareVariantTypes},
        {2139, "Fetch a value of the context", Takes<GetBoolTD, GetStringTD, Out<GetJqVariantTD>>, FetchFromContext},
        {2140, "Store a value in the context", Takes<GetBoolTD, GetStringTD, GetJqVariantTD, GetuL>, StoreInContext},
        {2141, "Count the context's values", Takes<GetuL>, CountInContext},
        {2142, "Delete a value of the context", Takes<GetBoolTD, GetStringTD, GetuL>, DeleteFromContext},
        {2156, "Name of a class", Takes<GetStringTD, GetuL>, NameOfClass},
        {2187, "Size of a value", Takes<GetuL, GetJqVariantTD>, SizeOfVariant},
        {2358, "Convert a value", Takes<GetJqVariantTD, GetJqVariantTD, GetJqVariantTD>, ConvertVariant},
        {2392, "Check a function's type", Takes<GNullTD, Out<GetBoolTD>, Out<GetStringTD>, GetJqVariantTD, GetJqVariantTD>, CheckFunctions},
    };
    static_assert(std::ranges::is_sorted(kTable, {}, &AppMethod::number));
    return kTable;
}

/*
 * Ties type codes to the factories that read them and, for some codes, to a built-in descriptor.
 * The table kKinds serves both uses: RegisterTypeFactories copies its factories into
 * gTypeFactories, which is indexed by type code, while MakeDefault searches the table itself and
 * doesn't look at gTypeFactories. ClearTypeFactories empties the array again.
 */
#include "core/DebugStream.h"
#include "types/core/StaticTD.h"
#include "types/core/TDJQVariant.h"
#include "types/core/TDTypeFactory.h"
#include "types/kinds/TDAlignmentMarker.h"
#include "types/kinds/TDArray.h"
#include "types/kinds/TDBasicNumeric.h"
#include "types/kinds/TDBlock.h"
#include "types/kinds/TDBoolean.h"
#include "types/kinds/TDCStr.h"
#include "types/kinds/TDCluster.h"
#include "types/kinds/TDFixedPoint.h"
#include "types/kinds/TDFunction.h"
#include "types/kinds/TDMeasureData.h"
#include "types/kinds/TDPath.h"
#include "types/kinds/TDPict.h"
#include "types/kinds/TDPolyKQ.h"
#include "types/kinds/TDPtr.h"
#include "types/kinds/TDPtrTo.h"
#include "types/kinds/TDRefnum.h"
#include "types/kinds/TDString.h"
#include "types/kinds/TDSubArray.h"
#include "types/kinds/TDSubString.h"
#include "types/kinds/TDTag.h"
#include "types/kinds/TDVoid.h"
#include <algorithm>
#include <initializer_list>

// A slot is null until a factory is registered for its code, so a null entry means that no factory
// reads that code.
TDTypeFactory* gTypeFactories[kTypeFactories];

// Several codes may name the same factory, as kTCEnumUInt8 does with gUInt8Factory. A line that
// leaves out the last member gets a null getDefault, which MakeDefault takes as "no built-in
// descriptor".
struct KindLine {
    int32_t typeCode;
    TDTypeFactory* factory;
    const TDR& (*getDefault)() = nullptr;  // the built-in descriptor of the bare code
};

// Each kind adds a line for every type code that it reads: {kTCInt8, &gInt8Factory, GetiB},
static constexpr std::initializer_list<KindLine> kKinds = {
    {kTCVoid, &gVoidFactory, GetVoidTD},
#define TD_LINE(Kind, Get) {kTC##Kind, &g##Kind##Factory, Get},
    TD_BASIC_NUMERIC_KINDS(TD_LINE)
#undef TD_LINE
    {kTCEnumUInt8, &gUInt8Factory},
    {kTCEnumUInt16, &gUInt16Factory},
    {kTCEnumUInt32, &gUInt32Factory},
    {kTCUnitFloat32, &gFloat32Factory},
    {kTCUnitFloat64, &gFloat64Factory},
    {kTCUnitFloatExt, &gFloatExtFactory},
    {kTCUnitComplex64, &gComplex64Factory},
    {kTCUnitComplex128, &gComplex128Factory},
    {kTCUnitComplexExt, &gComplexExtFactory},
    {kTCBooleanU16, &gBooleanU16Factory},
    {kTCBoolean, &gBooleanFactory, GetBoolTD},
    {kTCString, &gStringFactory, GetStringTD},
    {kTCPath, &gPathFactory, GetPathTD},
    {kTCPict, &gPictFactory, GetPictTD},
    {kTCCStr, &gCStrFactory},
    {kTCPStr, &gPStrFactory},
    {kTCTag, &gTagFactory, GetTagTD},
    {kTCSubString, &gSubStringFactory, GetSubStringTD},
    {kTCArray, &gArrayFactory},
    {kTCArrayDataPtr, &gArrayDataPtrFactory},
    {kTCSubArray, &gSubArrayFactory},
    {kTCCluster, &gClusterFactory},
    {kTCJqVariant, &gJQVariantFactory, GetJqVariantTD},
    {kTCFixedPoint, &gFixedPointFactory, GetFixedPointTD},
    {kTCMeasureData, &gMeasureDataFactory},
    {kTCBlock, &gBlockFactory},
    {kTCTypeBlock, &gTypeBlockFactory},
    {kTCVoidBlock, &gVoidBlockFactory},
    {kTCAlignedBlock, &gAlignedBlockFactory},
    {kTCRepeatedBlock, &gRepeatedBlockFactory},
    {kTCAlignmentMarker, &gAlignmentMarkerFactory},
    {kTCRefnum, &gRefnumFactory},
    {kTCPtr, &gPtrFactory},
    {kTCPtrTo, &gPtrToFactory},
    {kTCPolyKQ, &gPolyKQFactory},
    {kTCFunction, &gFunctionFactory, GetFctnTD},
};

TDImpPtr TDTypeFactory::CreateUnflattenHandler(int16_t) { return nullptr; }

void RegisterTypeFactory(uint16_t typeCode, TDTypeFactory* factory)
{
    // The code is used as an index below, so kTypeFactories itself is already one too far. Such a
    // call is reported and changes nothing.
    if (typeCode >= kTypeFactories) {
        DBG_REPORT(kDWarn, "Registering an invalid type factory");
        return;
    }
    // This is only a report: the later factory still replaces the earlier one. Running
    // RegisterTypeFactories twice without ClearTypeFactories in between ends up here.
    if (gTypeFactories[typeCode])
        DBG_REPORT(kDWarn, "Reregistering a type factory");
    gTypeFactories[typeCode] = factory;
}

void RegisterTypeFactories()
{
    for (const KindLine& kind : kKinds)
        RegisterTypeFactory(kind.typeCode, kind.factory);
}

// Resets all slots to null, so that a later registration doesn't count as a second one.
void ClearTypeFactories() { std::fill(std::begin(gTypeFactories), std::end(gTypeFactories), nullptr); }

const TDImpPtr& MakeDefault(int32_t typeCode)
{
    const int32_t plain = PlainTypeCode(typeCode);
    // A line matches only if it also has a getter. For the plain code kTCArray, the line is found
    // but has none, so the loop runs to its end and the caller gets the report and the null
    // descriptor.
    for (const KindLine& kind : kKinds)
        if (kind.typeCode == plain && kind.getDefault)
            return kind.getDefault().GetTDImpPtr();
    DBG_REPORT(kDWarn, "MakeDefault for type " << DbgFmtHex(plain) << " not supported yet");
    return GNullTD().GetTDImpPtr();
}

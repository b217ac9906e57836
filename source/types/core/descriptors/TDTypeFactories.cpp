#include "core/DebugStream.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/variants/TDJQVariant.h"
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/containers/TDAlignmentMarker.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDArrayInterface.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDCStr.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/containers/TDInterfaceToData.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDPict.h"
#include "types/kinds/refnums/TDPolyKQ.h"
#include "types/kinds/containers/TDExtData.h"
#include "types/kinds/containers/TDPtr.h"
#include "types/kinds/containers/TDPtrTo.h"
#include "types/kinds/refnums/TDRefnum.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/containers/TDSubArray.h"
#include "types/kinds/texts/TDSubString.h"
#include "types/kinds/refnums/TDTag.h"
#include "types/kinds/numbers/TDVoid.h"
#include <algorithm>
#include <initializer_list>

TDTypeFactory* gTypeFactories[kTypeFactories];

struct KindLine {
    TDTypeCode typeCode;
    TDTypeFactory* factory;
    const TDR& (*getDefault)() = nullptr;  // gives the built-in descriptor for a type code without further data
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
    {kTCExtData, &gExtDataFactory},
    {kTCPolyKQ, &gPolyKQFactory},
    {kTCArrayInterface, &gArrayInterfaceFactory},
    {kTCInterfaceToData, &gInterfaceToDataFactory},
    {kTCFunction, &gFunctionFactory, GetFctnTD},
};

TDImpPtr TDTypeFactory::CreateUnflattenHandler(int16_t) { return nullptr; }

void RegisterTypeFactory(uint16_t typeCode, TDTypeFactory* factoryToKeep)
{
    if (typeCode >= kTypeFactories) {
        DBG_REPORT(kDWarn, "Registering an invalid type factory");
        return;
    }
    if (gTypeFactories[typeCode])
        DBG_REPORT(kDWarn, "Reregistering a type factory");
    gTypeFactories[typeCode] = factoryToKeep;
}

void RegisterTypeFactories()
{
    for (const KindLine& kind : kKinds)
        RegisterTypeFactory(kind.typeCode, kind.factory);
}

void ClearTypeFactories() { std::fill(std::begin(gTypeFactories), std::end(gTypeFactories), nullptr); }

const TDImpPtr& MakeDefault(TDTypeCode typeCode)
{
    const TDTypeCode plain = PlainTypeCode(typeCode);
    for (const KindLine& kind : kKinds)
        if (kind.typeCode == plain && kind.getDefault)
            return kind.getDefault().GetTDImpPtr();
    DBG_REPORT(kDWarn, "MakeDefault for type " << DbgFmtHex(plain) << " not supported yet");
    return GNullTD().GetTDImpPtr();
}

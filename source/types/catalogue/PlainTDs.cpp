// Descriptors that consist of a single kind, and arrays of other descriptors.
#include "types/catalogue/BuiltInTDs.h"
#include "types/catalogue/Recipe.h"
#include "types/catalogue/VariableNames.h"
#include "types/core/variants/TDJQVariant.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDArrayInterface.h"
#include "types/kinds/containers/TDPtr.h"
#include "types/kinds/containers/TDSubArray.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/refnums/TDContainerRefnum.h"
#include "types/kinds/refnums/TDEventRefnums.h"
#include "types/kinds/refnums/TDSessionRefnums.h"
#include "types/kinds/refnums/TDSimpleRefnum.h"
#include "types/kinds/refnums/TDTag.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include "types/kinds/texts/TDCStr.h"
#include "types/kinds/texts/TDString.h"

// Defines an accessor whose descriptor is made by one call of a kind's builder.
#define PLAIN_TD(name, ...)                                      \
    const TDR& name()                                            \
    {                                                            \
        static constinit StaticTDHolder typeContainer;           \
        return StaticTD(typeContainer, [] { return __VA_ARGS__; }); \
    }

// Returns null if memory was short for the element's descriptor. An array without an element
// type would otherwise be kept for the rest of the run.
template <class Kind> static TDR ArrayOf(int32_t dims, const TDR& element) { return element ? TDR(Kind(dims, element)) : TDR(); }

// Arrays
CATALOGUE_TD(GetStr1DTD, Array(nullptr, Str()))
PLAIN_TD(GetStr2DTD, ArrayOf<TDRArray>(2, GetStringTD()))
CATALOGUE_TD(GetPath1DTD, Array(nullptr, Pathname()))
CATALOGUE_TD(GetBool1DTD, Array(nullptr, Bool()))
CATALOGUE_TD(GetIWord1DTD, Array(nullptr, I16()))
PLAIN_TD(GetSingle2DTD, ArrayOf<TDRArray>(2, GetfS()))
CATALOGUE_TD(GetExt1DTD, Array(nullptr, EXT()))
CATALOGUE_TD(GetCpS1DTD, Array(nullptr, Copy(GetcS)))
CATALOGUE_TD(GetCpD1DTD, Array(nullptr, Copy(GetcD)))
CATALOGUE_TD(GetCpX1DTD, Array(nullptr, Copy(GetcX)))
CATALOGUE_TD(GetJqVariant1DTD, Array(nullptr, Variant()))
CATALOGUE_TD(GetErrorIOC1DTD, Array(nullptr, Copy(GetErrorIOCTD)))
CATALOGUE_TD(GetRect1DTD, Array(nullptr, Copy(GetRectTD)))
CATALOGUE_TD(GetJQConflictChoice1DTD, Array(nullptr, Copy(GetJQConflictChoiceTD)))
CATALOGUE_TD(GetPenState1DTD, Array(nullptr, Copy(GetPenStateTD)))
CATALOGUE_TD(GetDragDataElement1DTD, Array(nullptr, Copy(GetDragDataElementTD)))
CATALOGUE_TD(GetWiringRule1DTD, Array(nullptr, Copy(GetWiringRuleTD)))
CATALOGUE_TD(GetWaveform1DTD, Array(nullptr, Copy(GetAnalogWaveformTD)))
CATALOGUE_TD(GetUDClassMutationHistoryTD, Array("Mutation History", Copy(GetUDClassMutationRecordTD)))
PLAIN_TD(GetSub1DWaveformTD, ArrayOf<TDRSubArray>(1, GetAnalogWaveformTD()))
PLAIN_TD(GetVoid1DArrayInterfaceTD, ArrayOf<TDRArrayInterface>(1, GetVoidTD()))

// Arrays of references to objects
CATALOGUE_TD(GetJQControlRefConstObjRef1DTD, Array(nullptr, Copy(GetJQControlRefConstObjRefTD)))
CATALOGUE_TD(GetPropNodes1DTD, Array(nullptr, Copy(GetJQPropertyObjRefTD)))
CATALOGUE_TD(GetInvokeNodes1DTD, Array(nullptr, Copy(GetJQInvokeObjRefTD)))
CATALOGUE_TD(GetLocals1DTD, Array(nullptr, Copy(GetJQLocalObjRefTD)))
CATALOGUE_TD(GetTerminals1DTD, Array(nullptr, Copy(GetJQTerminalObjRefTD)))
CATALOGUE_TD(GetLoops1DTD, Array(nullptr, Copy(GetJQLoopObjRefTD)))
CATALOGUE_TD(GetDiagrams1DTD, Array(nullptr, Copy(GetJQDiagramObjRefTD)))
CATALOGUE_TD(GetJQLibraryObjRef1DTD, Array(nullptr, Copy(GetJQLibraryObjRefTD)))
CATALOGUE_TD(GetJQSplitterObjRef1DTD, Array(nullptr, Copy(GetJQSplitterObjRefTD)))
CATALOGUE_TD(GetJQPaneObjRef1DTD, Array(nullptr, Copy(GetJQPaneObjRefTD)))
CATALOGUE_TD(GetJQProjectObjRef1DTD, Array(nullptr, Copy(GetJQProjectObjRefTD)))
CATALOGUE_TD(GetPage1DTD, Array(nullptr, Copy(GetJQPageObjRefTD)))
CATALOGUE_TD(GetGObjects1DTD, Array(nullptr, Copy(GetJQGObjectObjRefTD)))
CATALOGUE_TD(GetDigNum1DTD, Array(nullptr, Copy(GetJQDigitalObjRefTD)))
CATALOGUE_TD(GetControls1DTD, Array(nullptr, Copy(GetJQControlObjRefTD)))
CATALOGUE_TD(GetDecors1DTD, Array(nullptr, Copy(GetJQDecorationObjRefTD)))
CATALOGUE_TD(GetAppRef1DTD, Array(nullptr, Copy(GetJQObjAppRefTD)))
CATALOGUE_TD(GetJQGenericObjRef1DTD, Array(nullptr, Copy(GetJQGenericObjRefTD)))

// Numbers, texts, times, variants
PLAIN_TD(GetATime128TD, TDRTimestamp(nullptr))
PLAIN_TD(GetAnalogWaveformTD, TDRFloat64Waveform(nullptr))
PLAIN_TD(GetPStrTD, TDRPStr(nullptr))
PLAIN_TD(GetCStrTD, TDRCStr(nullptr))
PLAIN_TD(GetPtrTD, TDRPtr(nullptr))
CATALOGUE_TD(GetMemoryTypeGTypeDataTD, I32())
CATALOGUE_TD(GetVariantGTypeDataTD, Variant())
CATALOGUE_TD(GetSimNodeNewPrivDataTD, Variant())
CATALOGUE_TD(GetDynamicTD, Copy(GetVoidTD))
PLAIN_TD(GetExpressDynamicTD, TDRExpressDynamic(nullptr))
PLAIN_TD(GetDigitalTableTD, TDRDigitalTable(nullptr))
CATALOGUE_TD(GetEventSourceTD, Typedef("eventsource.ctl", U32()))
PLAIN_TD(GetUDClassInstTD, TDRUDClassInst::ConstructUltBaseClass())
PLAIN_TD(GetPropNumRepTD, [] {
    // PLAIN_TD puts its argument behind a return, so several statements have to sit in a lambda
    // that is called on the spot. The enum is taken in its writable form because the typedef is
    // set on a writable descriptor, before it is checked in.
    TDW enumeration = MakeNumRepTD().CloneOrCheckOut();
    // SetTypedef returns an error code, so the branches read the other way round from a success
    // test: a nonzero code gives null, and zero gives the checked-in enum. Without this, an enum
    // that lacks its typedef would be kept for the rest of the run.
    return enumeration.SetTypedef(TDRTypedef(QualifiedName("JQNumericRepresentation.ctl"), 0)) ? TDR() : enumeration.CheckIn();
}())

// Refnums and tags
PLAIN_TD(GetMenuRefTD, TDRMenuRefnum(nullptr))
PLAIN_TD(GetVisaRefTD, TDRVisaRefnum(nullptr))
PLAIN_TD(GetIVIRefTD, TDRIVIRefnum(nullptr))
PLAIN_TD(GetSAMPRATaskRefTD, TDRSampraRefnum(nullptr))
PLAIN_TD(GetSAMPRAChannelRefTD, TDRSampraRefnum("Channel"))
PLAIN_TD(GetEventRegRefTD, TDREventRegRefnum("Event Registration Refnum"))
PLAIN_TD(GetUserEventRefTD, TDRUserEventRefnum(GetStringTD(), nullptr))
PLAIN_TD(GetJQCopyEventRefTD, TDRUserEventRefnum(TDRString("Text"), nullptr))
PLAIN_TD(GetGenClassTagTD, TDRUserDefinedTag(nullptr))
PLAIN_TD(GetSampraDeviceTagTD, TDRTag(12))
PLAIN_TD(GetHYXTagTD, TDRTag(1))
PLAIN_TD(GetDAQTagTD, TDRTag(2))

// Builds a refnum with a tag type of the same type name.
static TDR BuildVariableRefnumTD(const char* genericTypeName, const char* className)
{
    // Both parameters are plain C strings, so the compiler can't notice if they are swapped; the
    // type name comes first. Only the refnum receives the class name. For GetIOVariableRefTD the
    // refnum gets kVariableTypeName and kIOVariableClassName, while its tag gets kVariableTypeName
    // alone.
    TDWUserDefinedTagRefnum refnum(genericTypeName, className);
    // The tag starts from the descriptor that GetGenClassTagTD shares among its callers. The class
    // is therefore set on a writable descriptor of its own; writing to the shared one would give
    // other users of the generic tag the class meant for this refnum.
    TDWUserDefinedTag tag(GetGenClassTagTD().CloneOrCheckOut());
    // Both setters return zero on success, hence the negations. The && fixes the order: the class
    // goes into the tag first, then the tag is checked in and handed to the refnum. If SetTagClass
    // fails, the right side doesn't run, so a tag without its class is neither checked in nor
    // attached.
    const bool built = !tag.SetTagClass(genericTypeName) && !refnum.SetTagTD(tag.CheckIn());
    // The refnum is checked in last, when its tag is already part of it. If either step failed the
    // result is null, so that a refnum without its proper tag isn't kept for the rest of the run.
    return built ? refnum.CheckIn() : TDR();
}

// The four variable refnums share kVariableTypeName, so their tags get the same class and only the
// class name of the refnum tells them apart. The stream refnum has kDataExchangeTypeName in both
// places.
PLAIN_TD(GetVariableRefTD, BuildVariableRefnumTD(kVariableTypeName, kVariableClassName))
PLAIN_TD(GetIOVariableRefTD, BuildVariableRefnumTD(kVariableTypeName, kIOVariableClassName))
PLAIN_TD(GetWSQVariableRefTD, BuildVariableRefnumTD(kVariableTypeName, kWSQVariableClassName))
PLAIN_TD(GetVariableObjectRefTD, BuildVariableRefnumTD(kVariableTypeName, kVariableObjectClassName))
PLAIN_TD(GetStreamRefTD, BuildVariableRefnumTD(kDataExchangeTypeName, kNetworkStreamClassName))

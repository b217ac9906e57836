/*
 * Turns a property number into the functions that read or set that property of an open object or
 * engine. ResolvePropertyRow picks one of two tables by the object's generic type and hands out a
 * row, from which the caller takes the function for its case. The destination travels as an
 * untyped pointer, so the function in the row fixes the type it must point to. The simple getters
 * store their answer through Give, which writes nothing once the status has failed.
 */
#include "variables/objects/PropertyTables.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "services/errors/ErrorClusters.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/DataPtr.h"
#include "types/core/variants/JqVariant.h"
#include "variables/addresses/AddressCalls.h"
#include "variables/addresses/URL.h"
#include "variables/objects/CallbackStatus.h"
#include <algorithm>

namespace fq::variable::dynamic {

void GiveText(const std::string& textOrNone, void* textOut) { StdStringToLStr(textOrNone, static_cast<LStrHandle*>(textOut)); }
void GiveAddress(OrNull<const URL*> url, void* textOut) { GiveText(url ? url->normalizedURLStr(true) : "", textOut); }

namespace getters {

// -- Properties of all objects

static void GetName(IObject& object, void* value, JQStatus& status) { GiveText(object.name(status), value); }
static void GetClassId(IObject& object, void* value, JQStatus& status) { GiveText(object.omClassName(status), value); }
static void GetEngineClassId(IEngine& engine, void* value, JQStatus& status) { GiveText(engine.omEngineClassName(status), value); }
static void GetURL(IObject& object, void* value, JQStatus& status) { ObjectURLText(object, static_cast<LStrHandle*>(value), status, true); }

// The right is a template argument, so that each right yields a separate function with the plain
// ObjectGetter signature that a row can hold.
template <uint32_t right> static void GetAllows(IObject& object, void* value, JQStatus& status)
{
    // The comparison comes before the conversion to uint8_t. A mask result such as 0x100 would
    // otherwise be cut to 0 and read as a right that isn't granted.
    Give<uint8_t>((object.getAllowedAccess(status) & right) != 0, value, status);
}

static void GetDatatype(IObject& object, void* value, JQStatus& status)
{
    const TDR type = object.getActualTDR(status);
    // Tests code() and not failed(), so a nonzero code that isn't a failure leaves the variant
    // alone too. The data pointer is null because the type itself is the answer.
    if (!status.code())
        status.merge(SetJqVariantSlotContents(static_cast<JqVariant**>(value), nullptr, type), true);
}

// -- Properties of publish-subscribe variables. PubSubVariable returns null for other objects; the status has then failed.

static IWSQVariable* PubSubVariable(IObject& object, JQStatus& status, int32_t code = kArgErr)
{
    IVariable* const variable = object.asVariable(status);
    IWSQVariable* const found = variable ? variable->asWSQVariable(status) : nullptr;
    if (!found)
        status.raise(code);
    return found;
}

// The member function is fixed at compile time, which leaves an ordinary function for the table. T
// has to be spelled out because value carries no type: with uint8_t, the answer is converted to
// one byte and just that byte is written.
template <class T, auto ask> static void GetOfPubSub(IObject& object, void* value, JQStatus& status)
{
    if (const IWSQVariable* const variable = PubSubVariable(object, status))
        Give<T>((variable->*ask)(status), value, status);
}

static void GetWSQRawQuality(IObject& object, void* value, JQStatus& status)
{
    // The destination must have this layout: the quality in the first eight bytes, then the code
    // at offset 8.
    struct RawQuality {
        uint64_t quality = 0;
        int32_t code = 0;
    } raw;
    if (IWSQVariable* const variable = PubSubVariable(object, status, kBadObjRefErr))
        variable->getRawQuality(&raw.quality, &raw.code, status);
    // Also runs without a variable. PubSubVariable has failed the status by then, so Give doesn't
    // store the zeros.
    Give(raw, value, status);
}

static void GetWSQQuality(IObject& object, void* value, JQStatus& status)
{
    const IWSQVariable* const variable = PubSubVariable(object, status);
    if (!variable)
        return;
    // Collected apart from the caller's array, so that a failed query leaves that array as it was.
    std::vector<ErrorIOClust> errors;
    variable->getQuality(&errors, status);
    if (status.failed())
        return;
    DataPtr array(static_cast<UHandle*>(value), GetErrorIOC1DTD());
    MgErr err = array.SetNumElts(0);  // disposes of the texts of the former elements
    // The copy below overwrites handles without disposing of them, so it needs elements that own
    // no text yet. If just this second resize fails, the array ends up empty.
    if (!err)
        err = array.SetNumElts(int32_t(errors.size()));
    if (!err && !errors.empty())
        std::ranges::copy(errors, static_cast<ErrorIOClust*>(array.Begin().GetData()));  // from now on the array owns the texts
    // After a failed resize nothing was copied, so the texts still belong to this function and are
    // disposed of here.
    for (const ErrorIOClust& error : errors)
        if (err)
            DSDisposeHandle(error.source);
    status.merge(err, true);
}

// Returns the address of a variable that is also a container, otherwise none. Programs open the container by that address, but with another
// class.
static void GetAsWSQContainer(IObject& object, void* value, JQStatus& status)
{
    // There are two negative answers: an object that isn't a publish-subscribe variable raises
    // kArgErr, while a variable that can't have children succeeds with an empty text.
    if (const IWSQVariable* const variable = PubSubVariable(object, status))
        GiveAddress(variable->canHaveChildren(status) ? object.url(status) : nullptr, value);
}

// The counterpart of GetAsWSQContainer, from the container to the variable at the same address. A
// container that is neither readable nor writable gives an empty text without an error.
static void GetAsWSQVariable(IObject& object, void* value, JQStatus& status)
{
    IContainer* const container = object.asContainer(status);
    const IWSQContainer* const found = container ? container->asWSQContainer(status) : nullptr;
    if (found)
        GiveAddress(found->isReadableOrWritable(status) ? object.url(status) : nullptr, value);
    else
        status.raise(kArgErr);
}

// -- Properties of I/O engines

static IIOVariableEngine* IOEngine(IEngine& engine, JQStatus& status)
{
    // The query takes no status, so null is its only sign of another kind of engine, and the error
    // has to be raised here.
    IIOVariableEngine* const found = engine.asIOVariableEngine();
    if (!found)
        status.raise(kArgErr);
    return found;
}

template <class T, auto ask> static void GetOfIOEngine(IEngine& engine, void* value, JQStatus& status)
{
    if (IIOVariableEngine* const found = IOEngine(engine, status))
        Give<T>((found->*ask)(status), value, status);
}

// Here value is the input. T must agree with the getter in the same row, so that a program can
// write back what it has read.
template <class T, auto tell> static void SetOfIOEngine(IEngine& engine, void* value, JQStatus& status)
{
    if (IIOVariableEngine* const found = IOEngine(engine, status))
        (found->*tell)(*static_cast<const T*>(value), status);
}

static void GetIOEngineFaultList(IEngine& engine, void* value, JQStatus& status)
{
    // The engine fills the caller's handle itself, so Give isn't involved and value must be the
    // address of a handle.
    if (IIOVariableEngine* const found = IOEngine(engine, status))
        found->GetFaultList(true, static_cast<uint8_t***>(value), nullptr, status);
}

static void GetIOEngineFaultConfig(IEngine& engine, void* value, JQStatus& status)
{
    if (IIOVariableEngine* const found = IOEngine(engine, status))
        found->GetFaultConfig(static_cast<uint8_t***>(value), status);
}

}  // namespace getters

// -- The tables

using namespace getters;

static constexpr int32_t kProperties = 28;

// A row is found by its position; the numbers in the comments have no effect. Empty rows must
// stay, or the later properties would move. The columns are the object getter, engine getter and
// engine setter, so row 18 can be read and set on an engine but doesn't exist for objects.
static constexpr PropertyRow variableFunctbl[] = {
    /*  0 */ {},
    /*  1 */ {GetName},
    /*  2 */ {GetParent},
    /*  3 */ {GetChildren},
    /*  4 */ {},
    /*  5 */ {},
    /*  6 */ {},
    /*  7 */ {nullptr, GetRemoteEngines},
    /*  8 */ {GetClassId, GetEngineClassId},
    /*  9 */ {GetURL, GetRoot},
    /* 10 */ {nullptr, GetRoot},
    /* 11 */ {GetAsWSQContainer},
    /* 12 */ {GetAsWSQVariable},
    /* 13 */ {GetAllVariableDescendents},
    /* 14 */ {GetAllows<IObject::kReadAccess>},
    /* 15 */ {GetAllows<IObject::kWriteAccess>},
    /* 16 */ {GetEngine},
    /* 17 */ {GetDatatype},
    /* 18 */ {nullptr, GetOfIOEngine<uint32_t, &IIOVariableEngine::GetScanPeriod>, SetOfIOEngine<uint32_t, &IIOVariableEngine::SetScanPeriod>},
    /* 19 */ {nullptr, GetOfIOEngine<int32_t, &IIOVariableEngine::GetEngineMode>, SetOfIOEngine<int32_t, &IIOVariableEngine::SetEngineMode>},
    /* 20 */ {nullptr, GetOfIOEngine<uint8_t, &IIOVariableEngine::GetForcingEnabled>, SetOfIOEngine<uint8_t, &IIOVariableEngine::SetForcingEnabled>},
    /* 21 */ {nullptr, GetIOEngineFaultList},
    /* 22 */ {nullptr, GetIOEngineFaultConfig},
    /* 23 */ {GetOfPubSub<uint32_t, &IWSQVariable::getClientSideBufferSize>},
    /* 24 */ {GetOfPubSub<uint32_t, &IWSQVariable::getNumElementsInReadBuffer>},
    /* 25 */ {GetOfPubSub<uint8_t, &IWSQVariable::isConnected>},
    /* 26 */ {GetWSQQuality},
    /* 27 */ {GetWSQRawQuality},
};
// Ties the table to the bound that ResolvePropertyRow checks. It notices an added or dropped row,
// but not two that were swapped.
static_assert(std::size(variableFunctbl) == kProperties);

// The same number can mean another property here: 26 stores a single byte, but an array of error
// clusters in the table above. The value's type therefore depends on the generic type as well. No
// row has engine functions.
static constexpr PropertyRow dexFunctbl[] = {
    /*  0 */ {},
    /*  1 */ {GetName},
    /*  2 */ {},
    /*  3 */ {},
    /*  4 */ {},
    /*  5 */ {},
    /*  6 */ {},
    /*  7 */ {},
    /*  8 */ {},
    /*  9 */ {GetURL},
    /* 10 */ {},
    /* 11 */ {},
    /* 12 */ {},
    /* 13 */ {},
    /* 14 */ {GetAllows<IObject::kReadAccess>},
    /* 15 */ {GetAllows<IObject::kWriteAccess>},
    /* 16 */ {},
    /* 17 */ {GetDatatype},
    /* 18 */ {},
    /* 19 */ {},
    /* 20 */ {},
    /* 21 */ {},
    /* 22 */ {},
    /* 23 */ {GetBufferSize},
    /* 24 */ {GetElementsAvailableForWriting},
    /* 25 */ {GetElementsAvailableForReading},
    /* 26 */ {GetIsConnected},
    /* 27 */ {GetNumDisconnections},
};
static_assert(std::size(dexFunctbl) == kProperties);

const PropertyRow* ResolvePropertyRow(int32_t property, fq::variable::dynamic::IObject::GenericType genericType)
{
    // The type is tested before the number, so an unknown type is reported even with an invalid
    // number. An unknown number returns null silently.
    if (genericType != IObject::kVariableType && genericType != IObject::kDataExchangeType) {
        DBG_REPORT(kDWarn, "Unexpected Generic Type when resolving function table");
        return nullptr;
    }
    // Row 0 exists just to make the number usable as the index. The valid numbers are 1 to 27.
    if (property < 1 || property >= kProperties)
        return nullptr;
    // A row that isn't null doesn't prove that the property exists: number 4 yields a row of three
    // null functions, so callers must test the function they need. The row is static and stays
    // valid.
    return &(genericType == IObject::kVariableType ? variableFunctbl : dexFunctbl)[property];
}

}  // namespace fq::variable::dynamic

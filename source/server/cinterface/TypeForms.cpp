/*
 * Gives outside code its types, as descriptor addresses, as flat records or as TDR objects, and
 * keeps the records and objects in one store behind one lock. FlatOf looks a type up by its
 * descriptor's address and flattens it at the first request; FlatPaneOf does the same by reference
 * number. ConvertCInterfaceTypeDescToTDR enters its new object in the store, and only an object
 * found there is deleted on release. ReleaseTypeForms empties the store, so records and objects
 * handed out before are dead after it. The lookups of members and of parts of types keep nothing
 * themselves.
 */
#include "server/cinterface/TypeForms.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/threads/Lock.h"
#include "server/cinterface/MainCall.h"
#include "server/members/Members.h"
#include "types/flat/FlatReader.h"
#include "types/flat/FlatWriter.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include <map>
#include <set>

TDR TypeOf(OrNull<TypeDesc> type) { return TDR(static_cast<const TDImp*>(type)); }
TDR TypeOf(OrNull<TDP> record, uint32_t version)
{
    // The assignment happens only after UnflattenTD has returned. If it throws, CodeOf turns the
    // exception into a code, which is dropped, and type stays empty.
    TDR type;
    (void)CodeOf([&] { type = TDIterReadWrite::UnflattenTD(record, nullptr, version); });
    return type;
}

// -- Types given to outside code. Under the lock only the memory manager is called.

namespace {

using Record = AutoDSPtr<int16_t*>;

struct Given {
    Lock<"TypeForms"> lock;
    std::map<const TDImp*, std::pair<TDR, Record>> flatTypes;  // each record keeps its type, so that no other type gets its address
    std::map<uint32_t, Record> flatPanes;
    std::set<TDR*> types;
};

Given& TheGiven()
{
    // Built at the first call, which C++ makes thread-safe; the lock inside then guards the maps
    // and the set.
    static Given given;
    return given;
}

// Adds an empty word at the end: code that walks through a record also reads the word after it.
Record Flatten(const TDR& type)
{
    // Counted in bytes: a record of 12 bytes gets a block of 16, and the last four stay zero
    // because the block comes cleared.
    constexpr uint32_t kEnd = sizeof(int32_t);
    const uint32_t size = TDIterReadWrite::FlatTDSize(type);
    // Size 0 allocates nothing. The caller sees the same null for size 0, for lack of memory and
    // for a type that can't be flattened.
    Record record(size ? static_cast<int16_t*>(DSNewPClr(size + kEnd)) : nullptr);
    if (record && !TDIterReadWrite::FlattenTDInto(record, type))
        record.Reset();
    return record;
}

}  // namespace

// The store owns the record. Requests for the same descriptor get the same pointer, so the caller
// must not free it.
static TDP FlatOf(const TDR& type)
{
    const TDImp* const key = type.GetTDImpPtr().Get();
    if (!key)
        return nullptr;
    // Stays null if the lock, the map or Flatten throws.
    TDP flat = nullptr;
    (void)CodeOf([&] {
        Given& given = TheGiven();
        const std::lock_guard hold(given.lock);
        auto found = given.flatTypes.find(key);
        // A failed Flatten enters nothing, so found stays at the end and the next request tries
        // again.
        if (found == given.flatTypes.end())
            if (Record record = Flatten(type))
                found = given.flatTypes.emplace(key, std::pair(type, std::move(record))).first;
        if (found != given.flatTypes.end())
            flat = found->second.second;
    });
    return flat;
}

// The number alone decides: once a record is stored for kqRef, pane is ignored until
// ForgetFlatPane is called. Exceptions reach the caller, unlike in FlatOf.
TDP FlatPaneOf(uint32_t kqRef, const TDR& pane)
{
    Given& given = TheGiven();
    const std::lock_guard hold(given.lock);
    if (const auto found = given.flatPanes.find(kqRef); found != given.flatPanes.end())
        return found->second;
    Record record = Flatten(pane);
    return record ? given.flatPanes.emplace(kqRef, std::move(record)).first->second.Get() : nullptr;
}

void ForgetFlatPane(uint32_t kqRef)
{
    Given& given = TheGiven();
    const std::lock_guard hold(given.lock);
    given.flatPanes.erase(kqRef);
}

void ReleaseTypeForms()
{
    Given& given = TheGiven();
    const std::lock_guard hold(given.lock);
    // The set has plain pointers, so each object is deleted by hand. Clearing the set afterwards
    // makes a later release of the same address do nothing.
    for (const TDR* const type : given.types)
        delete type;
    given.types.clear();
    given.flatPanes.clear();
    given.flatTypes.clear();
}

TypeDesc ConvertTDRToCInterfaceTypeDesc(OrNull<const TDR*> type) { return type ? DescOf(*type) : nullptr; }

TDR* ConvertCInterfaceTypeDescToTDR(OrNull<TypeDesc> type)
{
    if (!type || !IsCInterfaceReady())
        return nullptr;
    // Owns the object until it is in the set. If insert throws, err is set and the object is
    // deleted here, so the set has no address of a dead object.
    std::unique_ptr<TDR> made;
    const MgErr err = CodeOf([&] {
        made = std::make_unique<TDR>(TypeOf(type));
        Given& given = TheGiven();
        const std::lock_guard hold(given.lock);
        given.types.insert(made.get());
    });
    return err ? nullptr : made.release();
}

void ReleaseCInterfaceAllocatedTDR(OrNull<TDR*> typeGivenAway)
{
    Given& given = TheGiven();
    const std::lock_guard hold(given.lock);
    // Null, an address from elsewhere or a second release erases nothing, and so deletes nothing.
    if (given.types.erase(typeGivenAway))
        delete typeGivenAway;
}

// -- Parts of types

TypeDesc TypeDescNFromCPTM(OrNull<TypeDesc> pane, int32_t terminal)
{
    const TDRFunction function(TypeOf(pane));
    // The sign is tested before the cast, which would turn -1 into a huge number. With 4
    // terminals, 0 to 3 give a type; 4 and -1 give null.
    return function && terminal >= 0 && uint32_t(terminal) < function.NumTerminals() ? DescOf(function.GetEltTD(uint32_t(terminal))) : nullptr;
}

TDP TDPNFromCPTM(OrNull<TDP> pane, int32_t terminal)
{
    // A typedef has a type code of its own, so it must come off before the code is compared with
    // kTCFunction.
    const FlatTD function = SkipTypedefs(FlatTD(pane));
    return function.TypeCode() == kTCFunction && terminal >= 0 ? reinterpret_cast<TDP>(NthTD(function, terminal)) : nullptr;
}

int32_t GetScalarTypeFromTypeDesc(OrNull<TypeDesc> type)
{
    // Indexed by type code.
    static constexpr int8_t kScalars[] = {15, 0, 2, 4, 6, 1, 3, 5, 7, 10, 9, 8, 13, 12, 11};
    // The Boolean answer, 14, isn't in the table, so that code is tested first. The table has 15
    // entries: code 3 gives 4, code 14 gives 11, and code 15 is past the end and gives kNoScalar.
    const TDTypeCode code = TypeOf(type).GetTypeCode();
    if (code == kTCBoolean)
        return 14;
    return code >= kTCVoid && code < int32_t(std::size(kScalars)) ? kScalars[code] : kNoScalar;
}

static const TDMeasureDataImp* MeasureDataOf(TypeDesc type)
{
    const auto* const td = static_cast<const TDImp*>(type);
    // IsMDT must come first: it is what makes the cast to the derived class valid.
    return td && td->IsMDT() ? static_cast<const TDMeasureDataImp*>(td) : nullptr;
}

TypeDesc GetClusterTypeDescFromMeasData(OrNull<TypeDesc> type)
{
    const TDMeasureDataImp* const data = MeasureDataOf(type);
    return data ? data->GetWaveformWave().Get() : nullptr;
}

int32_t IsDigitalTable(OrNull<TypeDesc> type)
{
    const TDMeasureDataImp* const data = MeasureDataOf(type);
    return data && data->GetFlavor() == kDigitalTable;
}

// -- Members

static const TDR& PropertyType(int32_t classId, uint32_t property)
{
    // A number without a row has no type function to call. GNullTD takes its place, and FlatOf
    // answers that with null.
    const PropertyFacts facts = FindProperty(classId, property);
    return facts.type ? facts.type() : GNullTD();
}
// Parameter 0 is the result. A negative number becomes a huge size_t in MethodFacts::TypeOf, and
// gets GNullTD like a number past the end.
static const TDR& ParameterType(int32_t classId, uint32_t method, int32_t parameter) { return FindMethod(classId, method).TypeOf(parameter); }

TypeDesc GetAppPropertyTypeDesc(uint32_t, uint32_t property) { return DescOf(PropertyType(kClassApplication, property)); }
TypeDesc GetKQPropertyTypeDesc(uint32_t, uint32_t property) { return DescOf(PropertyType(kClassUnit, property)); }

TypeDesc GetAppMethParamTypeDesc(uint32_t, uint32_t method, int32_t parameter) { return DescOf(ParameterType(kClassApplication, method, parameter)); }
TypeDesc GetKQMethParamTypeDesc(uint32_t, uint32_t method, int32_t parameter) { return DescOf(ParameterType(kClassUnit, method, parameter)); }

TDP GetAppPropertyTDP(uint32_t, uint32_t property) { return FlatOf(PropertyType(kClassApplication, property)); }
TDP GetKQPropertyTDP(uint32_t, uint32_t property) { return FlatOf(PropertyType(kClassUnit, property)); }
TDP GetAppMethParamTDP(uint32_t, uint32_t method, int32_t parameter) { return FlatOf(ParameterType(kClassApplication, method, parameter)); }
TDP GetKQMethParamTDP(uint32_t, uint32_t method, int32_t parameter) { return FlatOf(ParameterType(kClassUnit, method, parameter)); }

TypeDesc ProjectPropertyTypeDesc(uint32_t, uint32_t) { return nullptr; }
TypeDesc ProjectMethParamTypeDesc(uint32_t, uint32_t, int32_t) { return nullptr; }

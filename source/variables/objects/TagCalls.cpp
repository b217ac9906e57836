/*
 * Carries out the object manager's calls on open variables and engines: getting and setting
 * properties, batches of these, tests of the class, and closing. The exported functions only
 * choose a refnum table, gRefnumMap or gEngineRefnumMap, and pass it to templates shared by both
 * kinds. A property access finds the open object, resolves the property number to a row for its
 * generic type, and calls the accessor in that row. The last part answers a tag library's queries,
 * which compare user data and describe one entry through variant attributes.
 */
#include "variables/objects/TagCalls.h"
#include "core/JQExcept.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/DataPtr.h"
#include "types/core/variants/JqVariantInterface.h"
#include "variables/objects/CallbackStatus.h"
#include "variables/objects/PropertyTables.h"
#include "variables/objects/StaticConfig.h"
#include "variables/objects/VariableClasses.h"

using namespace fq::variable;
using namespace fq::variable::dynamic;

// -- Objects and engines

static const std::string& ClassNameOf(const IObject& object, JQStatus& status) { return object.omClassName(status); }
// Objects and engines answer the same questions under different method names. These overloads hide
// that, so that the templates below can be written once for both.
static const std::string& ClassNameOf(const IEngine& engine, JQStatus& status) { return engine.omEngineClassName(status); }
static fq::variable::dynamic::IObject::GenericType GenericTypeOf(const IObject& object, JQStatus& status) { return object.omGenericType(status); }
static fq::variable::dynamic::IObject::GenericType GenericTypeOf(const IEngine& engine, JQStatus& status) { return engine.omEngineGenericType(status); }

enum TagOperation : int32_t { kGetTag = 0, kSetTag = 1 };

// Objects have getters only. A set, like any unknown operation, yields null, which AccessTag turns
// into kArgErr.
static ObjectGetter AccessorOf(const PropertyRow& row, int32_t operation, const IObject&) { return operation == kGetTag ? row.getObject : nullptr; }
static EngineAccessor AccessorOf(const PropertyRow& row, int32_t operation, const IEngine&)
{
    // The operation of a batch record arrives here unchecked, so a value such as 2 has to end in
    // null too.
    return operation == kGetTag ? row.getEngine : operation == kSetTag ? row.setEngine : nullptr;
}

template <class Opened> static void AccessTag(Opened& opened, int32_t operation, int32_t tagId, void* value, JQStatus& status)
{
    // The row depends on the generic type as well as on the number. A missing row and a row
    // without an accessor for this operation are the same error to the caller.
    const PropertyRow* const row = ResolvePropertyRow(tagId, GenericTypeOf(opened, status));
    const auto access = row ? AccessorOf(*row, operation, opened) : nullptr;
    if (access)
        access(opened, value, status);
    else
        status.raise(kArgErr);
}

template <class Opened> static MgErr AccessTag(OpenRefnums<Opened>& refnums, uint32_t refnum, int32_t operation, int32_t tagId, void* value)
{
    return StatusOf([&](JQStatus& status) {
        // The result of Find stays in scope for the whole access, so the object is held while its
        // accessor runs.
        if (const auto opened = refnums.Find(refnum))
            AccessTag(*opened, operation, tagId, value, status);
        else
            status.raise(kArgErr);
    });
}

template <class Opened> static MgErr Close(OpenRefnums<Opened>& refnums, uint32_t refnum)
{
    return StatusOf([&](JQStatus& status) {
        // A false result means that there was nothing to close under this refnum, which is
        // reported as kArgErr.
        if (!refnums.Close(refnum, status))
            status.raise(kArgErr);
    });
}

template <class Opened> static MgErr RunTagBatch(OpenRefnums<Opened>& refnums, uint32_t refnum, bool continueOnError, int32_t count, TagBatchRecord* records)
{
    // Looked up once for the whole batch. If the refnum isn't open, no record is touched, so their
    // codes keep what the caller put there.
    const auto opened = refnums.Find(refnum);
    if (!opened)
        return kArgErr;
    JQStatus first;
    // Only failures end the loop; a warning lets it go on. If the second of three records fails
    // and continueOnError is 0, the third isn't run and its code stays unwritten. A count of 0 or
    // less runs nothing.
    for (int32_t i = 0; i < count && (continueOnError || !first.failed()); i++) {
        TagBatchRecord& record = records[i];
        // A new status for each record, so that an earlier error doesn't show up in the codes of
        // later ones.
        JQStatus status;
        status.guard([&] { AccessTag(*opened, record.operation, record.tagId, record.value, status); });
        record.code = status.code();
        first.merge(status.code(), status.failed());
    }
    return first.code();
}

// The answer has no room for an error: a refnum that isn't open and a failure while asking both
// give 0, the same as a different class.
template <class Opened> static int32_t IsKindOf(OpenRefnums<Opened>& refnums, uint32_t refnum, const LStrHandle* className)
{
    bool isKind = false;
    const MgErr err = StatusOf([&](JQStatus& status) {
        const auto opened = refnums.Find(refnum);
        isKind = opened && ClassNameIsKindOf(ClassNameOf(*opened, status), StdStringFromLStr(*className));
    });
    return !err && isKind;
}

MgErr fq_variable_dynamic_VariableObject_TagGet(uint32_t refnum, int32_t property, void* value)
{
    return AccessTag(gRefnumMap, refnum, kGetTag, property, value);
}


MgErr fq_variable_dynamic_VariableObject_TagSet(uint32_t refnum, int32_t property, void* value)
{
    return AccessTag(gRefnumMap, refnum, kSetTag, property, value);
}


MgErr fq_variable_dynamic_VariableEngine_TagGet(uint32_t refnum, int32_t property, void* value)
{
    return AccessTag(gEngineRefnumMap, refnum, kGetTag, property, value);
}


MgErr fq_variable_dynamic_VariableEngine_TagSet(uint32_t refnum, int32_t property, void* value)
{
    return AccessTag(gEngineRefnumMap, refnum, kSetTag, property, value);
}

MgErr fq_variable_dynamic_VariableObject_TagClose(uint32_t refnum) { return Close(gRefnumMap, refnum); }
// Proxied refnums are in the same table as the others, so both ways of closing are one operation.
// The batch calls follow the same pattern.
MgErr fq_variable_dynamic_VariableObject_TagCloseProxied(uint32_t refnum) { return Close(gRefnumMap, refnum); }
MgErr fq_variable_dynamic_VariableEngine_TagClose(uint32_t refnum) { return Close(gEngineRefnumMap, refnum); }
MgErr fq_variable_dynamic_VariableEngine_TagCloseProxied(uint32_t refnum) { return Close(gEngineRefnumMap, refnum); }

MgErr fq_variable_dynamic_VariableObject_TagBatch(uint32_t refnum, uint32_t, Bool32 continueOnError, uint32_t, int32_t count, TagBatchRecord* records)
{
    return RunTagBatch(gRefnumMap, refnum, continueOnError, count, records);
}
MgErr fq_variable_dynamic_VariableObject_TagBatchProxied(uint32_t refnum, uint32_t, Bool32 continueOnError, uint32_t, int32_t count,
                                                         TagBatchRecord* records)
{
    return RunTagBatch(gRefnumMap, refnum, continueOnError, count, records);
}
MgErr fq_variable_dynamic_VariableEngine_TagBatch(uint32_t refnum, uint32_t, Bool32 continueOnError, uint32_t, int32_t count, TagBatchRecord* records)
{
    return RunTagBatch(gEngineRefnumMap, refnum, continueOnError, count, records);
}

int32_t fq_variable_dynamic_IsKindOf(uint32_t refnum, const LStrHandle* className) { return IsKindOf(gRefnumMap, refnum, className); }
// Needs its own entry point because engine refnums are looked up in their own table; a number from
// one table means nothing in the other.
int32_t fq_variable_dynamic_VariableEngine_IsKindOf(uint32_t refnum, const LStrHandle* className) { return IsKindOf(gEngineRefnumMap, refnum, className); }

MgErr fq_variable_dynamic_FileVariable_TagGet(uint32_t, int32_t, void*) { return kNotSupportedErr; }
MgErr fq_variable_dynamic_FileVariable_TagSet(uint32_t, int32_t, void*) { return kArgErr; }

// -- Interface of a library for tags

static MgErr CompareUserData(const JqVariant& in, JqVariant* out)
{
    const auto first = in.GetAttributes().find("userData1"), second = in.GetAttributes().find("userData2");
    // Both attributes must be there before either iterator is dereferenced. Variable_GetInfo later
    // folds this code into kNotFoundErr.
    if (first == in.GetAttributes().end() || second == in.GetAttributes().end())
        return kNoAttributeErr;
    int32_t verdict = 0;
    const MgErr err = fq_variable_dynamic_TagCompareUserData(first->second.get(), second->second.get(), nullptr, &verdict);
    // "result" is set only after a successful comparison, so `out` never gets a verdict that
    // wasn't computed.
    return err ? err : out->SetAttribute("result", &verdict, GetiL());
}

MgErr Variable_GetInfo(uint32_t, uint32_t, OrNull<ConstPStr>, OrNull<const JqVariant*>, int32_t kind, const JqVariant* in, JqVariant* out)
{
    constexpr int32_t kCompareUserData = 2;
    // Tested before the dereferences below, so null variants end as kNotFoundErr just like an
    // unknown kind.
    if (kind != kCompareUserData || !in || !out)
        return kNotFoundErr;
    try {
        // Every nonzero code of the comparison becomes kNotFoundErr. Exceptions are caught here
        // too, because callers reach this function through a C interface.
        return CompareUserData(*in, out) ? kNotFoundErr : kNoErr;
    } catch (const JQExcept&) {
        return kIOErr;
    } catch (...) {
        return kNotFoundErr;
    }
}

MgErr DataExchange_GetInfo(uint32_t appRefOrNone, uint32_t unused, OrNull<ConstPStr> tagClass, OrNull<const JqVariant*> tag, int32_t kind,
                           const JqVariant* in, JqVariant* out)
{
    return Variable_GetInfo(appRefOrNone, unused, tagClass, tag, kind, in, out);
}

// Returns a single entry, which says that a browser knows the names.
MgErr Variable_GetIOControlNames(uint32_t, ConstPStr, LStrArrayHandle*, JqVariantArray*** details)
{
    constexpr uint32_t kId = 2, kFlags = 0x30000;
    return CodeOf([&]() -> MgErr {
        DataPtr array(reinterpret_cast<UHandle*>(details), GetJqVariant1DTD());
        // The array must have its one element before the slot below is taken, since the slot is a
        // pointer into the array.
        if (const MgErr err = array.SetNumElts(1))
            return err;
        JqVariant** const slot = &(**details)->elements[0];
        const MgErr err = JqVariantSetAttributeByName(slot, "id", &kId, GetuL());
        // The second attribute is added only if the first one worked, so the first error is the
        // one returned. The names argument isn't written.
        return err ? err : JqVariantSetAttributeByName(slot, "f", &kFlags, GetuL());
    });
}

// Reports success but leaves both outputs as they were.
MgErr DataExchange_GetIOControlNames(uint32_t, ConstPStr, LStrArrayHandle*, JqVariantArray***) { return kNoErr; }

/*
 * Compares, copies, stores and flattens single records, and converts data of the preceding version
 * to the layout that a record describes. The default data are built by AllocDefaultData from the
 * record's type, so the type has to be set first. MutateData copies or converts the data as a
 * whole if the layout is unchanged. Otherwise a RecipeWalk goes through the new fields depth first
 * and takes one recipe entry for each field it visits: the index of a stored field, or the mark
 * for a new one.
 */
#include "classes/data/ClassMutation.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/paths/PathRef.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/variants/DataPtr.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/numbers/NumericArrayTDs.h"
#include <cstring>
#include <tuple>

std::strong_ordering operator<=>(const LibVersion& a, const LibVersion& b)
{
    return std::tie(a.major, a.minor, a.fix, a.build) <=> std::tie(b.major, b.minor, b.fix, b.build);
}

MutationRecord::MutationRecord(const MutationRecord& other)
    : version(other.version), oldNameIndex(other.oldNameIndex), type(other.type), recipe(other.recipe), parent(other.parent),
      mutationFlags(other.mutationFlags), engineVersion(other.engineVersion), userComments(other.userComments),
      parentOldNameIndex(other.parentOldNameIndex), parentLevelsAdded(other.parentLevelsAdded),
      parentLevelsRemoved(other.parentLevelsRemoved)
{
    // LevelDatum can only be moved, so the copy makes its own datum from the type and parent
    // initialized above. A constructor can't return the error and throws it.
    if (const MgErr err = AllocDefaultData(other.defaultData.GetData()))
        throw JQExcept(err, "MutationRecord copy constructor", __FILE__, __LINE__);
}

int32_t MutationRecord::UDClassVersionCompare(const void* a, const void* b, OrNull<void*>)
{
    const auto& left = *static_cast<const MutationRecord*>(a);
    const auto& right = *static_cast<const MutationRecord*>(b);
    // Index 0 stands for the current name, which is sorted behind all others.
    const std::strong_ordering names = uint8_t(left.oldNameIndex - 1) <=> uint8_t(right.oldNameIndex - 1);
    const std::strong_ordering order = names != 0 ? names : left.version <=> right.version;
    return order < 0 ? -1 : order > 0;
}

// Replaces the default data by a copy of the source, or by the type's own default value if the
// source is null. The source must have the layout of `type`.
MgErr MutationRecord::AllocDefaultData(OrNull<const void*> source)
{
    if (!type.GetNumElts())
        return defaultData.Clear(), kNoErr;
    MgErr err = defaultData.Make(type);
    // A type without size leaves the datum empty without an error, so there may be nothing to copy
    // into.
    if (!err && source && defaultData)
        err = type.CopyData(source, defaultData.GetData(), parent.GetContext(), 0);
    // A copy that failed halfway is dropped, so the record has either complete default data or
    // none.
    if (err)
        defaultData.Clear();
    return err;
}

// -- The stored form

MgErr MutationRecord::Write(JQDataWriter& writer) const
{
    // The order and alignment from here on are the stored format, and Read must follow them step
    // by step.
    writer.Align(4);
    writer.WriteData(GetJQLibraryVersionTD(), &version, 1);
    writer.WriteU8(oldNameIndex);
    writer.WriteTD(type);
    writer.WriteI32(recipe.size());
    for (const uint32_t source : recipe)
        writer.WriteU32(source);
    // Read makes the same test on the type it has read, so both sides agree on whether data follow
    // without storing a flag.
    if (type.DefinedType(1))
        writer.WriteData(type, defaultData.GetData(), 1);
    if (const MgErr err = parent.Flatten(&writer, nullptr))
        return err;
    writer.WriteU8(mutationFlags);
    writer.WriteU32(engineVersion);
    writer.WriteLStrFromNarrow(userComments);
    writer.WriteU8(parentOldNameIndex);
    writer.WriteU16(parentLevelsAdded);
    writer.WriteU16(parentLevelsRemoved);
    return writer.GetError();
}

static void ReadRecipe(JQDataReader& reader, std::vector<uint32_t>* recipe)
{
    const uint32_t count = reader.ReadU32();
    // An entry takes 4 bytes, so with 40 bytes left a count above 10 is corrupt. This keeps a
    // damaged count from filling the memory.
    if (count > BytesLeft(&reader) / 4)
        return reader.SetError(kCorruptErr);
    for (uint32_t i = 0; i < count; i++)
        recipe->push_back(reader.ReadU32());
}

static LinkIdentity ReadParent(JQDataReader& reader)
{
    MgErr err = reader.GetError();
    const LinkIdentity nowhere = LinkIdentity::GetEmptyLinkIdentity();
    // After an earlier error the position in the data means nothing, so no identity is read from
    // there.
    if (err)
        return nowhere;
    LinkIdentity parent = LinkIdentity::LinkIdentityUnflatten(&err, &reader, &nowhere, const_cast<JQContext*>(reader.GetContext()));
    // Passed on to the reader, whose error is the result of MutationRecord::Read.
    reader.SetError(err);
    return err ? nowhere : parent;
}

MgErr MutationRecord::Read(JQDataReader& reader)
{
    // Older data have neither name indexes nor counts of parent levels. Those fields then keep the
    // values they had before the call.
    const bool hasNames = reader.GetVersion() > MutationHistory::kLastVersionWithoutNames;
    reader.Align(4);
    reader.ReadData(GetJQLibraryVersionTD(), &version, 1);
    if (hasNames)
        oldNameIndex = reader.ReadU8();
    const TDR storedType = reader.ReadTD();
    // The data of a level are always a cluster, so any other type is corrupt. The check after
    // ReadRecipe ends the reading before a datum is made for it.
    if (!reader.GetError() && !storedType.IsClust())
        reader.SetError(kCorruptErr);
    type = TDRCluster(storedType);
    ReadRecipe(reader, &recipe);
    // The datum must exist, with its default value, before ReadData can fill it, and it can be
    // made only from a type that was read without error.
    if (const MgErr err = reader.GetError() ? reader.GetError() : AllocDefaultData(nullptr))
        return reader.SetError(err), err;
    if (type.DefinedType(1))
        reader.ReadData(type, defaultData.GetData(), 1);
    parent = ReadParent(reader);
    mutationFlags = reader.ReadU8();
    engineVersion = reader.ReadU32();
    reader.ReadLStrAsNarrow(&userComments);
    if (hasNames)
        reader.ReadNumbers(parentOldNameIndex, parentLevelsAdded, parentLevelsRemoved);
    return reader.GetError();
}

// -- For compiled code

namespace {

// Gives access to the fields of a datum of type GetUDClassMutationRecordTD, by their index.
class FlatRecord {
public:
    explicit FlatRecord(void* record) : m_record(record) {}
    // The cast isn't checked: T must be the C++ form of the field at that index in the record
    // type.
    template <class T> T& Field(uint32_t index) const { return *static_cast<T*>(TDRCluster(GetUDClassMutationRecordTD()).GetEltDataPtr(index, m_record)); }
    // Throws on failure, so it may be used only inside CodeOf, as in ToFlattened.
    void SetText(uint32_t index, const std::string& text) const { OrThrow(ConvertStdStringToLStr(text, &Field<LStrHandle>(index))); }

private:
    void* const m_record;
};

}  // namespace

static void SetOrderMap(UHandle* map, const std::vector<uint32_t>& recipe)
{
    if (recipe.empty()) {
        // An empty recipe is represented by a null handle. The slot is cleared together with the
        // disposal, so it never keeps the old handle.
        DSDisposeHandle(std::exchange(*map, nullptr));
        return;
    }
    DataPtr array(map, GetULong1DTD());
    OrThrow(array.SetNumElts(recipe.size()));
    memcpy(array.Begin().GetData(), recipe.data(), recipe.size() * sizeof(uint32_t));
}

MgErr MutationRecord::ToFlattened(void* recordDatum) const
{
    return CodeOf([&] {
        const FlatRecord record(recordDatum);
        // The numbers are the positions of the fields in GetUDClassMutationRecordTD, so a change
        // to that type has to be repeated here.
        record.Field<LibVersion>(0) = version;
        record.Field<uint8_t>(1) = oldNameIndex;
        OrThrow(SetJqVariantSlotContents(&record.Field<JqVariant*>(2), defaultData.GetData(), type));
        SetOrderMap(&record.Field<UHandle>(3), recipe);
        record.SetText(4, parent.GetDelimitedName());
        OrThrow(PathRef(PathRef::kAbsolute).CopyToPath(&record.Field<Path>(5)));
        record.Field<uint32_t>(6) = engineVersion;
        record.SetText(7, userComments);
        record.Field<uint8_t>(8) = mutationFlags;
        record.Field<uint8_t>(9) = parentOldNameIndex;
        record.Field<uint16_t>(10) = parentLevelsAdded;
        record.Field<uint16_t>(11) = parentLevelsRemoved;
    });
}

// -- Converting data of the previous version

namespace {

struct Field {
    TDR type;
    // Counted from the start of the whole data, also for a field of an inner cluster.
    uint32_t offset;
};

// Lists the fields of a cluster. A cluster inside it is listed itself, followed by its fields.
void ListFields(const TDRCluster& cluster, uint32_t start, std::vector<Field>* fields)
{
    for (uint32_t i = 0; i < cluster.GetNumElts(); i++) {
        const TDR type = cluster.GetEltTD(i);
        const uint32_t offset = start + cluster.GetEltOffset(i);
        // Added before its inner fields, which fixes the numbering used by recipes. The cluster
        // {a, {b, c}, d} gives 0 for a, 1 for the inner cluster, 2 for b, 3 for c and 4 for d.
        fields->push_back({type, offset});
        if (type.IsClust())
            ListFields(TDRCluster(type), offset, fields);
    }
}

// Visits the fields of the new data in the order of the recipe.
class RecipeWalk {
public:
    RecipeWalk(const MutationRecord& record, const TDR& storedType, const void* storedData, void* newData)
        : m_record(record), m_stored(static_cast<const uint8_t*>(storedData)), m_new(static_cast<uint8_t*>(newData))
    {
        ListFields(TDRCluster(storedType), 0, &m_fields);
    }

    // Also called for inner clusters, with their offset as `start`. All calls share m_step, so the
    // recipe goes on where the previous field left it.
    MgErr Fill(const TDRCluster& cluster, uint32_t start)
    {
        MgErr err = kNoErr;
        for (uint32_t i = 0; !err && i < cluster.GetNumElts(); i++)
            err = FillField(cluster.GetEltTD(i), start + cluster.GetEltOffset(i));
        return err;
    }

private:
    MgErr FillField(const TDR& type, uint32_t offset)
    {
        // For stored fields {a, b} and new fields {b, x, a}, the recipe is 1, kFieldIsNew, 0: b is
        // copied from entry 1, x gets its default, a comes from entry 0. Fields beyond the end of
        // the recipe count as new.
        const uint32_t source = m_step < m_record.recipe.size() ? m_record.recipe[m_step++] : MutationRecord::kFieldIsNew;
        // A new cluster gets its default as a whole, so the recipe has no entries for the fields
        // inside it.
        if (source == MutationRecord::kFieldIsNew)
            return TakeDefault(type, offset);
        // For a cluster that isn't new, the entry says only that much; where its data come from is
        // told by the entries of its inner fields.
        if (type.IsClust())
            return Fill(TDRCluster(type), offset);
        // Recipes come from files, so an index may lie outside the stored fields.
        if (source >= m_fields.size())
            return kCorruptErr;
        return m_fields[source].type.CopyDataConvert(type, m_stored + m_fields[source].offset, m_new + offset, 0);
    }
    // The types are compared first: the record's type and that of the class both come from a file, and may differ.
    MgErr TakeDefault(const TDR& type, uint32_t offset)
    {
        const auto* const defaults = static_cast<const uint8_t*>(m_record.defaultData.GetData());
        // Listed at the first new field and kept for the following ones, so a recipe without new
        // fields doesn't pay for it.
        if (defaults && m_defaults.empty())
            ListFields(m_record.type, 0, &m_defaults);
        for (const Field& field : m_defaults)
            if (field.offset == offset && !field.type.CmpTD(type, kCmpAnyTypedef))
                return type.CopyData(defaults + offset, m_new + offset, m_record.parent.GetContext(), 0);
        // Reached if the record has no default data or no field of this type at the offset; the
        // type's own default value then serves.
        return type.ResetToDefaultData(m_new + offset);
    }

    const MutationRecord& m_record;
    const uint8_t* const m_stored;
    uint8_t* const m_new;
    std::vector<Field> m_fields, m_defaults;
    size_t m_step = 0;
};

}  // namespace

MgErr MutationRecord::MutateData(const TDR& storedType, OrNull<const void*> storedDataOrNone, const TDRCluster& newType,
                                 OrNull<void*> newDataOrNone) const
{
    // Comes before the test for null, since a class level without fields has no data to point to.
    if (!newType.GetNumElts())
        return kNoErr;
    if (!newDataOrNone)
        return kArgErr;
    // Equal layouts need no recipe. The types can still differ, as they come from different
    // places, and then the data are converted as a whole.
    if (IsLayoutUnchanged())
        return storedType == newType ? newType.CopyData(storedDataOrNone, newDataOrNone, parent.GetContext(), 0)
                                     : storedType.CopyDataConvert(newType, storedDataOrNone, newDataOrNone, 0);
    // Each call needs a new RecipeWalk, because its position in the recipe only moves forward.
    return CodeOf([&] { return RecipeWalk(*this, storedType, storedDataOrNone, newDataOrNone).Fill(newType, 0); });
}

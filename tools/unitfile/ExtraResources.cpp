/*
 * Appends to a unit's resources one for each optional part that the unit has: parameter,
 * signature, clone names, tags and friends. AddExtraResources tests for the part and passes the
 * matching Write function to BytesOf, which runs it on a writer over a buffer in memory and
 * returns the bytes. Tags and the parameter both go through WriteVariant.
 */
#include "unitfile/ExtraResources.h"
#include "core/MGAppInterface.h"
#include "text/streams/InputBuf.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/TDJQVariant.h"
#include "unitfile/LinkBlock.h"

constexpr char kSignature[] = "sixteen letters.";

static std::string BytesOf(void (*write)(const UnitDescription&, JQDataWriter&), const UnitDescription& unit)
{
    HandleOutputBuf buffer{64};
    JQDataWriter writer(&buffer, kUnitVersion, GetNonSwappingEndianizer());
    write(unit, writer);
    // The Write functions don't look at the writer's error themselves, so it is handed on here,
    // after the last write.
    return TakeBytes(writer.GetError(), buffer.GetHandle(true));
}

static void WriteVariant(JQDataWriter& writer, const UnitDatum& constant)
{
    // The value takes a detour through its flat form, because SetContents needs it as data in
    // memory, which ReadData builds from these bytes.
    const std::string flat = FlatValue(constant.type, constant.value);
    MemInputBuf buffer(flat.data(), flat.size());
    JQDataReader reader(&buffer, kUnitVersion, nullptr, GetNonSwappingEndianizer(), 0);
    // ReadData stores one element here, so the type's own data may take up to 8 bytes.
    uint64_t datum = 0;
    reader.ReadData(constant.type.td, &datum, 1);
    JqVariant value, *address = &value;
    Check(value.SetContents(&datum, constant.type.td));
    // The data of a variant is a pointer to it, hence the address of a pointer.
    writer.WriteData(GetJqVariantTD(), &address, 1);
    constant.type.td.DeflateData(&datum, &datum + 1, 1);
}

static void WriteParameter(const UnitDescription& unit, JQDataWriter& writer) { WriteVariant(writer, *unit.parameter); }

static void WriteTags(const UnitDescription& unit, JQDataWriter& writer)
{
    writer.WriteI32(int32_t(unit.tags.size()));
    for (const UnitDatum& tag : unit.tags) {
        writer.WriteLStrFromNarrow(tag.name);
        WriteVariant(writer, tag);
    }
}

static void WriteFriends(const UnitDescription& unit, JQDataWriter& writer)
{
    writer.WriteU32(uint32_t(unit.friends.size()));
    for (const std::string& library : unit.friends) {
        Check(NameOf(library).Flatten(&writer));
        // Without the 0 that ends the array.
        writer.WriteBytes(kSignature, 16);
    }
}

static void WriteCloneNames(const UnitDescription& unit, JQDataWriter& writer)
{
    // The data itself also begins with the resource's type, before the count.
    writer.WriteU32(MakeQuadChar("CLNM"));
    writer.WriteU32(uint32_t(unit.clones.size()));
    for (const NumberedClone& clone : unit.clones) {
        // A clone with number 2 and place 5 gives 2, 5, 0, and then its caller's name.
        for (const int32_t word : {clone.number, clone.place, 0})  // the caller is no clone
            writer.WriteI32(word);
        Check(QualifiedName(clone.caller + ".kq").Flatten(&writer));
    }
}

void AddExtraResources(const UnitDescription& unit, UnitResources* resources)
{
    // WriteParameter dereferences the parameter without a test of its own.
    if (unit.parameter)
        resources->emplace_back(MakeQuadChar("SBSP"), BytesOf(WriteParameter, unit));
    if (unit.hasSignature)
        resources->emplace_back(MakeQuadChar("RTSG"), kSignature);
    // An empty list adds no resource, rather than one with a count of 0.
    if (!unit.clones.empty())
        resources->emplace_back(MakeQuadChar("CLNM"), BytesOf(WriteCloneNames, unit));
    if (!unit.tags.empty())
        resources->emplace_back(MakeQuadChar("KQTS"), BytesOf(WriteTags, unit));
    if (!unit.friends.empty())
        resources->emplace_back(MakeQuadChar("L2FG"), BytesOf(WriteFriends, unit));
}

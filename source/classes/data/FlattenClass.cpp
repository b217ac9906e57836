// Writes values of classes.
#include "classes/data/ClassLevels.h"
#include "classes/data/FlatClassData.h"
#include "classes/objects/OMUDClassMgr.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "data/space/CompareData.h"
#include "text/strings/LString.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/SizedWriting.h"

uint32_t NumAncestors(const OMUDClass* cls)
{
    uint32_t count = 0;
    while ((cls = cls->GetParentClass()))
        count++;
    return count;
}

const void* ChangedLevelData(const OMUDClass* level, OrNull<const UDClassInstPtr*> value)
{
    const ClassLevel own{level};
    if (!value || !*value || value->IsDefaultDefault() || !own.HasData())
        return nullptr;
    const void* const data = own.In(value->GetData());
    const void* const defaults = own.In(value->GetClass()->GetDefaultData());
    return IsEqualData(own.Type(), data, defaults) ? nullptr : data;
}

namespace {


class ClassFlattener {
public:
    explicit ClassFlattener(JQDataWriter* writer) : m_writer(*writer) {}

    MgErr Value(const OMUDClass* cls, OrNull<const UDClassInstPtr*> value)
    {
        const bool isDefault = !IsUltimateBase(cls) && (cls->IsPlaceholder() || (value && (!*value || value->IsDefaultDefault())));
        if (const std::string_view head = isDefault ? std::string_view() : KnownHead(cls); !head.empty()) {
            m_writer.WriteBytes(head.data(), uint32_t(head.size()));
            Levels(cls, value);
            return m_writer.GetError();
        }
        const uint32_t levels = isDefault ? 1 : NumAncestors(cls);
        m_writer.WriteU32(levels);
        if (!levels)
            return m_writer.GetError();
        uint8_t name[256];
        if (const MgErr err = QualifiedNameToPStrHack(cls->GetIdentity().GetName(), name))
            return err;
        m_writer.WritePStr(name, kNameAlignment);
        if (isDefault) {
            WriteLibVersion(&m_writer, kZeroVersion);
            return m_writer.GetError();
        }
        for (const OMUDClass* level = cls; !IsUltimateBase(level); level = level->GetParentClass())
            WriteLibVersion(&m_writer, level->GetVersion());
        Levels(cls, value);
        return m_writer.GetError();
    }

private:
    std::string_view KnownHead(const OMUDClass* cls) const { return m_writer.GetEndianizer()->IsSwapping() ? std::string_view() : cls->FlatHead(); }

    // Writes the levels, beginning with the topmost ancestor.
    void Levels(const OMUDClass* cls, const UDClassInstPtr* value)
    {
        const OMUDClass* const parent = cls->GetParentClass();
        if (!IsUltimateBase(parent))
            Levels(parent, value);
        if (const void* const data = ChangedLevelData(cls, value))
            WriteBehindLength(&m_writer, 0, [&] { m_writer.WriteData(cls->GetOneLvlTDR(), data, 1); });
        else
            m_writer.WriteI32(0);
    }

    JQDataWriter& m_writer;
};

}  // namespace

// -- Values of placeholders, which are kept in their stored form

static LStrHandle StoredRecord(const OMUDClass* cls, OrNull<const UDClassInstPtr*> value)
{
    return cls->IsPlaceholder() && value && value->GetData() ? *static_cast<LStrHandle*>(value->GetData()) : nullptr;
}

static MgErr CopyStoredRecord(const LStr& record, JQDataWriter* writer)
{
    MemInputBuf bytes(record.str, record.cnt);
    JQDataReader data(&bytes, gJQAPIVersion, nullptr, GetNonSwappingEndianizer(), 0);
    UDClassReader_Bin reader(&data);
    const uint32_t levels = reader.ReadNumLevels();
    uint8_t name[256];
    reader.ReadLibName(name);
    if (const MgErr err = reader.GetError())
        return err;
    writer->WriteU32(levels);
    writer->WritePStr(name, kNameAlignment);
    return CopyStoredLevels(&reader, writer, levels);
}

// Computes the bytes in front of a value's data. To find them, it flattens the class without a value, which adds only the size 0 for each
// level.
MgErr OMUDClass::ComputeFlatHead()
{
    if (m_version == kZeroVersion)  // version 0 can also mean a default value
        return kNoErr;
    LStrOutputBuf buffer(256);
    JQDataWriter writer(&buffer, gJQAPIVersion, GetNonSwappingEndianizer());
    if (const MgErr err = ClassFlattener(&writer).Value(this, nullptr))
        return err;
    const AutoDSHandle<LStrHandle> bytes(buffer.GetLStrHandle(true));
    if (!bytes)
        return kMemErr;
    m_flatHead.assign(reinterpret_cast<const char*>((*bytes)->str), LHStrLen(bytes) - NumAncestors(this) * sizeof(int32_t));
    return kNoErr;
}

// -- For types

static FoundClass ClassOf(const TDR& type, OrNull<const UDClassInstPtr*> value)
{
    OMUDClass* cls = value ? value->GetClass() : nullptr;
    if (cls)
        cls->AddRef();
    else if (AddOrGetClass(type, nullptr, &cls, kFindOrMakePlaceholder))
        cls = nullptr;
    return FoundClass(cls);
}

MgErr OMUDClass::Flatten(JQDataWriter* writer, const TDR& classType, OrNull<const UDClassInstPtr*> value, OrNull<uint32_t*> size)
{
    if (!writer) {
        DBG_REPORT(kDWarn, "Cannot proceed without datawriter.");
        return kFailureErr;
    }
    return CodeOf([&]() -> MgErr {
        const FoundClass cls = ClassOf(classType, value);
        if (!cls) {
            DBG_REPORT(kDWarn, "Cannot flatten data... user defined class is not loaded.");
            return kFailureErr;
        }
        const LStrHandle stored = StoredRecord(cls, value);
        const auto write = [&] { return stored ? CopyStoredRecord(**stored, writer) : ClassFlattener(writer).Value(cls, value); };
        if (!size)
            return write();
        MgErr err = kNoErr;
        *size = stored ? LHStrLen(stored) : MeasureWriting(writer, [&] { err = write(); });
        return err;
    });
}

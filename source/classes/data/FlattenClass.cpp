// Writes values of classes, or measures what that takes.
#include "classes/data/ClassLevels.h"
#include "classes/data/FlatClassData.h"
#include "classes/objects/OMUDClassMgr.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "data/space/CompareData.h"
#include "text/strings/LString.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"

uint32_t NumAncestors(const OMUDClass* cls)
{
    uint32_t count = 0;
    while ((cls = cls->GetParentClass()))
        count++;
    return count;
}

const void* ChangedLevelData(const OMUDClass* level, const UDClassInstPtr* value)
{
    const ClassLevel own{level};
    if (!value || !*value || value->IsDefaultDefault() || !own.HasData())
        return nullptr;
    const void* const data = own.In(value->GetData());
    const void* const defaults = own.In(value->GetClass()->GetDefaultData());
    return CompareDataTDR(own.Type(), data, defaults, false, true) ? data : nullptr;
}

namespace {

constexpr uint32_t kNameAlignment = 4;

// Without a size it writes.
class ClassFlattener {
public:
    ClassFlattener(JQDataWriter* writer, uint32_t* size) : m_writer(*writer), m_size(size) {}

    MgErr Value(const OMUDClass* cls, const UDClassInstPtr* value)
    {
        const bool isDefault = !IsUltimateBase(cls) && (cls->IsPlaceholder() || (value && (!*value || value->IsDefaultDefault())));
        const uint32_t levels = isDefault ? 1 : NumAncestors(cls);
        Count(levels);
        if (!levels)
            return Result();
        uint8_t name[256];
        if (const MgErr err = QualifiedNameToPStrHack(cls->GetIdentity().GetName(), name))
            return err;
        Name(name);
        if (!isDefault)
            return Levels(cls, value);
        Version(kZeroVersion);
        return Result();
    }

private:
    MgErr Result() { return m_size ? kNoErr : m_writer.GetError(); }

    void Count(uint32_t levels)
    {
        if (m_size)
            *m_size = sizeof levels;
        else
            m_writer.WriteU32(levels);
    }
    void Name(ConstPStr name)
    {
        if (m_size)
            *m_size += (name[0] + kNameAlignment) & ~(kNameAlignment - 1);
        else
            m_writer.WritePStr(name, kNameAlignment);
    }
    void Version(const LibVersion& version)
    {
        if (m_size)
            *m_size += sizeof version;
        else
            WriteLibVersion(&m_writer, version);
    }

    // All versions come first, from the class up, and then the data from the top down.
    MgErr Levels(const OMUDClass* cls, const UDClassInstPtr* value)
    {
        Version(cls->GetVersion());
        const OMUDClass* const parent = cls->GetParentClass();
        if (!IsUltimateBase(parent))
            if (const MgErr err = Levels(parent, value))
                return err;
        const void* const data = ChangedLevelData(cls, value);
        const TDR& type = cls->GetOneLvlTDR();
        const int32_t size = data ? type.FlatDataSize(&m_writer, data) : 0;
        if (m_size) {
            *m_size += size + sizeof size;
            return kNoErr;
        }
        m_writer.WriteI32(size);
        if (size)
            m_writer.WriteData(type, data, 1);
        return m_writer.GetError();
    }

    JQDataWriter& m_writer;
    uint32_t* const m_size;
};

}  // namespace

// -- Placeholders have the value as it was stored

static LStrHandle StoredRecord(const OMUDClass* cls, const UDClassInstPtr* value)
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

// Without a value nothing follows it but the size 0 of each level.
MgErr OMUDClass::ComputeFlatHead()
{
    if (m_version == kZeroVersion)  // then it may mean a default value
        return kNoErr;
    LStrOutputBuf buffer(256);
    JQDataWriter writer(&buffer, gJQAPIVersion, GetNonSwappingEndianizer());
    if (const MgErr err = ClassFlattener(&writer, nullptr).Value(this, nullptr))
        return err;
    const AutoDSHandle<LStrHandle> bytes(buffer.GetLStrHandle(true));
    if (!bytes)
        return kMemErr;
    m_flatHead.assign(reinterpret_cast<const char*>((*bytes)->str), LHStrLen(bytes) - NumAncestors(this) * sizeof(int32_t));
    return kNoErr;
}

// -- For types

static FoundClass ClassOf(const TDR& type, const UDClassInstPtr* value)
{
    OMUDClass* cls = value ? value->GetClass() : nullptr;
    if (cls)
        cls->AddRef();
    else if (AddOrGetClass(type, nullptr, &cls, kFindOrMakePlaceholder))
        cls = nullptr;
    return FoundClass(cls);
}

MgErr OMUDClass::Flatten(JQDataWriter* writer, const TDR& type, const UDClassInstPtr* value, uint32_t* size)
{
    if (!writer) {
        DBG_REPORT(kDWarnInternal, "Cannot proceed without datawriter.");
        return kFailureErr;
    }
    return CodeOf([&]() -> MgErr {
        const FoundClass cls = ClassOf(type, value);
        if (!cls) {
            DBG_REPORT(kDWarnInternal, "Cannot flatten data... user defined class is not loaded.");
            return kFailureErr;
        }
        const LStrHandle stored = StoredRecord(cls, value);
        if (!stored)
            return ClassFlattener(writer, size).Value(cls, value);
        if (!size)
            return CopyStoredRecord(**stored, writer);
        *size = LHStrLen(stored);
        return kNoErr;
    });
}

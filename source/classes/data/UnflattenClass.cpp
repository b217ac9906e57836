// Reads values of classes, even if the classes have changed or were unloaded since the values were written.
#include "classes/data/ClassDataProblems.h"
#include "classes/data/ClassLevels.h"
#include "classes/data/LevelScan.h"
#include "classes/objects/OMUDClassMgr.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "types/core/variants/JQDataWriter.h"

namespace {

// The part of a stored value that hasn't been read. It is skipped in any case, so that the reader ends up behind the value even after an
// error.
struct RecordRest {
    uint32_t versions = 0, blocks = 0;

    explicit operator bool() const { return versions || blocks; }
    MgErr Skip(UDClassReader* reader)
    {
        for (const bool isOnlyOne = versions == 1 && blocks == 1; versions && !reader->GetError(); versions--) {
            LibVersion version;
            if (!reader->ReadLibVersion(version) && isOnlyOne && version == kZeroVersion)
                blocks = 0;
        }
        for (; blocks && !reader->GetError(); blocks--) {
            const int32_t size = reader->ReadSize();
            if (size < 0)
                return kCorruptErr;
            reader->ReadBytes(nullptr, size);
        }
        return reader->GetError();
    }
};

// The value that the datum had before. If the new value has the same class it is read into the old one, which saves an allocation.
class FormerValue {
public:
    // Until the new value is read, the datum has at least the default of the expected class: a class without any value could be unloaded.
    FormerValue(OrNull<UDClassInstPtr*> datum, OMUDClass* expected) : m_datum(datum), m_expected(expected)
    {
        if (!datum)
            return;
        std::swap(m_value, *datum);
        if (m_value.GetClass() != expected)
            datum->PointToDefaultDefault(expected);
    }
    ~FormerValue() { Release(); }
    FormerValue(const FormerValue&) = delete;
    FormerValue& operator=(const FormerValue&) = delete;

    // Releases the former value. If the datum has no new value yet, it gets the expected class's default first, because the former value
    // may be the last one of its class.
    void Release()
    {
        if (m_datum && !*m_datum)
            m_datum->PointToDefaultDefault(m_expected);
        if (m_value)
            (void)m_value.Deflate(true);
    }
    bool CanBecome(const OMUDClass* cls) const { return m_value.GetClass() == cls && !SharesDefault(m_value); }
    void GiveBack() { std::swap(m_value, *m_datum); }

private:
    UDClassInstPtr* const m_datum;
    OMUDClass* const m_expected;
    UDClassInstPtr m_value;
};

class ClassUnflattener {
public:
    ClassUnflattener(OMUDClass* expected, bool dropsValues, UDClassReader* reader)
        : m_expected(expected), m_dropsValues(dropsValues), m_reader(reader),
          m_loadedOnly(reader->GetOptions() & UDClassReader::kLoadedClassesOnly), m_problems{m_loadedOnly}
    {
        if (!m_loadedOnly && expected->GetIdentity().GetContext() == reader->GetContext())
            m_class = expected;
    }

    // Compiled code writes directly into values. So even after an error, the result must not share the default data of its class.
    MgErr Read(OrNull<UDClassInstPtr*> value)
    {
        const MgErr err = ReadOver(value);
        const MgErr ownErr = value && !m_dropsValues && SharesDefault(*value) ? value->SeparateFromDefaultDefault() : kNoErr;
        return err ? err : ownErr;
    }

private:
    MgErr ReadOver(UDClassInstPtr* value)
    {
        FormerValue former(value, m_expected);
        UDClassInstPtr* const target = m_dropsValues ? nullptr : value;
        RecordRest rest;
        const std::string_view head = target && m_class ? m_class->FlatHead() : std::string_view();
        const bool isAsNow = !head.empty() && m_reader->SkipIfNext(head);
        const MgErr err = isAsNow ? ReadAsNow(target, &former, &rest) : ReadRecord(target, &former, &rest);
        return err || !rest ? err : rest.Skip(m_reader);
    }

    // Reads a value of the class that is already known, stored in the current version.
    MgErr ReadAsNow(UDClassInstPtr* value, FormerValue* former, RecordRest* rest)
    {
        LevelScan scan;
        scan.matched = rest->blocks = NumAncestors(m_class);
        return ReadLevels(value, former, scan, rest);
    }

    MgErr ReadRecord(OrNull<UDClassInstPtr*> target, FormerValue* former, RecordRest* rest)
    {
        const uint32_t levels = m_reader->ReadNumLevels();
        if (!levels)  // the number is 0 after an error as well
            return m_reader->GetError() ? m_reader->GetError() : CheckIsUltimateBase(target);
        uint8_t name[256];
        m_reader->ReadLibName(name);
        if (const MgErr err = m_reader->GetError())
            return err;
        if (!name[0])
            return kCorruptErr;
        *rest = {levels, levels};
        return target ? ReadInto(target, former, levels, name, rest) : kNoErr;
    }

    MgErr CheckIsUltimateBase(OrNull<const UDClassInstPtr*> target)
    {
        return target && !IsUltimateBase(m_expected) ? m_problems.NotOfExpectedClass(m_expected->GetIdentity(), g_kUltBaseClassLinkNameC) : kNoErr;
    }

    MgErr ReadInto(UDClassInstPtr* value, FormerValue* former, uint32_t levels, ConstPStr name, RecordRest* rest)
    {
        if (const MgErr err = FindClass(name))
            return err;
        if (m_class->IsPlaceholder()) {
            former->Release();  // released first, to make room for the new value
            return Keep(value, levels, name, rest);
        }
        if (m_class != m_expected && m_class->CheckIsSameOrDescendant(m_expected))
            return m_problems.NotOfExpectedClass(m_expected->GetIdentity(), m_class->GetIdentity().GetDelimitedName());
        LevelScan scan;
        const MgErr err = scan.Read(m_class, m_reader, levels, m_loadedOnly);
        if (err)
            return err;
        rest->versions = 0;
        if (!scan.isDefaultValue)
            return ReadLevels(value, former, scan, rest);
        rest->blocks = 0;
        if (m_class != m_expected)
            value->PointToDefaultDefault(m_class);
        return m_reader->TakeRoom(m_class->InstanceSize()) ? kNoErr : kCorruptErr;
    }

    // Finds the class by its name. Most values have the expected class or that of the value before, so these are checked first.
    MgErr FindClass(ConstPStr text)
    {
        if (m_class && m_reader->IsBinary() && IsPStrHackOf(m_class->GetIdentity().GetName(), text))
            return kNoErr;
        QualifiedName name;
        if (const MgErr err = m_reader->ParseLibNameToQualifiedName(text, name))
            return err;
        if (m_class && m_class->GetIdentity().GetName().EqualsExact(name))
            return kNoErr;
        m_found.Reset();
        const MgErr err = AddOrGetClass(name, m_reader->GetContext(), m_found.Slot(), m_loadedOnly ? kFindLoadedClass : kFindOrMakePlaceholder);
        m_class = m_found;
        if (err)
            return m_loadedOnly && (err == kNotFoundErr || err == kPlaceholderClassErr) ? kNotResolvedErr : err;
        return m_loadedOnly ? m_class->CheckResolved() : kNoErr;
    }

    // Keeps the value in its stored form until its class is loaded.
    MgErr Keep(UDClassInstPtr* value, uint32_t levels, OrNull<ConstPStr> name, RecordRest* rest)
    {
        constexpr uint32_t kNameAlignment = 4;
        if (m_reader->IsXML())
            return kNotResolvedErr;
        LStrOutputBuf buffer(4096);
        JQDataWriter writer(&buffer, m_reader->GetVersion(), GetNonSwappingEndianizer());
        writer.WriteU32(levels);
        writer.WritePStr(name, kNameAlignment);
        MgErr err = CopyStoredLevels(m_reader, &writer, levels);
        if (err)
            return err;
        UHandle record = reinterpret_cast<UHandle>(buffer.GetLStrHandle(true));
        if (!record)
            return kMemErr;
        *rest = {};
        value->PointToDefaultDefault(m_class);
        return value->AdoptFlatData(&record);
    }

    MgErr ReadLevels(UDClassInstPtr* value, FormerValue* former, LevelScan& scan, RecordRest* rest)
    {
        if (former->CanBecome(m_class) && scan.plan.empty()) {  // otherwise some levels need their default values
            former->GiveBack();
        } else {
            former->Release();
            value->PointToDefaultDefault(m_class);
        }
        const MgErr err = ApplyReadInstructions(value, scan.plan, scan.matched, &rest->blocks, m_class, m_reader, m_loadedOnly);
        if (!err || err == kCancelledErr)
            return kNoErr;
        value->PointToDefaultDefault(m_class);
        return err;
    }

    OMUDClass* const m_expected;
    const bool m_dropsValues;
    UDClassReader* const m_reader;
    const bool m_loadedOnly;
    const ClassDataProblems m_problems;
    OMUDClass* m_class = nullptr;  // class of the last value read; at first the expected class, which the caller holds
    FoundClass m_found;
};

}  // namespace

MgErr OMUDClass::Unflatten(OrNull<OMUDClass*> foundOrNone, uint16_t flags, OrNull<UDClassInstPtr*> values, int32_t count,
                           UDClassReader* reader)
{
    constexpr uint16_t kDropValues = 1;
    MgErr err = foundOrNone ? kNoErr : kNotFoundErr;
    if (err)
        DBG_REPORT(kDWarnInternal, "Cannot construct OMUDClassPtr from given data type. Read data failed with error " << err << ".");
    else
        err = CodeOf([&] {
            ClassUnflattener unflattener(foundOrNone, flags & kDropValues, reader);
            MgErr failed = kNoErr;
            for (int32_t i = 0; !failed && i < count; i++)
                failed = unflattener.Read(values ? &values[i] : nullptr);
            return failed;
        });
    err = err == kCorruptErr ? kClassDataMismatchErr : err;
    if (err)
        reader->SetError(err);
    return err;
}

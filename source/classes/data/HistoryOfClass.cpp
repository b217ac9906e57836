// Creates histories from the current state of classes.
#include "classes/data/ClassMutation.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/ReplaceData.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"

// Fills the record from the class's own level only, without the levels of its ancestors. The type
// and the parent must be set before AllocDefaultData, which allocates by the one and copies with
// the context of the other.
MgErr MutationRecord::InitFromUDClass(OMUDClass* cls)
{
    const OMUDClass* const parentClass = cls->GetParentClass();
    if (!parentClass) {
        DBG_REPORT(kDWarn, "do not ever request mutation history for ultimate base class or placeholder");
        return kFailureErr;
    }
    version = cls->GetVersion();
    type = cls->GetOneLvlTDR();
    // The topmost class of all belongs to no context, so this uses the context of cls.
    parent = LinkIdentity::LinkIdentityOrEmptyPath(parentClass->GetIdentity().GetName(), cls->GetIdentity().GetContext(), nullptr);
    engineVersion = gJQAPIVersion;
    // Without default data in the class, the null source makes AllocDefaultData keep the default
    // value of the type.
    const bool hasData = cls->GetDefaultData() && cls->LevelIndex() >= 0;
    // The class's default data hold several levels in one block, so the offset leads to the part
    // described by `type`.
    return AllocDefaultData(hasData ? static_cast<const uint8_t*>(cls->GetDefaultData()) + cls->OneLvlDataOfst() : nullptr);
}

MgErr MutationRecord::ReplaceClassData(OMUDClass* replacedClass)
{
    // A record without data holds nothing that could refer to the replaced class.
    if (!type || !defaultData)
        return kNoErr;
    return ReplaceDataVisitorFunction(type, static_cast<uint8_t*>(defaultData.GetData()), replacedClass);
}

// Drops all earlier records and old names, so the result has exactly one record.
MgErr MutationHistory::FromUDClass(OMUDClass* cls)
{
    if (!cls) {
        DBG_REPORT(kDWarn, "do not pass NULL to MutationHistory::FromUDClass");
        return kFailureErr;
    }
    return CodeOf([&] {
        m_records.clear();
        m_oldNames.clear();
        MutationRecord now;
        OrThrow(now.InitFromUDClass(cls));
        m_records.push_back(std::move(now));
    });
}

MgErr MutationHistory::ReplaceClassData(OMUDClass* replacedClass)
{
    // Stops at the first error, with the records before it already changed. The history cache
    // therefore calls this on a copy.
    for (MutationRecord& record : m_records)
        if (const MgErr err = record.ReplaceClassData(replacedClass))
            return err;
    return kNoErr;
}

/*
 * Decides, from a data version and the caller's flags, whether descriptors travel in full or as
 * indices into a shared type list, and brings names that belong to a renamed library up to date.
 * The format flag is derived from the version first, because SetSharedTypeList consults it before
 * it accepts a list.
 */
#include "types/core/variants/JQDataOptions.h"
#include "core/JQExcept.h"
#include "core/MGAppInterface.h"
#include "text/strings/StringUtils.h"
#include "types/core/descriptors/QualifiedName.h"
#include "types/core/variants/DataVersion.h"

void RenamedLibrary::TakeNameOfToday(QualifiedName* nameInOut) const
{
    // The first part alone is compared, so with `before` A and `now` B the name A:X becomes B:X,
    // while X:A stays as it is. Case is ignored.
    if (nameInOut->GetNumParts() < 1 || !StdStringEqualNoCase(nameInOut->GetPart(0), before))
        return;
    nameInOut->RemovePart(0);
    OrThrow(nameInOut->InsertPart(now, 0));
}

JQDataOptions::JQDataOptions(uint32_t version) : version(version) { ComputeCurrentFormatFlag(); }

JQDataOptions::JQDataOptions(OrNull<TMTypeList*> sharedTypesToKeep, OrNull<const JQContext*> context, uint32_t version, bool noTypes, bool collectIndices)
    : context(context), version(version), noTypes(noTypes), collectIndices(collectIndices)
{
    ComputeCurrentFormatFlag();
    SetSharedTypeList(sharedTypesToKeep);
}

void JQDataOptions::ComputeCurrentFormatFlag() { currentFormat = version == gJQAPIVersion || !VersionShouldMutate(version, 0x08602039); }

void JQDataOptions::SetSharedTypeList(OrNull<TMTypeList*> listToKeep)
{
    if (currentFormat && !noTypes)
        sharedTypes = listToKeep;
}

bool JQDataOptions::UsesTypeIndices() const
{
    return currentFormat && !suppressIndices && (sharedTypes || collectIndices || noTypes);
}

bool JQDataOptions::VersionShouldMutateFrom8604005() const { return VersionShouldMutate(version, 0x08604005); }

JQDataOptions* GetPersistTDDataCurrentVersion()
{
    static JQDataOptions current(gMGApp ? gMGApp->GetJQAPIVersion() : 0x10008000);
    return &current;
}

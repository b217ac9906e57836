// Makes the class of a library once everything that its data needs is there.
#pragma once
#include "core/Types.h"

class Gexon;
class LoadState;
class OMUDClass;
class UDClassLibrary;

class ClassCreation {
public:
    explicit ClassCreation(UDClassLibrary* library) : m_library(library) {}
    ClassCreation(const ClassCreation&) = delete;
    ClassCreation& operator=(const ClassCreation&) = delete;

    // Makes the classes of all libraries that wait for it, each after those that its data needs. Not within a load.
    static MgErr UDClassPatchAll(LoadState* load);
    MgErr PatchClass(bool fromPatchAll, LoadState* load);
    bool IsClassCreationBlocked() const;  // a load isn't over, something is missing, or the class is there
    bool IsCreationPending() const { return m_isPending; }
    void SetCreationPending() { m_isPending = true; }
    MgErr ChangeParentClass(OMUDClass* newParent, Gexon* control);
    MgErr LoadMemberRefees(LoadState* load);
    void RecheckMemberUnits();

private:
    MgErr MakeClass(OMUDClass** made);
    MgErr AdoptClass(OMUDClass* cls, bool fromPatchAll, LoadState* load);

    UDClassLibrary* const m_library;
    bool m_isPending = false;
};

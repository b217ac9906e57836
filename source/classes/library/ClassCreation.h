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
    static MgErr UDClassPatchAll(OrNull<LoadState*> load);
    MgErr PatchClass(bool fromPatchAll, OrNull<LoadState*> load);
    bool IsClassCreationBlocked() const;  // a load isn't over, something is missing, or the class is there
    bool IsCreationPending() const { return m_isPending; }  // its control came last, and is being loaded
    void SetCreationPending(bool on) { m_isPending = on; }
    MgErr ChangeParentClass(OrNull<OMUDClass*> newParent, OrNull<Gexon*> control);
    MgErr LoadMemberRefees(OrNull<LoadState*> load);
    void RecheckMemberUnits();

private:
    MgErr MakeClass(OMUDClass** made);
    MgErr AdoptClass(OMUDClass* cls, bool fromPatchAll, OrNull<LoadState*> load);

    UDClassLibrary* const m_library;
    bool m_isPending = false;
};

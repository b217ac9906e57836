// Makes the class of a library, as soon as everything that the class's data needs is loaded.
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

    // Makes the classes of all libraries that have none yet, in the order of their dependencies. Does nothing during a
    // load.
    static MgErr UDClassPatchAll(OrNull<LoadState*> load);
    MgErr PatchClass(bool fromPatchAll, OrNull<LoadState*> load);
    bool IsClassCreationBlocked() const;  // a load is in progress, something is missing, or the class exists already
    bool IsCreationPending() const { return m_isPending; }  // the library's last missing part, its control, is being loaded
    void SetCreationPending(bool on) { m_isPending = on; }
    MgErr ChangeParentClass(OMUDClass* newParent, OrNull<Gexon*> control);
    MgErr LoadMemberRefees(OrNull<LoadState*> load);
    void RecheckMemberUnits();

private:
    MgErr MakeClass(OMUDClass** made);
    MgErr AdoptClass(OMUDClass* cls, bool fromPatchAll, OrNull<LoadState*> load);

    UDClassLibrary* const m_library;
    bool m_isPending = false;
};

// A copy of a panel element's value, or a value that was read for the element from flattened data. If the element's references are
// copied with their sessions, the session ends with this object.
#pragma once
#include "data/space/TempDatum.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/interfaces/IDataObjects.h"
#include "exec/panel/DCOCopy.h"

class PanelValueCopy {
public:
    // The value begins with the type's default. If memory is exhausted, GetData returns null.
    PanelValueCopy(const FPDCOInfoTableEntry* element, const TDR& type) : m_hasSession(element->copyProcIdx == kSessionCopyProc && type.IsAnyUserDefinedRefKind())
    {
        m_datum.Init(type);
    }
    ~PanelValueCopy()
    {
        if (m_hasSession && GetData())
            Component<IDataObjects>::Get().GMCloseUnnamedRefnum(GetData());
    }
    PanelValueCopy(const PanelValueCopy&) = delete;
    PanelValueCopy& operator=(const PanelValueCopy&) = delete;
    void* GetData() const { return m_datum.GetData(); }

private:
    TempDatum m_datum;
    const bool m_hasSession;
};

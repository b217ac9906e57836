#include "loading/XMLFileLocator.h"
#include "context/IPaths.h"
#include "linker/LinkerImports.h"
#include "loading/containers/Containers.h"
#include "loading/containers/PackedLibraryPaths.h"

MgErr XMLFileLocator::CheckFile(bool)
{
    QuadChar container = 0;
    if (Component<IPaths>::Get().FExistsUseContainer(m_identity.GetPath(), &container, m_identity.GetContext()) != kFileThere)
        return kNotFoundErr;
    if (!container && IsJQLibpPath(*m_identity.GetPath()))
        container = kInPackedLibrary;  // which holds its own description
    return container ? Component<IContainedFiles>::Get().Read(container, m_identity, m_buffer.Slot())
                     : FMOpen(m_file.Slot(), m_identity.GetPath(), kFMReadOnly, kFMDenyNone);
}

#include "loading/XMLFileLocator.h"
#include "context/IPaths.h"
#include "linker/LinkerImports.h"
#include "loading/containers/ArchiveComponent.h"
#include "loading/containers/Containers.h"
#include "loading/containers/PackedLibraryPaths.h"
#include "units/PieceNames.h"

// An amalgamation holds its own description among its pieces.
static LinkIdentity DocumentOf(const LinkIdentity& library)
{
    if (!IsAmalgamationFileName(library.FileName()))
        return library;
    PathRef path = *library.GetRawPath();
    path.Append(kEmbeddedDescription);
    return LinkIdentity::LinkIdentityWithPath(library, &path);
}

MgErr XMLFileLocator::CheckFile(bool)
{
    if (!m_identity.GetPath())
        return kNotFoundErr;
    const LinkIdentity document = DocumentOf(m_identity);
    QuadChar container = 0;
    if (Component<IPaths>::Get().FExistsUseContainer(document.GetPath(), &container, document.GetContext()) != kFileThere)
        return kNotFoundErr;
    if (!container && IsJQLibpPath(*document.GetPath()))
        container = kInPackedLibrary;  // which holds its own description, too
    return container ? Component<IContainedFiles>::Get().Read(container, document, m_buffer.Slot())
                     : FMOpen(m_file.Slot(), document.GetPath(), kFMReadOnly, kFMDenyNone);
}

MgErr XMLFileLocator::ReadContents(UHandle* contents)
{
    *contents = m_buffer.Detach();
    const File file = *contents ? nullptr : m_file.Detach();
    return *contents ? MgErr(kNoErr) : file ? ReadFileIntoHandle(file, contents, false) : MgErr(kNotFoundErr);
}

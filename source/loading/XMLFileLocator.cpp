/*
 * Gets at a library's document in two steps. CheckFile finds the place and leaves either an open
 * file in m_file or, for a place in a container, the bytes in m_buffer. ReadContents then hands
 * out the one that was filled and empties it.
 */
#include "loading/XMLFileLocator.h"
#include "loading/containers/ArchiveComponent.h"
#include "loading/containers/Containers.h"
#include "loading/containers/PackedLibraryPaths.h"
#include "units/PieceNames.h"

// Amalgamations and packed libraries hold their own description.
static LinkIdentity DocumentOf(const LinkIdentity& library)
{
    if (!IsAmalgamationFileName(library.FileName()) && !IsJQLibpPath(*library.GetRawPath()))
        return library;
    // The document is addressed as if the library were a folder, so FindPlace has to look inside
    // it.
    PathRef path = *library.GetRawPath();
    path.Append(kEmbeddedDescription);
    return LinkIdentity::LinkIdentityWithPath(library, &path);
}

MgErr XMLFileLocator::CheckFile(bool)
{
    if (!m_identity.GetPath())
        return kNotFoundErr;
    const FilePlace place = FindPlace(DocumentOf(m_identity));
    if (place.exists != kFileThere)
        return kNotFoundErr;
    return place.container ? place.Read(m_buffer.Slot()) : FMOpen(m_file.Slot(), &place.path, kFMReadOnly, kFMDenyNone);
}

MgErr XMLFileLocator::ReadContents(UHandle* newContents)
{
    *newContents = m_buffer.Detach();
    // ReadFileIntoHandle closes the file even after an error, so m_file must give it up first.
    const File file = *newContents ? nullptr : m_file.Detach();
    return *newContents ? kNoErr : file ? ReadFileIntoHandle(file, newContents, false) : kNotFoundErr;
}

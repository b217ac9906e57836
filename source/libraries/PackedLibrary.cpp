/*
 * Opens the packed file at the path and in the context of the library's own identity.
 */
#include "libraries/PackedLibrary.h"

MgErr JQPackedLibrary::OpenFile()
{
    return m_file.Open(*Identity().GetRawPath(), Identity().GetContext(), FileVersion());
}

#include "libraries/PackedLibrary.h"

MgErr JQPackedLibrary::OpenFile()
{
    return m_file.Open(*Identity().GetRawPath(), Identity().GetName().GetPart(0), Identity().GetContext(), FileVersion());
}

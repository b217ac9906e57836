// The resource files from which one program unit is read: its own file, or the one opened for it in an archive; and the
// conglomerate, a second resource file that newer files hold packed, and whose resources come first. Refnum 0: none.
// Main thread.
#pragma once
#include "core/Types.h"
#include "files/paths/PathRef.h"

struct FilePlace;

class KQRF {
public:
    KQRF() = default;
    ~KQRF() { Close(); }
    // The files go over to the other one.
    KQRF(KQRF&& other) noexcept { *this = std::move(other); }
    KQRF& operator=(KQRF&& other) noexcept;

    // Takes over an open file, and gives the refnum to read from. Version 0: the file is asked. An error leaves the
    // file to the caller. The output may be null.
    [[nodiscard]] MgErr Attach(int32_t* refnumInOut, uint32_t versionOrOwn, OrNull<uint32_t*> versionOut);  // an open file, which it takes over
    // kArgErr: there are files already. kWrongFileKindErr: there is a file, but none that holds a unit.
    [[nodiscard]] MgErr Open(const FilePlace& place);
    MgErr OpenConglomerate();
    MgErr CloseConglomerate();
    MgErr Close();
    void Clear();  // forgets the files without closing them

    int32_t GetRF() const { return m_chain ? m_chain : m_file; }
    int32_t GetFileRF() const { return m_file; }
    bool IsValid() const { return GetRF() != 0; }
    void DisallowLoadingConglomerate() { m_allowConglomerate = false; }

private:
    int32_t m_chain = 0;
    int32_t m_conglomerate = 0;
    int32_t m_file = 0;
    bool m_allowConglomerate = true;
    bool m_isArchive = false;
};

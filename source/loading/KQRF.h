// The resource files from which one program unit is read. The first is the unit's own file, or one opened for it in an
// archive. Newer files also hold a conglomerate, a second resource file in packed form, whose resources take
// precedence. A refnum of 0 means no file. Main thread.
#pragma once
#include "core/Types.h"
#include "files/paths/PathRef.h"

struct FilePlace;

class KQRF {
public:
    KQRF() = default;
    ~KQRF() { Close(); }
    // Moving hands the open files over to the new object.
    KQRF(KQRF&& other) noexcept { *this = std::move(other); }
    KQRF& operator=(KQRF&& other) noexcept;

    // Takes over an open file, and stores the refnum to read from in *refnumInOut. Version 0 stands for the file's own
    // version. After an error the caller still owns the file.
    [[nodiscard]] MgErr Attach(int32_t* refnumInOut, uint32_t versionOrOwn, OrNull<uint32_t*> versionOut);
    // Returns kArgErr if files are open already, and kWrongFileKindErr if the file isn't a unit's.
    [[nodiscard]] MgErr Open(const FilePlace& place);
    MgErr OpenConglomerate();
    MgErr CloseConglomerate();
    MgErr Close();
    void Clear();  // forgets the files without closing them

    int32_t GetRF() const { return m_chain ? m_chain : m_file; }
    int32_t GetFileRF() const { return m_file; }  // also contains the conglomerate, in packed form
    bool IsValid() const { return GetRF() != 0; }
    void DisallowLoadingConglomerate() { m_allowConglomerate = false; }

private:
    int32_t m_chain = 0;
    int32_t m_conglomerate = 0;
    int32_t m_file = 0;
    bool m_allowConglomerate = true;
    bool m_isArchive = false;
};

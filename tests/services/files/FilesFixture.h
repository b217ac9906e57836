// A disk for each test, and everything that the primitives for files need.
#pragma once
#include "data/SomeMap.h"
#include "services/files/FileOpening.h"
#include "support/DebugLines.h"
#include "support/OpenFiles.h"
#include "support/SettingsServices.h"
#include "support/TempRoot.h"
#include "support/Texts.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/refnums/TDContainerRefnum.h"
#include "types/kinds/refnums/TDSimpleRefnum.h"
#include "types/kinds/texts/TDString.h"
#include <fstream>

// At() and HostPath() name the same file from two sides: the first as the tested code sees it,
// below "/c", the second where it really lies, below the temporary root. The members are
// constructed before the constructor's body and destroyed after the destructor's, so the disk and
// services exist for the whole time between InitFileIO and UninitFileIO.
class FilesFixture : public testing::Test {
protected:
    FilesFixture() { EXPECT_EQ(InitFileIO(), kNoErr); }
    ~FilesFixture() { UninitFileIO(); }

    static PathRef At(const std::string& name) { return PathRef("/c/" + name, PathRef::kStringUnix); }
    std::filesystem::path HostPath(const std::string& name) const { return m_root.HostPath() / "c" / name; }
    // A missing file gives an empty string, just like an empty one. Tests use this to add up the
    // contents of two places where a file may be.
    std::string Contents(const std::string& name) const
    {
        std::ifstream file(HostPath(name), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    void Put(const std::string& name, const std::string& contents) const { std::ofstream(HostPath(name), std::ios::binary) << contents; }

    static uint32_t Open(const std::string& name, int32_t operation = kOpenOrCreateFile, int32_t access = 0)
    {
        uint32_t refnum = 0;
        const PathRef path = At(name);
        EXPECT_EQ(FPOpenFilePrim(&path, FileOperation(operation), FileOpenMode(access), &refnum, false), kNoErr) << name;
        return refnum;
    }

    TempRoot m_root;
    OpenFilesCheck m_files;
    SettingsServices m_services;
    AlignedTypes m_types;
    DebugLines m_lines;
};

// Passes the path's address as the number that otherwise holds a refnum. The path must outlive the
// call.
inline uintptr_t AsFile(const PathRef& path) { return reinterpret_cast<uintptr_t>(&path); }

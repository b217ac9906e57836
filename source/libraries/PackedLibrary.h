// A library that was built into one file together with its members.
#pragma once
#include "libraries/JQLibrary.h"
#include "loading/containers/PackedLibraryFile.h"

class JQPackedLibrary final : public JQLibrary {
public:
    static constexpr QuadChar kType = kPackedLibraryLinkObjType;

    using JQLibrary::JQLibrary;
    [[nodiscard]] MgErr OpenFile();  // returns the errors of PackedLibraryFile::Open

    bool InheritsFrom(KindCode type) const override { return type == kType || JQLibrary::InheritsFrom(type); }
    QuadChar GetType() const override { return kType; }
    bool IsJQLibp() const override { return true; }
    PackedLibraryFile* GetPackedFile() override { return &m_file; }

private:
    PackedLibraryFile m_file;
};

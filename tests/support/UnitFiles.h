// Loads program units from the files that the build makes from the folder's units.
#pragma once
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/LinkObj.h"
#include "linker/graph/LoadState.h"
#include "loading/LoadInstrument.h"
#include "loading/LoadSources.h"
#include "support/Places.h"
#include "support/TempRoot.h"
#include "units/Gexon.h"
#include <filesystem>
#include <gtest/gtest.h>

// Loads a file that is in the target already.
inline Gexon* LoadUnitAt(const std::string& path, JQContext* context, MgErr* err)
{
    const PathRef place(path, PathRef::kStringUnix);
    const LinkIdentity identity = LinkIdentity::LinkIdentityFromPath(&place, context);
    LoadState load(identity, LoadStateFlags::kNoDialog);
    LoadInstrumentSource* source = nullptr;
    *err = OpenKQFileSourceAtPath(&source, identity, true);
    return *err ? nullptr : LoadInstrument(err, identity, &source, &load);
}

// Copies the file to the target and loads it, under another name if one is given. A file contains one unit.
inline Gexon* LoadUnitFile(const std::string& file, JQContext* context, MgErr* err, const std::string& otherName = "")
{
    const std::string& name = otherName.empty() ? file : otherName;
    std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + file, std::filesystem::path(RootFolder()) / "c" / name,
                               std::filesystem::copy_options::overwrite_existing);
    return LoadUnitAt("/c/" + name, context, err);
}

inline void RemoveUnit(Gexon* unit)
{
    AutoCloseOperation closing(AutoCloseOperation::kDirect);
    unit->m_linkObj->RemoveRecurse();
}

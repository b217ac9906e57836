// Program units from the files that the build makes of the folder's units.
#pragma once
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/LinkObj.h"
#include "linker/graph/LoadState.h"
#include "loading/LoadInstrument.h"
#include "loading/LoadSources.h"
#include "support/TempRoot.h"
#include "units/Gexon.h"
#include <filesystem>
#include <gtest/gtest.h>

// Under another name if there is one: a file holds one unit.
inline Gexon* LoadUnitFile(const std::string& file, JQContext* context, MgErr* err, const std::string& otherName = "")
{
    const std::string& name = otherName.empty() ? file : otherName;
    std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + file, std::filesystem::path(RootFolder()) / "c" / name,
                               std::filesystem::copy_options::overwrite_existing);
    const PathRef path("/c/" + name, PathRef::kStringUnix);
    const LinkIdentity identity = LinkIdentity::LinkIdentityFromPath(&path, context);
    LoadState load(identity, LoadStateFlags::kNoDialog);
    LoadInstrumentSource* source = nullptr;
    *err = OpenKQFileSourceAtPath(&source, identity, true);
    return *err ? nullptr : LoadInstrument(err, identity, &source, &load);
}

inline void RemoveUnit(Gexon* unit)
{
    AutoCloseOperation closing(true, false, true, 0, nullptr);
    unit->m_linkObj->RemoveRecurse();
}

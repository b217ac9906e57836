// The units that are stored inside another unit's file: their simple names, and the resources that hold them.
#pragma once
#include "core/Types.h"
#include <map>
#include <string>
#include <vector>

class LoadInstrumentSource;

class InstanceKQTable {
public:
    InstanceKQTable() = default;
    InstanceKQTable(LoadInstrumentSource* source, OrNull<const uint32_t*> version) { Build(source, version); }

    // Reads the table from the owner's file. If `version` is null, it is read from the source. The table doesn't change
    // if it can't be read. Throws std::bad_alloc.
    void Build(LoadInstrumentSource* source, OrNull<const uint32_t*> version);
    void Insert(const std::string& name, int32_t resId);  // keeps an existing entry

    int32_t FindByName(const std::string& name) const;  // -1: none
    std::vector<std::string> GetNames() const;

private:
    std::map<std::string, int32_t> m_names;
    std::map<int32_t, std::string> m_ids;
};

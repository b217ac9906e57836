// A block of references, as a unit's file holds them: what the unit refers to, or what its data space does. The engine reads it when it
// loads the unit, record by record, and a record has no length: one byte too few spoils all that follow.
#pragma once
#include "core/memory/MemoryManager.h"
#include "files/paths/PathRef.h"
#include "types/core/descriptors/QualifiedName.h"
#include "types/core/saved/TMTypeList.h"
#include "types/core/variants/JQDataWriter.h"
#include "unitfile/Description.h"

std::string TakeBytes(MgErr err, UHandle handle);  // throws the error

// The place of a type in the unit's list, which is how everything else in the file names it.
inline JQDataOptions ByPlaceIn(TMTypeList& types) { return JQDataOptions(&types, nullptr, kUnitVersion, false, false); }

// A library may lie in others: "Outer.jqlibp:Inner.jqlib". Throws std::runtime_error.
QualifiedName NameOf(const std::string& library);

class LinkBlock {
public:
    // refer: the kind of object that the references belong to.
    LinkBlock(TMTypeList& types, QuadChar refer, const UnitDescription& unit);

    // Each begins a record. The caller writes what its kind has behind that.
    JQDataWriter& Begin(QuadChar kind, const UnitCall& call);
    JQDataWriter& BeginUnit(QuadChar kind, const std::string& itsLibrary, const std::string& file, const TDR& type);
    JQDataWriter& Begin(QuadChar kind, const QualifiedName& name, const PathRef& to, uint32_t levelsUp = 0);  // 0: the name is whole; 1: in the unit
    void BeginLibrary(const std::string& library);
    // To a method of a class, or without one to its private data. Nothing is known about either.
    enum ParentCalls : uint8_t { kNoParentCalls, kSomeParentCalls, kOnlyParentCalls };
    void BeginClass(const std::string& cls, const std::string& method = "", ParentCalls parentCalls = kNoParentCalls);
    JQDataWriter& BeginRecord(QuadChar kind);  // that doesn't begin with a name
    JQDataWriter& BeginRecord();               // of a kind whose writer writes all of it

    std::string End();

private:
    JQDataWriter& WriteCallee(const TDR& type);

    PathRef m_from;
    HandleOutputBuf m_buffer{256};
    JQDataOptions m_options;
    JQDataWriter m_writer;
    int32_t m_count = 0;
};

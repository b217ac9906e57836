// Writes a block of references for a unit's file: either what the unit refers to, or what its data space
// refers to. The engine reads the records one after the other when it loads the unit. Records contain no
// length, so a single missing byte damages all records that follow.
#pragma once
#include "core/memory/MemoryManager.h"
#include "files/paths/PathRef.h"
#include "types/core/descriptors/QualifiedName.h"
#include "types/core/saved/TMTypeList.h"
#include "types/core/variants/JQDataWriter.h"
#include "unitfile/Description.h"

std::string TakeBytes(MgErr err, UHandle handle);  // returns the handle's bytes and disposes the handle; throws err if it isn't 0

// Options for writing types as indexes in the unit's list of types. All other parts of the file refer to
// types in this way.
inline JQDataOptions ByPlaceIn(TMTypeList& types) { return JQDataOptions(&types, nullptr, kUnitVersion, false, false); }

// Returns the qualified name of a library, which may be inside others: "Outer.jqlibp:Inner.jqlib". Throws
// std::runtime_error.
QualifiedName NameOf(const std::string& library);

class LinkBlock {
public:
    // refer is the kind of object that the references belong to.
    LinkBlock(TMTypeList& types, QuadChar refer, const UnitDescription& unit);

    // Each Begin function starts a record. The caller then writes the data that this kind of record needs.
    JQDataWriter& Begin(QuadChar kind, const UnitCall& call);
    JQDataWriter& BeginUnit(QuadChar kind, const std::string& itsLibrary, const std::string& file, const TDR& type);
    // Names can be relative to the unit's own name.
    enum NameBegins : uint32_t { kWhole = 0, kInsideUnit = 1, kBesideUnit = 2 };
    JQDataWriter& Begin(QuadChar kind, const QualifiedName& name, const PathRef& to, NameBegins begins = kWhole);
    void BeginLibrary(const std::string& library);
    // Writes a reference to a method of a class, or to the class's private data if method is empty.
    enum ParentCalls : uint8_t { kNoParentCalls, kSomeParentCalls, kOnlyParentCalls };
    void BeginClass(const std::string& cls, const std::string& method = "", ParentCalls parentCalls = kNoParentCalls);
    void WriteVariable(const UnitVariable& variable);  // with the type definition that its type is, if it is one
    JQDataWriter& BeginRecord(QuadChar kind);  // for a record that doesn't begin with a name
    JQDataWriter& BeginRecord();               // for a record that is written completely by another function

    std::string End();

private:
    void WriteName(QuadChar kind, const QualifiedName& name, const PathRef& to, NameBegins begins);
    JQDataWriter& WriteCallee(const TDR& type);
    void WriteFirstVersion();

    const std::string m_library;
    const PathRef m_from;
    HandleOutputBuf m_buffer{256};
    JQDataOptions m_options;
    JQDataWriter m_writer;
    int32_t m_count = 0;
};

// Functions that the operations on whole values need from components in higher folders, or from components that may
// be missing.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"
#include "core/Types.h"
#include "types/core/descriptors/QualifiedName.h"
#include "types/core/descriptors/StaticTD.h"

class XMLDataReader;
class XMLDataWriter;

// Describes an instance of a user-defined class. A null instance belongs to the common base class.
struct UDClassInstance {
    const void* udClass = nullptr;  // the same address for all instances of one class and context
    const JQContext* context = nullptr;
    QualifiedName name;
    TDR dataType;          // type of the private data; null: the class has none
    void* data = nullptr;  // belongs to the instance
};

class IUDClassData {
public:
    virtual UDClassInstance GetInstance(const void* classDatum) { return {}; }
    // Returns whether the datum still has the default value of its class.
    virtual bool IsDefaultDefaultForTDRUDClassInst(const TDR& type, const void* datum) { return !*static_cast<void* const*>(datum); }
    // Compares two instances from the same context. Returns a negative number, 0 or a positive number.
    virtual int32_t UDClassInstPtr_CompareData(const void* a, const void* b, Bool32 flat) { return 0; }
    // Returns the cluster type of a class's private data. Returns other types unchanged.
    virtual TDR OMUDClass_OneLvlTDRIfNeeded(const TDR& type) { return type; }
    // Write and read the part of an instance's XML element that follows its label. ReadXML also reads the end of the
    // element.
    virtual MgErr WriteXML(XMLDataWriter* writer, const TDR& classType, const void* datum) { return kNotSupportedErr; }
    virtual MgErr ReadXML(XMLDataReader* reader, const TDR& classType, void* datum) { return kNotSupportedErr; }
};

class ITypeStrings {
public:
    // Converts a type to or from the array of 16-bit integers that diagrams contain.
    virtual MgErr GetTypeDescForDiagram(const TDR& type, UHandle* words, Bool32 removeTypedefs) { return kNotSupportedErr; }
    virtual MgErr GetTypeDescFromDiagram(UHandle words, TDR* type, OrNull<const JQContext*> context) { return kNotSupportedErr; }
};

class IRunningCode {
public:
    // Returns the context of the unit whose clump the calling thread runs, or null if it runs none.
    virtual const JQContext* GetContextOfRunningClump() { return nullptr; }
    // Reports that the code of the running unit named a type that doesn't fit its data.
    virtual void TellOfWrongData() {}
};

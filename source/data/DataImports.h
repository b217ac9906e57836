// What the operations on whole values ask of components that lie in higher folders, or that the engine may lack.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"
#include "core/Types.h"
#include "types/core/descriptors/QualifiedName.h"
#include "types/core/descriptors/StaticTD.h"

class XMLDataReader;
class XMLDataWriter;

// What lies behind an instance of a user-defined class. Null is one of the class that all others descend from.
struct UDClassInstance {
    const void* udClass = nullptr;  // one address a class and context
    const JQContext* context = nullptr;
    QualifiedName name;
    TDR dataType;          // of the private data; null: it has none
    void* data = nullptr;  // the instance keeps them
};

class IUDClassData {
public:
    virtual UDClassInstance GetInstance(const void* classDatum) { return {}; }
    // Whether the datum still is the default value of its type's class.
    virtual bool IsDefaultDefaultForTDRUDClassInst(const TDR& type, const void* datum) { return !*static_cast<void* const*>(datum); }
    // Of two instances from the same context: negative, 0 or positive.
    virtual int32_t UDClassInstPtr_CompareData(const void* a, const void* b, Bool32 flat) { return 0; }
    // The cluster of a class's private data; other types as they are.
    virtual TDR OMUDClass_OneLvlTDRIfNeeded(const TDR& type) { return type; }
    // What stands in an instance's element behind its label; the reader also finds the end of it.
    virtual MgErr WriteXML(XMLDataWriter* writer, const TDR& classType, const void* datum) { return kNotSupportedErr; }
    virtual MgErr ReadXML(XMLDataReader* reader, const TDR& classType, void* datum) { return kNotSupportedErr; }
};

class ITypeStrings {
public:
    // The type as an array of 16-bit integers, as diagrams have it.
    virtual MgErr GetTypeDescForDiagram(const TDR& type, UHandle* words, Bool32 removeTypedefs) { return kNotSupportedErr; }
    virtual MgErr GetTypeDescFromDiagram(UHandle words, TDR* type, OrNull<const JQContext*> context) { return kNotSupportedErr; }
};

class IRunningCode {
public:
    // The context of the unit whose clump the calling thread runs; null: it runs none.
    virtual const JQContext* GetContextOfRunningClump() { return nullptr; }
    // That unit's code has named a type for data that aren't of it.
    virtual void TellOfWrongData() {}
};

// The types that a unit's description can name.
#pragma once
#include "types/core/variants/JQDataWriter.h"
#include <string>
#include <vector>

struct DatumType {
    std::string name;
    TDR td;
    std::string cType;
    std::string items;        // what C calls arrays of it: DBLArray, DBLArray2
    std::vector<DatumType> fields = {};  // of a cluster that the description defines
    uint8_t copyRoutine = 0;  // that the engine copies such a value with; 0: by its type
    bool isSession = false;   // known to one engine thread only: nobody passes it on
    bool flat = true;         // holds no handle

    int32_t Size() const { return td.DataSize(); }
    bool IsTerminal() const { return !isSession; }  // or it can only be kept
};

constexpr uint32_t kUnitVersion = 0x10008000;

void Check(MgErr err);  // throws it

// These throw std::runtime_error.
DatumType FindDatumType(const std::string& name);                       // also the file name of a class
DatumType ArrayType(const DatumType& element, const std::string& sizes);  // "" and ",": of any size; "2,3": always so many
DatumType TextType(const std::string& length);                          // always so long
DatumType ReferenceType(const std::string& kind, const DatumType& element);  // a "Queue" of such elements
DatumType ClusterType(const std::string& name, const std::vector<std::pair<std::string, DatumType>>& fields);
DatumType DefinedType(const DatumType& type, const std::string& library, const std::string& file);  // by the definition in that file
DatumType EventNodeType();                                              // the record of an event structure
DatumType UnitReferenceType(const TDR& connectorPane);                  // which that unit has
std::string FlatValue(const DatumType& type, const std::string& text);

// The type's own default value, flattened.
void WriteDefault(JQDataWriter& writer, const DatumType& type);
TDR Labelled(const DatumType& type, const std::string& label);

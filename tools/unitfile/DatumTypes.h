// The types that the description of a unit can use.
#pragma once
#include "types/core/variants/JQDataWriter.h"
#include <string>
#include <vector>

struct DatumType {
    std::string name;
    TDR td;
    std::string cType;
    std::string items;        // names of its arrays in C, such as DBLArray or DBLArray2
    std::vector<DatumType> fields = {};  // only for clusters defined in the description
    std::vector<DatumType> elements = {};  // of an array, or of a reference to an object that holds values: their type
    uint8_t copyRoutine = 0;  // number of the engine's routine that copies such a value; 0 if it is copied according to its type
    bool flat = true;         // contains no handles
    bool isFixed = false;     // an array or text of a fixed size
    std::string origin = {};  // only for sessions of an outside library: where the engine finds the library's functions, flattened
    // Only for types that a description defines: their declarations in C, and the name of that description, without ".unit". It is empty for
    // the unit that the tool makes.
    std::string declaration = {}, unit = {};

    int32_t Size() const { return td.DataSize(); }
    bool IsSession() const { return !origin.empty(); }
};

constexpr uint32_t kUnitVersion = 0x10008000;

void Check(MgErr err);  // throws err if it isn't 0

// All functions that follow throw std::runtime_error.
DatumType FindDatumType(const std::string& name);                       // name may also be the file name of a class
bool HasArrayInC(const std::string& name);                               // returns whether UnitCode.h has arrays of that name
DatumType ArrayType(const DatumType& element, const std::string& sizes);  // sizes: "" or "," for any size, "2,3" for a fixed size
DatumType TextType(const std::string& length);                          // a text of fixed length
DatumType ReferenceType(const std::string& kind, const DatumType& element);  // for example a reference to a "Queue" of these elements
DatumType SessionType(const std::string& name, const std::string& library, const std::string& function);  // the function names the others
DatumType ClusterType(const std::string& name, const std::vector<std::pair<std::string, DatumType>>& fields);
DatumType DefinedType(const DatumType& type, const std::string& library, const std::string& file);  // a type defined by that file
DatumType EventNodeType();                                              // the record of an event structure, struct EventNode
DatumType UnitReferenceType(const TDR& connectorPane);                  // a reference to units with this connector pane
std::string FlatValue(const DatumType& type, const std::string& text);

// Writes the type's default value in flattened form.
void WriteDefault(JQDataWriter& writer, const DatumType& type);
// Returns the type as C knows it: there, arrays and texts of all sizes have the same type.
TDR OfAnySize(const DatumType& type);
// Returns the type without its name, because viewers take a named type for a panel element.
TDR Unnamed(const TDR& type);
TDR Labelled(const DatumType& type, const std::string& label);

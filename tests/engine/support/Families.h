// Families of classes with methods, and programs that call these: the test makes the files, for any tree of classes.
//
//   Family family;
//   family["Shape"].methods["area"] = {.number = 1};
//   family["Circle"] = {.parent = "Shape", .methods = {{"area", {.number = 2}}}};
//   WriteClasses(family);
//   WriteProgram(family, "both.kq", {{"Shape", "Circle", "area"}, {"Circle", "Circle", "area"}});
//
// The methods' units come from the descriptions elder_area, kin_area and kin_cost in units, and the code that the build made for those. Names
// of methods have four letters, like those in the descriptions.
#pragma once
#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

struct FamilyMethod {
    int32_t number = 1;             // the number by which it counts
    bool callsParent = false;       // calls the method that it overrides
    std::string unit = "";          // calls this ordinary unit, beside the classes, instead
    int32_t unitsNumber = 1;        // the number by which that unit counts
    std::string next = "";          // the method of its object that it calls; empty: none
    bool isPrivate = false;         // only its class may call it
    std::string kind = "";          // "reentrant", "reentrant pool" or "subroutine". All methods of one name are subroutines, or none is
    bool namesClassLast = false;    // its file names its own class behind those that it uses, of which something has changed since
};

struct FamilyClass {
    std::string parent = "";  // empty: it has none
    int32_t start = 0;        // the number in its private data
    std::map<std::string, FamilyMethod> methods = {};
    std::string library = "";  // the library that holds it, by its whole name: "Plant.jqlib:Shapes.jqlib"; empty: none
    std::string holds = "";    // its data also contain an array of this class, which may be any of the family; empty: they don't
};

using Family = std::map<std::string, FamilyClass>;

struct FamilyCall {
    std::string wire;    // the class that the program knows
    std::string object;  // the object's own class, the same or one below
    std::string method;
};

void WriteClasses(const Family& family);
void WriteProgram(const Family& family, const std::string& file, const std::array<FamilyCall, 2>& calls);

// The model: what the classes' definitions say, without the engine.
std::vector<std::string> Ancestry(const Family& family, const std::string& cls);          // from the top down to the class
std::string WhoHas(const Family& family, const std::string& cls, const std::string& method);  // the class whose method an object has; empty: none
struct FamilyObject {
    std::string cls;
    std::vector<uint32_t> data;  // the words of all levels: a number for each, and the array that it may have, which stays empty
};
FamilyObject NewObject(const Family& family, const std::string& cls);
uint32_t CallMethod(const Family& family, FamilyObject* object, const std::string& method, int32_t depth);

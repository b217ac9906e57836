// The words of data written as XML, for both directions. Every value is an element that says its kind, with its label as
// the first child. There are no attributes, and names are compared as they stand.
#pragma once
#include "types/core/descriptors/TDR.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include <string>
#include <string_view>

// The characters that have entities: kXMLSpecials or kXMLSpecialsOfNames.
using XMLSpecials = std::string_view;

constexpr std::string_view kXMLNameTag = "Name", kXMLValueTag = "Val", kXMLDefaultTag = "Default", kXMLOldWaveformTag = "WDT";

// Of values in values. Written and read, each takes a piece of the stack: so many fit into the smallest.
constexpr int32_t kMaxXMLLevels = 150;

const char* XMLElementName(const TDR& type);  // "Default" for kinds whose values are not written
bool IsXMLElementName(std::string_view tagName);
// Whether a datum of that type can be read from such an element.
bool XMLElementFits(std::string_view tagName, const TDR& type);

const char* XMLRefnumKind(RefnumKind kind);
bool IsRefnumNamedInXML(const TDR& refnum);   // the value is the name of the object, not the number
const char* XMLJQObjKind(const TDR& refnum);  // of a refnum of the application's own objects

// Entities stand for the characters that would end a text. Names of other systems' types and objects have one for "<" only:
// those who read them don't decode the others.
constexpr std::string_view kXMLSpecials = "<>&", kXMLSpecialsOfNames = "<";
void AppendXMLText(std::string* to, std::string_view textOrNone, XMLSpecials specials = kXMLSpecials);
std::string PlainFromXML(std::string_view textOrNone, XMLSpecials specials = kXMLSpecials);

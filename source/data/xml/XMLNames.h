// The names used in data written as XML, for writing and reading. Every value is an element named after its kind,
// with its label as the first child. There are no attributes. Names are case-sensitive.
#pragma once
#include "types/core/descriptors/TDR.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include <string>
#include <string_view>

// The characters that are written as entities: kXMLSpecials or kXMLSpecialsOfNames.
using XMLSpecials = std::string_view;

constexpr std::string_view kXMLNameTag = "Name", kXMLValueTag = "Val", kXMLDefaultTag = "Default", kXMLOldWaveformTag = "WDT";

// The maximum depth of nested values. Writing and reading use stack memory for each level; this many levels fit into
// the smallest stack.
constexpr int32_t kMaxXMLLevels = 150;

const char* XMLElementName(const TDR& type);  // "Default" for kinds whose values aren't written
bool IsXMLElementName(std::string_view tagName);
// Returns whether a datum of the type can be read from an element of this name.
bool XMLElementFits(std::string_view tagName, const TDR& type);

const char* XMLRefnumKind(RefnumKind kind);
bool IsRefnumNamedInXML(const TDR& refnum);   // the value is the object's name, not the refnum's number
const char* XMLJQObjKind(const TDR& refnum);  // for a refnum of the application's own objects

// Characters that would end a text are written as entities. In names of other systems' types and objects only "<" is,
// because the programs that read them don't decode other entities.
constexpr std::string_view kXMLSpecials = "<>&", kXMLSpecialsOfNames = "<";
void AppendXMLText(std::string* to, std::string_view textOrNone, XMLSpecials specials = kXMLSpecials);
std::string PlainFromXML(std::string_view textOrNone, XMLSpecials specials = kXMLSpecials);

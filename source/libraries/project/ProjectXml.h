// The characters of project files: UTF-8 outside, 16-bit text inside.
#pragma once
#include "libraries/project/WideText.h"

// Pairs of units that stand for one character are one in the file, too. What XML can't hold becomes U+FFFD: one such
// character would make the whole file unreadable.
enum class XmlPlace { kText, kAttribute };
void AppendEscaped(std::string* xml, WideView text, XmlPlace place);
void AppendUtf8(std::string* xml, WideView text);  // is XML already

// Markup of what the parser gave. Line ends that it would read otherwise the next time are escaped, too.
void AppendEscapedUtf8(std::string* xml, std::string_view text, XmlPlace place);

bool IsXmlName(WideView name);
bool IsXmlContent(const std::string& text);  // it can stand in an element

WideText WidenUtf8(std::string_view text);  // of the parser, which checks it

// Elements of items and properties. Names are read in any case; an unknown one is kUnknownElement.
_jqProjectDataType ElementKindFromName(WideView name);
const char* ElementNameFromKind(_jqProjectDataType kind);

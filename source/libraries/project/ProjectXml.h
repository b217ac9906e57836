// Converts between the UTF-8 text of project files and 16-bit text.
#pragma once
#include "libraries/project/WideText.h"

// AppendEscaped and AppendUtf8 write 16-bit text as UTF-8. A surrogate pair becomes one character. Characters that XML
// doesn't allow become U+FFFD, because a single one would make the whole file unreadable.
enum class XmlPlace { kText, kAttribute };
void AppendEscaped(std::string* xml, WideView text, XmlPlace place);
void AppendUtf8(std::string* xml, WideView text);  // for text that is XML already

// Escapes text that came from the parser. Line ends that the parser would change when it reads the file again are
// escaped, too.
void AppendEscapedUtf8(std::string* xml, std::string_view text, XmlPlace place);

bool IsXmlName(WideView name);
bool IsXmlContent(const std::string& text);  // whether the text can be the content of an element

WideText WidenUtf8(std::string_view text);  // the parser has checked the text already

// Convert between kinds of items and names of XML elements. Names are compared without case; an unknown one is
// kUnknownElement.
_jqProjectDataType ElementKindFromName(WideView name);
const char* ElementNameFromKind(_jqProjectDataType kind);

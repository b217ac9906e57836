// Writes a project document as XML.
#pragma once
#include <cstdint>
#include <string>

class CProjectData;

std::string WriteProjectXml(CProjectData& document, uint32_t version);  // `version` selects the file's format

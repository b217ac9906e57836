// A project document as the text of its file.
#pragma once
#include <cstdint>
#include <string>

class CProjectData;

std::string WriteProjectXml(CProjectData& document, uint32_t version);  // in that version's format

// The control that describes a class's private data. It is stored in the class's file, and its name always follows from
// the name of that file.
#pragma once
#include "linker/graph/LinkIdentity.h"

std::string ClassNameToPrivateDataCtlName(const std::string& classFile);
LinkIdentity MakePrivDataCtlIdentity(const LinkIdentity& library);  // throws JQExcept or std::bad_alloc

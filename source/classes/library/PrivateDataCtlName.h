// The control that holds a class's private data has one name only: that of the class's file, as a control. It lies inside of
// that file.
#pragma once
#include "linker/graph/LinkIdentity.h"

std::string ClassNameToPrivateDataCtlName(const std::string& classFile);
LinkIdentity MakePrivDataCtlIdentity(const LinkIdentity& library);  // throws JQExcept or std::bad_alloc

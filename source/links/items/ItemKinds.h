// References to objects that are neither units nor data spaces. Their kinds are registered at the start, too.
#pragma once
#include "linker/saved/LinkRefKinds.h"

void RegisterItemLinkRefKinds();

// The component behind IPaths: markers such as "<kqlib>", which stand for the standard folders in saved paths.
#pragma once
#include "context/IPaths.h"

IPaths* GetPathsInterface();  // only while the standard folders are up

// There is one such interface for all folders.
#pragma once
#include "headless/interfaces/IJQMain.h"

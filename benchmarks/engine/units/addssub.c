#include "addssub.h"
#include "AddsCode.h"

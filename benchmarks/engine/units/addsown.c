#include "addsown.h"
#include "AddsCode.h"

#include "addspool.h"
#include "AddsCode.h"

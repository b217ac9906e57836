#include "adds.h"
#include "AddsCode.h"

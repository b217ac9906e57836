// One-dimensional arrays of plain numbers, with a variable size.
#pragma once
#include "types/core/descriptors/TDR.h"

const TDR& GetIbyt1DTD();
const TDR& GetInt1DTD();  // 16 bits
const TDR& GetLong1DTD();
const TDR& GetQuad1DTD();
const TDR& GetUbyt1DTD();
const TDR& GetUWord1DTD();
const TDR& GetULong1DTD();
const TDR& GetUQuad1DTD();
const TDR& GetSingle1DTD();
const TDR& GetDbl1DTD();

/* How units use streaming data files. */
#pragma once

/* The line of the first step that went wrong, or 0. */
#define CHECK(condition) if (!(condition)) return __LINE__
#define MAP gDataSpace->typeMap

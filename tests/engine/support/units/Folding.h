/* The code of folds.unit. It is also a part of the code of the callers. */
#pragma once

static inline int Fold(int value) { return 2 * value; }

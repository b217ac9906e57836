/* What folds.unit does, also in the code of its callers. */
#pragma once

static inline int Fold(int value) { return 2 * value; }

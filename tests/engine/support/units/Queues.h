#include "unitfile/Queues.h"

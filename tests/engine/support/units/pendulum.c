#include "pendulum.h"
#include "Beats.h"

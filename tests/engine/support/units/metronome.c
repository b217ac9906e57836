#include "metronome.h"
#include "Beats.h"

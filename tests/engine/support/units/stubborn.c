#include "stubborn.h"

ResumePoint Turn(struct QElement* element) { return Turn; }

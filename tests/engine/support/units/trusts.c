#include "trusts.h"

ResumePoint Main(struct QElement* element) { return Call_Drop(EndRun); }

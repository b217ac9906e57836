/*
 * Collects the module of each routine table and registers them all.
 */
#include "app/callbacks/GencodeModules.h"

MgErr StartGencodeCallbacks()
{
// The registration that follows must find gCallbacks set. The first call of Module() also creates
// the module object, so no table depends on the order in which static objects are made.
#define HAND_OVER(name) gencode::name::gCallbacks = gencode::name::Module();
    APP_GENCODE_MODULES(HAND_OVER)
#undef HAND_OVER
    return RegisterAllGencodeCallbacks();
}

/*
 * Takes its code from a shared header, with the server as an input.
 */
#include "computes.h"
#define SERVER Get_server()
#include "Scripts.h"

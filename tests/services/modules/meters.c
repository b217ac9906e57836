/* An outside library that units call. It stores what it was told where the caller says. */
int JQSBHead[14] = {0, 0, 0x44525652, 4, 0, 1, 1, 1, 1, 1, 1}; /* "DRVR" */
int gJQExtCodeDispatchTable[] = {1};
int gReserved;
int Reserve(int** instance)
{
    *instance = &gReserved;
    return ++gReserved;
}
int Unreserve(int** instance) { return --**instance; }
int CountReserved(void) { return gReserved; }

// Starts the core layer for a folder's test program.
void StartTestServices() {}

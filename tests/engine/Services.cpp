// Each test starts what it needs: see StartedEngine.h.
void StartTestServices() {}

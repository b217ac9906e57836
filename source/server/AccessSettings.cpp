#include "server/AccessSettings.h"
#include "context/ContextImports.h"
#include "host/AccessLists.h"

static constinit struct : IKQServerSecurity {
    void BuildAccessList(UHandle* list, CPStrHandle text) override { (void)::BuildAccessList(list, text); }  // without memory it refuses everybody
    void BuildKQAccessList(UHandle* list, CPStrHandle text) override { (void)::BuildKQAccessList(list, text); }
} gSecurity;

IKQServerSecurity* GetKQServerSecurity() { return &gSecurity; }

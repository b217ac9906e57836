/* Stands in for the web server's library: keeps what it is told, and notes its calls in files of the server's folder. Where
   WEB_SERVER_GATE names a descriptor, each start waits until a byte comes from there. With WEB_SERVER_STAYS it can't be stopped. */
#define _GNU_SOURCE
#include <dlfcn.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

struct Server {
    const void* const* functions;
    char root[512], log[256];
    int32_t isOn, logs;
    uint32_t value, port;
};

/* Not in the environment: the engine's other threads may be reading that. */
static void Note(const struct Server* server, const char* name, const char* mode, const char* text)
{
    char path[600];
    snprintf(path, sizeof path, "%s/%s", server->root, name);
    FILE* const file = fopen(path, mode);
    if (!file)
        return;
    fputs(text, file);
    fclose(file);
}
static void NoteCall(const struct Server* server, const char* call) { Note(server, "calls", "a", call); }

static void Start(struct Server* server, const char* root, const char* config, int32_t zero)
{
    char byte;
    const char* const gate = getenv("WEB_SERVER_GATE");
    if (gate && *gate && read(atoi(gate), &byte, 1) != 1)
        return;
    snprintf(server->root, sizeof server->root, "%s", root);
    server->isOn = 1;
    server->port = 8000;
    Note(server, "config", "w", config);
    const char* const port = dlsym(RTLD_DEFAULT, "gPanelClientsPort");
    Note(server, "port", "wx", port ? port : "");  /* only once, as tests may be reading it when the server starts again */
    if (getenv("WEB_SERVER_STAYS")) {
        puts("serves for ever");
        fflush(stdout);
    }
    NoteCall(server, "start ");  /* last, because tests then read the rest */
}
static void Stop(struct Server* server)
{
    while (getenv("WEB_SERVER_STAYS"))
        pause();
    server->isOn = 0;
    NoteCall(server, "stop ");
}
static void End(struct Server* server) { NoteCall(server, "end "); }
static uint32_t Status(struct Server* server) { return server->isOn; }
static int32_t GetRoot(struct Server* server, char* text, int32_t size) { return snprintf(text, size, "%s", server->root) >= size; }
static int32_t SetRoot(struct Server* server, const char* text) { return snprintf(server->root, sizeof server->root, "%s", text) < 0; }
static int32_t GetLogging(struct Server* server, char* path, int32_t size, int32_t* isOn)
{
    if (isOn)
        *isOn = server->logs;
    return snprintf(path, size, "%s", server->log) >= size;
}
static int32_t SetLogging(struct Server* server, int32_t on)
{
    server->logs = on;
    return 0;
}
static int32_t SetLog(struct Server* server, const char* path) { return snprintf(server->log, sizeof server->log, "%s", path) < 0; }
static uint32_t Value(struct Server* server) { return server->value; }
static int32_t SetValue(struct Server* server, uint32_t value)
{
    server->value = value;
    return 0;
}
static uint32_t Port(struct Server* server) { return server->port; }
static int32_t SetPort(struct Server* server, uint32_t port)
{
    server->port = port;
    return 0;
}

/* In the order of the engine's class. */
static const void* const kFunctions[] = {Start,  Stop,       End,        Status, GetRoot,  SetRoot, GetLogging,
                                         SetLogging, SetLog, Value, SetValue, Port, SetPort};

struct Server* GetIWebServer(void)
{
    static struct Server server = {.functions = kFunctions};
    return &server;
}

/* Runs the unit's script node, whose script halves a number, several times in one instance of the server. The code includes this behind
   its unit's own header, where SERVER is the address of the server. */
struct Variable { int name, type; void* data; unsigned isOutput; };

struct Node {
    struct { unsigned tag; void* instance; unsigned server; int script, count; struct Variable variables[2]; } table;
    char script[2], x[2], y[2];
};

#define PLACE(pointer) ((int)((char*)(pointer) - (char*)gDataSpace))

static struct Node* Own(void) { return (struct Node*)block; }

static void Prepare(struct Node* node)
{
    node->table.tag = 0x53525442;  /* "SRTB" */
    node->table.instance = 0;
    node->table.server = SERVER;
    node->script[0] = '1';
    node->x[0] = 'x';
    node->y[0] = 'y';
    node->script[1] = node->x[1] = node->y[1] = 0;
    node->table.script = PLACE(node->script);
    node->table.count = 2;
    node->table.variables[0] = (struct Variable){PLACE(node->x), TypeOf_number, &number, 0};
    node->table.variables[1] = (struct Variable){PLACE(node->y), TypeOf_number, &number, 1};
}

ResumePoint Main(struct QElement* element)
{
    int error = kNoMemory;
    number = 1 << Get_runs();
    block = (unsigned)DSNewPClr(sizeof(struct Node));
    if (block) {
        Prepare(Own());
        ScriptNodeInitServer(&Own()->table);
        error = 0;
        for (int left = Get_runs(); left > 0 && !error; left--)
            error = ScriptNodeExec(gDataSpace, &Own()->table, &failure, 0);
        ScriptNodeCleanup(&Own()->table);
        DSDisposeHandle(failure.source);
        failure.source = 0;
        DSDisposePtr((void*)block);
    }
    Set_error(error);
    Set_result((int)number);
    return RunIsDone();
}

/* A code-interface node whose data don't fit into the room for code. */
typedef struct {
    int words[3], version, rest[10];
} Header;
Header JQSBHead = {{0, 0, 0x43494E20}, 3, {0}}; /* "CIN " */

static int samples[5 << 20];

int JQSBMain(int value)
{
    samples[(5 << 20) - 1] = value;
    return samples[0] + samples[(5 << 20) - 1];
}

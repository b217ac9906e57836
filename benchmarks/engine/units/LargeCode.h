/* The same 64 KB of code for a unit and for a module. Both also call twenty routines from outside. */
#define MIX(n) value = (value ^ *seed) * 0x1F35 + (value >> 3) + n;
#define MIX8(n) MIX(n) MIX(n + 1) MIX(n + 2) MIX(n + 3) MIX(n + 4) MIX(n + 5) MIX(n + 6) MIX(n + 7)
#define MIX64(n) MIX8(n) MIX8(n + 8) MIX8(n + 16) MIX8(n + 24) MIX8(n + 32) MIX8(n + 40) MIX8(n + 48) MIX8(n + 56)
#define MIX512(n) MIX64(n) MIX64(n + 64) MIX64(n + 128) MIX64(n + 192) MIX64(n + 256) MIX64(n + 320) MIX64(n + 384) MIX64(n + 448)

static int MixAll(volatile int* seed)
{
    int value = *seed;
    MIX512(0) MIX512(512) MIX512(1024) MIX512(1536) MIX512(2048)
    return value;
}

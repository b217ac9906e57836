/* The code of a code-interface node: it doubles a number. It is also called without a number, when it is loaded and unloaded. */
int JQSBHead[14] = {0, 0, 0x43494E20, 3}; /* "CIN " */
int JQSBMain(int* number)
{
    if (number)
        *number *= 2;
    return 0;
}

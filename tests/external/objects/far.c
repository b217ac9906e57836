/* Branches to where none can lead: too far away, and between two instructions. */
int JQSBHead[14] = {0, 0, 0, 3};
int JQSBMain(void)
{
    __asm__("bl JQSBHead + 0x4000000\n\tbl JQSBHead + 2");
    return 1;
}

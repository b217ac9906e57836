/* Branches to addresses that no branch can reach: too far away, or between two instructions. */
int JQSBHead[14] = {0, 0, 0, 3};
int JQSBMain(void)
{
    __asm__("bl JQSBHead + 0x4000000\n\tbl JQSBHead + 2");
    return 1;
}

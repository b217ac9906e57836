/* An image library. An image is a number, and its flattened form has as many bytes as the number says. */
#include <string.h>

int Priv_FlattenImage(const unsigned* image, void* buffer, unsigned* size)
{
    if (*image > 100)
        return -5;
    if (buffer)
        memset(buffer, (int)*image, *image);
    *size = *image;
    return 0;
}

int Priv_UnflattenImage(unsigned* image, const unsigned char* buffer, unsigned size)
{
    if (!size || buffer[size - 1] != size)
        return -6;
    *image = size;
    return 0;
}

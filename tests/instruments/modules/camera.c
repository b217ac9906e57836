/* An image driver. All its sessions share four attributes; other attributes are refused. */
static unsigned attributes[4];

int CameraGet(unsigned session, unsigned attribute, unsigned* value)
{
    if (attribute >= 4)
        return -5;
    *value = attributes[attribute] + session;
    return 0;
}
int CameraSet(unsigned session, unsigned attribute, const unsigned* value)
{
    if (attribute >= 4)
        return -5;
    attributes[attribute] = *value;
    return 0;
}

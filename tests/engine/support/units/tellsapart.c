/*
 * Checks that network and file errors are kept apart: refused ports set neither, opening a missing
 * file sets just ReferenceError, and reading from a connection that was never made sets
 * NetworkError and leaves the other as it was.
 */
#include "Checks.h"
#include "unitfile/Network.h"
#include "unitfile/References.h"
#include "tellsapart.h"

enum { kNoConnection = 1, kNoSuchFile = 7, kNoSuchPort = 8 };

static ResumePoint Heard(struct QElement* element)
{
    CHECK(NetworkError() == kNoConnection && ReferenceError() == kNoSuchFile);
    return ChecksAreDone();
}
static ResumePoint Opened(struct QElement* element)
{
    CHECK(NetworkError() == 0 && ReferenceError() == kNoSuchFile);
    return ReadLineFrom(never, 0, &line, Heard);
}
ResumePoint Main(struct QElement* element)
{
    CHECK(ListenAt(0x10000, &never) == kNoSuchPort && ListenAt(-1, &never) == kNoSuchPort && !never);
    CHECK(NetworkError() == 0 && ReferenceError() == 0);
    SetPath(&file, "/c/none.kq");
    return OpenUnit(file, tool, Opened);
}

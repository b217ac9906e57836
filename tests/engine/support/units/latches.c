/*
 * Uses up the link keys of a listener before asking for its port. RealWait must be replaced before
 * Network.h, so that waiting there gives keys back.
 */
#include "unitfile/Files.h"

static void GiveKeysBack(void);
#define RealWait(runner, until, now, spins) GiveKeysBack()
#include "unitfile/Network.h"
#include "latches.h"

static void GiveKeysBack(void)
{
    for (int key = 0; key < kLinkKeys; key++)
        ChangeLinkKey(key, door, kWhenRunEnds);
}

ResumePoint Main(struct QElement* element)
{
    ListenAt(0, &door);
    while (TakeLinkKey(door) >= 0) {
    }
    Set_port(PortOf(door));
    Disconnect(&door);
    return RunIsDone();
}

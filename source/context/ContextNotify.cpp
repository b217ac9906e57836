/*
 * Sends notifications to a context's observers and afterwards checks whether the context should
 * close by itself. State changes are translated to a notification kind and take the same path.
 * CloseIfIdle() posts the close and remembers that it did, so later notifications don't post
 * another.
 */
#include "context/ContextNotify.h"
#include "context/ContextIterators.h"
#include "context/ContextLists.h"
#include "core/JQExcept.h"

static void Deliver(CntxtObserver& observer, const CntxtNotification& notification)
{
    if (observer.m_ghost || !observer.WantsNotification(notification.what))
        return;
    try {
        // Each observer gets its own copy. A JQExcept ends here, so the remaining observers still
        // get theirs.
        observer.Notify(std::make_unique<CntxtNotification>(notification));
    } catch (const JQExcept& thrown) {
        if (thrown.err())
            DBG_REPORT(kDPrintf, "Observer seem to mis behave");
    }
}

void CntxtNotifyObservers(JQContext* context, CntxtNotificationKind kind, OrNull<void*> who, uint32_t unused)
{
    // Works on a copy because Notify() may change the list; the check below drops observers
    // removed meanwhile, whose pointers may be stale.
    const std::vector<CntxtObserver*> observers = context->Observers();
    for (CntxtObserver* observer : observers) {
        if (!Contains(context->Observers(), observer)) {
            DBG_REPORT(kDPrintf, "observer is no longer in the m_observerList");
            continue;
        }
        // Taken off the list before delivery, so this is the last notification it gets from the
        // context.
        if (kind == kContextEnding)
            std::erase(context->Observers(), observer);
        Deliver(*observer, {observer->m_id, kind, context, who, unused});
    }
    context->CloseIfIdle(kind);
}

void CntxtNotifyStateChange(JQContext* context, int32_t state)
{
    if (context->Observers().empty())
        return;
    const bool known = state >= 0 && state <= 5;
    if (!known)
        DBG_REPORT(kDWarnInternal, "Unknown State");
    // State 3 becomes kContextState0 + 3; anything outside 0 to 5 becomes kContextOtherState.
    CntxtNotifyObservers(context, known ? CntxtNotificationKind(kContextState0 + state) : kContextOtherState);
}

static bool SomethingRuns(const JQContext* context)
{
    for (TestSetIterator unit(context); unit; ++unit)
        if (Component<IGexon>::Get().GetKQExecState(*unit) != kKQIdle)
            return true;
    return false;
}

// The engine uses these contexts until it stops, so they never close by themselves.
static bool IsEnginesOwn(const JQContext* context)
{
    return context == gMyComputerJQContext || context == gNoKQsInThisContext || context == gEditorJQContext ||
           context == gAutoLaunchKQsJQContext;
}

void JQContext::CloseIfIdle(CntxtNotificationKind notification)
{
    constexpr JQContextFlags kClosesByItself = kCloseWhenNothingRuns | kCloseWhenLastUnitLeaves | kMarkWhenClosing;
    if (m_autoClosePosted || (m_stateFlags & kContextMarked) || !(m_flags & kClosesByItself) || IsEnginesOwn(this))
        return;
    const bool lastUnitLeft = NoKQsLoaded() && notification == kContextKQRemoved && (m_flags & kCloseWhenLastUnitLeaves);
    // A departing last unit closes the context without a look at what runs. Otherwise
    // kCloseWhenNothingRuns is needed, so kMarkWhenClosing alone closes nothing.
    if (!lastUnitLeft && (!(m_flags & kCloseWhenNothingRuns) || SomethingRuns(this)))
        return;
    const bool mark = m_flags & kMarkWhenClosing;
    // Set before posting, so a notification during PostClose() can't post a second close.
    m_autoClosePosted = true;
    if (PostClose(mark) != kNoErr)
        m_autoClosePosted = false;  // the next notification tries again
    else if (mark)
        Mark(kMarkNoMoreAppRefs);
}

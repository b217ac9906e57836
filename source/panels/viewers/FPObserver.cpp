#include "panels/viewers/FPObserver.h"
#include "context/JQContext.h"
#include "core/times/Clock.h"
#include "units/Gexon.h"
#include <mutex>

FPObserver::FPObserver() : m_created(TimeInSecs()) {}

void FPObserver::SetFPObserverStatusInternal(int32_t status)
{
    m_status = status;
    m_statusTime = TimeInSecs();
}

MgErr LocalFPObserver::GiveupControlRight()
{
    SetFPObserverStatus(kWatches);
    return kNoErr;
}

// -- The list

class FPObserverList {
public:
    explicit FPObserverList(const Gexon* unit) : m_first(const_cast<Gexon*>(unit)->m_fpObservers) {}

    void Add(FPObserver* observer)
    {
        const std::lock_guard lock(s_lock);
        observer->m_next = m_first;
        m_first = observer;
    }
    FPObserver* TakeFirst()
    {
        const std::lock_guard lock(s_lock);
        FPObserver* const first = m_first;
        if (first)
            m_first = first->m_next;
        return first;
    }
    FPObserver* TakeLocal()
    {
        const std::lock_guard lock(s_lock);
        FPObserver** link = &m_first;
        while (*link && !(*link)->IsLocalPanelObserver())
            link = &(*link)->m_next;
        FPObserver* const local = *link;
        if (local)
            *link = local->m_next;
        return local;
    }
    template <class Test> FPObserver* Find(Test test) const
    {
        FPObserver* observer = m_first;
        while (observer && !test(observer))
            observer = observer->m_next;
        return observer;
    }

private:
    static inline constinit std::mutex s_lock;
    FPObserver*& m_first;
};

void AddFPObserver(Gexon* unit, FPObserver* observer) { FPObserverList(unit).Add(observer); }

// Outside the lock: a remote one says good-bye to its client.
void DeleteAllFPObservers(Gexon* unit)
{
    while (FPObserver* const observer = FPObserverList(unit).TakeFirst())
        observer->DeleteSelf();
}

FPObserver* GetLocalFPObserver(const Gexon* unit)
{
    return FPObserverList(unit).Find([](const FPObserver* observer) { return observer->IsLocalPanelObserver(); });
}

FPObserver* FindControllingFPObserver(const Gexon* unit)
{
    return FPObserverList(unit).Find([](const FPObserver* observer) { return observer->HasControl(); });
}

void RemoveLocalFPObserver(Gexon* unit)
{
    if (FPObserver* const local = FPObserverList(unit).TakeLocal())
        local->DeleteSelf();
}

void SetLocalFPObserver(Gexon* unit, FPObserver* observer)
{
    if (observer == GetLocalFPObserver(unit))
        return;
    RemoveLocalFPObserver(unit);
    AddFPObserver(unit, observer);
}

static bool NeedsPanel(const Gexon* unit)
{
    constexpr uint32_t kStates = 1 << 2 | 1 << 3 | 1 << 4 | 1 << 6 | 1 << 7 | 0x3F << 10;
    return kStates >> unit->m_execution.GetKQExecState() & 1;
}

static FPObserver* MakeLocalFPObserver(Gexon* unit)
{
    TargetExecBehavior* const behavior = unit->GetContext() ? unit->GetContext()->ExecBehavior() : nullptr;
    FPObserver* const observer = behavior ? behavior->GenerateLocalFPObserver(unit) : nullptr;
    if (!observer)
        return nullptr;
    if (!FindControllingFPObserver(unit))
        observer->SetFPObserverStatusInternal(FPObserver::kControls);
    AddFPObserver(unit, observer);
    return observer;
}

MgErr EnsureLocalFPObserver(Gexon* unit, FPObserver** out)
{
    FPObserver* observer = GetLocalFPObserver(unit);
    const bool isMissing = !observer && NeedsPanel(unit);
    if (isMissing)
        observer = MakeLocalFPObserver(unit);
    if (out)
        *out = observer;
    return isMissing && !observer ? kMemErr : kNoErr;
}

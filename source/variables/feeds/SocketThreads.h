// Creates threads for the module of data feeds. A thread can have a procedure that wakes it when it
// has occurrences to handle.
#pragma once
#include "core/IUnknown.h"
#include "core/memory/Counted.h"
#include "core/signals/Occurrence.h"
#include "core/threads/ThThread.h"
#include <memory>

// The module depends on the order of these functions.
class IFQAsyncSocketThreadProvider : public IUnknown {
public:
    virtual int32_t CreateJQThread(ThThreadProc function, void* argument) = 0;
    virtual int32_t CreateJQThread(ThThreadProc function, void* argument, OrNull<OccurProc> wakeUp, OrNull<void*> wakeUpArgument) = 0;
    virtual int32_t ChkOccurrences() = 0;  // handles the occurrences of the calling thread
    virtual int32_t GetLastThread(ThThread** thread) = 0;
    virtual int32_t DestroyJQThread(OrNull<ThThread*> thread) = 0;  // null destroys the last one created
    virtual ~IFQAsyncSocketThreadProvider() = default;
};

// The threads continue to exist after this object, unless the module has destroyed them.
class CFQAsyncSocketThreadProviderImp final : public CountedObject<IFQAsyncSocketThreadProvider> {
public:
    CFQAsyncSocketThreadProviderImp() : CountedObject(kOfItsMaker) {}

    int32_t QueryInterface(const _GUID& id, void** object) override { return kFailedResult; }
    int32_t CreateJQThread(ThThreadProc function, void* argument) override { return CreateJQThread(function, argument, nullptr, nullptr); }
    int32_t CreateJQThread(ThThreadProc function, void* argument, OrNull<OccurProc> wakeUp, OrNull<void*> wakeUpArgument) override;
    int32_t ChkOccurrences() override { return ProcessThreadOccurrences(), 0; }
    int32_t GetLastThread(ThThread** thread) override { return *thread = &m_thread, 0; }
    int32_t DestroyJQThread(OrNull<ThThread*> thread) override;

private:
    ~CFQAsyncSocketThreadProviderImp() override = default;

    ThThread m_thread = nullptr;
};

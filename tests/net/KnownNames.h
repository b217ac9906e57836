// This machine gets the name "panel.example". Counts how often its address is looked up by the main loop and by other threads.
#pragma once
#include "core/threads/ThThread.h"
#include "net/AccessLists.h"
#include <atomic>
#include <utility>

class KnownNames {
public:
    KnownNames() { s_byMainLoop = s_byOthers = 0; }
    ~KnownNames()
    {
        AnswerLater(false);
        gHostNames = m_real;
    }
    KnownNames(const KnownNames&) = delete;
    KnownNames& operator=(const KnownNames&) = delete;

    // Makes all look-ups of addresses wait until this is called with false.
    static void AnswerLater(bool on)
    {
        s_answersLater = on;
        s_answersLater.notify_all();
    }
    int32_t ByMainLoop() const { return s_byMainLoop; }
    int32_t ByOthers() const { return s_byOthers; }

private:
    static std::string NameOf(uint32_t)
    {
        (ThIsStartUpThread() ? s_byMainLoop : s_byOthers)++;
        return "panel.example";
    }
    static std::vector<uint32_t> AddressesOf(const std::string& name)
    {
        (ThIsStartUpThread() ? s_byMainLoop : s_byOthers)++;
        s_answersLater.wait(true);
        return name == "panel.example" ? std::vector<uint32_t>{0x7F000001} : std::vector<uint32_t>();
    }

    static inline std::atomic<bool> s_answersLater = false;
    static inline std::atomic<int32_t> s_byMainLoop = 0, s_byOthers = 0;
    const HostNames m_real = std::exchange(gHostNames, {NameOf, AddressesOf});
};

// The ports on which the engine listens, taken from the lines that it writes when it begins to listen.
#pragma once
#include <array>
#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <cstring>

class PortsTold {
public:
    enum Whose { kHosts, kCallers, kDebuggers, kKinds };

    // before: 0 for the last listener, 1 for the one before it, if several applications have one.
    uint16_t Of(Whose whose, size_t before) const { return m_ports[whose].at(before); }
    void Note(const char* line)
    {
        static constexpr const char* kTexts[kKinds] = {"started on Internet on port = ", "Listener Created on Port ", "\" listens on port "};
        for (size_t i = 0; i < kKinds; i++)
            if (const char* const text = std::strstr(line, kTexts[i])) {
                m_ports[i][1] = m_ports[i][0].load();
                m_ports[i][0] = uint16_t(std::atoi(text + std::strlen(kTexts[i])));
            }
    }

private:
    std::array<std::array<std::atomic<uint16_t>, 2>, kKinds> m_ports{};
};

// An outside library whose thread uses a static object, also while the process destroys it.
#include <cstdio>
#include <map>
#include <string>
#include <thread>

static std::map<int, std::string> texts;
static std::thread worker([] {
    for (int round = 0;; round++) {
        texts[round % 100] = std::string(round % 50, 'x');
        if (round == 1000)
            std::puts("the library sorts");
        if (round % 1000 == 0)
            texts.clear();
    }
});

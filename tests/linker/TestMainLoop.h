// A main loop for the linker. What the linker posts waits until the test runs it.
#pragma once
#include "components/IJQMain.h"
#include <utility>
#include <vector>

class MainLoop : public IJQMain {
public:
    MainLoop() { Component<IJQMain>::Provide(this); }
    ~MainLoop() { Component<IJQMain>::Provide(nullptr); }
    MgErr WPostUserProc(const PostedCall& call) override
    {
        if (!err)
            posted.push_back(call);
        return err;
    }
    void Run()
    {
        for (const PostedCall& call : std::exchange(posted, {}))
            call.proc(call.args[0], call.args[1], call.args[2], call.args[3]);
    }
    MgErr err = kNoErr;
    std::vector<PostedCall> posted;
};

// A machine "rig" that publishes items, with stand-ins for both modules.
#pragma once
#include "support/HeldClock.h"
#include "variables/network/WithNetwork.h"
#include "variables/pubsub/BrowseCache.h"
#include "variables/pubsub/KavloBrowser.h"

namespace fq::variable::dynamic {

// Gives a test a small tree of items to browse, held by a test module. The constructor installs
// that module, has it loaded by one browse, and then adds the tree through Add, folders before
// what they hold. Ask carries each request to the module, Listed asks it for a count, and
// GetAttributes sends an address through the real lookup, with the outcome in the inherited
// status.
class WithServer : public WithNetwork {
protected:
    // kLeaf and kReadable share the value 1 without a clash, as one goes into flags and the other
    // into access.
    enum : uint32_t { kLeaf = 1, kReadable = 1, kWritable = 2 };

    WithServer()
    {
        InstallModule("kavlort.out");
        (void)AutoKavloBrowser(hyx::KavloURL(u"\\\\"), status);  // fails, as there is no root yet, but the module stays loaded
        status = {};
        Add("\\\\", "rig", 1);
        Add("\\\\", "localhost", 1);
        Add("\\\\", "printer", 3);
        Add("\\\\rig", "plant", 2);
        Add("\\\\rig\\plant", "pumps", 4);
        Add("\\\\rig\\plant", "flow", 5, kLeaf, kReadable | kWritable, 'D');
        Add("\\\\rig\\plant", "level", 5, 0, kReadable, 'I');  // this item has children, too
        Add("\\\\rig\\plant", "hidden", 6, kLeaf, kReadable);
        Add("\\\\rig\\plant\\level", "limit", 7, kLeaf, kWritable);
        Add("\\\\rig\\plant\\pumps", "speed", 5, kLeaf, kReadable, 'D');
    }
    static void Add(const char* folder, const char* name, int32_t kind, int32_t flags = 0, int32_t access = 0, char type = 0)
    {
        Ask("BrowserAdd", folder, name, kind, flags, access, type);
    }
    template <class... Args> static void Ask(const char* routine, Args... args) { TellModule("kavlort.out", routine, args...); }
    static int32_t Listed(const char* folder)
    {
        int32_t times = 0;
        Ask("BrowserListed", folder, &times);
        return times;
    }
    bool GetAttributes(const char* address, uint32_t* flags, uint32_t* access = nullptr, TDR* type = nullptr)
    {
        // The parse reports into its own variable, so status tells only of the lookup below.
        JQStatus ofAddress;
        const std::unique_ptr<URL> url = createURL(std::string(address), ofAddress);
        status = {};
        return getBrowseAttributes(BrowsePlace(*url), flags, access, type, status);
    }
};

}  // namespace fq::variable::dynamic

// What a row is measured on, where that takes long to make: the library runs each row a dozen times, with more and more rounds. It stays
// until another row needs something of the kind, or the program ends.
#pragma once
#include <memory>
#include <tuple>

inline std::shared_ptr<void> gKept;

template <class Thing, class... Arguments> Thing& Kept(const Arguments&... arguments)
{
    static std::weak_ptr<Thing> last;
    static std::tuple<Arguments...> madeOf;
    std::shared_ptr<Thing> thing = last.lock();
    if (!thing || madeOf != std::tuple(arguments...)) {
        thing.reset();
        gKept.reset();
        gKept = thing = std::make_shared<Thing>(arguments...);
        last = thing;
        madeOf = {arguments...};
    }
    return *thing;
}

// What the connections of all protocols have in common.
#pragma once
#include "net/NCAddr.h"
#include "core/Types.h"

class Connection {
public:
    virtual ~Connection() = default;
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

protected:
    Connection() = default;
};

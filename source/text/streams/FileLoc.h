// A file's location, for code in folders below the one that implements paths.
#pragma once

class FileLoc {
public:
    virtual ~FileLoc() = default;
    virtual FileLoc* Clone() const = 0;  // the caller deletes it
    virtual const char* FullPathAsCStr() const = 0;
};

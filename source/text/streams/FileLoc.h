// Where a file lies, for those below the folder that knows paths.
#pragma once

class FileLoc {
public:
    virtual ~FileLoc() = default;
    virtual FileLoc* Clone() const = 0;  // the caller deletes it
    virtual const char* FullPathAsCStr() const = 0;
};

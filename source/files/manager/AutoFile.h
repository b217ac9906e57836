// Smart pointers that close a stream or folder at the end of the scope, also after an exception.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "files/manager/FileManager.h"
#include "platform/FileSystem.h"

struct FileCloser { void operator()(File file) const { FMClose(file); } };
struct FolderCloser { void operator()(target::Folder* folder) const { target::closedir(folder); } };
using AutoFile = AutoDeletor<File, FileCloser>;
using AutoFolder = AutoDeletor<target::Folder*, FolderCloser>;

/* How units use streaming data files. */
#pragma once

int RT_ROUTINE(13, 7)(struct LStr** text, struct PathRef** path);
char** RT_ROUTINE(17, 2)(unsigned size);
int RT_ROUTINE(46, 0)(unsigned number, const void* data, DSTM*, int type, const void* channels, void* channelsOut, int channelsType,
                      struct LStr*** itsGroup, int layout);
int RT_ROUTINE(46, 1)(unsigned number, void* data, DSTM*, int type, struct LStr*** itsGroup, const void* channels, void* channelsOut,
                      int channelsType, int unused, const unsigned long long* offset, const unsigned long long* count, unsigned char* isEnd);
int RT_ROUTINE(46, 2)(struct PathRef*, unsigned* opened, int operation, int options, int unused, int format);
int RT_ROUTINE(46, 3)(unsigned number);
int RT_ROUTINE(46, 6)(unsigned number, struct LStr** itsGroup, struct StringArray*** groups, void* contents);

/* The line of the first step that went wrong, or 0. */
#define CHECK(condition) if (!(condition)) return __LINE__
#define MAP gDataSpace->typeMap

/*
 * Writes or appends a line to a file, then reads the file back as text, bytes and lines and
 * reports the sizes.
 */
#include "unitfile/Files.h"
#include "jots.h"

ResumePoint Main(struct QElement* element)
{
    SetPath(&path, "/c/jots.txt");
    SetText(&text, "");
    AddBytes(&text, TextStart(Get_line()), TextLength(Get_line()));
    Set_error(Get_appends() ? AppendText(path, text) : WriteText(path, text));
    (void)ReadBytes(path, text);
    Set_size(TextLength(text));
    (void)ReadBytes(path, data);
    Set_bytes(data ? (*data)->size[0] : 0);
    (void)ReadLines(path, last);
    Set_lines(last ? (*last)->size[0] : 0);
    return RunIsDone();
}

/*
 * Cuts a line into packets, each led by its length in decimal and a space, and counts them. Then
 * takes what is left two bytes at a time.
 */
#include "unitfile/Files.h"
#include "takes.h"

ResumePoint Main(struct QElement* element)
{
    int packets = 0, bytes = 0;
    SetText(&text, "");
    SetText(&packet, "");
    AddBytes(&text, TextStart(Get_line()), TextLength(Get_line()));
    place = 0;
    while (TakeValueAt(text, &place, "%d ", length)) {
        /* With keepsOne the bytes taken replace the very text that is being read. */
        TakeBytesAt(text, &place, length, Get_keepsOne() ? &text : &packet);
        bytes += TextLength(packet);
        if (++packets == Get_cutAt())
            SetText(&text, "3 abc");
    }
    Set_packets(packets);
    Set_bytes(bytes);
    Set_left(TextLength(text) - place);
    int pairs = 0;
    while (!TakeBytesAt(text, &place, 2, &packet))
        pairs++;
    Set_pairs(pairs);
    return RunIsDone();
}

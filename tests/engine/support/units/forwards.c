#include "Copies.h"
#include "forwards.h"

static ResumePoint End(struct QElement* element)
{
    GIVE(cube, Held_cube2) GIVE(four, Held_four2) GIVE(pairs, Held_pairs2) GIVE(code, Held_code2) GIVE(word, Held_word2)
    GIVE(words, Held_words2) GIVE(file, Held_file2) GIVE(fault, Held_fault2) GIVE(wave, Held_wave2) GIVE(table, Held_table2)
    GIVE(lines, Held_lines2) GIVE(note, Held_note2) GIVE(points, Held_points2) GIVE(notes, Held_notes2) GIVE(modes, Held_modes2)
    GIVE(any, Held_any2)
    return RunIsDone();
}

static ResumePoint CallHeld(struct QElement* element)
{
    GIVE(mode, Plain_mode2) GIVE(speed, Plain_speed2) GIVE(gain, Plain_gain2) GIVE(level, Plain_level2) GIVE(ext, Plain_ext2)
    GIVE(thin, Plain_thin2) GIVE(wide, Plain_wide2) GIVE(far, Plain_far2) GIVE(moment, Plain_moment2) GIVE(point, Plain_point2)
    GIVE(items, Plain_items2) GIVE(news, Plain_news2) GIVE(held, Plain_held2) GIVE(knock, Plain_knock2) GIVE(line, Plain_line2)
    KEEP(cube) KEEP(four) KEEP(pairs) KEEP(code) KEEP(word) KEEP(words) KEEP(file) KEEP(fault) KEEP(wave) KEEP(table) KEEP(lines)
    KEEP(note) KEEP(points) KEEP(notes) KEEP(modes) KEEP(any)
    return Call_Held(&its_cube, &its_four, &its_pairs, &its_code, &its_word, &its_words, &its_file, &its_fault, &its_wave,
                     &its_table, &its_lines, &its_note, &its_points, &its_notes, &its_modes, &its_any, End);
}

ResumePoint Main(struct QElement* element)
{
    return Call_Plain(Get_mode(), Get_speed(), Get_gain(), Get_level(), Get_ext(), Get_thin(), Get_wide(), Get_far(),
                      Get_moment(), Get_point(), Get_items(), Get_news(), Get_held(), Get_knock(), Get_line(), CallHeld);
}

#include "unitfile/References.h"
#include "Copies.h"
#include "refers.h"

static ResumePoint End(struct QElement* element)
{
    Set_error(ReferenceError());
    GIVE(cube, got_cube) GIVE(four, got_four) GIVE(pairs, got_pairs) GIVE(code, got_code) GIVE(word, got_word)
    GIVE(words, got_words) GIVE(file, got_file) GIVE(fault, got_fault) GIVE(wave, got_wave) GIVE(table, got_table)
    GIVE(lines, got_lines) GIVE(note, got_note) GIVE(points, got_points) GIVE(notes, got_notes) GIVE(modes, got_modes)
    GIVE(any, got_any)
    return RunIsDone();
}

static ResumePoint CallHeld(struct QElement* element)
{
    if (ReferenceError())
        return End(element);
    GIVE(mode, got_mode) GIVE(speed, got_speed) GIVE(gain, got_gain) GIVE(level, got_level) GIVE(ext, got_ext)
    GIVE(thin, got_thin) GIVE(wide, got_wide) GIVE(far, got_far) GIVE(moment, got_moment) GIVE(point, got_point)
    GIVE(items, got_items) GIVE(news, got_news) GIVE(held, got_held) GIVE(knock, got_knock) GIVE(line, got_line)
    KEEP(cube) KEEP(four) KEEP(pairs) KEEP(code) KEEP(word) KEEP(words) KEEP(file) KEEP(fault) KEEP(wave) KEEP(table) KEEP(lines)
    KEEP(note) KEEP(points) KEEP(notes) KEEP(modes) KEEP(any)
    return CallUnit(Get_others(), TERMINALS(&its_cube, &its_four, &its_pairs, &its_code, &its_word, &its_words, &its_file,
                                            &its_fault, &its_wave, &its_table, &its_lines, &its_note, &its_points, &its_notes,
                                            &its_modes, &its_any, &got_cube, &got_four, &got_pairs, &got_code, &got_word,
                                            &got_words, &got_file, &got_fault, &got_wave, &got_table, &got_lines, &got_note,
                                            &got_points, &got_notes, &got_modes, &got_any), End);
}

ResumePoint Main(struct QElement* element)
{
    KEEP(mode) KEEP(speed) KEEP(gain) KEEP(level) KEEP(ext) KEEP(thin) KEEP(wide) KEEP(far) KEEP(moment) KEEP(point) KEEP(items)
    KEEP(news) KEEP(held) KEEP(knock) KEEP(line)
    return CallUnit(Get_plain(), TERMINALS(&its_mode, &its_speed, &its_gain, &its_level, &its_ext, &its_thin, &its_wide,
                                           &its_far, &its_moment, &its_point, &its_items, &its_news, &its_held, &its_knock,
                                           &its_line, &got_mode, &got_speed, &got_gain, &got_level, &got_ext, &got_thin,
                                           &got_wide, &got_far, &got_moment, &got_point, &got_items, &got_news, &got_held,
                                           &got_knock, &got_line), CallHeld);
}

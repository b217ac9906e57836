/* Calls adjust.unit or one of its variants by the reference TARGET, with all terminals or with few. Included behind the unit's own header. */
static ResumePoint Called(struct QElement* element)
{
    Set_error(ReferenceError());
    Set_total(sum);
    Set_note(said);
    Set_list(numbers);
    said = 0;
    numbers = 0;
    Set_peak(highest);
    Set_alarm(warning);
    return RunIsDone();
}
ResumePoint Main(struct QElement* element)
{
    given = Get_amount();
    sum = highest = warning = -7;
    SetText(&word, "mine");
    if (Get_few()) {
        if (!FlatHandleResize(sizeof(int), __builtin_offsetof(struct I32Array, items), &numbers, 3, 1))
            (*numbers)->size[0] = 3;  /* the call must replace these */
        return CallUnit(TARGET, TERMINALS(0, 0, 0, &sum, &said, &numbers, &highest, &warning, 0), Called);
    }
    return CallUnit(TARGET, TERMINALS(&given, &word, &numbers, &sum, &said, &numbers, &highest, &warning, 0), Called);
}

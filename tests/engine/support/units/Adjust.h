/* What adjust.unit and its sisters do. */
#pragma once

ResumePoint Main(struct QElement* element)
{
    struct I32Array*** list = Place_list();
    const int count = *list ? (**list)->size[0] : 0;
    if (!FlatHandleResize(sizeof(int), __builtin_offsetof(struct I32Array, items), list, count + 1, 1)) {
        (**list)->size[0] = count + 1;
        (**list)->items[count] = Get_amount();
    }
    Set_longer(*list);
    Set_total(Get_amount() + count);
    struct LStr** note = 0;
    CopyDataDSTM(gDataSpace->typeMap, TypeOf_label, &(struct LStr**){Get_label()}, &note, 0);
    Set_note(note);
    Set_peak(2 * Get_amount());
    if (Get_amount() > 100)
        Set_alarm(Get_amount());
    Set_calls(++ran);
    return RunIsDone();
}

#include "nodes.h"

struct Node {
    int words[4];
    int (**routines)(int, int, int, int, int, int, int, int, int, int);
};

ResumePoint Main(struct QElement* element)
{
    const struct Node* const node = (const struct Node*)Get_node();
    const int limit = Get_limit();
    int errors = 0;
    double sum = 0, step = 0.5;
    for (int i = 1; i <= limit; i++) {
        errors += node->routines[1](i, 0, 0, 0, 0, 0, 0, 0, 9 * i, 10 * i) == 1097;
        sum += step;  /* in registers that the called code keeps */
    }
    Set_errors(errors);
    Set_sum(sum);
    Set_quotient(1. / limit);
    Set_infinity(1. / errors / (errors - errors));
    return RunIsDone();
}

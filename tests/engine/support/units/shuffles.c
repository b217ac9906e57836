#include "Checks.h"
#include "shuffles.h"

enum { kSide = 24, kUnwired = -1, kLongest = 400 };

#define Below(limit) NextBelow(&random, limit)

static int Most(int a, int b) { return a > b ? a : b; }
static int Least(int a, int b) { return a < b ? a : b; }

struct Model { int rows, columns; double cells[kSide][kSide]; };

static int IsLike(const struct Model* model, struct DBLArray2** array)
{
    if (!array)
        return !model->rows && !model->columns;
    if ((*array)->size[0] != model->rows || (*array)->size[1] != model->columns)
        return 0;
    for (int i = 0; i < model->rows * model->columns; i++) {
        const double is = (*array)->items[i], should = model->cells[i / model->columns][i % model->columns];
        if (is != should && (is == is || should == should))
            return 0;
    }
    return 1;
}
static void Grow(struct Model* model, int rows, int columns)
{
    for (int row = 0; row < rows; row++)
        for (int column = 0; column < columns; column++)
            if (row >= model->rows || column >= model->columns)
                model->cells[row][column] = 0;
    model->rows = rows;
    model->columns = columns;
}
static double CellOf(const struct Model* model, int row, int column)
{
    return row >= 0 && row < model->rows && column >= 0 && column < model->columns ? model->cells[row][column] : NAN_HERE;
}
/* Makes a new matrix of up to `side` rows and columns. */
static void Fill(struct Model* model, struct DBLArray2*** array, int side)
{
    Grow(model, 1 + Below(side), 1 + Below(side));
    CHECK(!FlatArrayResize(8, 8, 2, array, SIZED(model->rows, model->columns)));
    for (int i = 0; i < model->rows * model->columns; i++)
        (**array)->items[i] = model->cells[i / model->columns][i % model->columns] = Below(1000);
}

static void ChangeMatrix(struct Model* its, struct Model* source, struct Model* result)
{
    const int rows = its->rows, columns = its->columns, row = (int)Below(9) - 1, column = (int)Below(9) - 1, lastRow = row + (int)Below(5) - 1, lastColumn = column + (int)Below(5) - 1;
    const double value = Below(1000);
    const int isRow = Below(2);
    Fill(source, &other, 4);
    switch (Below(9)) {
    case 0:  /* a part of it */
        CHECK(!RTGetSubmatrix_Real(matrix, &row, &lastRow, &column, &lastColumn, &back));
        if (lastRow < row || lastColumn < column)
            Grow(result, 0, 0);
        else if (!rows || !columns)
            Grow(result, rows, columns);
        else
            Grow(result, lastRow - row + 1, lastColumn - column + 1);
        for (int i = 0; i < result->rows * result->columns; i++)
            result->cells[i / result->columns][i % result->columns] = CellOf(its, row + i / result->columns, column + i % result->columns);
        CHECK(IsLike(result, back));
        break;
    case 1:
        CHECK(!RTSetSubmatrixScalar_Real(&matrix, &row, &lastRow, &column, &lastColumn, &value));
        if (lastRow < row || lastColumn < column || lastRow < 0 || lastColumn < 0)
            break;
        Grow(its, Most(rows, lastRow + 1), Most(columns, lastColumn + 1));
        for (int i = Most(row, 0); i <= lastRow; i++)
            for (int j = Most(column, 0); j <= lastColumn; j++)
                its->cells[i][j] = value;
        break;
    case 2:
        CHECK(!RTSetSubmatrix_Real(&matrix, &row, &lastRow, &column, &lastColumn, other));
        if (lastRow < row || lastColumn < column || lastRow < 0 || lastColumn < 0)
            break;
        Grow(its, Most(rows, lastRow + 1), Most(columns, lastColumn + 1));
        for (int i = Most(row, 0); i <= lastRow; i++)
            for (int j = Most(column, 0); j <= lastColumn; j++)
                its->cells[i][j] = CellOf(source, i - Most(row, 0), j - Most(column, 0));
        break;
    case 3:  /* written with its corner there */
        if (row == kUnwired || column == kUnwired)
            break;
        CHECK(!RTSetMatrixElements_Real(&matrix, 0, &row, 0, &column, other));
        Grow(its, Most(rows, row + source->rows), Most(columns, column + source->columns));
        for (int i = 0; i < source->rows; i++)
            for (int j = 0; j < source->columns; j++)
                its->cells[row + i][column + j] = source->cells[i][j];
        break;
    case 4:
        CHECK(!RTBuildMatrixAppendMatrix_Real(&matrix, other, isRow));
        Grow(its, isRow ? rows + source->rows : Most(rows, source->rows), isRow ? Most(columns, source->columns) : columns + source->columns);
        for (int i = 0; i < source->rows; i++)
            for (int j = 0; j < source->columns; j++)
                its->cells[isRow ? rows + i : i][isRow ? j : columns + j] = source->cells[i][j];
        break;
    case 5:
        CHECK(!RTBuildMatrixAppendElem_Real(&matrix, &value, isRow));
        Grow(its, isRow ? rows + 1 : Most(rows, 1), isRow ? Most(columns, 1) : columns + 1);
        its->cells[isRow ? rows : 0][isRow ? 0 : columns] = value;
        break;
    case 6: {  /* a diagonal from there on */
        if (row < 0 || column < 0)
            break;
        CHECK(!RTGetMatrixDiagonal_Real(matrix, &row, &column, &back));
        const int length = Least(rows - row, columns - column);
        Grow(result, length > 0 ? length : 0, length > 0);
        for (int i = 0; i < length; i++)
            result->cells[i][0] = its->cells[row + i][column + i];
        CHECK(IsLike(result, back) && !RTSetMatrixDiagonal_Real(&matrix, &row, &column, other));
        const int isLine = source->rows == 1, count = isLine ? source->columns : source->rows;
        if (count > Most(0, length))
            Grow(its, Most(rows, row + count), Most(columns, column + count));
        for (int i = 0; i < count; i++)
            its->cells[row + i][column + i] = isLine ? source->cells[0][i] : source->cells[i][0];
        break;
    }
    case 7:
        CHECK(!RTTransposeMatrix_Real(&matrix));
        *result = *its;
        Grow(its, columns, rows);
        for (int i = 0; i < rows; i++)
            for (int j = 0; j < columns; j++)
                its->cells[j][i] = result->cells[i][j];
        break;
    default:
        CHECK(!RTResizeMatrix_Real(&matrix, &row, &column));
        Grow(its, row < 0 || column < 0 ? 0 : row, row < 0 || column < 0 ? 0 : column);
    }
    CHECK(IsLike(its, matrix));
}

static int AnyText(char* to, int longest)
{
    const int length = Below(longest + 1);
    for (int i = 0; i < length; i++)
        to[i] = "abAB"[Below(4)];
    to[length] = 0;
    return length;
}
static int IsAt(const char* text1, int length, const char* pattern, int patternLength, int ignoresCase)
{
    for (int i = 0; i < patternLength; i++)
        if (i >= length || (text1[i] != pattern[i] && !(ignoresCase && (text1[i] | 32) == (pattern[i] | 32))))
            return 0;
    return 1;
}
static void ChangeText(void)
{
    char start[41], pattern[4], words[5], expected[kLongest];
    const int length = AnyText(start, 40), isAll = Below(2), ignoresCase = Below(2), from = Below(length + 1);
    int patternLength = AnyText(pattern, 3), replacementLength = AnyText(words, 4), size = 0, count = 0, past = -1, at = 0, isCount = 7, isPast = 7;
    patternLength = patternLength ? patternLength : 1 + 0 * (pattern[0] = 'a');
    while (at < length)
        if (at >= from && (isAll || !count) && IsAt(start + at, length - at, pattern, patternLength, ignoresCase)) {
            memcpy(expected + size, words, replacementLength);
            past = size += replacementLength;
            at += patternLength;
            count++;
        } else {
            expected[size++] = start[at++];
        }
    SetText(&text, start);
    CHECK(!SearchReplaceString(&text, pattern, patternLength, words, replacementLength, from, isAll, ignoresCase, &isCount, &isPast));
    CHECK(TextLength(text) == size && AreBytes(TextStart(text), expected, size) && isCount == count && isPast == past);
}

/* A matrix that is written as a text table and read again must have the same numbers. */
static void TellMatrix(struct Model* its)
{
    if (!its->rows || !its->columns)
        return;
    CHECK(!ArrayToTable(matrix, MAP, TypeOf_matrix, 4, "%.0f", &text, 1, ";"));
    CHECK(!TableToArray(TextLength(text), TextStart(text), 2, "%f", MAP, TypeOf_back, &back, 1, ";", 0) && IsLike(its, back));
}

ResumePoint Main(struct QElement* element)
{
    struct Model* const models = DSNewPClr(3 * sizeof *models);
    random = Get_seed();
    FreeValue(TypeOf_matrix, &matrix, sizeof matrix);
    for (int i = 0; i < Get_rounds() && !found; i++) {
        if (models->rows > 12 || models->columns > 12)
            Fill(models, &matrix, 6);
        ChangeMatrix(models, models + 1, models + 2);
        TellMatrix(models);
        ChangeText();
    }
    DSDisposePtr(models);
    return ChecksAreDone();
}

/*
 * Checks the matrix functions, first for real and then for complex numbers. Fill gives elements
 * values that name their row and column, so the expected lists show where each one has gone. Those
 * lists start with the rows and columns and go on row by row, with a real and an imaginary part
 * for each complex element. The order of the checks matters, since many go on with the matrix that
 * the one before has left.
 */
#include "Checks.h"
#include "matrices.h"

enum { kComplex = 2 };  /* numbers in each value */

/* The element in that row and column is 10 * (row + 1) + column + 1; a complex one has as many imaginary parts, below 0. */
static void Fill(void* array, int isComplex, int rowCount, int columnCount)
{
    const int parts = isComplex ? kComplex : 1;
    CHECK(!FlatArrayResize(8 * parts, 8, 2, array, SIZED(rowCount, columnCount)));
    /* Complex arrays are filled as doubles too, two for each element. If no array was made, the
       loop is skipped. */
    struct DBLArray2** const filled = *(struct DBLArray2***)array;
    for (int i = 0; filled && i < rowCount * columnCount; i++) {
        /* With 2 columns, i = 3 gives 10 * (1 + 1) + 1 + 1 = 22, for the second row and column. */
        const double value = 10 * (i / columnCount + 1) + i % columnCount + 1;
        (*filled)->items[i * parts] = value;
        if (isComplex)
            (*filled)->items[i * parts + 1] = -value;
    }
}
static void SetNumbers(struct I32Array*** to, int first, int second)
{
    CHECK(!FlatVectorResize(4, 4, to, SIZED(2)));
    (**to)->items[0] = first;
    (**to)->items[1] = second;
}
static void SetVector(double first, double second)
{
    CHECK(!FlatVectorResize(8, 8, &vector, SIZED(2)));
    (*vector)->items[0] = first;
    (*vector)->items[1] = second;
}

/* The functions take indexes by address, and a null pointer stands for an input left out, so these
   need to be variables. */
static const int kUnwired = -1, kZero = 0, kOne = 1, kTwo = 2, kThree = 3, kFour = 4, kBelow = -1;

static void UseReal(void)
{
    const double seven = 7;
    double got = 0;
    Fill(&matrix, 0, 2, 2);
    /* The second column goes, and the new third row is filled with 0. */
    CHECK(!RTResizeMatrix_Real(&matrix, &kThree, &kOne) && HAS_REALS(matrix, (3, 1), 11, 21, 0));
    /* A negative size gives an empty matrix, which may be no handle at all or one with sizes of 0. */
    CHECK(!RTResizeMatrix_Real(&matrix, &kBelow, 0) && (!matrix || HAS(matrix, 0, 0)));
    Fill(&matrix, 0, 2, 2);
    CHECK(!RTGetMatrixElement_Real(matrix, 1, 0, &got) && got == 21);
    /* There is no row 2, which gives NaN, the one value that differs from itself. */
    CHECK(!RTGetMatrixElement_Real(matrix, 2, 0, &got) && got != got);
    /* Rows 1 to 3 are asked for but only row 1 exists, so the other two are NaN. */
    CHECK(!RTGetSubmatrix_Real(matrix, &kOne, &kThree, &kZero, &kZero, &result) && HAS_REALS(result, (3, 1), 21, NAN_HERE, NAN_HERE));
    FreeValue(TypeOf_matrix, &matrix, sizeof matrix);
    /* Starts without a matrix: writing to rows 1 to 2 of column 1 makes one of 3 by 2, with 0
       elsewhere. */
    CHECK(!RTSetSubmatrixScalar_Real(&matrix, &kOne, &kTwo, &kOne, &kOne, &seven) && HAS_REALS(matrix, (3, 2), 0, 0, 0, 7, 0, 7));
    Fill(&source, 0, 1, 1);
    /* Row 0 has two columns but the source has one value, so the second becomes NaN. */
    CHECK(!RTSetSubmatrix_Real(&matrix, &kZero, &kZero, 0, 0, source) && HAS_REALS(matrix, (3, 2), 11, NAN_HERE, 0, 7, 0, 7));

    Fill(&matrix, 0, 3, 3);
    /* An offset of -1 alone picks the diagonal above the main one, and 1 the one below it. */
    CHECK(!RTGetMatrixDiagonal_Real(matrix, &kBelow, 0, &result) && HAS_REALS(result, (2, 1), 12, 23));
    /* With the column given as well, a row of -1 is taken as it is and yields nothing. */
    CHECK(!RTGetMatrixDiagonal_Real(matrix, &kBelow, &kZero, &result) && (!result || HAS(result, 0, 0)));
    CHECK(!RTSetMatrixDiagonalScalar_Real(&matrix, &kOne, 0, &seven) && HAS_REALS(matrix, (3, 3), 11, 12, 13, 7, 22, 23, 31, 7, 33));
    SetVector(1, 2);
    /* The vector starts at row 0, column 2, so its second value needs a fourth column, and the
       matrix grows. */
    CHECK(!RTSetMatrixDiagonalVector_Real(&matrix, 0, &kTwo, vector) && HAS_REALS(matrix, (3, 4), 11, 12, 1, 0, 7, 22, 23, 2, 31, 7, 33, 0));
    Fill(&source, 0, 1, 2);
    CHECK(!RTSetMatrixDiagonal_Real(&matrix, &kOne, &kZero, source) && HAS_REALS(matrix, (3, 4), 11, 12, 1, 0, 11, 22, 23, 2, 31, 12, 33, 0));
    Fill(&matrix, 0, 2, 2);
    /* The diagonal starts at row 4, below the matrix, which grows to 5 rows and takes a single 7. */
    CHECK(!RTSetMatrixDiagonalScalar_Real(&matrix, &kFour, 0, &seven) && HAS_REALS(matrix, (5, 2), 11, 12, 21, 22, 0, 0, 0, 0, 7, 0));

    Fill(&matrix, 0, 1, 1);
    Fill(&source, 0, 2, 2);
    /* The 2 by 2 source is put at row 1, column 1, so the 1 by 1 matrix grows to 3 by 3. */
    CHECK(!RTSetMatrixElements_Real(&matrix, 0, &kOne, 0, &kOne, source) && HAS_REALS(matrix, (3, 3), 11, 0, 0, 0, 11, 12, 0, 21, 22));
    Fill(&matrix, 0, 2, 3);
    SetNumbers(&columns, 2, 0);
    /* A row of -1 without a list takes all rows, and the columns come in the order of their list,
       2 before 0. */
    CHECK(!RTGetMatrixElements_Real(matrix, 0, &kUnwired, columns, 0, &result) && HAS_REALS(result, (2, 2), 13, 11, 23, 21));
    SetNumbers(&rows, 1, 3);
    /* Writes column 1 of rows 1 and 3. Row 3 is new, and so is row 2 before it, which stays 0. */
    CHECK(!RTSetMatrixElement_Real(&matrix, rows, 0, 0, &kOne, &seven) && HAS_REALS(matrix, (4, 3), 11, 12, 13, 21, 7, 23, 0, 0, 0, 0, 7, 0));

    Fill(&matrix, 0, 2, 3);
    /* The last argument is 1 to add below and 0 to add at the right. What is missing is filled up
       with 0. */
    CHECK(!RTBuildMatrixAppendElem_Real(&matrix, &seven, 1) && HAS_REALS(matrix, (3, 3), 11, 12, 13, 21, 22, 23, 7, 0, 0));
    Fill(&matrix, 0, 1, 1);
    SetVector(1, 2);
    CHECK(!RTBuildMatrixAppendVector_Real(&matrix, vector, 0) && HAS_REALS(matrix, (2, 2), 11, 1, 0, 2));
    Fill(&source, 0, 1, 3);
    CHECK(!RTBuildMatrixAppendMatrix_Real(&matrix, source, 1) && HAS_REALS(matrix, (3, 3), 11, 1, 0, 0, 2, 0, 11, 12, 13));
    Fill(&matrix, 0, 2, 3);
    CHECK(!RTTransposeMatrix_Real(&matrix) && HAS_REALS(matrix, (3, 2), 11, 21, 12, 22, 13, 23));
    FreeValue(TypeOf_matrix, &matrix, sizeof matrix);
    CHECK(!RTBuildMatrixAppendElem_Real(&matrix, &seven, 0) && HAS_REALS(matrix, (1, 1), 7));
}

static void UseComplex(void)
{
    const double seven[] = {7, 8}, five = 5;
    double got[2] = {0, 0};
    Fill(&waves, 1, 2, 2);
    CHECK(!RTResizeMatrix_Complex(&waves, &kThree, &kOne) && HAS_REALS(waves, (3, 1), 11, -11, 21, -21, 0, 0));
    Fill(&waves, 1, 2, 2);
    CHECK(!RTGetMatrixElement_Complex(waves, 1, 0, got) && got[0] == 21 && got[1] == -21);
    CHECK(!RTGetMatrixElement_Complex(waves, 0, -1, got) && got[0] != got[0] && got[1] != got[1]);
    CHECK(!RTGetSubmatrix_Complex(waves, &kOne, &kTwo, &kOne, &kOne, &outputs) && HAS_REALS(outputs, (2, 1), 22, -22, NAN_HERE, NAN_HERE));
    /* Without bounds for the columns, the whole of row 1 is set. */
    CHECK(!RTSetSubmatrixScalar_Complex(&waves, &kOne, &kOne, 0, 0, seven) && HAS_REALS(waves, (2, 2), 11, -11, 12, -12, 7, 8, 7, 8));
    Fill(&inputs, 1, 1, 1);
    CHECK(!RTSetSubmatrix_Complex(&waves, &kZero, &kZero, &kOne, &kOne, inputs) && HAS_REALS(waves, (2, 2), 11, -11, 11, -11, 7, 8, 7, 8));

    Fill(&waves, 1, 2, 2);
    CHECK(!RTGetMatrixDiagonal_Complex(waves, 0, 0, &outputs) && HAS_REALS(outputs, (2, 1), 11, -11, 22, -22));
    CHECK(!RTSetMatrixDiagonalScalar_Complex(&waves, 0, &kOne, seven) && HAS_REALS(waves, (2, 2), 11, -11, 7, 8, 21, -21, 22, -22));
    CHECK(!RTSetMatrixDiagonal_Complex(&waves, &kOne, &kZero, inputs) && HAS_REALS(waves, (2, 2), 11, -11, 7, 8, 11, -11, 22, -22));
    /* Laid out like an array of two complex numbers. The address of values then serves as its
       handle. */
    struct { int size; double items[4]; } two = {2, {1, 2, 3, 4}}, *values = &two;
    CHECK(!RTSetMatrixDiagonalVector_Complex(&waves, 0, 0, &values) && HAS_REALS(waves, (2, 2), 1, 2, 7, 8, 11, -11, 3, 4));

    /* The column is 1 and the row -1, so both rows get the number. */
    CHECK(!RTSetMatrixElement_Complex(&waves, 0, &kUnwired, 0, &kOne, seven) && HAS_REALS(waves, (2, 2), 1, 2, 7, 8, 11, -11, 7, 8));
    CHECK(!RTSetMatrixElements_Complex(&waves, 0, &kZero, 0, &kOne, inputs) && HAS_REALS(waves, (2, 2), 1, 2, 11, -11, 11, -11, 7, 8));
    CHECK(!RTGetMatrixElements_Complex(waves, 0, &kOne, 0, &kUnwired, &outputs) && HAS_REALS(outputs, (1, 2), 11, -11, 7, 8));

    Fill(&waves, 1, 1, 1);
    CHECK(!RTBuildMatrixAppendElem_Complex(&waves, seven, 1) && HAS_REALS(waves, (2, 1), 11, -11, 7, 8));
    CHECK(!RTBuildMatrixAppendVector_Complex(&waves, &values, 0) && HAS_REALS(waves, (2, 2), 11, -11, 1, 2, 7, 8, 3, 4));
    CHECK(!RTBuildMatrixAppendMatrix_Complex(&waves, inputs, 1) && HAS_REALS(waves, (3, 2), 11, -11, 1, 2, 7, 8, 3, 4, 11, -11, 0, 0));
    /* Transposing also turns the sign of the imaginary parts: 7, 8 becomes 7, -8, and 0 becomes
       -0.0. */
    CHECK(!RTTransposeMatrix_Complex(&waves) && HAS_REALS(waves, (2, 3), 11, 11, 7, -8, 11, 11, 1, -2, 3, -4, 0, -0.0));

    Fill(&waves, 1, 1, 1);
    /* A real number is added with an imaginary part of 0. */
    CHECK(!RTBuildMatrixAppendElem_ComplexReal(&waves, &five, 0) && HAS_REALS(waves, (1, 2), 11, -11, 5, 0));
    SetVector(1, 2);
    CHECK(!RTBuildMatrixAppendVector_ComplexReal(&waves, vector, 1) && HAS_REALS(waves, (2, 2), 11, -11, 5, 0, 1, 0, 2, 0));
    Fill(&source, 0, 1, 1);
    CHECK(!RTBuildMatrixAppendMatrix_ComplexReal(&waves, source, 1) && HAS_REALS(waves, (3, 2), 11, -11, 5, 0, 1, 0, 2, 0, 11, 0, 0, 0));
}

ResumePoint Main(struct QElement* element)
{
    UseReal();
    UseComplex();
    return ChecksAreDone();
}

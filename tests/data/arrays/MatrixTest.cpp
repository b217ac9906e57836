#include "data/arrays/Matrix.h"
#include "core/memory/AutoDeletor.h"
#include "support/FailingMemory.h"
#include <cmath>
#include <gtest/gtest.h>
#include <vector>

namespace {
using Rows = std::vector<std::vector<double>>;
constexpr double kNone = -999;  // stands for "not a number"

struct Matrix : AutoDSHandle<UHandle> {
    Matrix() = default;
    Matrix(int32_t rows, int32_t columns, const std::vector<double>& cells) : AutoDeletor(DSNewHClr(8 + 8 * cells.size()))
    {
        reinterpret_cast<int32_t*>(*Get())[0] = rows;
        reinterpret_cast<int32_t*>(*Get())[1] = columns;
        std::copy(cells.begin(), cells.end(), reinterpret_cast<double*>(*Get() + 8));
    }
    Matrix(const Rows& rows) : Matrix(rows.size(), rows.empty() ? 0 : rows[0].size(), Flat(rows)) {}

    Rows Cells() const
    {
        const auto* sizes = reinterpret_cast<int32_t*>(*Get());
        const auto* next = reinterpret_cast<double*>(*Get() + 8);
        Rows rows(sizes[0]);
        for (auto& row : rows)
            for (int32_t c = 0; c < sizes[1]; c++, next++)
                row.push_back(std::isnan(*next) ? kNone : *next);
        return rows;
    }

private:
    static std::vector<double> Flat(const Rows& rows)
    {
        std::vector<double> cells;
        for (const auto& row : rows)
            cells.insert(cells.end(), row.begin(), row.end());
        return cells;
    }
};

// A vector of indices, or of doubles, which begin at byte 8.
struct Indices : AutoDSHandle<UHandle> {
    Indices(std::initializer_list<int32_t> all) : AutoDeletor(DSNewHClr(4 + 4 * all.size()))
    {
        reinterpret_cast<int32_t*>(*Get())[0] = all.size();
        std::copy(all.begin(), all.end(), reinterpret_cast<int32_t*>(*Get()) + 1);
    }
};

struct Index {
    int32_t value;
    operator const int32_t*() const { return &value; }
};
const Rows kSquare = {{1, 2}, {3, 4}};
}

TEST(Matrix, ChangesItsSize)
{
    Matrix m(kSquare);
    EXPECT_EQ(RTResizeMatrix_Real(m.Slot(), Index{3}, Index{1}), kNoErr);
    EXPECT_EQ(m.Cells(), (Rows{{1}, {3}, {0}}));
    EXPECT_EQ(RTResizeMatrix_Real(m.Slot(), nullptr, Index{0}), kNoErr);
    EXPECT_EQ(m.Cells(), (Rows{{}, {}, {}}));
    EXPECT_EQ(RTResizeMatrix_Real(m.Slot(), Index{-1}, nullptr), kNoErr);
    EXPECT_EQ(m.Cells(), Rows{});
    EXPECT_EQ(RTResizeMatrix_Real(m.Slot(), Index{0x10000}, Index{0x10000}), kMemErr);
    EXPECT_EQ(m.Cells(), Rows{});
    EXPECT_EQ(RTResizeMatrix_Real(nullptr, nullptr, nullptr), kNoErr);
}

TEST(Matrix, ReadsWhatIsNotThereAsNoNumber)
{
    const Matrix m(kSquare);
    double value = 0;
    EXPECT_EQ(RTGetMatrixElement_Real(m, 1, 0, &value), kNoErr);
    EXPECT_EQ(value, 3);
    for (const int32_t row : {2, -1}) {
        EXPECT_EQ(RTGetMatrixElement_Real(m, row, 0, &value), kNoErr);
        EXPECT_TRUE(std::isnan(value));
    }
    Matrix part;
    EXPECT_EQ(RTGetSubmatrix_Real(m, Index{1}, Index{3}, Index{0}, Index{0}, part.Slot()), kNoErr);
    EXPECT_EQ(part.Cells(), (Rows{{3}, {kNone}, {kNone}}));
    EXPECT_EQ(RTGetSubmatrix_Real(m, Index{1}, Index{0}, nullptr, nullptr, part.Slot()), kNoErr);
    EXPECT_EQ(part.Cells(), Rows{});
}

TEST(Matrix, GrowsWhenPartsAreSet)
{
    Matrix m, square(kSquare);
    const double seven = 7;
    EXPECT_EQ(RTSetSubmatrixScalar_Real(m.Slot(), Index{1}, Index{2}, Index{1}, Index{1}, &seven), kNoErr);
    EXPECT_EQ(m.Cells(), (Rows{{0, 0}, {0, 7}, {0, 7}}));
    EXPECT_EQ(RTSetSubmatrix_Real(square.Slot(), Index{1}, Index{2}, Index{1}, Index{2}, square), kNoErr);
    EXPECT_EQ(square.Cells(), (Rows{{1, 2, 0}, {3, 1, 2}, {0, 3, 4}}));
    EXPECT_EQ(RTSetSubmatrix_Real(square.Slot(), Index{-1}, Index{0}, Index{-5}, Index{1}, Matrix(Rows{{8, 9}})), kNoErr);
    EXPECT_EQ(square.Cells(), (Rows{{8, 9, 0}, {3, 1, 2}, {0, 3, 4}})) << "negative indexes must mean the first cell";
}

TEST(Matrix, HasDiagonals)
{
    const Matrix m(Rows{{1, 2, 3}, {4, 5, 6}, {7, 8, 9}});
    Matrix out, grown(kSquare);
    EXPECT_EQ(RTGetMatrixDiagonal_Real(m, Index{-1}, nullptr, out.Slot()), kNoErr);
    EXPECT_EQ(out.Cells(), (Rows{{2}, {6}}));
    EXPECT_EQ(RTGetMatrixDiagonal_Real(m, nullptr, Index{-2}, out.Slot()), kNoErr);
    EXPECT_EQ(out.Cells(), (Rows{{7}}));
    EXPECT_EQ(RTGetMatrixDiagonal_Real(m, Index{-1}, Index{0}, out.Slot()), kNoErr);
    EXPECT_EQ(out.Cells(), Rows{});

    const double nine = 9;
    EXPECT_EQ(RTSetMatrixDiagonalScalar_Real(grown.Slot(), nullptr, nullptr, &nine), kNoErr);
    EXPECT_EQ(grown.Cells(), (Rows{{9, 2}, {3, 9}}));
    EXPECT_EQ(RTSetMatrixDiagonalScalar_Real(grown.Slot(), Index{4}, nullptr, &nine), kNoErr);
    EXPECT_EQ(grown.Cells(), (Rows{{9, 2}, {3, 9}, {0, 0}, {0, 0}, {9, 0}}));
    Matrix diagonal(kSquare);
    EXPECT_EQ(RTSetMatrixDiagonal_Real(diagonal.Slot(), Index{1}, nullptr, diagonal), kNoErr);
    EXPECT_EQ(diagonal.Cells(), (Rows{{1, 2}, {1, 4}, {0, 3}}));
}

TEST(Matrix, SelectsRowsAndColumns)
{
    const Matrix m(Rows{{1, 2, 3}, {4, 5, 6}});
    const Index all{kMatrixElementsUnwiredIndex};
    Matrix out;
    EXPECT_EQ(RTGetMatrixElements_Real(m, nullptr, all, Indices{2, 0}, nullptr, out.Slot()), kNoErr);
    EXPECT_EQ(out.Cells(), (Rows{{3, 1}, {6, 4}}));
    EXPECT_EQ(RTGetMatrixElements_Real(m, Indices{1, 5}, nullptr, nullptr, Index{1}, out.Slot()), kNoErr);
    EXPECT_EQ(out.Cells(), (Rows{{5}, {kNone}}));

    Matrix one(Rows{{8}});
    EXPECT_EQ(RTSetMatrixElements_Real(one.Slot(), nullptr, Index{1}, nullptr, Index{1}, Matrix(kSquare)), kNoErr);
    EXPECT_EQ(one.Cells(), (Rows{{8, 0, 0}, {0, 1, 2}, {0, 3, 4}}));
    Matrix grown;
    EXPECT_EQ(RTSetMatrixElements_Real(grown.Slot(), nullptr, Index{1}, nullptr, Index{2}, Matrix()), kNoErr);
    EXPECT_EQ(grown.Cells(), (Rows{{0, 0}})) << "the matrix must grow even if no elements are set";
    const double seven = 7;
    EXPECT_EQ(RTSetMatrixElement_Real(one.Slot(), Indices{0, 2}, nullptr, nullptr, all, &seven), kNoErr);
    EXPECT_EQ(one.Cells(), (Rows{{7, 7, 7}, {0, 1, 2}, {7, 7, 7}}));
}

TEST(Matrix, GrowsByElementsVectorsAndMatrices)
{
    Matrix m;
    const double five = 5;
    EXPECT_EQ(RTBuildMatrixAppendElem_Real(m.Slot(), &five, 0), kNoErr);
    EXPECT_EQ(m.Cells(), (Rows{{5}}));
    const Matrix vector(2, 0, {1, 2});  // a vector: its length, and two numbers
    EXPECT_EQ(RTBuildMatrixAppendVector_Real(m.Slot(), vector, 1), kNoErr);
    EXPECT_EQ(m.Cells(), (Rows{{5, 0}, {1, 2}}));
    EXPECT_EQ(RTBuildMatrixAppendVector_Real(m.Slot(), vector, 0), kNoErr);
    EXPECT_EQ(m.Cells(), (Rows{{5, 0, 1}, {1, 2, 2}}));
    EXPECT_EQ(RTBuildMatrixAppendMatrix_Real(m.Slot(), m, 1), kNoErr);
    EXPECT_EQ(m.Cells(), (Rows{{5, 0, 1}, {1, 2, 2}, {5, 0, 1}, {1, 2, 2}}));

    Matrix complex;
    ComplexF64 value{};
    EXPECT_EQ(RTBuildMatrixAppendElem_ComplexReal(complex.Slot(), &five, 1), kNoErr);
    EXPECT_EQ(RTGetMatrixElement_Complex(complex, 0, 0, &value), kNoErr);
    EXPECT_EQ(value.real, 5);
    EXPECT_EQ(value.imaginary, 0);
}

TEST(Matrix, IsEmptyWithoutMemory)
{
    ForEachFailingAllocation([] {
        Matrix m;
        const double five = 5;
        const MgErr err = RTBuildMatrixAppendElem_Real(m.Slot(), &five, 0);
        EXPECT_TRUE(!err || !m || !*reinterpret_cast<int32_t*>(*m));
        return !err;
    });
}

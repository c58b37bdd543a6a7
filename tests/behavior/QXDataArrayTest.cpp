/*
 * Feeds arrays with chunks written by hand and checks loading, saving, copying, deletion, sorting
 * and searching of their cells. Begin writes the columns and opens the section of the rows; the
 * caller then adds the row count and the cells, row by row, and Load hands the chunk to a new
 * array. Mixed and ExpectMixed are a pair: one builds three rows with known values, the other
 * checks them after whatever a test has done. Parameters in cells are objects of the context, so
 * counting them shows leaks and double ownership.
 */
#include "behavior/scenes/QXDataArray.h"

#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXObjectState.h"
#include "tests/behavior/ParameterTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>
#include <random>

namespace {
using Type = QXColumnType;
constexpr std::uint32_t ColumnsSection = 0x1000;
constexpr std::uint32_t RowsSection = 0x2000;

/// Arrays get their cells from chunks only.
class QXDataArrayTest : public ParameterTest
{
protected:
    // Leaves the rows section open, so the next number put into the chunk has to be the row count.
    // A parameter column carries a type guid after its kind, and the same guid is used for each
    // such column of the call.
    static std::unique_ptr<QXChunk> Begin(std::initializer_list<Type> columns,
                                          const QXGuid& parameterType = QXParameterTypes::Float)
    {
        std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::DataArray);
        chunk->BeginSection(ColumnsSection);
        chunk->SetObjectVersion(10);
        chunk->PutInt(static_cast<int>(columns.size()));
        for (const Type type : columns) {
            chunk->PutText("column");
            chunk->PutInt(static_cast<int>(type));
            if (type == Type::Parameter)
                chunk->PutGuid(parameterType);
        }
        chunk->BeginSection(RowsSection);
        return chunk;
    }
    // The array is returned after a refused load too, so that a test can look at what is left in
    // it.
    QXDataArray* Load(std::unique_ptr<QXChunk> chunk, QXResult expected = 0)
    {
        auto* array = Create<QXDataArray>(QXClassIds::DataArray, "Array");
        EXPECT_EQ(array->LoadState(chunk.get(), nullptr), expected);
        return array;
    }
    /// One column with a value in each row.
    template <typename Put>
    QXDataArray* Column(Type type, int count, Put put)
    {
        std::unique_ptr<QXChunk> chunk = Begin({type});
        chunk->PutInt(count);
        for (int i = 0; i < count; ++i)
            put(*chunk);
        return Load(std::move(chunk));
    }
    // The parameter is only needed for its state. It is destroyed again at once, so that
    // CountParameters later finds nothing but the parameters that arrays have made for their
    // cells.
    void PutParameter(QXChunk& chunk, const QXGuid& type, const char* text)
    {
        QXParameter* parameter = MakeOut(type, text);
        chunk.PutNestedChunk(parameter->SaveState(nullptr, 0xFFFF).get());
        context->DestroyObject(parameter);
    }
    // The cell holds an id, not a pointer, so the result is null once the object is gone. The row
    // and column must exist, as the cell itself is not checked.
    QXParameter* ParameterAt(const QXDataArray* array, int row, int column)
    {
        return static_cast<QXParameter*>(context->GetObject(array->GetElement(row, column)->objectId));
    }
    int CountParameters() const { return context->CountObjectsOfClass(QXClassIds::ParameterOut); }

    /// A row of every type; the object is the same in all.
    QXDataArray* Mixed(QXObject* object)
    {
        std::unique_ptr<QXChunk> chunk =
            Begin({Type::Integer, Type::Float, Type::String, Type::Object, Type::Parameter});
        chunk->PutInt(3);
        for (const int i : {1, 2, 3}) {
            chunk->PutInt(-i);
            chunk->PutFloat(i + 0.5f);
            chunk->PutText(i == 2 ? "" : "text");
            chunk->PutObject(object);
            PutParameter(*chunk, QXParameterTypes::Float, std::to_string(i).c_str());
        }
        return Load(std::move(chunk));
    }
    // The empty text of row 2 is expected back as a null pointer. The parameters must also name
    // this array as their owner, which tells a real copy from one that shares the parameters of
    // its source.
    void ExpectMixed(const QXDataArray* array, const QXObject* object)
    {
        ASSERT_EQ(array->CountRows(), 3);
        ASSERT_EQ(array->GetColumnCount(), 5);
        for (const int i : {1, 2, 3}) {
            EXPECT_EQ(array->GetElement(i - 1, 0)->integer, -i);
            EXPECT_EQ(array->GetElement(i - 1, 1)->real, i + 0.5f);
            EXPECT_STREQ(array->GetElement(i - 1, 2)->text, i == 2 ? nullptr : "text");
            EXPECT_EQ(context->GetObject(array->GetElement(i - 1, 3)->objectId), object);
            float value = 0.0f;
            EXPECT_TRUE(array->GetElementValue(i - 1, 4, &value));
            EXPECT_EQ(value, static_cast<float>(i));
            EXPECT_EQ(ParameterAt(array, i - 1, 4)->GetOwner(), array);
        }
    }
};

TEST_F(QXDataArrayTest, KeepsAllTypesThroughStatesCopiesAndFiles)
{
    QXObject* object = Create(QXClassIds::BeObject, "Object");
    QXDataArray* array = Mixed(object);
    ExpectMixed(array, object);
    EXPECT_EQ(CountParameters(), 3);

    const std::unique_ptr<QXChunk> state = QXSaveObjectState(array, ~0u);
    // Loading into the filled array has to replace its parameters. If the old ones were kept, the
    // count below would be 6 instead of 3.
    ASSERT_EQ(QXLoadObjectState(array, state.get()), 0);
    ExpectMixed(array, object);
    EXPECT_EQ(CountParameters(), 3);

    auto* copy = static_cast<QXDataArray*>(context->CopyObject(array));
    EXPECT_EQ(CountParameters(), 6);
    const TempFolder folder;
    // The object is saved along with the array, so that the object cells have something to point
    // to after loading.
    ASSERT_EQ(SaveObjects(folder.File("array.zko"), {object, array}), 0);

    context->DestroyObject(array);
    EXPECT_EQ(CountParameters(), 3);
    ExpectMixed(copy, object);

    // The earlier context is replaced here, so the pointers from above must not be used any more;
    // both objects are looked up by name.
    MakeContext();
    SceneFileReader(folder.File("array.zko")).LoadInto(*context);
    ExpectMixed(static_cast<QXDataArray*>(context->FindObjectByName("Array", QXClassIds::DataArray)),
                context->FindObjectByName("Object", QXClassIds::BeObject));
}

TEST_F(QXDataArrayTest, LetsGoOfWhatIsDeleted)
{
    QXObject* object = Create(QXClassIds::BeObject, "Object");
    QXDataArray* array = Mixed(object);
    EXPECT_TRUE(array->ReferencesObject(object, QXClassIds::BeObject));
    context->DestroyObject(object);
    // Row 0 must still read 1 from a parameter owned by the array after this, as ExpectMixed goes
    // through all rows.
    context->DestroyObject(ParameterAt(array, 0, 4)); // the array's own
    ExpectMixed(array, nullptr);
    // ExpectMixed would also pass with a stale id, since that finds no object either. The id
    // itself has to be 0.
    EXPECT_EQ(array->GetElement(0, 3)->objectId, 0u);

    // Without an owner the parameter is destroyed like any other object, yet row 1 must read 2
    // afterwards, again from a parameter that the array owns.
    QXParameter* foreign = ParameterAt(array, 1, 4);
    foreign->AssignOwner(nullptr);
    context->DestroyObject(foreign);
    ExpectMixed(array, nullptr);

    // The columns go as well as the rows: column 0 no longer has a kind, and row 0 is null.
    array->Clear(true);
    EXPECT_EQ(CountParameters(), 0);
    EXPECT_EQ(array->GetRow(0), nullptr);
    EXPECT_EQ(array->GetColumnKind(0), Type::None);
}

TEST_F(QXDataArrayTest, SortsEveryTypeInOneOrder)
{
    constexpr int Count = 300;
    // The extremes catch a comparison by subtraction: the smallest integer minus 1 overflows and
    // would come out as larger.
    const std::int32_t integers[] = {std::numeric_limits<std::int32_t>::min(), -1, 0, 1, 77,
                                     std::numeric_limits<std::int32_t>::max()};
    // NaN is neither less than nor greater than any number, so plain operators would make it equal
    // to all of them and break the order that std::sort relies on.
    const float floats[] = {-INFINITY, -1.5f, -0.0f, 0.0f, 2.0f, INFINITY, NAN};
    // Covers a null text, a text that begins another one, and a byte above 0x7F, which is negative
    // where char is signed.
    const char* texts[] = {nullptr, "a", "ab", "b", "\xE9"};
    // The fixed seed gives the same cells in each run, so a failure can be repeated.
    std::mt19937 random(11);
    const auto pick = [&](const auto& values) { return values[random() % std::size(values)]; };
    QXDataArray* const arrays[] = {
        Column(Type::Integer, Count, [&](QXChunk& chunk) { chunk.PutInt(pick(integers)); }),
        Column(Type::Float, Count, [&](QXChunk& chunk) { chunk.PutFloat(pick(floats)); }),
        Column(Type::String, Count, [&](QXChunk& chunk) { chunk.PutText(pick(texts)); }),
        Column(Type::Parameter, Count,
               [&](QXChunk& chunk) {
                   // Drawn once per cell, so that type and text fit together. Parameters of two
                   // types end up in one column and must still have a definite order among
                   // themselves.
                   const bool isText = random() % 2 == 0;
                   PutParameter(chunk, isText ? QXParameterTypes::String : QXParameterTypes::Integer,
                                isText ? "7" : "55");
               }),
    };
    for (const QXDataArray* array : arrays) {
        for (const bool descending : {false, true}) {
            std::vector<const QXArrayCell*> rows;
            for (int i = 0; i < Count; ++i)
                rows.push_back(array->GetRow(i));
            const auto compare = [&](const QXArrayCell* a, const QXArrayCell* b) {
                return array->CompareRows(a, b, 0, descending);
            };
            std::sort(rows.begin(), rows.end(), [&](auto a, auto b) { return compare(a, b) < 0; });
            // The order must hold between all rows, not only between neighbours.
            for (int i = 0; i < Count; i += 7) {
                // Starting at k = i also compares a row with itself, where both checks together
                // demand exactly 0, even for NaN.
                for (int k = i; k < Count; ++k) {
                    EXPECT_LE(compare(rows[i], rows[k]), 0);
                    EXPECT_GE(compare(rows[k], rows[i]), 0);
                }
            }
            if (array == arrays[0]) {
                EXPECT_EQ(rows[0]->integer, descending ? integers[5] : integers[0]);
            }
        }
    }
}

TEST_F(QXDataArrayTest, SearchesByOperator)
{
    using Operator = QXComparisonOperator;
    const std::int32_t five = 5;
    const float half = 0.5f;
    const QXDataArray* array = Mixed(nullptr);
    const struct
    {
        // The cell is the left operand and the reference the right one: with Less and 5, the cells
        // -1, -2 and -3 all pass. A null text passes as less than or equal to "". The size matters
        // in the parameter column: NotEqual against 0.5 passes with 4 bytes, as 1, 2 and 3 differ
        // from it, but with 0 bytes it passes nowhere.
        int column;
        Operator comparison;
        const void* reference;
        int size;
        bool passes[3];
    } cases[] = {
        {0, Operator::Less, &five, 0, {true, true, true}},
        {0, Operator::GreaterOrEqual, &five, 0, {false, false, false}},
        {1, Operator::Greater, &half, 0, {true, true, true}},
        {2, Operator::Equal, "text", 0, {true, false, true}},
        {2, Operator::LessOrEqual, "", 0, {false, true, false}},
        {4, Operator::NotEqual, &half, 4, {true, true, true}},
        {4, Operator::NotEqual, &half, 0, {false, false, false}},
    };
    for (const auto& one : cases) {
        for (int row = 0; row < 3; ++row)
            EXPECT_EQ(array->TestRow(array->GetRow(row), one.column, one.comparison, one.reference, one.size),
                      one.passes[row])
                << "column " << one.column << ", row " << row;
    }
}

TEST_F(QXDataArrayTest, RefusesDamagedCounts)
{
    // Two rows of two columns need four cells, but only three follow. The load fails, and no
    // partly filled rows may stay behind.
    std::unique_ptr<QXChunk> rows = Begin({Type::Integer, Type::Integer});
    rows->PutInt(2);
    rows->PutInt(1);
    rows->PutInt(1);
    rows->PutInt(1);
    EXPECT_EQ(Load(std::move(rows), -22)->CountRows(), 0);

    // The kind 9 is refused together with the valid column before it, and the huge row count must
    // not lead to an allocation.
    std::unique_ptr<QXChunk> unknown = Begin({Type::Integer, static_cast<Type>(9)});
    unknown->PutInt(0x7FFFFFFF);
    EXPECT_EQ(Load(std::move(unknown), -22)->GetColumnCount(), 0);

    // Rows without columns take no data, so the chunk cannot contradict the count. Loading
    // succeeds but makes no rows.
    std::unique_ptr<QXChunk> none = Begin({});
    none->PutInt(1000000);
    EXPECT_EQ(Load(std::move(none))->CountRows(), 0);
}
} // namespace

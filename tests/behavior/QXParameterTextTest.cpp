/*
 * Checks the conversion between text and value for the built-in types and for registered flags and
 * structures. The tests run tables of cases: a parameter is made from a text, its raw data is
 * compared with the expected numbers, and its text is read back. The text shown can differ from
 * the text parsed, because incomplete input is filled up and output has a form of its own.
 */
#include "Sources/managers/QXMessageManager.h"
#include "tests/behavior/ParameterTest.h"

#include <vector>

namespace {
using Types = QXParameterTypes;
constexpr float Pi = 3.1415927f;
// A type whose values have names such as "-Y", which stands for 4; a number that has no name is
// shown as digits.
constexpr QXGuid Direction{0x0286652D, 0x5EA709C2};

class QXParameterTextTest : public ParameterTest
{};

// One text with the floats it must yield, in the order in which they lie in memory, and the text
// shown for them afterwards.
struct FloatCase
{
    QXGuid type;
    const char* text;
    std::vector<float> value;
    const char* shown;
};
} // namespace

TEST_F(QXParameterTextTest, FloatsAreParsedAndShown)
{
    // Parts left out take the type's defaults: a quaternion's last number is 1, a slider's range 0
    // to 1. Angles are turns and degrees, so "1:90" is 2 Pi + Pi / 2 = 2.5 Pi. A box stores its
    // second corner first, and the broken "(1,2" keeps 1 and 2 and fills the rest with 1e6 or
    // -1e6. Times are cut, not rounded: 234.9 is shown as 234.
    const FloatCase cases[] = {
        {Types::Float, "-2.5e3", {-2500}, "-2500"},
        {Types::Float, "", {0}, "0"},
        {Types::Percentage, "12.5%", {0.125f}, "12.5%"},
        {Types::FloatSlider, "3:1:5", {3, 1, 5}, "3"},
        {Types::FloatSlider, "3", {3, 0, 1}, "3"},
        {Types::Angle, "1:0", {2 * Pi}, "1:0"},
        {Types::Angle, "3:0", {6 * Pi}, "3:0"},
        {Types::Angle, "0:90", {Pi / 2}, "0:90"},
        {Types::Angle, "1:90", {2.5f * Pi}, "1:90"},
        {Types::EulerAngles, "0:90,1:0,0:-45", {Pi / 2, 2 * Pi, -Pi / 4}, "0:90,1:0,0:-45"},
        {Types::Time, "1m 1s 234.9ms", {61234.9f}, "01m 01s 234ms"},
        {Types::Vector, "1,2,3", {1, 2, 3}, "1,2,3"},
        {Types::Vector, "1,2", {1, 2, 0}, "1,2,0"},
        {Types::Vector2D, "0.5,-1", {0.5f, -1}, "0.5,-1"},
        {Types::Quaternion, "0,0,0", {0, 0, 0, 1}, "0,0,0,1"},
        {Types::Rectangle, "(1,2),(3,4)", {1, 2, 3, 4}, "(1,2),(3,4)"},
        {Types::Box, "(1,2,3),(4,5,6)", {4, 5, 6, 1, 2, 3}, "(1,2,3),(4,5,6)"},
        {Types::Box, "(1,2", {-1e6f, -1e6f, -1e6f, 1, 2, 1e6f}, "(1,2,1e+06),(-1e+06,-1e+06,-1e+06)"},
        {Types::Color, "255,0,0", {1, 0, 0, 0}, "255,0,0,0"},
        {Types::Matrix,
         "[1,0,0,0][0,2,0,0.000001][0,0,3,0][4,5,6",
         {1, 0, 0, 0, 0, 2, 0, 0.000001f, 0, 0, 3, 0, 4, 5, 6, 0},
         "[1,0,0,0][0,2,0,0][0,0,3,0][4,5,6,0]"},
    };
    for (const FloatCase& c : cases) {
        SCOPED_TRACE(c.text);
        QXParameter* parameter = Make(c.type, c.text);
        std::vector<float> value(parameter->GetDataSize() / sizeof(float));
        parameter->CopyValueOut(value.data());
        // Must stop the test on a mismatch, since the loop below indexes both vectors by the size
        // of one.
        ASSERT_EQ(value.size(), c.value.size());
        for (std::size_t i = 0; i < value.size(); ++i)
            EXPECT_FLOAT_EQ(value[i], c.value[i]);
        EXPECT_EQ(TextOf(parameter), c.shown);
    }
}

TEST_F(QXParameterTextTest, NumbersAndNamesAreParsedAndShown)
{
    const QXGuid sides{1, 1};
    // Names add up their bits, so "a,c" gives 1 + 4 = 5. The value 7 is shown with every name
    // whose bits it contains, "All" included, while None, having no bits, is left out.
    manager->RegisterFlagsType(sides, "Sides", "A=1,B=2,C=4,All=7,None=0");
    const int message = context->GetMessageManager()->RegisterMessageType("Bump");
    auto* object = Create<QXObject>(QXClassIds::BeObject, "Lamp");
    const QXGuid objects = manager->GetClassTypeGuid(QXClassIds::BeObject);
    // A parameter that refers to an object stores the object's id, so that is the number to
    // expect.
    const int lamp = static_cast<int>(object->GetId());

    const struct
    {
        QXGuid type;
        const char* text;
        int value;
        const char* shown;
    } cases[] = {
        {Types::Integer, "-7x", -7, "-7"},
        {Types::Boolean, "tRuE", 1, "TRUE"},
        {Types::Boolean, "TRUEX", 0, "FALSE"},
        {Types::Boolean, "yes", 0, "FALSE"},
        {Direction, "-Y", 4, "-Y"},
        {Direction, "-y", 0, "0"},
        {Direction, "7", 7, "7"},
        {sides, "a,c", 5, "A,C"},
        {sides, "A,,C", 1, "A"},
        {sides, "D", 0, ""},
        {sides, "all", 7, "A,B,C,All"},
        {Types::Message, "Bump", message, "Bump"},
        {Types::Attribute, "Nobody's", -1, ""},
        {objects, "Lamp", lamp, "Lamp"},
        {objects, "Lump", 0, ""},
    };
    // Parsing stops at what it can't read: "-7x" yields -7 and "A,,C" only A. Booleans need the
    // whole word, so "TRUEX" is FALSE. Case is ignored for Booleans and flags but not for
    // directions, where "-y" gives 0.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        QXParameter* parameter = Make(c.type, c.text);
        int value = 0;
        parameter->CopyValueOut(&value);
        EXPECT_EQ(value, c.value);
        EXPECT_EQ(TextOf(parameter), c.shown);
    }
}

TEST_F(QXParameterTextTest, StringsKeepTheirTextAndEndWithAZeroByte)
{
    QXParameter* parameter = Make(Types::String, "rather short");
    // Twelve characters and the closing zero byte.
    EXPECT_EQ(parameter->GetDataSize(), 13);
    EXPECT_EQ(TextOf(parameter), "rather short");

    // The three bytes given contain no zero, so the parameter has to add one for its value to be
    // readable as a C string.
    parameter->StoreValue("unfinished", 3);
    EXPECT_STREQ(static_cast<const char*>(parameter->ReadValueAddress()), "unf");
    EXPECT_EQ(TextOf(parameter), "unf");
}

TEST_F(QXParameterTextTest, StructuresAreTheTextsOfTheirMembers)
{
    const QXGuid type{2, 1};
    manager->RegisterStructType(type, "Effect", "Speed,Curve,Label,Where", [] {
        JxArray<QXGuid> members;
        for (const QXGuid& member : {Types::Float, Types::Curve2D, Types::String, Types::Vector})
            members.PushBack(member);
        return members;
    }());
    QXParameter* parameter = Make(type, "2.5;;fast;1,2,3");
    EXPECT_EQ(TextOf(parameter), "2.5;NULL;fast;1,2,3");
    // An empty part leaves its member alone, and so does a text that ends early: speed and
    // position stay, and only the label changes.
    parameter->ParseValueText(";;slow");
    EXPECT_EQ(TextOf(parameter), "2.5;NULL;slow;1,2,3");
}

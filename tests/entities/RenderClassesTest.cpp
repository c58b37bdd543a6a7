/*
 * Checks what the registry records about each class against what its objects and callbacks do. One
 * test makes an object of each class that can be created, and the others only read records: the
 * notification bits, and the counts and names of dependency options. The expected values stand in
 * tables, so a new class relation or option is covered by adding a row.
 */
#include "Sources/objects/QXClassRegistry.h"
#include "tests/support/RenderEngineTest.h"

namespace {
using Ids = QXClassIds;

class RenderClasses : public RenderEngineTest
{};

TEST_F(RenderClasses, ObjectsAreMadeWithAndWithoutContext)
{
    for (QXClassId id = 0; id < QXGetClassIdCount(); ++id) {
        const QXClassCallbacks& callbacks = QXGetClassRecord(id).callbacks;
        if (callbacks.create == nullptr)
            continue;
        // Adds the class name to the messages of failures in this round, which would otherwise
        // show only numbers.
        SCOPED_TRACE(callbacks.typeName());
        QXObject* alone = callbacks.create(nullptr);
        EXPECT_EQ(alone->ClassId(), id);
        // The object was made without a context, so it is released through the callback with null
        // as well. The one made by the context below goes back through the context.
        callbacks.release(nullptr, alone);
        QXObject* object = context->CreateObject(id);
        // Stops the test on null, because the next line dereferences the object.
        ASSERT_NE(object, nullptr);
        EXPECT_EQ(object->ClassId(), id);
        context->DestroyObject(object);
    }
}

TEST_F(RenderClasses, HearOfTheDeletionsThatConcernThem)
{
    // Each class with what it holds plain pointers to.
    const std::pair<QXClassId, QXClassId> pairs[] = {{Ids::RenderContext, Ids::TargetLight},
                                                     {Ids::BodyPart, Ids::KeyedAnimation},
                                                     {Ids::BodyPart, Ids::Character},
                                                     {Ids::ObjectAnimation, Ids::KeyedAnimation},
                                                     {Ids::ObjectAnimation, Ids::BodyPart},
                                                     {Ids::KinematicChain, Ids::Object3d},
                                                     {Ids::CurvePoint, Ids::Curve},
                                                     {Ids::Curve, Ids::CurvePoint},
                                                     {Ids::Grid, Ids::Layer},
                                                     {Ids::Layer, Ids::Grid},
                                                     {Ids::Character, Ids::BodyPart},
                                                     {Ids::Entity3d, Ids::PatchMesh},
                                                     {Ids::SpriteText, Ids::Material},
                                                     {Ids::Place, Ids::Level}};
    // The order within a pair matters: the bit numbered by the second class is tested in the
    // record of the first. Grid and Layer hold each other, so they need two rows.
    for (const auto& [listener, deleted] : pairs) {
        EXPECT_TRUE(QXGetClassRecord(listener).notifications.TestBit(deleted))
            << QXGetClassRecord(listener).name.CStr() << " of " << QXGetClassRecord(deleted).name.CStr();
    }
}

TEST_F(RenderClasses, OptionsAreOfferedInTheModesThatUseThem)
{
    struct Case
    {
        QXClassId id;
        // Entity3d, for example, has three options in modes 1, 2 and 4 and none in 0, 3 and 5.
        int counts[6];        ///< by QXDependencyMode
        const char* names[4]; ///< of options 0 to 2 when copying, and of option 0 when saving
    };
    // The empty braces of Camera become zero counts and null names, which makes it the case of a
    // class without options.
    const Case cases[] = {
        {Ids::Entity3d, {0, 3, 3, 0, 3, 0}, {"Meshes", "Children", "Animation", "Meshes"}},
        {Ids::Grid, {0, 1, 0, 0, 0, 0}, {"Layers", nullptr, nullptr, nullptr}},
        {Ids::Character, {0, 1, 0, 0, 0, 0}, {"Share Animations", nullptr, nullptr, "Share Animations"}},
        {Ids::Camera, {}, {}},
    };
    for (const Case& expected : cases) {
        const QXClassCallbacks& callbacks = QXGetClassRecord(expected.id).callbacks;
        for (std::uint32_t mode = 0; mode < 6; ++mode) {
            // Counts and names come from separate callbacks and need not agree by mode. Grid and
            // Character both count one option in mode 1 only, yet one names it when copying and
            // the other when saving.
            EXPECT_EQ(callbacks.dependencyOptionCount(static_cast<QXDependencyMode>(mode)),
                      expected.counts[mode])
                << callbacks.typeName() << " in mode " << mode;
        }
        // Indexes 0 to 2 are asked for even where there are fewer options. EXPECT_STREQ takes two
        // nulls as equal, so a null entry demands that no name is returned.
        for (int option = 0; option < 3; ++option)
            EXPECT_STREQ(callbacks.dependencyOptionName(option, QXDependencyMode::Copy),
                         expected.names[option]);
        EXPECT_STREQ(callbacks.dependencyOptionName(0, QXDependencyMode::Save), expected.names[3]);
    }
}
} // namespace

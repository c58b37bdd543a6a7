/*
 * Checks what an object carries with it: its visibility across saving and loading, the memory its
 * name takes, the name given to a copy, and who owns the name's text. Names can be copied,
 * borrowed or taken over, and the tests tell these apart by memory size, pointer identity or
 * object flags. The copy tests go through the context and steer naming by the options stored for
 * the base class.
 */
#include "Sources/objects/QXObject.h"

#include "Sources/QXStrings.h"
#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectState.h"
#include "tests/support/EngineTest.h"

namespace {
class QXObjectTest : public EngineTest
{};

TEST_F(QXObjectTest, KeepsItsVisibilityInItsState)
{
    const std::pair<std::uint32_t, std::uint32_t> states[] = {
        {1, QXObjectFlags::Shown}, {0, 0}, {2, QXObjectFlags::HiddenWithChildren}};
    QXObject* object = Create(QXClassIds::Object);
    for (const auto& [mode, flags] : states) {
        object->SetVisibility(mode);
        const std::unique_ptr<QXChunk> state = QXSaveObjectState(object, 0);
        // Loading over each earlier visibility shows that old bits are cleared as well as new ones
        // set.
        for (const std::uint32_t before : {0u, 1u, 2u}) {
            object->SetVisibility(before);
            EXPECT_EQ(QXLoadObjectState(object, state.get()), 0);
            EXPECT_EQ(object->GetObjectFlags() & QXObjectFlags::VisibilityBits, flags);
        }
    }
    EXPECT_EQ(object->MemorySize(), 20);
    object->SetName("Cube");
    // The name adds its four letters and the terminator: 20 + 5 = 25. A borrowed name, as below,
    // adds nothing.
    EXPECT_EQ(object->MemorySize(), 25);
    object->SetName("Cube", true);
    EXPECT_EQ(object->MemorySize(), 20);
}

TEST_F(QXObjectTest, CopiesAreNamedByTheOptions)
{
    constexpr std::uint32_t Name = 1;
    constexpr std::uint32_t UniqueName = 2;
    struct Case
    {
        QXClassId classId;
        const char* source;
        std::uint32_t options;
        const char* suffix;
        const char* expected;
    };
    // A name ending in a number counts on instead of taking the suffix, and repeated suffixes
    // shrink to one. With no option set, a suffix still lets the plain name through, but without a
    // suffix the copy stays nameless. A source without a name gives a copy without one.
    const Case cases[] = {
        {QXClassIds::BeObject, "Box001", Name, nullptr, "Box001"},
        {QXClassIds::BeObject, "Box001", Name | UniqueName, nullptr, "Box002"},
        {QXClassIds::BeObject, "Box001", UniqueName, "_copy", "Box002"},
        {QXClassIds::BeObject, "Box", Name, "_copy", "Box_copy"},
        {QXClassIds::BeObject, "Box_copy_copy", Name, "_copy", "Box_copy"},
        {QXClassIds::BeObject, "Box", Name | UniqueName, "_copy", "Box_copy"},
        {QXClassIds::BeObject, "Box", 0, "_copy", "Box"},
        {QXClassIds::BeObject, "Box", 0, nullptr, nullptr},
        {QXClassIds::Object, "Box", Name, "_copy", "Box"},
        {QXClassIds::Level, "Box", Name | UniqueName, nullptr, "Box"}, // its names may be taken
        {QXClassIds::ParameterIn, "In", 0, nullptr, "In"},
        {QXClassIds::BeObject, nullptr, Name, "_copy", nullptr},
        {QXClassIds::BeObject, nullptr, UniqueName, "_copy", nullptr},
    };
    for (const Case& c : cases) {
        QXDependencyOptions options = QXCopyDependencyOptions(QXDependencyMode::Copy);
        // The entry of the base class also governs the derived classes in the table.
        options.masks[QXClassIds::Object] = c.options;
        QXObject* copy = context->CopyObject(Create(c.classId, c.source), &options, 0, c.suffix);
        ASSERT_NE(copy, nullptr);
        EXPECT_STREQ(copy->GetName(), c.expected) << c.source << ' ' << c.options;
        // Removes the names in use, since they would change the numbers in the next row.
        context->ClearAll();
    }
}

TEST_F(QXObjectTest, NamesChangeHandsAtCreation)
{
    constexpr std::uint32_t TakeOver = QXCreationOptions::TakeOverName;
    // Allocated, because the object keeps this very pointer as its name; the next check compares
    // addresses, not text.
    char* name = QXDuplicateString("Box");
    QXObject* first = Create(QXClassIds::Object, name, TakeOver);
    EXPECT_EQ(first->GetName(), name);
    // The given text is freed where a unique name takes its place, and replaces one that is only borrowed.
    EXPECT_STREQ(
        Create(QXClassIds::Object, QXDuplicateString("Box"), TakeOver | QXCreationOptions::MakeUnique)
            ->GetName(),
        "Box000");
    first->SetName("Box", true);
    EXPECT_EQ(Create(QXClassIds::Object, QXDuplicateString("Box"), TakeOver | QXCreationOptions::Reuse),
              first);
    EXPECT_FALSE(first->HasObjectFlags(QXObjectFlags::NameBorrowed));
}

TEST_F(QXObjectTest, WhatCannotBeMadeCannotBeCopied)
{
    QXObject* object = Create(QXClassIds::Object, "Box");
    // A reference to the shared class record, so the change reaches all users of the class until
    // the pointer is put back below.
    QXClassCallbacks& callbacks = QXGetClassRecord(QXClassIds::Object).callbacks;
    const auto create = callbacks.create;
    callbacks.create = nullptr;
    EXPECT_EQ(context->CopyObject(object), nullptr);
    callbacks.create = create;
    EXPECT_EQ(context->CopyObject(nullptr), nullptr);
}
} // namespace

/*
 * Runs the engine through two full rounds of start, use and stop, so that anything left over from
 * the first would show in the second.
 */
#include "Sources/QXEngine.h"
#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXClassRegistry.h"
#include "Sources/objects/QXObject.h"

#include <gtest/gtest.h>

namespace {
TEST(QXEngine, StartsStopsAndStartsAgain)
{
    for (int round = 0; round < 2; ++round) {
        ASSERT_EQ(QXStartEngine(nullptr), 0);
        EXPECT_EQ(QXGetClassCount(), QXClassIds::FirstFree);
        EXPECT_STRNE(QXGetStartPath(), "");
        QXEngineContext* first = nullptr;
        QXEngineContext* second = nullptr;
        ASSERT_EQ(QXNewContext(first, nullptr, nullptr), 0);
        ASSERT_EQ(QXNewContext(second, nullptr, nullptr), 0);
        QXObject* object = first->CreateObject(QXClassIds::Object, "Cube");
        // Ids are counted per context: the first object gets 1 in both rounds, and the other
        // context doesn't see it.
        ASSERT_NE(object, nullptr);
        EXPECT_EQ(object->GetId(), 1u);
        EXPECT_EQ(second->CountObjectsOfClass(QXClassIds::Object), 0);
        EXPECT_EQ(QXDeleteContext(first), 0);
        EXPECT_EQ(QXDeleteContext(second), 0);
        QXStopEngine();
        EXPECT_STREQ(QXGetStartPath(), "");
    }
}
} // namespace

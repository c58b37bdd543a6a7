#include "Sources/QXParameterManager.h"

#include "Sources/QXClassRegistry.h"
#include "behavior/QXParameterTypes.h"
#include "tests/support/EngineTest.h"

namespace {
class QXParameterManagerTest : public EngineTest
{
protected:
    QXParameterManager* manager = context->GetParameterManager();
};
} // namespace

TEST_F(QXParameterManagerTest, KnowsTheDefaultTypesByFixedIndexes)
{
    EXPECT_EQ(manager->GetTypeIndex(QXParameterTypes::Float), 6);
}

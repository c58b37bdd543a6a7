/*
 * Expects exactly one driver, the null rasterizer, as the default, and still texture indexes above
 * zero.
 */
#include "render/QXRenderEngine.h"
#include "render/RQXRenderManager.h"
#include "render/rasterizer/QXRasterizerObjects.h"
#include "tests/support/EngineTest.h"

class NullRasterizer : public EngineTest
{};

TEST_F(NullRasterizer, ServesWhereThereIsNoOther)
{
    RegisterRenderEngine();
    // The constructor made its context before the render engine was registered, hence a second
    // one.
    MakeContext();
    auto& manager = *static_cast<RQXRenderManager*>(context->GetRenderManager());
    ASSERT_EQ(manager.DriverCount(), 1);
    EXPECT_EQ(manager.DriverInfo(0)->description, "NULL Rasterizer");
    EXPECT_EQ(manager.GetDefaultDriverIndex(), 0);
    EXPECT_GT(manager.AllocateObjectIndex(QXRasterizerObjectKind::Texture), 0);
}

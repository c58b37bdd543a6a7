#include "benchmarks/Ratio.h"

#include "Sources/QXEngine.h"
#include "Sources/QXEngineContext.h"
#include "entities/Entity3d.h"
#include "mathlib/JxTransform.h"
#include "render/QXRenderEngine.h"

#include <vector>

namespace {

class StartedEngine
{
public:
    StartedEngine()
    {
        QXStartEngine(nullptr);
        RegisterRenderEngine();
        QXNewContext(context, nullptr, nullptr);
    }
    ~StartedEngine()
    {
        QXDeleteContext(context);
        QXStopEngine();
    }

    std::vector<RQX3dEntity*> CreateEntities(int count) const
    {
        std::vector<RQX3dEntity*> entities;
        for (int i = 0; i < count; ++i)
            entities.push_back(static_cast<RQX3dEntity*>(context->CreateObject(QXClassIds::Entity3d)));
        return entities;
    }

    QXEngineContext* context = nullptr;
};

/// One move at the top of 100,000 entities, ten below each, against as many bare matrix products.
void MoveHierarchy(benchmark::State& state)
{
    constexpr int count = 100'000;
    const StartedEngine engine;
    const std::vector<RQX3dEntity*> entities = engine.CreateEntities(count);
    for (int i = 1; i < count; ++i)
        entities[i]->AttachToParent(entities[(i - 1) / 10]);
    const std::vector<JxMat4> locals(count);
    std::vector<JxMat4> worlds(count);
    MeasureAgainst(
        state,
        [&] {
            for (int i = 1; i < count; ++i)
                JxMultiplyAffineMatrices(worlds[i], worlds[(i - 1) / 10], locals[i]);
        },
        [&] {
            entities[0]->MoveBy({0.1f, 0.0f, 0.0f});
        });
}
BENCHMARK(MoveHierarchy)->UseManualTime()->Unit(benchmark::kMillisecond);

void CreateAndDeleteRoots(const StartedEngine& engine, int count)
{
    JxArray<QXObjectId> ids;
    for (RQX3dEntity* entity : engine.CreateEntities(count)) {
        entity->GetNode().SetRenderMask(1);
        ids.PushBack(entity->GetId());
    }
    engine.context->DestroyObjects(ids.begin(), ids.Count(), QXDeletionFlags::ReuseIds);
}

/// 40,000 entities without parent made and deleted, against half as many: the ratio should be 2.
void CreateRoots(benchmark::State& state)
{
    const StartedEngine engine;
    MeasureAgainst(
        state, [&] { CreateAndDeleteRoots(engine, 20'000); }, [&] { CreateAndDeleteRoots(engine, 40'000); });
}
BENCHMARK(CreateRoots)->UseManualTime()->Unit(benchmark::kMillisecond);

} // namespace

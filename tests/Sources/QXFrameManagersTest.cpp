/*
 * Tests the two managers that work frame by frame: one measures time, the other keeps the objects
 * to process. Since real frame times can't be foreseen, the first test sets limits so far apart
 * from them that the result depends on the limits alone. It then saves the settings to a chunk,
 * changes them and loads them back. The second test counts activations and checks the sorted order
 * after a deletion.
 */
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXBehaviorManager.h"
#include "Sources/managers/QXTimeManager.h"
#include "Sources/objects/QXBeObject.h"
#include "tests/support/ChunkSections.h"
#include "tests/support/EngineTest.h"
#include "tests/support/TempFolder.h"

#include <bit>

namespace {
class QXFrameManagers : public EngineTest
{};

TEST_F(QXFrameManagers, MeasureFramesWithinLimits)
{
    QXTimeManager& time = *context->GetTimeManager();
    // Time doesn't run before OnResume: the call fails and no frame is counted.
    EXPECT_EQ(time.BeginFrame(), -54);
    EXPECT_EQ(time.GetFrameCount(), 0);
    time.OnResume();
    struct Case
    {
        float minimum;
        float maximum;
        float factor;
        float expected;
    };
    constexpr float Long = 1e6f; // no frame of the test takes as long
    float sum = 0.0f;
    // The first frame is raised to the minimum. In the second the maximum wins over a larger
    // minimum, and the third shows that the factor comes after the limits: 200 * 0.5 = 100.
    for (const Case& c :
         {Case{Long, 2 * Long, 1, Long}, Case{Long, 200, 1, 200}, Case{Long, 200, 0.5f, 100}}) {
        time.SetMinimumDeltaTime(c.minimum);
        time.SetMaximumDeltaTime(c.maximum);
        time.SetTimeFactor(c.factor);
        EXPECT_EQ(time.BeginFrame(), 0);
        EXPECT_EQ(time.GetDeltaTime(), c.expected);
        sum += c.expected;
    }
    EXPECT_EQ(time.GetAccumulatedTime(), sum);
    // Values that aren't positive are ignored here, and the old ones stay.
    time.SetMaximumDeltaTime(-1);
    time.SetFrameRateLimit(0);
    EXPECT_EQ(time.GetMaximumDeltaTime(), 200);
    EXPECT_EQ(time.GetFrameRateLimit(), 60);

    const TempFolder folder;
    const auto file = context->CreateSceneFile();
    file->BeginSave(folder.File("a.zkc").c_str(), ~0u);
    // Without a level in the file there is nothing to save.
    EXPECT_EQ(time.SaveData(file.get()), nullptr);
    file->AddObject(Create(QXClassIds::Level), ~0u);
    const std::unique_ptr<QXChunk> data = time.SaveData(file.get());
    const auto word = [](float value) { return std::bit_cast<std::uint32_t>(value); };
    EXPECT_EQ(SectionOf(*data, 0x80),
              (std::vector<std::uint32_t>{word(60), word(60), word(5), word(0.5f), 17, word(Long)}));
    // Other values first, so that the checks below can only pass through loading. The maximum of
    // 200 is stored as 5, which is 1000 / 200.
    time.SetMaximumDeltaTime(3);
    time.SetTimeFactor(1);
    EXPECT_EQ(time.LoadSavedData(data.get(), nullptr), 0);
    EXPECT_EQ(time.GetMaximumDeltaTime(), 200);
    EXPECT_EQ(time.GetTimeFactor(), 0.5f);
}

TEST_F(QXFrameManagers, CountActiveObjectsAndSortThem)
{
    QXBehaviorManager& manager = *context->GetBehaviorManager();
    EXPECT_EQ(manager.AddActiveObject(nullptr), -34);
    QXBeObject* objects[4];
    for (int i = 0; i < 4; ++i) {
        objects[i] = Create<QXBeObject>(QXClassIds::BeObject);
        objects[i]->SetPriority(i % 2 == 0 ? 5 : 10);
        // Goes into the list directly and so leaves the active counts alone.
        manager.GetProcessedObjects().PushBack(objects[i]);
    }
    manager.AddActiveObject(objects[0]);
    manager.AddActiveObject(objects[0]);
    manager.RemoveActiveObject(objects[0]);
    manager.RemoveActiveObject(objects[1]);
    EXPECT_EQ(manager.GetActiveCount(objects[0]->GetId()), 1);
    // The count may fall below zero when an object is removed that was never added.
    EXPECT_EQ(manager.GetActiveCount(objects[1]->GetId()), -1);

    manager.SortByPriority();
    // Taken now, since the object can't be asked once it is destroyed.
    const QXObjectId id = objects[1]->GetId();
    context->DestroyObject(objects[1]);
    EXPECT_EQ(manager.GetActiveCount(id), 0);
    const JxArray<QXBeObject*>& sorted = manager.GetProcessedObjects();
    // Higher priorities come first and equal ones keep their order: 1, 3, 0, 2, and then 1 is
    // gone.
    EXPECT_EQ(std::vector<QXBeObject*>(sorted.begin(), sorted.end()),
              (std::vector<QXBeObject*>{objects[3], objects[0], objects[2]}));
}
} // namespace

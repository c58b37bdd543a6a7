/*
 * Tests how a context passes an event to its managers, using clear-all as the example. Each
 * Recorder registers itself when it is made and writes its key to a list shared by the test, so
 * the list shows who was called and in which order. An action can be hung on a recorder to throw
 * or to change the managers in the middle of the event. The last test is about two managers with
 * the same GUID.
 */
#include "Sources/managers/QXBaseManager.h"
#include "Sources/managers/QXObjectManager.h"
#include "tests/support/EngineTest.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <random>
#include <string>
#include <vector>

namespace {
class Recorder final : public QXBaseManager
{
public:
    Recorder(QXEngineContext* context, std::uint32_t key, int priority, std::vector<int>& calls)
        : QXBaseManager(context, QXGuid(key, 1), ("Recorder " + std::to_string(key)).c_str()), key(key),
          priority(priority), calls(calls)
    {
        // Registering calls QXInit at once, so this has to stay in the body, where the counters
        // are already set.
        result = context->RegisterManager(this);
    }

    QXResult PreClearAll() override
    {
        // The key is noted before the action runs, so a recorder that throws is still listed.
        calls.push_back(static_cast<int>(key));
        if (action)
            action();
        return 0;
    }
    QXResult QXInit() override
    {
        ++inits;
        return 0;
    }
    QXResult QXEnd() override
    {
        ++ends;
        return 0;
    }
    int EventPriority(std::uint32_t event) const override
    {
        return event == QXManagerEvent::PreClearAll ? priority : 0;
    }
    std::uint32_t EventMask() const override { return QXManagerEvent::PreClearAll | QXManagerEvent::QXInit; }

    std::uint32_t key;
    int priority;
    std::vector<int>& calls;
    std::function<void()> action;
    int inits = 0;
    int ends = 0;
    QXResult result = -1;
};

class QXEvents : public EngineTest
{
protected:
    std::vector<int> calls;
};

TEST_F(QXEvents, ReachManagersByPriorityThenByRegistration)
{
    // The fixed seed gives the same priorities in each run. Twelve managers share three values, so
    // ties are certain.
    std::mt19937 random(3);
    std::vector<std::unique_ptr<Recorder>> managers;
    std::vector<std::pair<int, int>> expected;
    for (int i = 0; i < 12; ++i) {
        const int priority = static_cast<int>(random() % 3) * 10;
        managers.push_back(std::make_unique<Recorder>(context, i, priority, calls));
        expected.push_back({-priority, i});
        EXPECT_EQ(managers.back()->inits, 1);
    }
    // Negated priorities put the highest first, and the stable sort keeps equal ones in the order
    // of registration.
    std::stable_sort(expected.begin(), expected.end(), [](auto a, auto b) { return a.first < b.first; });
    context->DispatchPreClearAll();
    ASSERT_EQ(calls.size(), expected.size());
    for (std::size_t i = 0; i < calls.size(); ++i)
        EXPECT_EQ(calls[i], expected[i].second);
}

TEST_F(QXEvents, AFailingManagerIsReportedAndTheNextIsCalled)
{
    Recorder first(context, 1, 20, calls);
    Recorder second(context, 2, 10, calls);
    first.action = [] { throw 1; };
    context->DispatchPreClearAll();
    EXPECT_EQ(calls, (std::vector<int>{1, 2}));
    EXPECT_NE(console.find("[Recorder 1] Error : PreClearAll"), std::string::npos);
}

TEST_F(QXEvents, HandlersMayAddAndRemoveManagers)
{
    Recorder first(context, 1, 20, calls);
    auto second = std::make_unique<Recorder>(context, 2, 10, calls);
    std::unique_ptr<Recorder> third;
    first.action = [&] {
        second.reset();
        third = std::make_unique<Recorder>(context, 3, 0, calls);
    };
    context->DispatchPreClearAll();
    // The second is gone before its turn, and the third, added during the event, isn't called for
    // it.
    EXPECT_EQ(calls, std::vector<int>{1});
    EXPECT_EQ(third->inits, 1);
}

TEST_F(QXEvents, OneManagerHoldsAGuidAndTheOthersWait)
{
    Recorder first(context, 1, 0, calls);
    Recorder second(context, 1, 0, calls);
    // The later one is refused the GUID but can still be activated.
    EXPECT_EQ(second.result, -17);
    EXPECT_EQ(context->GetManagerByGuid(QXGuid(1, 1)), &first);
    context->ActivateManager(&second, true);
    EXPECT_EQ(context->GetManagerByGuid(QXGuid(1, 1)), &second);
    EXPECT_EQ(first.ends, 1);
    EXPECT_EQ(second.inits, 1);
    // A clear-all gives waiting managers their GUID back.
    context->ClearAll();
    EXPECT_EQ(context->GetManagerByGuid(QXGuid(1, 1)), &first);
}
} // namespace

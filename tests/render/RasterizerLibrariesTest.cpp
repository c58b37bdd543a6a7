/*
 * Checks which rasterizer libraries a new context starts, how it orders their drivers and that it
 * closes what it started. Offer swaps the engine's library list for fake ones, whose start and
 * close functions keep a shared list of running rasterizers. StartContext then creates a context
 * and joins its drivers' letters into a string. Offer has to come first, because the start
 * functions look up their library by index in the data it stores.
 */
#include "render/QXRenderEngine.h"
#include "render/rasterizer/QXRasterizer.h"
#include "tests/support/RenderEngineTest.h"

#include <stdexcept>
#include <string>
#include <vector>

namespace {

enum class StartResult
{
    Runs,
    Fails,
    Throws,
};

/// A rasterizer library: its drivers are letters, capital for hardware.
struct Library
{
    const char* name;
    const char* drivers;
    StartResult result = StartResult::Runs;
};

std::vector<Library> libraries;
std::vector<std::pair<int, QXRasterizer*>> running; ///< library and rasterizer

class LetterRasterizer final : public QXRasterizer
{
public:
    explicit LetterRasterizer(const char* letters)
    {
        for (; *letters != 0; ++letters)
            AddDriver(std::make_unique<LetterDriver>(this, *letters));
    }

private:
    class LetterDriver final : public QXRasterizerDriver
    {
    public:
        LetterDriver(QXRasterizer* rasterizer, char letter) : QXRasterizerDriver(rasterizer)
        {
            QXRenderDriverInfo description;
            description.description.AppendChar(letter);
            // In ASCII the capitals lie below 'a', so 'B' (66) is hardware and 'b' (98) isn't.
            description.hardware = letter < 'a';
            SetDescription(description);
        }
    };
};

// The index is fixed at compile time, so it still finds the right library after the engine's list
// has shrunk. The result is read at the call, which lets a test change it between two contexts.
template <int Index>
QXRasterizer* Start(void*, JxLock*)
{
    if (libraries[Index].result == StartResult::Throws)
        throw std::runtime_error("no device");
    if (libraries[Index].result == StartResult::Fails)
        return nullptr;
    running.emplace_back(Index, new LetterRasterizer(libraries[Index].drivers));
    return running.back().second;
}

template <int Index>
void Close(QXRasterizer* rasterizer)
{
    // Looking for the pair also catches a rasterizer that is closed through another library's
    // function.
    const std::pair<int, QXRasterizer*> closed{Index, rasterizer};
    EXPECT_EQ(std::erase(running, closed), 1u) << "library " << Index << " closes what it didn't start";
    delete rasterizer;
}

class RasterizerLibraries : public RenderEngineTest
{
protected:
    // The list is copied before the context is deleted, and the exchange leaves null instead of a
    // dangling pointer.
    RasterizerLibraries() : usual(QXGetRasterizerList()) { QXDeleteContext(std::exchange(context, nullptr)); }
    ~RasterizerLibraries() override
    {
        QXGetRasterizerList() = usual;
        EXPECT_TRUE(running.empty());
    }

    static void Offer(const std::vector<Library>& offered)
    {
        libraries = offered;
        JxArray<QXRasterizerInfo>& infos = QXGetRasterizerList();
        infos.Clear();
        infos.PushBack({"", "", 0, Start<0>, Close<0>, nullptr});
        infos.PushBack({"", "", 0, Start<1>, Close<1>, nullptr});
        infos.PushBack({"", "", 0, Start<2>, Close<2>, nullptr});
        // Cuts the three prepared entries down to those offered, so a test may offer at most
        // three.
        infos.Resize(static_cast<int>(offered.size()));
        for (int i = 0; i < infos.Count(); ++i)
            infos[i].libraryName = offered[i].name;
    }

    /// Drivers in the order of the new context's manager.
    static std::string StartContext(QXEngineContext*& started)
    {
        QXNewContext(started, nullptr, nullptr);
        const auto& manager = *static_cast<RQXRenderManager*>(started->GetRenderManager());
        std::string drivers;
        for (int i = 0; i < manager.DriverCount(); ++i)
            drivers += manager.DriverInfo(i)->description.CStr();
        EXPECT_EQ(manager.DriverInfo(manager.DriverCount()), nullptr);
        return drivers;
    }

private:
    const JxArray<QXRasterizerInfo> usual;
};

} // namespace

TEST_F(RasterizerLibraries, HardwareDriversComeFirstAndOneExclusiveLibraryRuns)
{
    struct Case
    {
        std::vector<Library> offered;
        const char* drivers;
        int left; ///< libraries that the next context will start
    };
    // In the first case the hardware drivers B and C come in library order, then a and d. In the
    // second MyQXdx7 runs, so qxdx9 is left out. In the third qxdx7 has no drivers, so qxdx9 still
    // runs. In the last the failing and the throwing library leave the list.
    const Case cases[] = {
        {{{"soft", "aB"}, {"fast", "Cd"}}, "BCad", 2},
        {{{"MyQXdx7", "a"}, {"qxdx9", "B"}, {"soft", "c"}}, "ac", 2},
        {{{"qxdx7", ""}, {"qxdx9", "B"}}, "B", 2},
        {{{"qxdx7", "A", StartResult::Fails}, {"qxdx9", "B"}, {"x", "C", StartResult::Throws}}, "B", 1},
    };
    for (const Case& expected : cases) {
        Offer(expected.offered);
        QXEngineContext* started;
        EXPECT_EQ(StartContext(started), expected.drivers);
        EXPECT_EQ(QXGetRasterizerList().Count(), expected.left) << expected.drivers;
        QXDeleteContext(started);
    }
}

TEST_F(RasterizerLibraries, EachContextClosesWhatItStarted)
{
    for (const bool firstEndsFirst : {true, false}) {
        Offer({{"one", "a"}, {"two", "b"}});
        QXEngineContext* contexts[2];
        EXPECT_EQ(StartContext(contexts[0]), "ab");
        // The second context can't start library 0, while the first still has a rasterizer of it
        // to close, whichever ends first.
        libraries[0].result = StartResult::Fails;
        EXPECT_EQ(StartContext(contexts[1]), "b");
        QXDeleteContext(contexts[firstEndsFirst ? 0 : 1]);
        QXDeleteContext(contexts[firstEndsFirst ? 1 : 0]);
        EXPECT_TRUE(running.empty());
    }
}

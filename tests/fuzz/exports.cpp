#include "tests/maxplugin/ExportComparison.h"

#include <chrono>
#include <cstdio>
#include <cstdlib>

namespace {
/// The comparison outside of a test program.
class Comparison : public ExportComparison
{
    void TestBody() override {}
};

/// Leaves out one kind after the other and keeps to what the difference needs.
std::string FindCause(Comparison& comparison, std::uint32_t seed, SceneKinds& kinds)
{
    std::string difference = comparison.Compare(seed, kinds);
    for (const std::string& kind : std::set<std::string>(kinds.met)) {
        if (kinds.leftOut.contains(kind))
            continue;
        kinds.leftOut.insert(kind);
        if (const std::string other = comparison.Compare(seed, kinds); !other.empty())
            difference = other;
        else
            kinds.leftOut.erase(kind);
    }
    kinds.met.clear();
    return comparison.Compare(seed, kinds);
}
} // namespace

/// Arguments: how many seconds to run (60), the first seed (1), and kinds that are switched on although they
/// aren't right yet ("all" for all of them).
int main(int argumentCount, char** arguments)
{
    using Clock = std::chrono::steady_clock;
    const int seconds = argumentCount > 1 ? std::atoi(arguments[1]) : 60;
    const auto firstSeed = static_cast<std::uint32_t>(argumentCount > 2 ? std::atoi(arguments[2]) : 1);
    SceneKinds chosen;
    for (int i = 3; i < argumentCount; ++i) {
        if (std::string(arguments[i]) == "all")
            chosen.leftOut.clear();
        chosen.leftOut.erase(arguments[i]);
    }

    Comparison comparison;
    int failures = 0;
    std::uint32_t seed = firstSeed;
    for (const Clock::time_point end = Clock::now() + std::chrono::seconds(seconds); Clock::now() < end;
         ++seed) {
        SceneKinds kinds = chosen;
        if (comparison.Compare(seed, kinds).empty())
            continue;
        ++failures;
        const std::string difference = FindCause(comparison, seed, kinds);
        std::printf("seed %u:\n%s", seed, difference.c_str());
        for (const std::string& kind : kinds.met)
            if (!kinds.leftOut.contains(kind))
                std::printf("  with %s\n", kind.c_str());
        std::fflush(stdout);
    }
    std::printf("%d of %u scenes differ\n", failures, seed - firstSeed);
    return failures > 0 ? 1 : 0;
}

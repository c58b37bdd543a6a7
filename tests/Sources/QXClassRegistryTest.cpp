/*
 * Checks the engine's class records against a second reckoning. The two maps state by hand who
 * derives from whom and who asked about which deletions, and Derives and Hears answer from them by
 * walking up the parents. With the engine started, the first test compares both answers for each
 * pair of classes in Parents; the second adds a class after startup and builds the hierarchy
 * again. A change to the parents or wishes of a listed class has to be made in the maps, too.
 */
#include "Sources/objects/QXClassRegistry.h"
#include "Sources/QXEngine.h"

#include <gtest/gtest.h>

#include <map>
#include <set>

namespace {
using Ids = QXClassIds;

const std::map<QXClassId, QXClassId> Parents = {
    {Ids::Object, 0},
    {Ids::ParameterIn, Ids::Object},
    {Ids::Parameter, Ids::Object},
    {Ids::ParameterOut, Ids::Parameter},
    {Ids::ParameterLocal, Ids::Parameter},
    {Ids::ParameterVariable, Ids::ParameterLocal},
    {Ids::ParameterOperation, Ids::Object},
    {Ids::BehaviorLink, Ids::Object},
    {Ids::BehaviorIO, Ids::Object},
    {Ids::SceneObject, Ids::Object},
    {Ids::SynchroObject, Ids::Object},
    {Ids::StateObject, Ids::Object},
    {Ids::CriticalSectionObject, Ids::Object},
    {Ids::InterfaceObjectManager, Ids::Object},
    {Ids::BeObject, Ids::SceneObject},
    {Ids::Behavior, Ids::SceneObject},
    {Ids::Scene, Ids::BeObject},
    {Ids::Level, Ids::BeObject},
    {Ids::Group, Ids::BeObject},
    {Ids::Sound, Ids::BeObject},
    {Ids::DataArray, Ids::BeObject},
    {Ids::WaveSound, Ids::Sound},
    {Ids::MidiSound, Ids::Sound},
};

// Only what a class asks for itself stands here; Hears adds the wishes of its parents.
// ParameterLocal has no entry, yet through Parameter it hears of each Object.
const std::map<QXClassId, std::set<QXClassId>> ToldOf = {
    {Ids::ParameterIn, {Ids::ParameterIn, Ids::Parameter}},
    {Ids::Parameter, {Ids::Object}},
    {Ids::Behavior,
     {Ids::ParameterIn, Ids::Parameter, Ids::ParameterOperation, Ids::BehaviorLink, Ids::BehaviorIO,
      Ids::Behavior}},
    {Ids::SynchroObject, {Ids::BeObject}},
    {Ids::CriticalSectionObject, {Ids::BeObject}},
    {Ids::Scene, {Ids::SceneObject}},
    {Ids::Level, {Ids::Scene, Ids::Place, Ids::RenderContext}},
    {Ids::Group, {Ids::BeObject}},
    {Ids::DataArray, {Ids::Object}},
    {Ids::WaveSound, {Ids::BeObject}},
};

bool Derives(QXClassId derived, QXClassId base)
{
    // A class counts as derived from itself. An id that has no entry in Parents leads to 0 and
    // ends the walk.
    for (; derived != 0; derived = Parents.count(derived) ? Parents.at(derived) : 0) {
        if (derived == base)
            return true;
    }
    return false;
}

/// A class hears what it asked for and what the classes above it did.
bool Hears(QXClassId listener, QXClassId deleted)
{
    for (; listener != 0; listener = Parents.count(listener) ? Parents.at(listener) : 0) {
        if (ToldOf.count(listener) == 0)
            continue;
        // Classes below the asked one count as well: WaveSound asks for BeObject and so hears of a
        // deleted Scene.
        for (const QXClassId asked : ToldOf.at(listener)) {
            if (Derives(deleted, asked))
                return true;
        }
    }
    return false;
}

class QXClassRegistryTest : public testing::Test
{
protected:
    void SetUp() override { QXStartEngine(nullptr); }
    void TearDown() override { QXStopEngine(); }
};

TEST_F(QXClassRegistryTest, KnowsWhoDerivesFromWhomAndWhoHearsOfDeletions)
{
    for (const auto& [id, parent] : Parents) {
        for (const auto& [other, otherParent] : Parents) {
            EXPECT_EQ(QXClassDerivesFrom(id, other), Derives(id, other)) << id << " from " << other;
            EXPECT_EQ(QXGetClassRecord(id).notifications.TestBit(other), Hears(id, other))
                << id << " of " << other;
        }
    }
    // Place is no key of Parents, so the loops above never ask about it.
    EXPECT_TRUE(QXGetClassRecord(Ids::Level).notifications.TestBit(Ids::Place));
    EXPECT_FALSE(QXClassDerivesFrom(1000, Ids::Object));
}

TEST_F(QXClassRegistryTest, KeepsClassesThatCameLaterThroughAnotherBuild)
{
    const QXClassId id = QXAllocateClassId();
    QXRegisterClass("Later", id, Ids::BeObject, {});
    QXBuildClassHierarchy();
    // A repeated build must keep what the first one found.
    QXBuildClassHierarchy();
    EXPECT_TRUE(QXClassDerivesFrom(id, Ids::SceneObject));
    // Scene asked for SceneObject, which the new class reaches through BeObject.
    EXPECT_TRUE(QXGetClassRecord(Ids::Scene).notifications.TestBit(id));
    EXPECT_GT(QXGetClassIdCount(), id);
}
} // namespace

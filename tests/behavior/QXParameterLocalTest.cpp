/*
 * Moves one local parameter between two behaviours and checks that its value is the object which
 * owns the behaviour it is in. Nothing is stored for this: value and class follow each move, and
 * writing is refused.
 */
#include "Sources/objects/QXBeObject.h"
#include "behavior/QXBehavior.h"
#include "tests/behavior/ParameterTest.h"

namespace {
class QXParameterLocalTest : public ParameterTest
{};
} // namespace

TEST_F(QXParameterLocalTest, MyselfParametersStandForTheOwnersObject)
{
    auto* object = Create<QXBeObject>(QXClassIds::BeObject, "Lamp");
    auto* group = Create<QXBeObject>(QXClassIds::Group, "Lamps");
    QXBehavior* ofObject = Create<QXBehavior>(QXClassIds::Behavior);
    QXBehavior* ofGroup = Create<QXBehavior>(QXClassIds::Behavior);
    ofObject->SetOwner(object);
    ofGroup->SetOwner(group);

    auto* myself = Create<QXParameterLocal>(QXClassIds::ParameterLocal);
    myself->SetMyselfParameter(true);
    // Outside a behaviour there is no owner to stand for.
    EXPECT_EQ(myself->ReadObjectValue(), nullptr);
    ofGroup->AppendLocalParameter(myself);
    EXPECT_EQ(myself->ReadObjectValue(), group);
    EXPECT_EQ(myself->GetTypeClassId(), QXClassIds::Group);
    // Appended without being removed from ofGroup first; the latest behaviour decides.
    ofObject->AppendLocalParameter(myself);
    EXPECT_EQ(myself->ReadObjectValue(), object);
    EXPECT_EQ(myself->GetTypeClassId(), QXClassIds::BeObject);

    const QXObjectId id = group->GetId();
    // The id is valid, but the value comes from the owner, so neither way of writing may change
    // it.
    EXPECT_EQ(myself->StoreValue(&id), -1);
    EXPECT_EQ(myself->WriteValueAddress(), nullptr);
    EXPECT_EQ(myself->ReadObjectValue(), object);
}

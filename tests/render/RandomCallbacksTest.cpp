/*
 * Runs random operations on an engine world from inside the engine's own callbacks, then checks
 * that a fixed small world still looks and saves exactly as before. Manager events and the draw,
 * frame, attribute, interface and script callbacks all lead to RandomCallbacks::Act, which now and
 * then calls DoAnything, whose operations set off more callbacks. One generator, seeded anew in
 * each round, makes the choices, while depth and actionsLeft bound the recursion.
 * DescribePlainWorld needs actionsLeft at 0, so that the callbacks still registered do nothing.
 */
#include "Sources/QXScopedValue.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXAttributeManager.h"
#include "Sources/managers/QXBaseManager.h"
#include "Sources/managers/QXObjectManager.h"
#include "behavior/QXBehavior.h"
#include "behavior/QXBehaviorContext.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "behavior/scenes/QXGroup.h"
#include "behavior/scenes/QXLevel.h"
#include "behavior/scenes/QXScene.h"
#include "entities/RQXCamera.h"
#include "entities/grids/RQXPlace.h"
#include "entities/sprites/RQX2dEntity.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/RQXTexture.h"
#include "geometry/mesh/QXMesh.h"
#include "platform/system/SystemWindow.h"
#include "render/RQXRenderContext.h"
#include "render/rasterizer/QXRenderStates.h"
#include "tests/support/RenderEngineTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <functional>
#include <random>
#include <sstream>

namespace {
constexpr QXGuid MeddlerGuid = {0x7E57, 1};

/// Calls back at every event of the engine.
class Meddler final : public QXBaseManager
{
public:
    // The callback is stored before the body registers the manager, so an event during the
    // registration already finds something to call.
    Meddler(QXEngineContext* context, std::function<void()> act)
        : QXBaseManager(context, MeddlerGuid, "Meddler"), act(std::move(act))
    {
        context->RegisterManager(this);
    }
    // All bits are set, so the mask holds back none of the events handled below.
    std::uint32_t EventMask() const override { return ~0u; }

    QXResult PreClearAll() override { return Act(); }
    QXResult PostClearAll() override { return Act(); }
    QXResult ObjectsAddedToScene(QXScene*, const QXObjectId*, int) override { return Act(); }
    QXResult ObjectsRemovedFromScene(QXScene*, const QXObjectId*, int) override { return Act(); }
    QXResult ObjectsToBeDeleted(const QXObjectId*, int) override { return Act(); }
    QXResult ObjectsDeleted(const QXObjectId*, int) override { return Act(); }
    QXResult PreSave() override { return Act(); }
    QXResult PostSave() override { return Act(); }
    std::unique_ptr<QXChunk> SaveData(QXSceneFile*) override
    {
        Act();
        return nullptr;
    }
    QXResult PreCopy(QXDependencyContext&) override { return Act(); }
    QXResult PostCopy(QXDependencyContext&) override { return Act(); }
    QXResult PreRender(QXRenderContext*) override { return Act(); }
    QXResult PostRender(QXRenderContext*) override { return Act(); }
    QXResult PreSpriteRender(QXRenderContext*) override { return Act(); }
    QXResult PostSpriteRender(QXRenderContext*) override { return Act(); }
    QXResult PreBackToFront(QXRenderContext*) override { return Act(); }
    QXResult PostBackToFront(QXRenderContext*) override { return Act(); }

private:
    // Answers the engine with 0, the value that the test takes for success elsewhere. An exception
    // from the callback is not caught here and goes on into the code that sent the event.
    QXResult Act()
    {
        act();
        return 0;
    }
    std::function<void()> act;
};

/// A world whose callbacks do anything at any time. The sanitizer finds who uses what is gone.
class RandomCallbacks : public RenderEngineTest
{
protected:
    RandomCallbacks() : view(static_cast<RQXRenderContext*>(manager->MakeRenderContext(&window, 0)))
    {
        // Has to come before the registrations below, as the static callbacks reach the fixture
        // through it.
        test = this;
        // Registered once for the whole test, unlike the type "Cleared", which Populate registers
        // again each time.
        kept = RegisterAttribute("Kept", QXAttributeFlags::Permanent);
        context->SetInterfaceMode(0, OnInterface, 0);
        meddler = std::make_unique<Meddler>(context, [this] { Act(); });
    }
    ~RandomCallbacks() override
    {
        // Members are destroyed after this body, so callbacks during the clearing still find the
        // meddler and the window.
        context->ClearAll();
        context->SetInterfaceMode(0, nullptr, 0);
    }

    // From 0 to limit - 1. The limit has to be positive, as a remainder by 0 is undefined.
    int Below(int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); }

    /// Null when there is none. The engine's own objects stay.
    template <class T = QXObject>
    T* Any(QXClassId id)
    {
        // Half of the time the choice falls on the object that the running callback is about, if
        // its class fits, so things happen to an object in the middle of an operation on it.
        // Without a subject no random number is taken here.
        if (subject != nullptr && subject->GetId() != 0 && Below(2) == 0 && QXObjectDerivesFrom(subject, id))
            return static_cast<T*>(subject);
        // There is a single try, so null also comes back when it hits an object of the engine,
        // even if others of the class exist. The empty list is tested first because Below(0) would
        // divide by zero.
        const JxArray<QXObject*>& objects = context->ListObjectsOfClass(id, true);
        QXObject* const object = objects.IsEmpty() ? nullptr : objects[Below(objects.Count())];
        const bool isOurs = object != nullptr && !object->HasObjectFlags(QXObjectFlags::SurvivesClearAll);
        return isOurs ? static_cast<T*>(object) : nullptr;
    }

    static void OnDraw(QXRenderContext*, RQXRenderObject*, std::intptr_t) { test->Act(); }
    static void OnFrame(QXRenderContext*, std::intptr_t) { test->Act(); }
    static void OnAttribute(int, int, QXBeObject* object, void*)
    {
        // Callbacks nest, and each sets a subject of its own. The scope puts the outer one back,
        // after an exception too.
        const QXScopedValue<QXObject*> scope(test->subject, object);
        test->Act();
    }
    static int OnInterface(const QXInterfaceMessage&, std::intptr_t)
    {
        test->Act();
        return 0;
    }
    static int OnMessage(QXBehaviorContext& record)
    {
        // Lets Any pick the very object whose script is running.
        const QXScopedValue<QXObject*> scope(test->subject, record.behavior->FindOwnerObject());
        test->Act();
        return 0;
    }

    int RegisterAttribute(const char* name, std::uint32_t flags);
    QXMesh* MakeMesh(QXMaterial* material);
    RQX3dEntity* MakeEntity(QXMesh* mesh, int index);
    void Populate();
    void Act();
    void DoAnything();
    void ChangeAttributes(QXBeObject& object);
    void Save();
    std::string DescribePlainWorld();

    // The callbacks are plain functions without a fixture of their own, so they find it here.
    static inline RandomCallbacks* test = nullptr;
    // Declared before the view, whose initializer passes the address of the window on.
    SystemWindow window{nullptr, 0, 0, 200, 100, nullptr};
    RQXRenderContext* view;
    std::mt19937 random{1};
    QXObject* subject = nullptr; ///< that a callback runs for
    int kept;                    ///< type of an attribute
    // How many calls of Act are under way, one inside the other.
    int depth = 0;
    // How many more actions callbacks may take. At 0 they do nothing and take no random number.
    int actionsLeft = 0;
    std::unique_ptr<Meddler> meddler;
};

int RandomCallbacks::RegisterAttribute(const char* name, std::uint32_t flags)
{
    QXAttributeManager& attributes = *context->GetAttributeManager();
    const int type =
        attributes.RegisterAttributeType(name, QXParameterTypes::Integer, QXClassIds::BeObject, flags);
    attributes.SetAttributeCallback(type, OnAttribute, nullptr);
    return type;
}

QXMesh* RandomCallbacks::MakeMesh(QXMaterial* material)
{
    auto* const mesh = Create<QXMesh>(QXClassIds::Mesh);
    mesh->SetVertexCount(3);
    mesh->SetVertexPosition(1, {0.0f, 1.0f, 0.0f});
    mesh->SetVertexPosition(2, {1.0f, 0.0f, 0.0f});
    mesh->SetFaceCount(1);
    mesh->SetFaceVertexIndices(0, 0, 1, 2);
    mesh->SetFaceMaterial(0, material);
    mesh->SetLineCount(1);
    mesh->SetLine(0, 0, 1);
    return mesh;
}

// The mesh may be null. The index spreads the entities: 7 gives x = 7 % 5 - 2 = 0 and z = 10 + 7 =
// 17.
RQX3dEntity* RandomCallbacks::MakeEntity(QXMesh* mesh, int index)
{
    RQX3dEntity* const entity = CreateEntity();
    entity->SelectMesh(mesh);
    entity->SetLocation({static_cast<float>(index % 5 - 2), 0.0f, 10.0f + static_cast<float>(index)});
    view->AttachObject(entity);
    return entity;
}

void RandomCallbacks::Populate()
{
    // Callbacks must not meddle with a half-built world, and the random numbers they took would
    // change what a given seed builds. The former budget comes back at the end.
    const QXScopedValue<int> quiet(actionsLeft, 0);
    const int cleared = RegisterAttribute("Cleared", 0);
    auto* const level = Create<QXLevel>(QXClassIds::Level);
    context->SetCurrentLevel(level);
    auto* const camera = Create<RQXCamera>(QXClassIds::Camera);
    view->AttachObject(camera);
    view->AttachViewpointToCamera(camera);
    for (int i = 0; i < 12; ++i) {
        auto* const material = Create<QXMaterial>(QXClassIds::Material);
        // Materials 0, 4 and 8 are blended, so a frame holds both opaque and blended things.
        material->SetAlphaBlend(i % 4 == 0);
        RQX3dEntity* const entity = MakeEntity(MakeMesh(material), i);
        // Entities 4 and 9 get a parent from those that exist by now, which may be the entity
        // itself.
        if (i % 5 == 4)
            entity->AttachToParent(Any<RQX3dEntity>(QXClassIds::Entity3d));
        level->AddObject(entity);
        entity->SetAttribute(i % 2 == 0 ? kept : cleared);
    }
    auto* const place = Create<RQXPlace>(QXClassIds::Place);
    place->SetPortalRectangle({0.0f, 0.0f, 0.5f, 0.5f});
    MakeEntity(Any<QXMesh>(QXClassIds::Mesh), 0)->AttachToParent(place);
    for (int i = 0; i < 3; ++i) {
        auto* const entity = Create<RQX2dEntity>(QXClassIds::Entity2d);
        entity->SetScreenRect({0.0f, 0.0f, 10.0f, 10.0f});
        entity->SetMaterial2D(Create<QXMaterial>(QXClassIds::Material));
        level->AddObject(entity);
        view->AttachObject(entity);
    }
}

void RandomCallbacks::Act()
{
    constexpr int MaxDepth = 4;
    // The order of the tests matters: at the depth limit or with no actions left, Below is not
    // called, so silent callbacks leave the random sequence alone. Otherwise one call in four goes
    // on.
    if (depth >= MaxDepth || actionsLeft <= 0 || Below(4) != 0)
        return;
    // Paid in advance, so that callbacks of this action already see the smaller budget.
    --actionsLeft;
    // Counts down in a destructor because DoAnything may throw. The pre-increment yields the
    // counter itself, so the member refers to the depth of the fixture.
    struct Nesting
    {
        explicit Nesting(int& depth) : depth(++depth) {}
        ~Nesting() { --depth; }
        int& depth;
    } const nesting(depth);
    DoAnything();
}

void RandomCallbacks::DoAnything()
{
    // All four are picked ahead of the choice, whether the case uses them or not, and each may be
    // null. They may dangle once a case has destroyed something or cleared the world, so such a
    // case leaves the switch without touching them again.
    QXObject* const object = Any(QXClassIds::Object);
    auto* const entity = Any<RQX3dEntity>(QXClassIds::Entity3d);
    auto* const mesh = Any<QXMesh>(QXClassIds::Mesh);
    auto* const scene = Any<QXScene>(QXClassIds::Scene);
    // Cases with several labels are likelier: destroying comes up three times in 26, making an
    // entity twice.
    switch (Below(26)) {
    case 0:
    case 1:
        MakeEntity(mesh, Below(20));
        break;
    case 2:
    case 3:
    case 4:
        context->DestroyObject(object, static_cast<std::uint32_t>(Below(2)));
        break;
    case 5:
        context->CopyObject(object, nullptr, QXCreationOptions::ActivateCopies);
        break;
    case 6:
        if (entity != nullptr)
            entity->SetVisibility(static_cast<std::uint32_t>(Below(3)));
        break;
    case 7:
        if (entity != nullptr)
            entity->AttachToParent(Any<RQX3dEntity>(QXClassIds::Entity3d));
        break;
    case 8:
        if (mesh != nullptr)
            mesh->SetLineCount(Below(50));
        break;
    case 9:
        if (mesh != nullptr) {
            // At least one face, as face 0 gets a material next.
            mesh->SetFaceCount(1 + Below(50));
            mesh->SetFaceMaterial(0, Any<QXMaterial>(QXClassIds::Material));
        }
        break;
    case 10:
        view->RenderFrame(0);
        break;
    case 11: {
        // The view draws into a texture and then goes back to its window, possibly in the middle
        // of a frame of its own.
        auto* const texture = Create<RQXTexture>(QXClassIds::Texture);
        texture->Create(32, 32, 32, 0);
        view->RedirectToTexture(texture);
        view->RenderFrame(0);
        view->RedirectToTexture(nullptr);
        break;
    }
    case 12:
        // Inside a callback this passes through the engine code that called it. The test catches
        // the int.
        throw 1;
    case 13:
        view->SwitchDriver(-1);
        view->GetStereo().mode = static_cast<QXStereoMode>(Below(6));
        break;
    case 14:
        if (auto* any = Any<RQXRenderObject>(QXClassIds::RenderObject)) {
            // OnDraw does not read its argument. The numbers 0 to 4 are few, so they repeat, and a
            // later removal with a number from the same range can hit an entry.
            any->AddBeforeDrawCallback(OnDraw, Below(5), false, Below(2) == 0);
            any->AddAfterDrawCallback(OnDraw, Below(5));
        }
        break;
    case 15:
        if (auto* any = Any<RQXRenderObject>(QXClassIds::RenderObject))
            any->RemoveBeforeDrawCallback(OnDraw, Below(5));
        break;
    case 16:
        // The view lives on through all rounds. Callbacks still on it during the plain frame end
        // in Act, where the empty budget stops them.
        view->RegisterPreRenderCallback(OnFrame, Below(3));
        view->RegisterPostRenderCallback(OnFrame, Below(3), false, Below(2) == 0);
        view->RegisterPostSpriteCallback(OnFrame, Below(3));
        break;
    case 17:
        if (scene != nullptr && QXObjectDerivesFrom(object, QXClassIds::SceneObject))
            scene->InsertObject(static_cast<QXSceneObject*>(object), true);
        break;
    case 18:
        if (QXObjectDerivesFrom(object, QXClassIds::BeObject)) {
            auto* const script = Create<QXBehavior>(QXClassIds::Behavior);
            script->GetFunction()->callback = OnMessage;
            script->GetFunction()->callbackMask = ~0u;
            script->SetType(QXBehaviorType::Script);
            script->SetOwner(static_cast<QXBeObject*>(object));
            static_cast<QXBeObject*>(object)->AddScript(script);
        }
        break;
    case 19:
        if (scene != nullptr && object != nullptr)
            Below(2) == 0 ? scene->ActivateObject(object, true) : scene->DeactivateObject(object);
        break;
    case 20:
        // The object may be the group itself or one that is in it already. Without a group, one is
        // made for later actions.
        if (auto* group = Any<QXGroup>(QXClassIds::Group))
            group->AddObject(object);
        else
            Create(QXClassIds::Group);
        break;
    case 21:
        if (QXObjectDerivesFrom(object, QXClassIds::BeObject))
            ChangeAttributes(*static_cast<QXBeObject*>(object));
        break;
    case 22:
        if (auto* material = Any<QXMaterial>(QXClassIds::Material))
            material->SetTexture(0, Any<QXTexture>(QXClassIds::Texture));
        break;
    case 23:
        Save();
        break;
    case 24:
        if (entity != nullptr)
            entity->RebaseOnto(Any<RQX3dEntity>(QXClassIds::Entity3d));
        break;
    default:
        // Just the number 25 gets here, and a third of the time it clears the world, so about one
        // action in 78 does. Callbacks may act during the clearing, but not while Populate builds.
        if (Below(3) == 0) {
            context->ClearAll();
            Populate();
        }
        break;
    }
}

void RandomCallbacks::ChangeAttributes(QXBeObject& object)
{
    // Covers whatever types are registered, not just the two of this test.
    const int type = Below(context->GetAttributeManager()->GetAttributeTypeCount());
    switch (Below(4)) {
    case 0:
        object.RemoveAttribute(type);
        break;
    case 1:
        object.RemoveAllAttributes();
        break;
    default:
        object.SetAttribute(type);
        break;
    }
}

/// Either fails or writes a file that can be loaded.
void RandomCallbacks::Save()
{
    const TempFolder folder;
    const std::string path = folder.File("world.zkc");
    const std::unique_ptr<QXSceneFile> file = context->CreateSceneFile();
    // Callbacks may spoil the world while it is being saved, so an error is an accepted outcome.
    // Just a save that reports 0 has to give a file that loads.
    if (file->BeginSave(path.c_str(), ~0u) != 0)
        return;
    file->AddObject(context->GetCurrentLevel(), ~0u);
    if (file->CompleteSave() != 0)
        return;
    // The file is read into a second context, so its objects do not mix with this world, and
    // callbacks pause meanwhile.
    const QXScopedValue<int> quiet(actionsLeft, 0);
    QXEngineContext* other = nullptr;
    ASSERT_EQ(QXNewContext(other, nullptr, nullptr), 0);
    SceneFileReader(path).LoadInto(*other);
    QXDeleteContext(other);
}

/// What a frame of a small world shows, and the file that it is saved in.
std::string RandomCallbacks::DescribePlainWorld()
{
    // From seed 0 Populate makes the same choices each time. With actions left, callbacks of the
    // clearing or of the frame would take numbers from this sequence and change the result.
    random.seed(0);
    view->GetStereo().mode = QXStereoMode::None;
    context->ClearAll();
    Populate();
    RasterizerRecorder& recorder = RasterizerRecorder::Instance();
    // Drops what earlier frames recorded, so that the counts and draws below belong to one frame.
    recorder.calls.clear();
    recorder.draws.clear();
    EXPECT_EQ(view->RenderFrame(0), 0);
    std::ostringstream text;
    text << "scenes " << recorder.Count("BeginScene") << recorder.Count("EndScene") << " presented "
         << recorder.Count("Present") << '\n';
    for (const RecordedDraw& draw : recorder.draws) {
        for (const JxMat4* matrix : {&draw.world, &draw.view, &draw.projection}) {
            for (int row = 0; row < 4; ++row)
                text << matrix->GetRow(row).x << ' ' << matrix->GetRow(row).y << ' ' << matrix->GetRow(row).z
                     << ' ';
        }
        text << draw.vertices.size() << ' ' << draw.indexes.size();
        for (const std::uint32_t state :
             {QXRenderStateId::FillMode, QXRenderStateId::CullMode, QXRenderStateId::InverseWinding,
              QXRenderStateId::AlphaBlend, QXRenderStateId::DepthWrite, QXRenderStateId::Lighting})
            text << ' ' << draw.State(state);
        text << '\n';
    }
    const TempFolder folder;
    const std::string path = folder.File("world.nmo");
    EXPECT_EQ(SaveObjects(path, {context->GetCurrentLevel()}), 0);
    // The bytes of the file join the same string, so one comparison covers both the frame and the
    // file.
    text << std::ifstream(path, std::ios::binary).rdbuf();
    return text.str();
}

TEST_F(RandomCallbacks, LeaveTheEngineAsItWas)
{
    // Two descriptions in a row have to agree before any meddling, or a later difference would say
    // nothing about the callbacks.
    const std::string plain = DescribePlainWorld();
    EXPECT_EQ(DescribePlainWorld(), plain);
    for (int round = 0; round < 200; ++round) {
        random.seed(static_cast<unsigned>(round));
        // Pays for the nested actions of the round. The twelve direct calls below bypass Act and
        // cost nothing, so a round runs up to 72 actions.
        actionsLeft = 60;
        for (int step = 0; step < 12; ++step) {
            // An exception ends the step, so the frame is skipped if the operation before it
            // threw.
            try {
                DoAnything();
                view->RenderFrame(0);
            } catch (int) {
                // thrown by a callback of an operation that lets it through
            }
        }
        actionsLeft = 0;
        ASSERT_EQ(DescribePlainWorld(), plain) << "round " << round;
    }
}
} // namespace

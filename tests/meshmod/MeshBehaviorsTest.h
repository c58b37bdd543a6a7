/*
 * Plug-in blocks are run here without a playing level: a block is found by name in the declaration
 * table, built from its prototype with inputs, outputs and local parameters, and executed directly
 * through its function. Make builds a block, Run signals one input and executes it, and RunNew
 * does both and compares the first output with the result. Tests share the context, the level and
 * the entity that the constructor makes; the other helpers supply meshes, patches and targets for
 * the blocks to work on.
 */
#pragma once

#include "Sources/plugins/QXDeclarations.h"
#include "behavior/QXBehaviorContext.h"
#include "behavior/QXBehaviorIO.h"
#include "behavior/QXBehaviorPrototype.h"
#include "behavior/QXObjectDeclaration.h"
#include "behavior/parameters/QXParameterLocal.h"
#include "behavior/parameters/QXParameterOut.h"
#include "behavior/scenes/QXLevel.h"
#include "geometry/patch/RQXPatchMesh.h"
#include "meshmod/MeshModifiers.h"
#include "tests/support/ParameterLink.h"
#include "tests/support/RenderEngineTest.h"

/// Building blocks of the plug-in, made from their prototypes and run once.
class MeshBehaviorsTest : public RenderEngineTest
{
protected:
    MeshBehaviorsTest()
    {
        RegisterMeshModifiers();
        MakeContext();
        level = Create<QXLevel>(QXClassIds::Level, "Level");
        entity = Create<RQX3dEntity>(QXClassIds::Object3d, "Entity");
    }

    // Scans the whole declaration table for the name. A misspelt name throws, so a test stops
    // there instead of going on with an empty identifier.
    static QXGuid GuidOf(const std::string& name)
    {
        for (const auto& entry : QXDeclarationTable()) {
            if (entry.value->name == name.c_str())
                return entry.key;
        }
        throw std::logic_error("no such block");
    }

    /// The texts replace the default values of the first inputs; null keeps one.
    QXBehavior* Make(const char* name, const QXBeObject* owner, std::initializer_list<const char*> texts = {})
    {
        auto* block = Create<QXBehavior>(QXClassIds::Behavior, name);
        // Function and version have to be filled in before InitFromPrototypeGuid, as GetPrototype
        // is dereferenced right after it.
        block->GetFunction()->prototype = GuidOf(name);
        block->GetFunction()->blockVersion = QXFindObjectDeclaration(GuidOf(name))->version;
        block->InitFromPrototypeGuid();
        block->SetOwner(owner);
        const QXBehaviorPrototype& prototype = *block->GetPrototype();
        for (int i = 0; i < prototype.GetInputs().Count(); ++i)
            block->AppendInput(Create<QXBehaviorIO>(QXClassIds::BehaviorIO));
        for (int i = 0; i < prototype.GetOutputs().Count(); ++i)
            block->AppendOutput(Create<QXBehaviorIO>(QXClassIds::BehaviorIO));
        std::size_t i = 0;
        for (const QXParamDecl& declared : prototype.GetInParams()) {
            // MakeValue parses the declared default first and the test's text then overwrites it.
            // With {"0", nullptr, "1,2,3"} the second input keeps its default, as do those after
            // the third.
            auto* source = MakeValue<QXParameter>(QXClassIds::Parameter, declared);
            if (i < texts.size() && texts.begin()[i] != nullptr)
                source->ParseValueText(texts.begin()[i]);
            ++i;
            ConnectInput(block->CreateInputParameterByGuid(declared.name, declared.type), declared.type,
                         source);
        }
        for (const QXParamDecl& declared : prototype.GetOutParams())
            block->AppendOutputParameter(MakeValue<QXParameterOut>(QXClassIds::ParameterOut, declared));
        for (const QXParamDecl& declared : prototype.GetLocalParams())
            block->AppendLocalParameter(MakeValue<QXParameterLocal>(QXClassIds::ParameterLocal, declared));
        // Attach comes last, when the owner, the inputs and the local parameters that the callback
        // may look at are in place.
        block->InvokeCallback(QXBehaviorMessage::Attach);
        return block;
    }
    template <class T>
    T* MakeValue(QXClassId classId, const QXParamDecl& declared)
    {
        T* parameter = Create<T>(classId, declared.name);
        // The type has to be set before the text is parsed, because the text is read according to
        // the type.
        parameter->ChangeTypeByGuid(declared.type);
        EXPECT_NE(parameter->GetType(), nullptr) << declared.name;
        if (declared.defaultText != nullptr)
            parameter->ParseValueText(declared.defaultText);
        return parameter;
    }

    /// The block acts on the object that the parameter names, in place of its owner.
    void Aim(QXBehavior* block, QXParameter* target, const char* name)
    {
        // The target parameter stays in the caller's hands: parsing another name into it later
        // redirects the same block to another object.
        const QXGuid type = QXGetClassParameterGuid(QXClassIds::Object3d);
        target->ChangeTypeByGuid(type);
        target->ParseValueText(name);
        auto* input = Create<QXParameterIn>(QXClassIds::ParameterIn);
        ConnectInput(input, type, target);
        block->SetTargetParameter(input);
    }
    // Wraps the block in a script of its owner and returns the script, not the block, so that a
    // caller can go on adding local parameters to it. The owner must be set already, since it is
    // asked for through the block.
    QXBehavior* AddToScript(QXBehavior* block)
    {
        auto* script = Create<QXBehavior>(QXClassIds::Behavior);
        script->UseGraph();
        script->SetType(QXBehaviorType::Script);
        script->SetOwner(block->FindOwnerObject());
        block->FindOwnerObject()->AddScript(script);
        script->GetGraph()->subBehaviors.InsertAt(0, block);
        block->SetParent(script);
        return script;
    }

    int Run(QXBehavior* block, int input = 0)
    {
        // The record is a copy of the context's own, so the scene, render context and time set
        // here last for this one call. The result is the block's return code, 0 for success.
        QXBehaviorContext record = context->GetBehaviorContext();
        record.behavior = block;
        record.currentScene = level->GetLevelScene();
        record.renderContext = renderContext;
        record.elapsedMilliseconds = elapsedMilliseconds;
        block->SignalInput(input, true);
        return block->GetFunction()->execute(record);
    }
    int RunNew(const char* name, const QXBeObject* owner, std::initializer_list<const char*> texts = {})
    {
        QXBehavior* block = Make(name, owner, texts);
        const int result = Run(block);
        // Holds every block run this way to one rule: its first output is active exactly when it
        // returned 0.
        EXPECT_EQ(block->GetOutput(0)->IsActive(), result == 0);
        return result;
    }

    QXMesh* AddMesh(const char* name, std::initializer_list<JxVec3> positions)
    {
        auto* mesh = Create<QXMesh>(QXClassIds::Mesh, name);
        mesh->SetVertexCount(static_cast<int>(positions.size()));
        for (int i = 0; i < mesh->GetVertexCount(); ++i)
            mesh->SetVertexPosition(i, positions.begin()[i]);
        entity->AttachMesh(mesh);
        // The first mesh added becomes the active one; later ones are merely attached and can be
        // named in block inputs.
        if (entity->GetActiveMesh() == nullptr)
            entity->SelectMesh(mesh);
        return mesh;
    }
    /// One with three corners, without an entity.
    RQXPatchMesh* CreatePatch()
    {
        auto* sheet = Create<RQXPatchMesh>(QXClassIds::PatchMesh);
        // Three corners and nine vectors: numbers 0 to 5 lie along the edges, two for each, and 6
        // to 8 are the interiors. Edge 2, for example, runs from corner 2 over vectors 4 and 5
        // back to corner 0.
        sheet->SetPointCounts(3, 9);
        sheet->SetEdgeCount(3);
        QXPatch patch;
        patch.type = 3;
        for (std::uint16_t i = 0; i < 3; ++i) {
            const auto vector = static_cast<std::uint16_t>(2 * i);
            const auto next = static_cast<std::uint16_t>((i + 1) % 3);
            patch.vertices[i] = i;
            patch.edges[i] = i;
            patch.vectors[vector] = vector;
            patch.vectors[vector + 1] = static_cast<std::uint16_t>(vector + 1);
            patch.interiors[i] = static_cast<std::uint16_t>(6 + i);
            sheet->SetEdge(i, {i, vector, static_cast<std::uint16_t>(vector + 1), next, 0});
        }
        sheet->SetPatchCount(1);
        sheet->SetPatch(0, patch);
        return sheet;
    }
    static void ExpectAt(const QXMesh* mesh, int vertex, const JxVec3& expected)
    {
        JxVec3 position;
        mesh->GetVertexPosition(vertex, position);
        EXPECT_LT(JxLengthVec3(position - expected), 1e-5f)
            << vertex << ": " << position.x << ", " << position.y << ", " << position.z;
    }

    QXLevel* level;
    RQX3dEntity* entity;
    // Null unless a test sets it; Run passes it on to the block, so what it points to must outlive
    // the run.
    QXRenderContext* renderContext = nullptr;
    float elapsedMilliseconds = 0.0f;
};

#pragma once

#include "entities/RenderClasses.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/RQXMesh.h"
#include "tests/support/EngineTest.h"

#include <cmath>

/// A test with all classes of the render engine and without a render manager, as in an export.
class MeshTest : public EngineTest
{
protected:
    MeshTest()
    {
        RQXRegisterRenderClasses();
        MakeContext();
    }

    QXMesh* CreateMesh(const char* name = nullptr) { return Create<QXMesh>(QXClassIds::Mesh, name); }
    QXMaterial* CreateMaterial(const char* name = nullptr)
    {
        return Create<QXMaterial>(QXClassIds::Material, name);
    }

    /// Waves over a rectangle of two faces for each unit, with texture coordinates and without material.
    QXMesh* CreateWaves(int columns, int rows)
    {
        QXMesh* const mesh = CreateMesh();
        mesh->SetVertexCount((columns + 1) * (rows + 1));
        mesh->SetFaceCount(2 * columns * rows);
        for (int i = 0; i < mesh->GetVertexCount(); ++i) {
            const auto x = static_cast<float>(i % (columns + 1));
            const auto y = static_cast<float>(i / (columns + 1));
            mesh->SetVertexPosition(i, {x, y, std::sin(0.7f * x) + std::cos(0.9f * y)});
            mesh->SetVertexUV(i, x / static_cast<float>(columns), y / static_cast<float>(rows));
        }
        for (int i = 0; i < columns * rows; ++i) {
            const int corner = i / columns * (columns + 1) + i % columns;
            mesh->SetFaceVertexIndices(2 * i, corner, corner + 1, corner + columns + 1);
            mesh->SetFaceVertexIndices(2 * i + 1, corner + 1, corner + columns + 2, corner + columns + 1);
        }
        return mesh;
    }
};

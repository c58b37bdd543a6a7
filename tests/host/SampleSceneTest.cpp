/*
 * Opens two sample scenes and walks their node trees at every fifth frame of the animation range.
 * CheckNodes recurses from the root, converts what it can to triangles and passes each mesh to
 * CheckMesh. The open scene and the map folders belong to the whole process, so the test resets
 * them at the end.
 */
#include "platform/host/samples/SampleScene.h"
#include "platform/host/HostInterface.h"
#include "platform/system/SystemFiles.h"

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>

#include <unistd.h>

static void CheckMesh(const Mesh& mesh)
{
    for (const Point3& vertex : mesh.vertices)
        ASSERT_TRUE(std::isfinite(vertex.x) && std::isfinite(vertex.y) && std::isfinite(vertex.z));
    for (const Face& face : mesh.faces)
        for (std::uint32_t vertex : face.vertices)
            ASSERT_LT(vertex, mesh.vertices.size());
    for (int channel = MapChannelNumber::VertexAlpha; channel < mesh.ChannelCount(); channel++)
        if (const MapChannel* map = mesh.Map(channel)) {
            // Map faces run parallel to the mesh faces, but their corners index the channel's own
            // vertices.
            ASSERT_EQ(map->faces.size(), mesh.faces.size());
            for (const FaceCorners& face : map->faces)
                for (std::uint32_t vertex : face)
                    ASSERT_LT(vertex, map->vertices.size());
        }
}

static int CheckNodes(Node* node, TimeValue t)
{
    SCOPED_TRACE(node->name + " at " + std::to_string(t));
    // Counts the node itself and everything below it, so the root is part of the number the test
    // compares with 8.
    int count = 1;
    HostObject* object = node->Evaluate(t).object;
    EXPECT_TRUE(std::isfinite(node->ObjectMatrix(t).Determinant()));
    if (object && object->CanConvertTo(TriangleObjectClass)) {
        auto converted = static_cast<TriObject*>(object->ConvertTo(TriangleObjectClass, t));
        CheckMesh(converted->mesh);
        // ConvertTo may return the object itself, which is not ours to delete. Only a separate
        // result is, or LiveTemporaries would not be 0 afterwards.
        if (converted != object)
            converted->DeleteMe();
    }
    for (int i = 0; i < node->ChildCount(); i++)
        count += CheckNodes(node->Child(i), t);
    return count;
}

TEST(SampleScene, EveryNodeHoldsTogetherOverTheWholeRange)
{
    // The process id keeps test runs side by side out of each other's folder.
    std::string folder = SystemTempFolder() + "sample_scene_test_" + std::to_string(getpid());
    for (const char* name : {"basic", "whole"}) {
        SCOPED_TRACE(name);
        GetCOREInterface()->OpenScene(MakeSampleScene(name, folder));
        Interval range = GetCOREInterface()->AnimationRange();
        for (TimeValue t = range.start; t <= range.end; t += 5 * GetTicksPerFrame())
            EXPECT_GT(CheckNodes(GetCOREInterface()->RootNode(), t), 8);
        EXPECT_EQ(ReferenceMaker::LiveTemporaries(), 0);
    }
    EXPECT_TRUE(std::filesystem::exists(BMMGetFullFilename("tiles.bmp")));
    // A name found in no map folder comes back as it was given.
    EXPECT_EQ(BMMGetFullFilename("missing.bmp"), "missing.bmp");
    EXPECT_EQ(MakeSampleScene("none", folder), nullptr);

    GetCOREInterface()->OpenScene(nullptr);
    TheManager->SetMapFolders({});
    SystemDeleteTree(folder.c_str());
}

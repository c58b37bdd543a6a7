#pragma once

#include "animation/controllers/QXKeyController.h"
#include "animation/controllers/QXMorphController.h"

class RQXMorphController : public QXKeyStore<QXMorphKey, QXMorphController>
{
public:
    RQXMorphController() : QXKeyStore(QXControllerType::Morph) {}

    /// Morphs have no single value: always false. See SampleIntoArrays.
    bool SampleAt(float /*time*/, void* /*value*/) override { return false; }
    std::int64_t WriteKeys(void* buffer) const override;
    std::int64_t ReadKeys(const void* buffer, std::int64_t available) override;

    /// The threshold is for the key times: vertices must be equal.
    bool IsSimilar(const QXAnimController* other, float threshold) const override;
    bool CopyKeysFrom(const QXAnimController& other) override;

    int InsertMorphKey(const QXMorphKey* key, bool withNormals) override;
    int AddEmptyMorphKey(float time, bool withNormals) override;
    bool SampleIntoArrays(float time, int count, void* positions, int stride,
                          JxPackedNormal* normals) override;
    void SetVertexCount(int count) override { vertexCount = count > 0 ? count : 0; }
    int GetVertexCount() const override { return vertexCount; }

private:
    /// How many vertices of the key count: it can be older than the controller's vertex count.
    int CountValid(const QXMorphKey& key) const { return std::min(vertexCount, key.GetVertexCount()); }

    int vertexCount = 0;
};

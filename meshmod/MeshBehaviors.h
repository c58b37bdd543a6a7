#pragma once

struct QXBehaviorContext;

// Run functions of the building blocks, which answer QXBehaviorResult, and their callbacks.

// DetailBehaviors.cpp: what an entity is drawn with
int RunSetShapeWeightByIndex(QXBehaviorContext& context);
int RunSetShapeWeightByName(QXBehaviorContext& context);
int RunSelectMesh(QXBehaviorContext& context);
int RunRemoveMesh(QXBehaviorContext& context);
int RunAddMesh(QXBehaviorContext& context);
int RunSetProgressiveMeshOptions(QXBehaviorContext& context);
int RunGetLODAttribute(QXBehaviorContext& context);
int RunSetLODAttribute(QXBehaviorContext& context);
int RunLODManagerOptions(QXBehaviorContext& context);
int RunLevelOfDetail(QXBehaviorContext& context);
/// Switches off the inputs that the setting "Modify Parameters" leaves out.
int QXModifyParametersCallback(QXBehaviorContext& context);

// LocalDeformation.cpp
int RunInvertWinding(QXBehaviorContext& context);
int RunChangeReferential(QXBehaviorContext& context);
int RunVertexTranslate(QXBehaviorContext& context);
int RunTextureDisplace(QXBehaviorContext& context);

// AxisDeformation.cpp
int RunTwist(QXBehaviorContext& context);
int RunTaper(QXBehaviorContext& context);
int RunStretch(QXBehaviorContext& context);
int RunBend(QXBehaviorContext& context);

// WaveDeformation.cpp
int RunNoise(QXBehaviorContext& context);
int RunSineDeform(QXBehaviorContext& context);
int SineDeformCallback(QXBehaviorContext& context);

// MeshMorphers.cpp
int RunMeshMorpher(QXBehaviorContext& context);
int MeshMorpherCallback(QXBehaviorContext& context);
int RunMultiMeshMorpher(QXBehaviorContext& context);
/// Gives the behaviour as many inputs as its settings ask for.
int MultiMeshMorpherCallback(QXBehaviorContext& context);

// Explosion.cpp
int RunExplode(QXBehaviorContext& context);
int ExplodeCallback(QXBehaviorContext& context);

// SkinJoin.cpp
int RunSkinJoin(QXBehaviorContext& context);
int SkinJoinCallback(QXBehaviorContext& context);

// MeshEditing.cpp
int RunSetVertexProperties(QXBehaviorContext& context);
int RunSetFaceProperties(QXBehaviorContext& context);
int RunSetVertexCount(QXBehaviorContext& context);
int RunSetFaceCount(QXBehaviorContext& context);
int RunSetPatchMeshSteps(QXBehaviorContext& context);

// PrecomputeLighting.cpp
int RunPrecomputeLighting(QXBehaviorContext& context);

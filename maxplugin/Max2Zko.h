#pragma once

#include "export/GeExportContext.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxHashMap.h"
#include "mathlib/math/JxMat4.h"
#include "maxplugin/ObjectEvaluation.h"
#include "maxplugin/SceneMaterialTable.h"
#include "maxplugin/TextureTransform.h"
#include "maxplugin/options/ExportOptions.h"
#include "platform/host/HostInterface.h"
#include "platform/host/HostPlugin.h"

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

class BitmapTexture;
class Dialog;
class GeFileLog;
class QXMorphController;
class StandardMaterial;
struct LightmapShaderParams;

/// How much detail a message of the report brings. The option reportLevel tells how much is kept.
struct ReportLevel
{
    enum : int
    {
        Always = 0,
        Steps = 1,
        DetailedSteps = 2,
        Verbose = 3,
    };
};

/// What applies to a face of a host material: a standard material, and the key under which the export context
/// keeps what was made of it. Null and 0 when there is none.
struct ResolvedMaterial
{
    Material* material = nullptr;
    GeSourceKey key = 0;
    int mapChannel = 1;                   ///< of the host's, which places the image
    const BitmapTexture* image = nullptr; ///< with its tiling and crop; null where neither applies
    bool isLight = false;                 ///< over others it darkens them, and hides nothing
};

/// The part of a shell material that the viewports show; null when there is none.
Material* ShownByShell(const Material& shell);

/// The image in one of the material's slots; null when the slot holds none.
const BitmapTexture* ImageMap(const Material& material, int index);

/// All that the pixels of a changed texture follow from.
struct TextureChange
{
    friend auto operator<=>(const TextureChange&, const TextureChange&) = default;

    const QXTexture* texture;
    std::string mask; ///< file whose shades become the alpha; empty without one
    float strength;
    std::uint32_t background;
    bool keepsAlpha;
};

/// What an engine mesh was made of: nodes that agree in it share the mesh.
struct InstanceRecord
{
    InstanceRecord(const Node& node, const HostObject* object);
    friend auto operator<=>(const InstanceRecord&, const InstanceRecord&) = default;

    const HostObject* object; ///< evaluated
    const Material* material;
    std::array<std::uint32_t, 12> offset; ///< the bits of the object offset's matrix
};

/// The exporter: turns the host's open scene into a scene file. ExportScene drives; everything else works
/// for it, on the state of the running export that stands at the end. The bodies stand by subject
/// in Max2Zko_*.cpp.
class Max2Zko : public SceneExport
{
public:
    Max2Zko();
    ~Max2Zko() override;

    // What the host asks.

    int ExtensionCount() override;
    const char* Extension(int index) override;
    const char* LongDescription() override;
    const char* ShortDescription() override;
    const char* AuthorText() override;
    const char* NoticeText() override;
    const char* OtherMessage1() override;
    const char* OtherMessage2() override;
    unsigned ExporterVersion() override;
    int AboutBox(void* parentWindow) override;
    /// An export from the host's menu: with the saved options, shown to the user unless prompts are
    /// suppressed. Answers 1, also when the user cancels.
    int HostExport(const char* fileName, ExportInterface* exportInterface, Interface* host,
                   bool suppressPrompts, std::uint32_t options) override;
    bool SupportsOption(int extension, std::uint32_t option) override;

    /// Runs one export with the options as they are. Answers 1 always; the report tells how it went.
    int ExportScene(const char* fileName, Interface* host, bool onlySelected);

    // Options.

    /// Also empties the report.
    void SetDefaultOptions();
    static JxString GetConfigFileName();
    /// False, and the options stay as they are, when there is no file.
    bool LoadOptions();
    /// The file always holds the options of the last export.
    void SaveOptions() const;
    /// Brings the options into the dialog's controls.
    void InitOptionsDialog(Dialog& dialog);
    /// Takes them back from there.
    void ReadOptionsDialog(Dialog& dialog);

    // The report.

    /// Adds a printf-style message to the report, and to the log file when there is one. Messages bring their
    /// own line ends.
    [[gnu::format(printf, 3, 4)]] void Report(int level, const char* format, ...);
    /// At every level: nobody shall take the file for the whole scene.
    void ReportNotConverted(const char* what, const std::string& name);
    /// The same for shapes and materials, which files of an animation alone never hold.
    void ReportPartNotConverted(const char* what, const std::string& name);
    /// What files have no place for. No failure, so it stands in the report alone.
    void ReportLeftOut(const char* what, const std::string& name);
    /// What the last export failed to do, for whoever started it to tell; empty when the user has read the
    /// report.
    std::string UntoldFailures() const;
    /// Blanks for the start of a line, which show how deep in groups a node stands.
    JxString Indentation() const;
    const std::string& ReportText() const { return reportBuffer; }

    // The walk through the scene.

    /// Converts the node and all below it; false when the user cancelled.
    bool ConvertNode(Node& node);
    void ConvertGeometryNode(Node& node);
    /// Gives the entity its place, visibility, group and parent.
    void PlaceEntity(Node& node, RQX3dEntity& entity);
    /// The same for what a light or a camera aims at.
    void PlaceTarget(Node& node, RQX3dEntity& entity);
    /// Targets come with their light or camera, which may be before their parents and behind their children.
    /// Once all nodes are converted, this attaches the ones to the others. Those that stand for a thing with
    /// an entity of its own go with it.
    void AttachTargets();
    /// What was made for the node; null when there is nothing.
    RQX3dEntity* FindNodeEntity(const Node* node) const;
    static JxMat4 ToEngineMatrix(const Matrix3& matrix);
    /// For cameras and lights, which look along another axis in the engine.
    static JxMat4 ToEngineViewMatrix(const Matrix3& matrix);
    /// Takes points of the node's object into the space of the node.
    static Matrix3 ObjectOffsetMatrix(const Node& node);
    static Evaluated<TriObject> EvalTriObject(const Node& node, TimeValue t);
    static Evaluated<PatchObject> EvalPatchObject(const Node& node, TimeValue t);
    static Evaluated<SplineShapeObject> EvalSplineShape(const Node& node, TimeValue t);
    /// The topmost modifier of that class.
    static FoundModifier FindModifier(const Node& node, ClassId classId);
    /// The same without those that are switched off.
    static FoundModifier FindWorkingModifier(const Node& node, ClassId classId);
    static int CountModifiers(const Node& node, ClassId classId);

    // Meshes.

    void ConvertMesh(Node& node, RQX3dEntity& entity);
    void ConvertPatchMesh(Node& node, RQX3dEntity& entity);
    /// Adds the node's Morpher channels to the description. The host's scene stays as it was.
    void ConvertBlendShapes(Node& node, Mesh& mesh, GeMeshDesc& description);
    /// For an entity that shows the mesh of another instance.
    static void CopyShapeWeights(const Node& node, RQX3dEntity& entity);
    /// The Skin that moves the node's mesh.
    static FoundModifier FindSkin(const Node& node);
    static Point3 CornerNormal(const Mesh& mesh, int face, const RenderVertex& vertex);
    /// The normals of all corners as the host shows them, those that the user specified included, face by
    /// face in the engine's space and order. The offset is that of the mesh's node.
    static JxArray<JxVec3> ShownNormals(Mesh& mesh, const Matrix3& offset);
    /// Coordinates that lay the whole texture over the two triangles of a square, for the corners in the
    /// engine's order.
    static std::array<TextureCoordinates, 3> FaceMapCoordinates(const Face& face);
    /// Nothing without an image.
    static std::optional<TextureTransform> ReadTextureTransform(const BitmapTexture* image);
    static void ApplyTextureTransform(TextureCoordinates& coordinates,
                                      const std::optional<TextureTransform>& transform);
    void AddInstanceRecord(const Node& node, const HostObject* object, QXMesh* mesh);
    /// The mesh of a node that shows the same object with the same material and pivot.
    QXMesh* FindInstanceMesh(const Node& node, const HostObject* object) const;

    // Materials.

    void ConvertSceneMaterials();
    /// Null for materials that only hold others.
    QXMaterial* ConvertMaterial(Material& material);
    /// With channel 0 what the face itself shows, with a map channel what that one lays over it.
    ResolvedMaterial ResolveMaterial(Material* material, int faceMaterialId, int channel) const;
    /// What the map channel lays over a whole mesh, whose faces have these material ids, the first face's
    /// first.
    ResolvedMaterial ResolveChannel(Material* material, const std::vector<int>& materialIds,
                                    int channel) const;
    /// What lies over the face's own material where meshes are cut by layered materials, the lowest first.
    std::vector<ResolvedMaterial> ResolveLayers(Material* material, int faceMaterialId) const;
    /// The texture in one of the material's slots, and how strong it is; null when it holds no bitmap.
    QXTexture* MapTexture(StandardMaterial& material, int map, float& amount);

    // Lights, cameras, curves, helpers and the air.

    void ConvertLight(Node& node);
    void ConvertCamera(Node& node);
    void ConvertCurve(Node& node);
    void ConvertHelperNode(Node& node);
    void ConvertEnvironment();
    /// Turns the fog's percentages into distances; false without fog.
    bool ApplyStartingCameraFog(RQXCamera& camera, float nearRange, float farRange);

    // Animation.

    void ConvertNodeAnimation(Node& node, RQX3dEntity& entity);
    /// Whether the engine has such a controller, so that its keys can be taken as they are.
    static bool IsKeyedController(const Controller* controller);
    void ConvertPositionKeys(const Controller* controller, QXObjectAnimation& animation) const;
    void ConvertRotationKeys(const Controller* controller, QXObjectAnimation& animation) const;
    void ConvertScaleKeys(const Controller* controller, QXObjectAnimation& animation) const;
    void ConvertFloatKeys(const Controller& controller, QXObjectAnimation& animation, float factor,
                          const char* name) const;
    void SampleNodeTransform(const Node& node, QXObjectAnimation& animation) const;
    void SampleFloatController(const Controller& controller, QXObjectAnimation& animation, float factor,
                               const char* name) const;
    /// Whether something that rests through the whole animation needs keys: two of them, since single ones
    /// are dropped. Tells whether it looks so without keys, and how long it stays as it is at time 0.
    bool NeedsKeysToRest(bool isAsInFile, const Interval& validity) const;
    /// In frames from the start of the animation.
    float ToEngineTime(TimeValue t) const
    {
        return (static_cast<float>(t) - running.animationStart) / running.ticksPerFrame;
    }

    // Deforming meshes, after all nodes are converted.

    /// Handles the node and all below it.
    void ConvertAnimatedMeshes(Node& node);
    void ConvertDeformation(Node& node);
    bool ConvertSkin(Node& node, RQX3dEntity& entity);
    bool ConvertPhysiqueToSkin(Node& node, RQX3dEntity& entity);
    /// Drops the new skin, and answers false, when the file lacks bones that move it: they would hold their
    /// vertices fast.
    bool KeepSkin(const Node& node, RQX3dEntity& entity, const std::vector<Node*>& bones);
    /// Bones alone move a skin in the file, and they come after all modifiers there.
    void ReportLostModifiers(const Node& node, const FoundModifier& bones);
    /// Switches off the Morphers without which meshes and morph animations are taken: the one whose shapes
    /// have weights of their own in the file, or all when their shapes stay out of it.
    void SuspendShapes(const Node& node, SuspendedModifiers& morphers) const;
    /// Whether bones of the file will move the node's mesh.
    bool FollowsBones(const Node& node) const;
    /// All that move vertices of the node's mesh.
    static std::vector<Node*> BonesOf(const Node& node);
    /// Adds the frames at which the node jumps from shot to shot, and the last tick before each.
    static void AddCutTimes(std::vector<TimeValue>& times, const Interval& range, const Node& node);
    /// Whether the node's mesh gets other shapes, in any animation of this scene, than bones give it.
    bool MayBend(const Node& node, const HostObject& object) const;
    void SampleDeformation(Node& node, RQX3dEntity& entity);
    /// The node's shapes through the whole range. False when one is of no use to the engine's mesh.
    bool SampleMorphKeys(QXMorphController& controller, const Node& node);
    /// Adds a key unless it would be as the last one. False when the node's shape can't be compared with that
    /// of the engine's mesh.
    bool SampleMeshMorphKey(QXMorphController& controller, const Node& node, TimeValue t);
    bool SamplePatchMorphKey(QXMorphController& controller, const Node& node, TimeValue t);

    ExportOptions options;

    // The running export.

    JxString fileName;
    Interface* hostInterface = nullptr;
    QXEngineContext* engineContext = nullptr; ///< see OpenExportEngine
    std::unique_ptr<GeExportContext> exportContext;
    std::unique_ptr<GeFileLog> exportLog;
    bool onlySelected = false;

    /// What a light or a camera looks at, with the node for which it was made.
    struct AimTarget
    {
        RQX3dEntity* entity;
        const Node* node;
    };

    /// What an export measures, and what it has made so far.
    struct RunningExport
    {
        float unitScale = 1.0f;      ///< metres of one host unit
        float animationStart = 0.0f; ///< ticks
        float animationEnd = 0.0f;   ///< ticks
        float ticksPerFrame = 1.0f;
        bool progressShown = false;
        int nodeCount = 0; ///< nodes in the scene
        int nodesDone = 0; ///< nodes converted so far
        int indentDepth = 0;
        JxArray<QXGroup*> groupStack;  ///< groups around the node that is converted, the innermost last
        JxArray<AimTarget> aimTargets; ///< of lights and cameras; several may be for one node
        SceneMaterialTable sceneMaterials;
        /// Meshes made so far, so that instances share theirs.
        std::map<InstanceRecord, QXMesh*> instances;
        JxHashMap<JxString, Material*> textureNameMap; ///< image file to the first material that shows it
        /// With their copies that have other pixels, by the hash of these.
        JxHashMap<QXTexture*, std::multimap<std::size_t, QXTexture*>> changedTextures;
        /// What came of each change, so that no other material works it out again.
        std::map<TextureChange, QXTexture*> textureChanges;
        std::set<std::string> losses; ///< those that the report has named so far
        bool isSaved = false;         ///< the file is written and whole
    };
    RunningExport running; ///< made anew for each

private:
    // The steps of an export, in their order.
    void BeginExport();
    void ConvertScene();
    void FinishScene();
    void PlaceRootAtStart();
    void AddNamedSelections(QXObjectIdList& list);
    void RunPostPasses();
    void SaveScene(QXObjectIdList& list);

    /// Names each loss once, on a line of its own.
    void ReportLoss(int level, const char* kind, const char* what, const std::string& name);
    void ComputeUnitScale();
    /// Whether a biped's own controllers move the node.
    static bool IsBiped(const Node& node);
    /// Whether the shape of a geometry node comes along. That of figures and bones has to be asked for.
    bool TakesShape(const Node& node, const HostObject& object) const;
    /// Whether the engine has controllers of the same families as the node. Without a controller a node
    /// stands where its parent stands.
    static bool HasKeysAlone(const Node& node);
    /// Whether the head of a group becomes a place of the engine.
    bool BecomesPlace(const Node& node) const;
    /// Gives the animation the keys that move the node, in place of those it has. True when they were
    /// sampled.
    bool ConvertTransform(const Node& node, QXObjectAnimation& animation);
    bool HasKeysToCopy(const Node& node, const RQX3dEntity& entity) const;
    void AddHiddenRests(const Node& node, QXObjectAnimation& animation) const;
    /// The animated weights of the node's Morpher channels.
    void ConvertShapeWeights(const Node& node, QXObjectAnimation& animation);
    void DropSingleKeys(QXObjectAnimation& animation, const RQX3dEntity& entity);
    void CountNodesAndMaterials(const Node& node);

    class MeshDescriber;
    class PatchWriter;
    static constexpr int NoSlot = -1;
    /// The slot whose image the material shows.
    int ShownSlot(const Material& material) const;
    /// The part of a material that applies; null for materials without parts.
    Material* PartForFace(const Material& material, int faceMaterialId, int channel) const;
    ResolvedMaterial ResolveStandardMaterial(StandardMaterial& material, int channel) const;
    /// Names the layers and the lightmaps of a node's material that no map channel brings to its faces.
    void ReportLostLayers(Material& whole);
    void ReportLostLayers(Material& whole, Material& part, int faceMaterialId);

    // Parts of ConvertMaterial.
    void ConvertSubMaterials(const Material& material);
    /// Answers whether the alpha comes from an opacity map.
    bool DescribeMaps(StandardMaterial& material, GeMaterialDesc& description);
    void DescribeReflection(StandardMaterial& material, GeMaterialDesc& description);
    void ReportLostMaps(const StandardMaterial& material, bool hasImage);
    void DescribeLightmapShader(StandardMaterial& material, const LightmapShaderParams& shader,
                                GeMaterialDesc& description);
    /// Makes the material that lays light over the given one.
    QXMaterial* AddLightmapMaterial(const StandardMaterial& material, const GeMaterialDesc& description,
                                    const char* name);
    /// Looks for the file in the host's map folders.
    QXTexture* FileTexture(const std::string& file, GeSourceKey key);
    /// The texture with alpha from the material's opacity map. Null for a plain colour whose mask is missing.
    QXTexture* MaskTexture(const StandardMaterial& material, QXTexture& texture);
    static constexpr std::uint32_t BlackPixel = 0; ///< without its alpha
    static constexpr std::uint32_t WhitePixel = 0x00FFFFFF;
    /// The texture as strong as the map is, mixed with that colour; with its alpha or with none.
    QXTexture* DimTexture(QXTexture& texture, float strength, std::uint32_t background, bool keepsAlpha);
    /// A texture with these pixels (alpha, red, green and blue): the given one if it has them, else a copy.
    QXTexture* TextureWithPixels(QXTexture& texture, const std::vector<std::uint32_t>& pixels);
    /// Deletes textures of which only copies are shown.
    void DropReplacedTextures();

    std::string reportBuffer;    ///< of all exports made with this object
    std::size_t reportStart = 0; ///< where the last export's begins
};

/*
 * Turns one constant table into everything the engine needs to offer these building blocks.
 * QXDeclareMeshModifiers makes a declaration from each row and gives it a factory; when that
 * factory is called, MakePrototype reads the same row again and builds the prototype with its
 * inputs, outputs, parameters and functions. Row and factory are matched by index alone. The run
 * functions find their parameters by position, so the order within a row is a contract with their
 * code.
 */
#include "meshmod/MeshModifiers.h"

#include "Sources/QXResult.h"
#include "Sources/plugins/QXDeclarations.h"
#include "behavior/QXBehaviorPrototype.h"
#include "behavior/QXObjectDeclaration.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "meshmod/MeshBehaviors.h"
#include "meshmod/ResetMesh.h"

#include <array>
#include <utility>

// The building blocks of this plug-in: each row is what authors see of one, and what every instance has.

namespace {
using Types = QXParameterTypes;

// The author key of the rows marked byMaker; the others get the empty guid.
constexpr QXGuid MakerGuid{0x5155494C, 0x4C4D4152};

// Parameter types of the render engine's classes
constexpr QXGuid MeshType{0x24535345, 0x65D15229};
constexpr QXGuid MaterialType{0x55AB12CD, 0x22AE6A8B};
constexpr QXGuid TextureType{0x155B2870, 0x183679F8};
constexpr QXGuid EntityType{0x5B8A05D5, 0x31EA28D4};
// Skin Join takes its two objects as this type, while the referentials of Change Referential and
// Vertex Translate are of EntityType.
constexpr QXGuid ObjectType{0x362E4DF8, 0x17443539};

// The type of the "Modify Parameters" setting of LOD Manager Options, whose default text lists
// flags by name. LODAttributeFlags plays the same part for Set LOD Attribute.
constexpr QXGuid LODManagerFlags = QXMeshModifierTypes::LODManagerFlags;
constexpr QXGuid LODAttributeFlags = QXMeshModifierTypes::LODAttributeFlags;

// One parameter of a block, used alike for inputs, outputs, locals and settings. A row left at its
// defaults marks the end of a list, which is why the type has to be given for a parameter to
// exist.
struct ParameterRow
{
    // May be null for a real parameter: both locals of Bend have no name and are still added, as
    // the type and not the name ends a list.
    const char* name = nullptr;
    QXGuid type{}; ///< (0, 0) behind the last one
    // Handed to the prototype as text. It stays null where a row gives no default, as for the mesh
    // inputs.
    const char* defaultText = nullptr;
};

// The full description of one block. Rows of Blocks use designated initializers, so they must name
// fields in the order declared here, and a field that a row leaves out keeps the default below. A
// field that is given replaces its default as a whole, arrays and flags included.
struct BlockRow
{
    // Used twice, for the declaration and for the prototype, so that both carry the same name.
    const char* name;
    // A path with slashes between its levels, which places the block in the tree of categories.
    const char* category;
    const char* description;
    // The identity that the declaration carries. It differs in each row, so a row copied to start
    // a new block needs a guid of its own.
    QXGuid guid;
    // The class the declaration names as the block's target. It should agree with how the run
    // function looks up its target: RunBend and its neighbours go through FindActiveMesh, which
    // wants a 3D entity, and so their rows name Object3d and not Mesh.
    QXClassId classId;
    std::uint32_t version = 0x10000; ///< from 0x20000 on for blocks that reset a mesh: see HoldsPositions
    // Affects the author key only; the author label is the same for both kinds of row.
    bool byMaker = false;
    // A null slot stands for no input, so the default gives the single input "In". Position
    // matters, because SignalDone ends input 0.
    const char* inputs[2] = {"In"};
    // Leaving this out gives the single output "Out", {"Exit"} gives one output of another name,
    // and the empty list of Skin Join gives none at all. SignalDone starts output 0, so the output
    // for the normal end has to come first.
    const char* outputs[2] = {"Out"};
    // The position in this list is the index that a run function passes to ReadInput. For Bend, 0
    // is the angle, 1 the direction, 2 the axis, 3 the reset and 4 the normals; swapping two rows
    // would make RunBend read one as the other. The longest list, that of Set LOD Attribute, has
    // 10 entries, and the eleventh slot must stay empty to end it.
    ParameterRow inputParams[11] = {};
    // Numbered separately from the input parameters. Here too 10 entries are the most, as Get LOD
    // Attribute has, since the last slot closes the list.
    ParameterRow outputParams[11] = {};
    // Also found by index. The deformations that call ReadBox expect their box at local 1, so
    // Bend, Stretch, Taper and Twist keep a buffer in front of it. The rows that use
    // QXResetMeshCallback all have a buffer as local 0. Explode fills 7 of the 8 slots, and the
    // eighth ends the list.
    ParameterRow locals[8] = {};
    // A setting's index therefore counts the locals before it: with none, as in Multi Mesh
    // Morpher, "Mesh Count" is 0, while two locals would make it 2. Giving a local to a block that
    // has settings shifts the indexes its code uses. At most 3 of the 4 slots may be filled.
    ParameterRow settings[4] = {}; ///< behind the locals, in one list with them
    // Level Of Detail sets 5, which keeps the bit of this default and adds one more. A row that
    // sets its own value has to include that bit if it still wants it.
    std::uint32_t prototypeFlags = 1;
    // A row's own value replaces HasTarget and does not add to it. Multi Mesh Morpher therefore
    // repeats the flag next to its extra bit, and the 0 of Explode or Level Of Detail declares a
    // block without it.
    std::uint32_t behaviorFlags = QXBehaviorFlags::HasTarget;
    // Set by every row. MakePrototype passes it on without a test, so a row that forgot it would
    // hand over null.
    QXBehaviorCallback execute = nullptr;
    // Optional: while it is null, MakePrototype sets no callback. Blocks that keep data between
    // runs, such as the saved vertices of a mesh to reset, use it to hear of events outside their
    // run function.
    QXBehaviorCallback callback = nullptr;
};

// One row per block. To add a block, add a row: the factories and declarations follow from the
// table's size. Take Taper as an example of how a row is read: it names no inputs or outputs and
// so gets "In" and "Out", its eight input parameters match the indexes 0 to 7 in RunTaper, and its
// second local is the box that ReadBox looks for.
constexpr BlockRow Blocks[] = {
    {.name = "Set Vertex Properties",
     .category = "Mesh Modifications/Basic",
     .description = "Set the properties of a vertex.",
     .guid = {0x696353B2, 0x40667087},
     .classId = QXClassIds::Mesh,
     .inputParams = {{"Vertex Index", Types::Integer},
                     {"Vertex Position", Types::Vector},
                     {"Vertex Normal", Types::Vector},
                     {"Vertex Color", Types::Color, "128,128,128,255"},
                     {"Vertex Specular Color", Types::Color, "0,0,0,0"},
                     {"Vertex UV", Types::Vector2D},
                     {"UV Channel", Types::Integer, "-1"}},
     .execute = RunSetVertexProperties},
    {.name = "Set Face Properties",
     .category = "Mesh Modifications/Basic",
     .description = "Set the properties of a Face.",
     .guid = {0x1D8E2716, 0x64F47239},
     .classId = QXClassIds::Mesh,
     .inputParams = {{"Face Index", Types::Integer},
                     {"Face Material", MaterialType},
                     {"Face Vertex Indices", Types::Vector, "0,1,2"}},
     .execute = RunSetFaceProperties},
    {.name = "Set Vertex Count",
     .category = "Mesh Modifications/Basic",
     .description = "Set the number of Vertexs of a mesh.",
     .guid = {0x4BF4352E, 0x6C786DB2},
     .classId = QXClassIds::Mesh,
     .inputParams = {{"Vertex Count", Types::Integer, "100"}},
     .execute = RunSetVertexCount},
    {.name = "Set Face Count",
     .category = "Mesh Modifications/Basic",
     .description = "Set the number of faces of a mesh.",
     .guid = {0x15A14196, 0x69530840},
     .classId = QXClassIds::Mesh,
     .inputParams = {{"Face Count", Types::Integer, "100"}},
     .execute = RunSetFaceCount},
    {.name = "Precompute Lighting",
     .category = "Mesh Modifications/Basic",
     .description = "Precompute the lighting of an object.",
     .guid = {0x053A5BE9, 0x78CC3E15},
     .classId = QXClassIds::Object3d,
     .inputParams = {{"Specular", Types::Boolean, "FALSE"}},
     .execute = RunPrecomputeLighting},
    {.name = "Bend",
     .category = "Mesh Modifications/Deformation",
     .description = "Bends a mesh uniformly along an axis with an angle and a direction of bending.",
     .guid = {0x7C9A7008, 0x6B0F1D1F},
     .classId = QXClassIds::Object3d,
     .version = 0x20000,
     .byMaker = true,
     .outputs = {"Exit"},
     .inputParams = {{"Angle", Types::Angle, "0:90"},
                     {"Direction", Types::Float, "0.0"},
                     {"Axis", Types::Vector, "0,0,1"},
                     {"Reset Mesh", Types::Boolean, "TRUE"},
                     {"Normal Recalculation", Types::Boolean, "TRUE"}},
     .locals = {{nullptr, Types::Buffer}, {nullptr, Types::Box}},
     .execute = RunBend,
     .callback = QXResetMeshCallback},
    {.name = "Explode",
     .category = "Mesh Modifications/Deformation",
     .description =
         "Makes an object appear to explode by spreading out its faces from the barycenter of the object.",
     .guid = {0x002D010A, 0x003D010A},
     .classId = QXClassIds::Object3d,
     .byMaker = true,
     .inputs = {"In", "Loop In"},
     .outputs = {"Out", "Loop Out"},
     .inputParams = {{"Duration (ms)", Types::Integer, "1000"},
                     {"Explosion Curve", Types::Curve2D},
                     {"Max Distance Factor", Types::Float, "2"},
                     {"Spreading Direction", Types::Vector},
                     {"Rotation", Types::Boolean, "TRUE"},
                     {"Deformation", Types::Boolean, "FALSE"}},
     .locals = {{nullptr, Types::Integer},
                {nullptr, Types::Float},
                {"curveDeltaX", Types::Float},
                {"baryCenter", Types::Vector},
                {"alpha", Types::Float},
                {"mesh saved", MeshType},
                {"new mesh", MeshType}},
     .behaviorFlags = 0,
     .execute = RunExplode,
     .callback = ExplodeCallback},
    {.name = "Mesh Morpher",
     .category = "Mesh Modifications/Deformation",
     .description = "Makes a mesh out of two (that must have the same number of vertices).",
     .guid = {0xFF0D010A, 0x001D010A},
     .classId = QXClassIds::Object3d,
     .byMaker = true,
     .inputParams = {{"Start Mesh", MeshType},
                     {"End Mesh", MeshType},
                     {"Effect Value", Types::Percentage, "50"},
                     {"Calculate Vertices Normals", Types::Boolean, "FALSE"},
                     {"Calculate Faces Normals", Types::Boolean, "FALSE"}},
     .locals = {{"initial mesh", MeshType}, {"created mesh", MeshType}},
     .behaviorFlags = 0,
     .execute = RunMeshMorpher,
     .callback = MeshMorpherCallback},
    {.name = "Noise",
     .category = "Mesh Modifications/Deformation",
     .description = "Displaces the vertices of the mesh with a random vector.",
     .guid = {0x3918083F, 0x77D70F5C},
     .classId = QXClassIds::Object3d,
     .version = 0x20000,
     .byMaker = true,
     .inputParams = {{"Seed", Types::Float, "0.1"},
                     {"Scale", Types::Float, "50.0"},
                     {"Axis", Types::Vector, "0.1,0,0"},
                     {"Reset Mesh", Types::Boolean, "TRUE"}},
     .locals = {{"data", Types::Buffer}},
     .execute = RunNoise,
     .callback = QXResetMeshCallback},
    {.name = "Sine Deform",
     .category = "Mesh Modifications/Deformation",
     .description = "Applies a time-dependent sinusoidal deformation to each vertice of the mesh.",
     .guid = {0x45123704, 0x72F25769},
     .classId = QXClassIds::Object3d,
     .version = 0x20000,
     .inputParams = {{"Deform Axis", Types::Vector, "1,1,1"},
                     {"Magnitude", Types::Float, "1"},
                     {"Wave Length", Types::Float, "1"},
                     {"Reset Mesh", Types::Boolean, "TRUE"}},
     .locals = {{"Time", Types::Float}, {"Vertex Array", Types::Buffer}},
     .execute = RunSineDeform,
     .callback = SineDeformCallback},
    {.name = "Multi Mesh Morpher",
     .category = "Mesh Modifications/Deformation",
     .description =
         "Transforms the current mesh so it matches the interpolation of other meshes (ie there vertice)",
     .guid = {0x53DA65C4, 0x6F0F194A},
     .classId = QXClassIds::Object3d,
     .byMaker = true,
     .inputParams = {{"Mesh 1", MeshType},
                     {"Coef 1", Types::Float, "0"},
                     {"Mesh 2", MeshType},
                     {"Coef 2", Types::Float, "1"}},
     .settings = {{"Mesh Count", Types::Integer, "2"},
                  {"Calculate Normals", Types::Boolean, "TRUE"},
                  {"Use Relative Morphing", Types::Boolean, "FALSE"}},
     .behaviorFlags = 0x4000000 | QXBehaviorFlags::HasTarget,
     .execute = RunMultiMeshMorpher,
     .callback = MultiMeshMorpherCallback},
    {.name = "Set PatchMesh Steps",
     .category = "Mesh Modifications/Deformation",
     .description = "Sets number of steps used to render a PatchMesh.",
     .guid = {0x50C12830, 0x18033A52},
     .classId = QXClassIds::PatchMesh,
     .byMaker = true,
     .inputParams = {{"Steps", Types::Integer, "1"}},
     .execute = RunSetPatchMeshSteps},
    {.name = "Skin Join",
     .category = "Mesh Modifications/Deformation",
     .description = "Deforms a join so it sticks on the objects it's joined.",
     .guid = {0x38677C72, 0x4F4715CB},
     .classId = QXClassIds::Object3d,
     .byMaker = true,
     .inputs = {"On", "Off"},
     .outputs = {},
     .inputParams = {{"Threshold", Types::Float, "0.2"}, {"Object 1", ObjectType}, {"Object 2", ObjectType}},
     .locals = {{"Joined Objects", Types::Collection},
                {"Correspondance", Types::Buffer},
                {"Is Joining", Types::Boolean},
                {"Temporary Joined Object Info", Types::Buffer}},
     .behaviorFlags = 0x200,
     .execute = RunSkinJoin,
     .callback = SkinJoinCallback},
    {.name = "Stretch",
     .category = "Mesh Modifications/Deformation",
     .description = "Stretches an object, equivalent to scaling it with a stretch factor along the selected "
                    "axis and with the opposite factor along the two other axes.",
     .guid = {0x22D774F6, 0x4AC542C3},
     .classId = QXClassIds::Object3d,
     .version = 0x20000,
     .byMaker = true,
     .inputParams = {{"Stretch", Types::Float, "0.1"},
                     {"Amplify", Types::Float, "0.0"},
                     {"Axis", Types::Vector, "0,0,1"},
                     {"Reset Mesh", Types::Boolean, "TRUE"}},
     .locals = {{"data", Types::Buffer}, {"initialBox", Types::Box}},
     .execute = RunStretch,
     .callback = QXResetMeshCallback},
    {.name = "Taper",
     .category = "Mesh Modifications/Deformation",
     .description = "Modifies the mesh by scaling one end of it and changes the amount of tapering and the "
                    "curvature of the effect.",
     .guid = {0x0E971A6B, 0x210F703A},
     .classId = QXClassIds::Object3d,
     .version = 0x20000,
     .byMaker = true,
     .inputParams = {{"Amount", Types::Float, "0.1"},
                     {"Curve", Types::Float, "0.0"},
                     {"Axis", Types::Vector, "0,0,1"},
                     {"Symmetry", Types::Boolean, "FALSE"},
                     {"Modify First Axis", Types::Boolean, "TRUE"},
                     {"Modify Second Axis", Types::Boolean, "TRUE"},
                     {"Reset Mesh", Types::Boolean, "TRUE"},
                     {"Normal Recalculation", Types::Boolean, "TRUE"}},
     .locals = {{"data", Types::Buffer}, {"initialBox", Types::Box}},
     .execute = RunTaper,
     .callback = QXResetMeshCallback},
    {.name = "Twist",
     .category = "Mesh Modifications/Deformation",
     .description = "Twists an object around an axis. You can choose the angle of twisting and the bias, "
                    "ranging from -100 to 100.",
     .guid = {0x75B066AF, 0x70371B90},
     .classId = QXClassIds::Object3d,
     .version = 0x20000,
     .byMaker = true,
     .inputParams = {{"Angle", Types::Angle, "0:90"},
                     {"Bias", Types::Float, "0.0"},
                     {"Axis", Types::Vector, "0,1,0"},
                     {"Reset Mesh", Types::Boolean, "TRUE"},
                     {"Normal Recalculation", Types::Boolean, "TRUE"}},
     .locals = {{"data", Types::Buffer}, {"initialBox", Types::Box}},
     .execute = RunTwist,
     .callback = QXResetMeshCallback},
    {.name = "Texture Displace",
     .category = "Mesh Modifications/Local Deformation",
     .description = "Displaces the vertices of the mesh, according to the luminosity of the texture mapped "
                    "to this vertex.",
     .guid = {0x32145678, 0x32145678},
     .classId = QXClassIds::Object3d,
     .version = 0x30000,
     .inputParams = {{"Texture", TextureType},
                     {"Red Scale", Types::Percentage, "20"},
                     {"Green Scale", Types::Percentage, "20"},
                     {"Blue Scale", Types::Percentage, "20"},
                     {"Alpha Scale", Types::Percentage, "20"},
                     {"Min Texture Source Rectangle", Types::Vector2D, "0,0"},
                     {"Max Texture Source Rectangle", Types::Vector2D, "-1,-1"},
                     {"Reset Mesh", Types::Boolean, "FALSE"},
                     {"Normal Recalculation", Types::Boolean, "TRUE"}},
     .settings = {{"3D Displacement", Types::Boolean, "TRUE"}},
     .execute = RunTextureDisplace},
    {.name = "Change Referential",
     .category = "Mesh Modifications/Local Deformation",
     .description = "Change the referential of a specified object, with another object referential.",
     .guid = {0x5F6428F2, 0x04E55C7A},
     .classId = QXClassIds::Object3d,
     .inputParams = {{"Referential to match", EntityType}},
     .execute = RunChangeReferential},
    {.name = "Vertex Translate",
     .category = "Mesh Modifications/Local Deformation",
     .description = "Translates one or more vertices of the current mesh.",
     .guid = {0x08032EBC, 0x791960C9},
     .classId = QXClassIds::Object3d,
     .version = 0x20000,
     .inputs = {"In", "Reset"},
     .inputParams = {{"Vertex Start Index", Types::Integer, "0"},
                     {"Vertex Count", Types::Integer, "1"},
                     {"Translation Vector", Types::Vector, "0,0,0"},
                     {"Translation Referential", EntityType}},
     .locals = {{"Vertex Array", Types::Buffer}},
     .execute = RunVertexTranslate,
     .callback = QXResetMeshCallback},
    {.name = "Invert Winding",
     .category = "Mesh Modifications/Local Deformation",
     .description = "Inverse the orientation of the faces of a mesh.",
     .guid = {0x31CE61CD, 0x69A44BEB},
     .classId = QXClassIds::Mesh,
     .execute = RunInvertWinding},
    {.name = "Add Mesh",
     .category = "Mesh Modifications/Multi Mesh",
     .description = "Adds a mesh to the selected 3d Entity.",
     .guid = {0x7A1D593E, 0x12C5648D},
     .classId = QXClassIds::Object3d,
     .byMaker = true,
     .inputParams = {{"Mesh", MeshType}},
     .execute = RunAddMesh},
    {.name = "Remove Mesh",
     .category = "Mesh Modifications/Multi Mesh",
     .description = "Removes a mesh from the selected 3d Entity.",
     .guid = {0x0002145E, 0x6E1B2592},
     .classId = QXClassIds::Object3d,
     .byMaker = true,
     .inputParams = {{"Mesh", MeshType}},
     .execute = RunRemoveMesh},
    {.name = "Select Mesh",
     .category = "Mesh Modifications/Multi Mesh",
     .description = "Selects which mesh should be used to represent the 3D entity.",
     .guid = {0x43890176, 0x58B2244E},
     .classId = QXClassIds::Object3d,
     .byMaker = true,
     .inputParams = {{"Mesh", MeshType}, {"Add If Missing", Types::Boolean, "TRUE"}},
     .execute = RunSelectMesh},
    {.name = "Level Of Detail",
     .category = "Optimizations/Level Of Detail",
     .description = "Chooses the mesh with the appropriate level of detail according to the distance of the "
                    "camera to the object.",
     .guid = {0x21465F42, 0x194C71A1},
     .classId = QXClassIds::Object3d,
     .byMaker = true,
     .inputs = {"On", "Off"},
     .outputs = {"Exit On", "Exit Off"},
     .inputParams = {{"Distance Min", Types::Float, "100"}, {"Distance Max", Types::Float, "1000"}},
     .prototypeFlags = 5,
     .behaviorFlags = 0,
     .execute = RunLevelOfDetail},
    {.name = "LOD Manager Options",
     .category = "Optimizations/Level Of Detail",
     .description = "Set and Get information about the LOD Manager.",
     .guid = {0x2B557187, 0x02027BAF},
     .classId = QXClassIds::BeObject,
     .byMaker = true,
     .inputParams = {{"Activate", Types::Boolean, "TRUE"},
                     {"Global LOD Factor", Types::Float, "1"},
                     {"Build Normals For Progressive Meshes", Types::Boolean, "FALSE"}},
     .outputParams = {{"Active", Types::Boolean},
                      {"Global LOD Factor", Types::Float},
                      {"Build Normals For Progressive Meshes", Types::Boolean}},
     .settings = {{"Modify Parameters", LODManagerFlags,
                   "Activate,Global LOD Factor,Build Normals For Progressive Meshes"}},
     .behaviorFlags = 0,
     .execute = RunLODManagerOptions,
     .callback = QXModifyParametersCallback},
    {.name = "Set LOD Attribute",
     .category = "Optimizations/Level Of Detail",
     .description = "Set the LOD Attribute on an object.",
     .guid = {0x0D360136, 0x63D0633B},
     .classId = QXClassIds::Entity3d,
     .byMaker = true,
     .inputParams = {{"Multiple Meshes", Types::Boolean, "FALSE"},
                     {"Character Animation", Types::Boolean, "FALSE"},
                     {"Patch Mesh", Types::Boolean, "FALSE"},
                     {"Alpha", Types::Boolean, "FALSE"},
                     {"Screen Mag", Types::Percentage, "40"},
                     {"Screen Min", Types::Percentage, "1"},
                     {"Faces Mag", Types::Percentage, "100"},
                     {"Faces Min", Types::Percentage, "3"},
                     {"Screen Alpha Mag", Types::Percentage, "10"},
                     {"Screen Alpha Min", Types::Percentage, "5"}},
     .settings = {{"Modify Parameters", LODAttributeFlags,
                   "Multiple Meshes,Character Animation,Patch Mesh,Alpha,Screen Mag,Screen Min,Face Mag,Face "
                   "Min,Screen Alpha Mag,Screen Alpha Min"}},
     .execute = RunSetLODAttribute,
     .callback = QXModifyParametersCallback},
    {.name = "Get LOD Attribute",
     .category = "Optimizations/Level Of Detail",
     .description = "Get the LOD Attribute parameters applied to an object.",
     .guid = {0x62BF39FA, 0x53E264C6},
     .classId = QXClassIds::Entity3d,
     .byMaker = true,
     .outputs = {"LOD Attribute Found", "LOD Attribute Not Found"},
     .outputParams = {{"Multiple Meshes", Types::Boolean},
                      {"Character Animation", Types::Boolean},
                      {"Patch Mesh", Types::Boolean},
                      {"Alpha", Types::Boolean},
                      {"Screen Mag", Types::Percentage},
                      {"Screen Min", Types::Percentage},
                      {"Faces Mag", Types::Percentage},
                      {"Faces Min", Types::Percentage},
                      {"Screen Alpha Mag", Types::Percentage},
                      {"Screen Alpha Min", Types::Percentage}},
     .execute = RunGetLODAttribute},
    {.name = "Set Progressive Mesh Options",
     .category = "Optimizations/Level Of Detail",
     .description = "Sets the options of the progressive mesh.",
     .guid = {0x10357830, 0x18099A52},
     .classId = QXClassIds::Mesh,
     .byMaker = true,
     .inputParams = {{"Active", Types::Boolean, "TRUE"},
                     {"GeoMorph", Types::Boolean, "FALSE"},
                     {"GeoMorph Steps", Types::Integer, "0"}},
     .execute = RunSetProgressiveMeshOptions},
    {.name = "Set Blend Shape Weight By Name",
     .category = "Mesh Modifications/Blend shapes",
     .description = "Set the weight of a blend shape by its name",
     .guid = {0x07AD1EFF, 0x32740C07},
     .classId = QXClassIds::Entity3d,
     .inputParams = {{"Blend Shape Name", Types::String}, {"Blend Shape Weight", Types::Float}},
     .execute = RunSetShapeWeightByName},
    {.name = "Set Blend Shape Weight By Index",
     .category = "Mesh Modifications/Blend shapes",
     .description = "Set the weight of a blend shape by its index",
     .guid = {0x7BD3596E, 0x49065736},
     .classId = QXClassIds::Entity3d,
     .inputParams = {{"Blend Shape Index", Types::Integer}, {"Blend Shape Weight", Types::Float}},
     .execute = RunSetShapeWeightByIndex},
};

// Passes the rows of one list to add, in order, so that a row's position becomes the parameter's
// index. Size is there to accept lists of different lengths; it does not bound the loop.
template <std::size_t Size, class Add>
void AddParameters(const ParameterRow (&rows)[Size], Add add)
{
    // Stops at the first row with an empty type and has no other limit, which is why each list
    // needs a free slot at its end. For the settings of LOD Manager Options it adds row 0 and
    // stops at row 1. A gap in the middle would hide the rows behind it.
    for (const ParameterRow* row = rows; row->type != QXGuid{}; ++row)
        add(row->name, row->type, row->defaultText);
}

// Builds the prototype of one block from its row. The caller receives it through out, which is
// written on success only; when the engine cannot create a prototype, out keeps its old value and
// OutOfMemory is returned.
QXResult MakePrototype(const BlockRow& block, QXBehaviorPrototype*& out)
{
    // All 32 bits set, so the callback is registered for every message and has to pick out for
    // itself those that concern it.
    constexpr std::uint32_t AllMessages = ~0u;

    QXBehaviorPrototype* prototype = QXNewBehaviorPrototype(block.name);
    if (prototype == nullptr)
        return QXResults::OutOfMemory;
    // Skips the unused slots: {"In"} leaves the second entry null, and a declaration for it would
    // give the block an input too many.
    for (const char* name : block.inputs) {
        if (name != nullptr)
            prototype->AddInputDecl(name);
    }
    // For Skin Join both entries are null, and the block ends up without an output.
    for (const char* name : block.outputs) {
        if (name != nullptr)
            prototype->AddOutputDecl(name);
    }
    // The lambdas copy the pointer, not the prototype, so all four lists land in the same object.
    // The pack stands for the name, type and default text that AddParameters passes.
    AddParameters(block.inputParams, [=](auto... row) { prototype->AddInParamDecl(row...); });
    AddParameters(block.outputParams, [=](auto... row) { prototype->AddOutParamDecl(row...); });
    AddParameters(block.locals, [=](auto... row) { prototype->AddLocalParamDecl(row...); });
    // Has to follow the locals, since the two share one list and the run functions count on
    // settings coming last.
    AddParameters(block.settings, [=](auto... row) { prototype->AddSettingDecl(row...); });
    prototype->SetPrototypeFlags(block.prototypeFlags);
    prototype->SetExecuteFunction(block.execute);
    prototype->SetBehaviorFlagBits(block.behaviorFlags);
    // Most of the basic blocks have no callback and skip this. The null is the argument for the
    // callback, which needs none because it gets what it works on from its behaviour.
    if (block.callback != nullptr)
        prototype->SetCallback(block.callback, AllMessages, nullptr);
    // Assigned last, when the prototype is complete, so that the caller does not see one that is
    // half built.
    out = prototype;
    return QXResults::Ok;
}

/// Factories take no argument that could tell the block, so each block has its own.
template <std::size_t... Indexes>
constexpr std::array<QXPrototypeFactory, sizeof...(Indexes)> MakeFactories(std::index_sequence<Indexes...>)
{
    // The pack makes one lambda per index, each with its row number compiled in. Without captures
    // they convert to plain function pointers, which is what the declaration takes. Element 5, for
    // instance, calls MakePrototype with Blocks[5], which is Bend.
    return {[](QXBehaviorPrototype*& out) -> int { return MakePrototype(Blocks[Indexes], out); }...};
}
// Sized by the table and computed at compile time, so it cannot fall out of step with Blocks and
// does not depend on the order in which static objects are set up.
constexpr auto Factories = MakeFactories(std::make_index_sequence<std::size(Blocks)>());
} // namespace

// Appends a declaration for each block to the caller's list and leaves what is already there
// alone. The prototypes are not built here; they wait until the engine calls a factory.
void QXDeclareMeshModifiers(JxArray<QXObjectDeclaration*>& declarations)
{
    // Counts by index, because the row and its factory are joined only by having the same i.
    for (std::size_t i = 0; i < std::size(Blocks); ++i) {
        const BlockRow& block = Blocks[i];
        QXObjectDeclaration* declaration = QXNewObjectDeclaration(block.name);
        // Gives up on the remaining blocks. Those declared before stay in the list, and the caller
        // is not told that it is shorter.
        if (declaration == nullptr)
            return;
        declaration->SetDescriptionText(block.description);
        declaration->SetCategoryPath(block.category);
        declaration->SetPluginCategory(QXBuildingBlocks);
        declaration->SetDeclarationGuid(block.guid);
        // The empty guid is set explicitly for the other rows, so that no declaration is left
        // without a defined key.
        declaration->SetAuthorKey(block.byMaker ? MakerGuid : QXGuid{});
        declaration->SetAuthorLabel("Quillmar");
        declaration->SetVersionNumber(block.version);
        // Hands over the function and does not call it. It must come from Factories at the same
        // index, or the block would appear under one row's name and behave like another's.
        declaration->SetPrototypeFactory(Factories[i]);
        declaration->SetTargetClass(block.classId);
        // Comes after all the setters, so the list holds finished declarations only, in the order
        // of the table.
        declarations.PushBack(declaration);
    }
}

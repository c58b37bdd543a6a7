/*
 * Registers the built-in parameter types of a context from constant tables, the class registry and
 * the table of result texts. RegisterDefaultTypes turns each table row into a type record or an
 * enum or flags type, and adds an object type for each class that has both a type name and a guid.
 * Rows name their parents by guid, and callbacks say how a value is created, copied, saved and
 * shown as text. Classes have to be in the registry beforehand to get a type here, and their
 * number shifts the index of whatever follows them.
 */
#include "Sources/QXResult.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/objects/QXClassRegistry.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "behavior/parameters/QXParameterValues.h"

// The parameter types that every context has. Their order is their index, so that new ones go to the end.

namespace {
using Types = QXParameterTypes;
using Flags = QXParameterTypeFlags;

constexpr QXGuid ObjectType{0x30EC20AB, 0x6DF6517D};
constexpr QXGuid MessageManager{0x466A0FAC, 0};
constexpr QXGuid AttributeManager{0x3D242466, 0};

// Rows fill these fields by position and can leave out the trailing ones, which keep their
// defaults: None gives just a name and a guid. A field inserted in the middle would shift the
// values of existing rows. Message passes 0, 0 for flags and class to reach owningManager.
struct PlainType
{
    const char* name;
    QXGuid guid;
    int size = 0;
    QXGuid parent{};
    QXValueCallbacks callbacks{};
    std::uint32_t flags = 0;
    QXClassId classId = 0;
    QXGuid owningManager{};
};

// Marks a row rather than giving a size: registerPlain sets holdsPointer and uses sizeof(void*),
// so 8 on a 64-bit platform.
constexpr int PointerSize = -1; ///< the value is a pointer

// For values that are complete in their own bytes. With no create, destroy or saveLoad callback,
// it doesn't suit a type whose value owns something.
constexpr QXValueCallbacks Plain(int (*text)(QXParameter*, char*, bool))
{
    return {.copy = QXCopyBytes, .text = text};
}
constexpr QXValueCallbacks Text = {.copy = QXCopySized, .text = QXStringText};
// The value is an object id of 4 bytes, which a byte copy handles; Script and the class types use
// this set.
constexpr QXValueCallbacks Object = {.check = QXCheckObject, .copy = QXCopyBytes, .text = QXObjectText};
// The value is a pointer, and copying its bytes would leave two parameters with the same object.
// The set therefore brings its own create, destroy, saveLoad and copy, as do Collection, Curve and
// Chunk below.
constexpr QXValueCallbacks DependencyOptions = {.create = QXCreateDependencies,
                                                .destroy = QXDestroyDependencies,
                                                .saveLoad = QXSaveLoadDependencies,
                                                .copy = QXCopyDependencies};
// Of the four sets for pointer values, only this one has check and text callbacks.
constexpr QXValueCallbacks Collection = {.create = QXCreateCollection,
                                         .destroy = QXDestroyCollection,
                                         .saveLoad = QXSaveLoadCollection,
                                         .check = QXCheckCollection,
                                         .copy = QXCopyCollection,
                                         .text = QXCollectionText};
constexpr QXValueCallbacks Curve = {.create = QXCreateCurve2D,
                                    .destroy = QXDestroyCurve2D,
                                    .saveLoad = QXSaveLoadCurve2D,
                                    .copy = QXCopyCurve2D};
constexpr QXValueCallbacks Chunk = {.create = QXCreateStateChunk,
                                    .destroy = QXDestroyStateChunk,
                                    .saveLoad = QXSaveLoadStateChunk,
                                    .copy = QXCopyStateChunk};

// None must stay first: SetMyselfParameter takes an index of 0 or less as no type. Sizes are in
// bytes. Where a child is larger than its parent, as Float Slider with 12 against 4 for Float, an
// input of the parent type reads just the first 4, so the shared part has to lead.
constexpr PlainType PlainTypes[] = {
    {"None", Types::None},
    {"Buffer", Types::Buffer, 10, {}, {}, Flags::Boxed | Flags::Hidden | Flags::ByteData},
    {"Copy Dependencies", Types::CopyDependencies, PointerSize, {}, DependencyOptions},
    {"Delete Dependencies", Types::DeleteDependencies, PointerSize, {}, DependencyOptions},
    {"Replace Dependencies", Types::ReplaceDependencies, PointerSize, {}, DependencyOptions},
    {"Save Dependencies", Types::SaveDependencies, PointerSize, {}, DependencyOptions},
    {"Float", Types::Float, 4, {}, Plain(QXFloatText)},
    {"Angle", Types::Angle, 4, Types::Float, Plain(QXAngleText)},
    {"Float Slider", Types::FloatSlider, 12, Types::Float, Plain(QXSliderText)},
    {"Integer", Types::Integer, 4, {}, Plain(QXIntegerText)},
    {"Time", Types::Time, 4, Types::Float, Plain(QXTimeText)},
    {"Boolean", Types::Boolean, 4, Types::Integer, Plain(QXBooleanText)},
    {"String", Types::String, 64, {}, Text, Flags::Boxed | Flags::ByteData},
    {"Vector", Types::Vector, 12, {}, Plain(QXVectorText)},
    {"Euler Angles", Types::EulerAngles, 12, Types::Vector, Plain(QXEulerAnglesText)},
    {"Quaternion", Types::Quaternion, 16, {}, Plain(QXFourFloatsText)},
    {"Vector 4D", Types::Vector4D, 16, Types::Quaternion, Plain(QXFourFloatsText)},
    {"Rectangle", Types::Rectangle, 16, {}, Plain(QXRectangleText)},
    {"Vector 2D", Types::Vector2D, 8, {}, Plain(QXVector2DText)},
    {"Matrix",
     Types::Matrix,
     64,
     {},
     {.create = QXCreateIdentityMatrix, .copy = QXCopyBytes, .text = QXMatrixText}},
    {"Color", Types::Color, 16, {}, Plain(QXColorText)},
    {"Box", Types::Box, 24, {}, Plain(QXBoxText)},
    {"Collection", Types::Collection, PointerSize, {}, Collection},
    {"Percentage", Types::Percentage, 4, Types::Float, Plain(QXPercentageText)},
    {"Message", Types::Message, 4, {}, Plain(QXMessageText), 0, 0, MessageManager},
    {"2D Curve", Types::Curve2D, PointerSize, {}, Curve},
    {"Attribute", Types::Attribute, 4, {}, Plain(QXAttributeText), 0, 0, AttributeManager},
    {"Script", Types::Script, 4, ObjectType, Object, 0, QXClassIds::Behavior},
    {"State Chunk", Types::StateChunk, PointerSize, {}, Chunk},
    {"Pointer",
     Types::Pointer,
     PointerSize,
     {},
     {.saveLoad = QXSaveLoadPointer, .copy = QXKeepPointer},
     Flags::Hidden},
    {"Unicode String", Types::UnicodeString, 0, Types::String, {}, Flags::Boxed | Flags::ByteData},
};

// Kept apart from PlainTypes because these are registered after the class types; moved there, they
// would shift the index of each list and class type. They derive from String but lack its ByteData
// flag.
constexpr PlainType ShaderTypes[] = {
    {"Shader", Types::Shader, 64, Types::String, Text, Flags::Boxed},
    {"Shader Technique", Types::ShaderTechnique, 64, Types::String, Text, Flags::Boxed},
    {"Shader Pass", Types::ShaderPass, 64, Types::String, Text, Flags::Boxed},
};

// Both kinds use the same entry text. An Enum value is one of the entries, while FlagSet values
// are bits to be combined: in Render Options, 24 means Use Camera Ratio and Clear ZBuffer, 8 + 16.
enum ListKind
{
    Enum,
    FlagSet,
};

struct ListType
{
    const char* name;
    QXGuid guid;
    ListKind kind;
    // Entries have the form name=value, parted by commas, so a name can't hold a comma. In "+=1"
    // the name is + and the value 1. Adjacent literals join without a separator, so each line of a
    // list but the last has to end in a comma.
    const char* entries;
};

// Blanks around names belong to them.
constexpr ListType ListTypes[] = {
    {"Direction", {0x0286652D, 0x5EA709C2}, Enum, "X=1,-X=2,Y=3,-Y=4,Z=5,-Z=6"},
    {"Texture Blend Mode",
     {0x3C2A6ACA, 0x6F0E5865},
     Enum,
     "Decal=1,Modulate=2,DecalAlpha=3,ModulateAlpha=4,DecalMask=5,ModulateMask=6,Copy=7,"
     "Add=8"},
    {"Filter Mode",
     {0x2BD753B3, 0x563E5165},
     Enum,
     "Nearest=1,Linear=2,MipNearest=3,MipLinear=4,LinearMipNearest=5,LinearMipLinear=6,"
     "Anisotropic=7"},
    {"Blend Factor",
     {0x089E28D4, 0x2EF031D2},
     Enum,
     "Zero=1,One=2,Source Color=3,Inverse Source Color=4,Source Alpha=5,"
     "Inverse Source Alpha=6,Destination Alpha=7,Inverse Destination Alpha=8,"
     "Destination Color=9,Inverse Destination Color=10,Source Alpha Saturation=11,"
     "Both Source Alpha=12,Both Inverse Source Alpha=13"},
    {"Fill Mode", {0x2B0F1617, 0x53CE1B0E}, Enum, "Point=1,WireFrame=2,Solid=3,OnlyZ=4"},
    {"Lit Mode", {0x6DD30F0A, 0x74671D2E}, Enum, "Prelit=0,Lit=1"},
    {"Mode of Shading", {0x7990258F, 0x60326351}, Enum, "Flat=1,Gouraud=2"},
    {"Global Shade Mode", {0x0259699F, 0x6EDA4960}, Enum, "Wireframe=0,Flat=1,Gouraud=2,Material Default=4"},
    {"Z Compare Function",
     {0x51CD1CF5, 0x1D5C2D9B},
     Enum,
     "Never=1,Less=2,Equal=3,Less Equal=4,Greater=5,Not Equal=6,Greater Equal=7,Always=8"},
    {"Address Mode", {0x080D38D5, 0x02CF7A30}, Enum, "Wrap=1,Mirror=2,Clamp=3,Border=4"},
    {"Wrap Mode", {0x14E14BD8, 0x32A738E7}, Enum, "None=0,V Looping=1,U Looping=2,UV Looping=3"},
    {"3DSprite Mode", {0x1D1A3403, 0x535E7252}, Enum, "Billboard=0,XRotate=1,YRotate=2,Orientable=3"},
    {"Fog Mode", {0x686F28EF, 0x5ECC7766}, Enum, "None=0,Exponential=1,Exponential Squared=2,Linear=3"},
    {"Light Type", {0x4F0F4891, 0x340A05D1}, Enum, "Point=1,Spot=2,Directional=3"},
    {"Comparison Operator",
     {0x79B90856, 0x75D070FF},
     Enum,
     "Equal=1,Not Equal=2,Less than=3,Less or equal=4,Greater than=5,Greater or equal=6"},
    {"Binary Operator", {0x2CE46C85, 0x4B791332}, Enum, "+=1,-=2,*=3,/=4"},
    {"Sets Operator", {0x02011B99, 0x1EFB0B91}, Enum, "Union=1,Intersection=2,Subtraction=3"},
    {"Sprite Text Alignment",
     {0x6E49509A, 0x2F067425},
     Enum,
     "Center=1,Left=2,Right=4,Top=8,Bottom=16,VCenter=32,HCenter=64"},
    {"Array Column Type", {0x615D017C, 0x54A9524F}, Enum, "Integer=1,Float=2,String=3,Object=4,Parameter=5"},
    {"Filter",
     {0x4A5D4963, 0x4D28883F},
     FlagSet,
     "1=1,2=2,3=4,4=8,5=16,6=32,7=64,8=128,9=256,10=512,11=1024,12=2048,13=4096,14=8192,"
     "15=16384,16=32768,17=65536,18=131072,19=262144,20=524288,21=1048576,22=2097152,"
     "23=4194304,24=8388608,25=16777216,26=33554432,27=67108864,28=134217728,29=268435456,"
     "30=536870912,31=1073741824,32=2147483648"},
    {"Scene Activity Options",
     {0x1CD24241, 0x533C0F8F},
     Enum,
     "Scene Defaults=0,Force activate=1,Force deactivate=2,Do nothing=3"},
    {"Scene Reset Options", {0x18170AFB, 0x687D5DA7}, Enum, "Scene Defaults=0,Force Reset=1,Do nothing=2"},
    {"Render Options",
     {0x745655A9, 0x61BB29A1},
     FlagSet,
     "Background Sprites=1,Foreground Sprites=2,Use Camera Ratio=8,Clear ZBuffer=16,"
     "Clear Back Buffer=32,Clear Stencil Buffer=64,Buffer Swapping=128,"
     "Clear Only Viewport=256,Vertical Sync=512,Disable Rendering=1024,Disable 3D Only=4096,"
     "Hint Render Attrib Tex=262144"},
    {"Pixel Format",
     {0x79465229, 0x61AF2AF1},
     Enum,
     "Unknown=0,32 bits ARGB 8888=1,32 bits RGB  888=2,24 bits RGB  888=3,"
     "16 bits RGB  565=4,16 bits RGB  555=5,16 bits ARGB 1555=6,16 bits ARGB 4444=7,"
     "8 bits RGB  332=8,8 bits ARGB 2222=9,32 bits ABGR 8888=10,32 bits RGBA 8888=11,"
     "32 bits BGRA 8888=12,32 bits BGR  888=13,24 bits BGR  888=14,16 bits BGR  565=15,"
     "16 bits BGR  555=16,16 bits ABGR 1555=17,16 bits ABGR 4444=18,Compressed DXT1=19,"
     "Compressed DXT2=20,Compressed DXT3=21,Compressed DXT4=22,Compressed DXT5=23,"
     "V8U8 BumpMap=24,V16U16 BumpMap=25,L6V5U5 BumpMap=26,L8V8U8 BumpMap=27"},
    {"Axis", {0x79465230, 0x62A88AF1}, Enum, "X=0,Y=1,Z=2"},
    {"Support", {0x71119230, 0x62ABEACC}, Enum, "Front=0,Center=1,Back=2"},
    {"SystemCaching", {0x75894231, 0x12AFE226}, Enum, "Procedural=0,VideoShadow=1,Discard=2"},
    {"Host Platform",
     {0x74E426FA, 0xA3E48963},
     Enum,
     "Unknown=-1,Windows=0,Mac=1,XBox=2,WinCE=3,Linux=4,PSX2=5,XBox360=6,PSP=7,WII=8"},
    {"Shadow Map Format",
     {0x6125717E, 0x652C20A6},
     Enum,
     "Debug Material=0,24 bits Hardware Shadow Map=1,16 bits Hardware Shadow Map=2,"
     "32 bits Float WBuffer=3,16 bits Float WBuffer=4"},
    {"Shadow Map Tap Count", {0x0B7116AF, 0x32624773}, Enum, "1 Tap=0,5 Taps = 1,9 Taps = 2"},
    {"Shadow Map Attenuation Mode",
     {0x54AC4786, 0x41845F5D},
     Enum,
     "No Attenuation=0,Light Factors=1,Directional Attenuation=2"},
    {"Shadow Map Fallback Policy",
     {0x6D4F72B2, 0x23C04463},
     Enum,
     "No Fallback=0,Prefer Sampling=1,Prefer Filtering=2"},
};

/// The nearest ancestor's parameter type.
QXGuid ParentTypeOf(QXClassId classId)
{
    QXGuid guid{};
    const QXClassId count = static_cast<QXClassId>(QXGetClassCount());
    // Starts at the parent, not the class itself, and climbs past ancestors without a guid: if B
    // has none but its parent A does, a child of B gets A's. Reaching id 0 or an id out of range
    // leaves the guid empty, which means no parent type.
    for (QXClassId id = QXGetClassRecord(classId).parent; id != 0 && id < count && guid == QXGuid{};
         id = QXGetClassRecord(id).parent)
        guid = QXGetClassParameterGuid(id);
    return guid;
}
} // namespace

// The order of the steps fixes the indices. Types after the class loop move when a class with a
// type is added, so anything stored should name a type by guid, as QXParameterIn does in its saved
// state.
void QXParameterManager::RegisterDefaultTypes()
{
    const auto registerPlain = [this](const PlainType& plain) {
        QXParameterTypeRecord type;
        // Assigns only the callback part of the record, its base class; the lines below fill the
        // rest.
        static_cast<QXValueCallbacks&>(type) = plain.callbacks;
        type.name = plain.name;
        type.guid = plain.guid;
        type.parent = plain.parent;
        type.holdsPointer = plain.size == PointerSize;
        type.defaultSize = type.holdsPointer ? static_cast<int>(sizeof(void*)) : plain.size;
        type.flags = plain.flags;
        type.classId = plain.classId;
        type.owningManager = plain.owningManager;
        RegisterType(type);
    };

    for (const PlainType& type : PlainTypes)
        registerPlain(type);
    for (const ListType& type : ListTypes) {
        if (type.kind == Enum)
            RegisterEnumType(type.guid, type.name, type.entries);
        else
            RegisterFlagsType(type.guid, type.name, type.entries);
    }
    JxArray<JxString> classes;
    for (int id = 1; id < QXGetClassCount(); ++id) {
        const auto typeName = QXGetClassRecord(id).callbacks.typeName;
        // Without a type name the class gets neither a type nor an entry in the list.
        if (typeName == nullptr)
            continue;
        const QXGuid guid = QXGetClassParameterGuid(id);
        // A class without a guid gets no type of its own but still appears in Registered Class.
        if (guid != QXGuid{}) {
            registerPlain({typeName(), guid, 4, ParentTypeOf(id), Object, 0, static_cast<QXClassId>(id)});
        }
        JxString entry;
        // A class Foo with id 7 gives Foo=7, the form the list tables use.
        entry.PrintFormatted("%s=%d", typeName(), id);
        classes.PushBack(std::move(entry));
    }
    RegisterEnumType(Types::RegisteredClass, "Registered Class", JoinEntries(classes).CStr());
    RegisterEnumType(Types::RegisteredParameter, "Registered Parameter", "NA=0");
    // RegisterEnumType is given no callbacks, so create is set on the finished record, which has
    // to be registered before it can be looked up.
    GetTypeRecordByGuid(Types::RegisteredParameter)->create = QXCreateRegisteredParameter;
    for (const PlainType& type : ShaderTypes)
        registerPlain(type);

    JxString errors;
    for (const QXResultText& result : QXResultTexts) {
        // The comma goes before each entry but the first; names A and B with codes 0 and -1 give
        // A=0,B=-1.
        if (!errors.IsEmpty())
            errors.AppendChar(',');
        errors.AppendText(result.name);
        errors.AppendChar('=');
        errors.AppendInt(result.code);
    }
    RegisterEnumType(Types::Error, "Error", errors.CStr());
}

/*
 * Gives the ids by which classes, interfaces and kinds of classes are told apart. An id is two
 * 32-bit numbers, and two ids are equal only when both numbers are. ClassId and Interface_ID are
 * separate types, so the compiler rejects a comparison of one with the other. The constants are
 * inline, so the header can be included in many files without defining them twice.
 */
#pragma once

#include <cstdint>

/// Names one class of objects, modifiers, controllers, materials or maps.
struct ClassId
{
    // An id left at its defaults is {0, 0}, which none of the constants below uses.
    std::uint32_t first = 0;
    std::uint32_t second = 0;
    friend bool operator==(const ClassId&, const ClassId&) = default;
};

/// Names one interface that an object offers beside its own.
struct Interface_ID
{
    std::uint32_t first = 0;
    std::uint32_t second = 0;
    friend bool operator==(const Interface_ID&, const Interface_ID&) = default;
};

/// The kinds that all classes fall into.
enum SuperClassId : std::uint32_t
{
    // These convert to integers by themselves, as the enum is unscoped. StandardMaterialClass also
    // starts with 2, so a kind must not be compared with the first number of a class id.
    DerivedObjectSuperClass = 2,
    GeometrySuperClass = 0x10,
    CameraSuperClass = 0x20,
    LightSuperClass = 0x30,
    ShapeSuperClass = 0x40,
    HelperSuperClass = 0x50,
    SceneExportSuperClass = 0xA20,
};

// Objects.
inline constexpr ClassId TriangleObjectClass{9, 0};
inline constexpr ClassId PatchObjectClass{0x1030, 0};
inline constexpr ClassId SplineShapeClass{0x41, 1};
inline constexpr ClassId BoxObjectClass{0x11, 1};
inline constexpr ClassId TargetObjectClass{0x1020, 0};
inline constexpr ClassId BoneObjectClass{0x28bf6e8d, 0x2ecca840};
inline constexpr ClassId BipedObjectClass{0x9125, 0};
inline constexpr ClassId LightObjectClass{0x31, 1};
inline constexpr ClassId CameraObjectClass{0x21, 1};
inline constexpr ClassId DummyObjectClass{0x51, 1};

// Modifiers.
inline constexpr ClassId MorpherClass{0x17bb6854, 0xa5cba2a3};
inline constexpr ClassId SkinClass{0x0095c723, 0x00015666};
inline constexpr ClassId PhysiqueClass{0x100, 0};
inline constexpr ClassId PointDeformerClass{0x61, 1};

// Controllers.
inline constexpr ClassId LinearFloatClass{0x2001, 0};
inline constexpr ClassId LinearPositionClass{0x2002, 0};
inline constexpr ClassId LinearRotationClass{0x2003, 0};
inline constexpr ClassId LinearScaleClass{0x2004, 0};
inline constexpr ClassId PositionRotationScaleClass{0x2005, 0};
inline constexpr ClassId BezierFloatClass{0x2007, 0};
inline constexpr ClassId BezierPositionClass{0x2008, 0};
inline constexpr ClassId SmoothRotationClass{0x2009, 0};
// The numbers don't run on evenly: 0x2009 is followed by 0x2010, and 0x442313 by 0x442315, so no
// id can be worked out from the one before it.
inline constexpr ClassId BezierScaleClass{0x2010, 0};
inline constexpr ClassId TcbFloatClass{0x442311, 0};
inline constexpr ClassId TcbPositionClass{0x442312, 0};
inline constexpr ClassId TcbRotationClass{0x442313, 0};
inline constexpr ClassId TcbScaleClass{0x442315, 0};
inline constexpr ClassId FunctionControllerClass{0x71, 1};
inline constexpr ClassId FootstepControllerClass{0x3011, 0};
inline constexpr ClassId BipedSlaveControllerClass{0x9154, 0};
inline constexpr ClassId BipedBodyControllerClass{0x9156, 0};

// Materials, maps and viewport effects.
inline constexpr ClassId StandardMaterialClass{2, 0};
inline constexpr ClassId MultiMaterialClass{0x200, 0};
inline constexpr ClassId BlendMaterialClass{0x250, 0};
inline constexpr ClassId ShellMaterialClass{0x255, 0};
inline constexpr ClassId CompositeMaterialClass{0x61dc0cd7, 0x13640af6};
inline constexpr ClassId BitmapTextureClass{0x240, 0};
inline constexpr ClassId LightmapEffectClass{0x727d33be, 0x3255c000};

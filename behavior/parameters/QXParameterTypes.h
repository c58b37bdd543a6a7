/*
 * Names parameter types by compile-time GUIDs, so that callbacks can tell types apart by comparing
 * constants instead of asking the manager. Dependency options pick their defaults this way, and
 * the getters for collections and curves refuse parameters of another type. Saved files name types
 * by GUID as well, which is why QXCurrentParameterType has to translate those that were replaced;
 * a changed constant would no longer match what older files hold.
 */
#pragma once

#include "mathlib/containers/QXGuid.h"

/// GUIDs of the parameter types that every engine context knows. The type of an object class is found with
/// QXGetClassParameterGuid.
struct QXParameterTypes
{
    static constexpr QXGuid None{0x1CB10760, 0x419F50C5};
    static constexpr QXGuid Buffer{0x4D082C90, 0x0C8339A2};
    // The four dependency types share one kind of value and one set of callbacks. The GUID alone
    // decides which defaults such a value starts from and is saved against.
    static constexpr QXGuid CopyDependencies{0x748D4E0D, 0x3BF7195B};
    static constexpr QXGuid DeleteDependencies{0x69590C80, 0x30B61630};
    static constexpr QXGuid ReplaceDependencies{0x7F2E61BD, 0x007D6890};
    static constexpr QXGuid SaveDependencies{0x0C187C6F, 0x54F87691};
    static constexpr QXGuid Float{0x47884C3F, 0x432C2C20};
    static constexpr QXGuid Angle{0x11262CF5, 0x30B0233A};
    static constexpr QXGuid FloatSlider{0x429D42CF, 0x211C0CC2};
    static constexpr QXGuid Integer{0x5A5716FD, 0x44E276D7};
    static constexpr QXGuid Time{0x54B4422B, 0x730F0F4F};
    static constexpr QXGuid Boolean{0x1AD52A8E, 0x5E741920};
    static constexpr QXGuid String{0x6BD010E2, 0x115617EA};
    static constexpr QXGuid Vector{0x48824EAE, 0x2FE47960};
    static constexpr QXGuid EulerAngles{0x13B01B3C, 0x1942583E};
    static constexpr QXGuid Quaternion{0x06C439EE, 0x45B50FC2};
    static constexpr QXGuid Vector4D{0x6C439EE0, 0x2FE47960};
    static constexpr QXGuid Rectangle{0x7AB20D20, 0x693044A9};
    static constexpr QXGuid Vector2D{0x4EFCB34A, 0x6079E42F};
    static constexpr QXGuid Matrix{0x643F046E, 0x65211B71};
    static constexpr QXGuid Color{0x57D42FEE, 0x7CBB3B91};
    static constexpr QXGuid Box{0x668649C8, 0x283E2EE1};
    // QXGetCollection compares with exactly this GUID before it treats the value's bytes as a
    // pointer to an array of ids.
    static constexpr QXGuid Collection{0x71DF7142, 0xC437133A};
    static constexpr QXGuid Percentage{0xF3C84B4E, 0x0FFACC34};
    static constexpr QXGuid Message{0x03881E12, 0x5BA34E2B};
    static constexpr QXGuid Curve2D{0x20AD345D, 0x1AFB25B1};
    static constexpr QXGuid Attribute{0x3EA34EE9, 0x09FA5366};
    static constexpr QXGuid Script{0x7EA4176D, 0x1B405D30};
    static constexpr QXGuid StateChunk{0x9FB5E33C, 0x134CB77E};
    static constexpr QXGuid Pointer{0x50766059, 0x159D4BDE};
    static constexpr QXGuid UnicodeString{0x02893670, 0x482D5151};
    static constexpr QXGuid RegisteredClass{0x19644E43, 0x4D6F6123};
    // QXEnumText refreshes the manager's list of registered types when it meets this type, since
    // the names it shows can change while the program runs.
    static constexpr QXGuid RegisteredParameter{0x34517DF5, 0x045E4965};
    static constexpr QXGuid Shader{0x66A07E01, 0x0E5C468D};
    static constexpr QXGuid ShaderTechnique{0x44AF1E63, 0x3C2C0D3E};
    static constexpr QXGuid ShaderPass{0x2D0168DD, 0x1622074F};
    static constexpr QXGuid Error{0x03F35054, 0x0CF137C5};
};

/// The type that took the place of one that older files name; any other type stays itself.
QXGuid QXCurrentParameterType(const QXGuid& saved);

/*
 * Defines the numeric codes that engine operations answer and the row layout of the table that
 * gives each code a name and a text. The enumeration's underlying type is QXResult, so its items
 * convert to that type without a cast.
 */
#pragma once

#include "Sources/QXTypes.h"

/// What engine operations answer.
struct QXResults
{
    enum : QXResult
    {
        // The only code that isn't negative. The values have gaps, such as -7 to -11 and -59 to
        // -121, so a code can't serve as an index into the table.
        Ok = 0,
        InvalidParameter = -1,
        InvalidParameterType = -2,
        InvalidSize = -3,
        InvalidOperation = -4,
        OperationNotImplemented = -5,
        OutOfMemory = -6,
        NotImplemented = -7,
        NotFound = -11,
        NoLevel = -13,
        CannotCreateRenderContext = -14,
        NotificationNotHandled = -16,
        AlreadyPresent = -17,
        InvalidRenderContext = -18,
        RenderContextInactive = -19,
        NoLoadPlugins = -20,
        NoSavePlugins = -21,
        InvalidFile = -22,
        InvalidPlugin = -23,
        NotInitialized = -24,
        InvalidMessage = -25,
        InvalidPrototype = -28,
        NoDLLFound = -29,
        AlreadyRegisteredDLL = -30,
        InvalidDLL = -31,
        InvalidObject = -34,
        InvalidConsoleWindow = -35,
        InvalidKinematicChain = -36,
        NoKeyboard = -37,
        NoMouse = -38,
        NoJoystick = -39,
        IncompatibleParameters = -40,
        NoRenderEngine = -44,
        NoCurrentLevel = -45,
        SoundDisabled = -46,
        DirectInputDisabled = -47,
        InvalidGUID = -48,
        NotEnoughDiskPlace = -49,
        CannotWriteToFile = -50,
        BehaviorAddDenied = -51,
        IncompatibleClassID = -52,
        ManagerAlreadyExists = -53,
        Paused = -54,
        PluginsMissing = -55,
        ObsoleteQuillmar = -56,
        FileCRCError = -57,
        AlreadyFullscreen = -58,
        Canceled = -59,
        NoAnimationKey = -121,
        InvalidIndex = -122,
        IndexAnimation = -123,
    };
};

/// One row of the table of result codes.
struct QXResultText
{
    QXResult code;
    const char* name; ///< item name in the enumeration "Error"
    const char* text;
};

// Matches the 51 codes above, Ok included. If the table had fewer rows than this, the rest would
// be zeroed and read as Ok with null texts.
inline constexpr int QXResultTextCount = 51;
extern const QXResultText QXResultTexts[QXResultTextCount];

/// The text of a code for reports and message boxes; a constant.
const char* QXErrorMessage(QXResult code);

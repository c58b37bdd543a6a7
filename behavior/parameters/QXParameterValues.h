#pragma once

#include "behavior/parameters/QXParameterTypeRecord.h"

class QXCurve2D;
class QXObjectIdArray;

// The callbacks of the engine's own parameter types; type records name those that apply. Texts are parsed
// into the value, or written into the buffer, if there is one; the answer is then the length with the
// terminator, 0 when there is nothing to show.

// Copies between parameters of compatible types
/// As many bytes as both values have.
QXResult QXCopyBytes(QXParameter* destination, QXParameter* source);
/// The destination takes on the source's size.
QXResult QXCopySized(QXParameter* destination, QXParameter* source);
/// By what the types save and load.
QXResult QXCopyThroughChunk(QXParameter* destination, QXParameter* source);

// Texts of plain values
int QXIntegerText(QXParameter* parameter, char* buffer, bool parse);
int QXFloatText(QXParameter* parameter, char* buffer, bool parse);
int QXPercentageText(QXParameter* parameter, char* buffer, bool parse);
int QXSliderText(QXParameter* parameter, char* buffer, bool parse);
int QXAngleText(QXParameter* parameter, char* buffer, bool parse);
int QXEulerAnglesText(QXParameter* parameter, char* buffer, bool parse);
int QXTimeText(QXParameter* parameter, char* buffer, bool parse);
int QXBooleanText(QXParameter* parameter, char* buffer, bool parse);
int QXStringText(QXParameter* parameter, char* buffer, bool parse);
int QXVectorText(QXParameter* parameter, char* buffer, bool parse);
int QXVector2DText(QXParameter* parameter, char* buffer, bool parse);
int QXFourFloatsText(QXParameter* parameter, char* buffer, bool parse);
int QXRectangleText(QXParameter* parameter, char* buffer, bool parse);
int QXBoxText(QXParameter* parameter, char* buffer, bool parse);
int QXColorText(QXParameter* parameter, char* buffer, bool parse);
int QXMatrixText(QXParameter* parameter, char* buffer, bool parse);

// Texts of values that name something else
int QXEnumText(QXParameter* parameter, char* buffer, bool parse);
int QXFlagsText(QXParameter* parameter, char* buffer, bool parse);
int QXStructText(QXParameter* parameter, char* buffer, bool parse);
int QXMessageText(QXParameter* parameter, char* buffer, bool parse);
int QXAttributeText(QXParameter* parameter, char* buffer, bool parse);
int QXObjectText(QXParameter* parameter, char* buffer, bool parse);
int QXCollectionText(QXParameter* parameter, char* buffer, bool parse);

QXResult QXCreateIdentityMatrix(QXParameter* parameter);
/// Brings the list of registered types up to date first.
QXResult QXCreateRegisteredParameter(QXParameter* parameter);
QXResult QXCheckObject(QXParameter* parameter);

// Values that own something. An array of object ids:
/// Null for parameters of other types.
QXObjectIdArray* QXGetCollection(QXParameter* parameter);
QXResult QXCreateCollection(QXParameter* parameter);
QXResult QXDestroyCollection(QXParameter* parameter);
QXResult QXCopyCollection(QXParameter* destination, QXParameter* source);
QXResult QXCheckCollection(QXParameter* parameter);
void QXSaveLoadCollection(QXParameter* parameter, std::unique_ptr<QXChunk>& slot, bool load);

// A chunk:
QXResult QXCreateStateChunk(QXParameter* parameter);
QXResult QXDestroyStateChunk(QXParameter* parameter);
QXResult QXCopyStateChunk(QXParameter* destination, QXParameter* source);
void QXSaveLoadStateChunk(QXParameter* parameter, std::unique_ptr<QXChunk>& slot, bool load);

// Dependency options:
QXResult QXCreateDependencies(QXParameter* parameter);
QXResult QXDestroyDependencies(QXParameter* parameter);
QXResult QXCopyDependencies(QXParameter* destination, QXParameter* source);
void QXSaveLoadDependencies(QXParameter* parameter, std::unique_ptr<QXChunk>& slot, bool load);

// A curve:
/// Null for parameters of other types.
QXCurve2D* QXGetCurve2D(QXParameter* parameter);
QXResult QXCreateCurve2D(QXParameter* parameter);
QXResult QXDestroyCurve2D(QXParameter* parameter);
QXResult QXCopyCurve2D(QXParameter* destination, QXParameter* source);
void QXSaveLoadCurve2D(QXParameter* parameter, std::unique_ptr<QXChunk>& slot, bool load);

// One parameter for each member of a structure:
QXResult QXCreateStruct(QXParameter* parameter);
QXResult QXDestroyStruct(QXParameter* parameter);
QXResult QXCopyStruct(QXParameter* destination, QXParameter* source);
void QXSaveLoadStruct(QXParameter* parameter, std::unique_ptr<QXChunk>& slot, bool load);

// An address of this process, which is neither copied nor saved:
QXResult QXKeepPointer(QXParameter* destination, QXParameter* source);
void QXSaveLoadPointer(QXParameter* parameter, std::unique_ptr<QXChunk>& slot, bool load);

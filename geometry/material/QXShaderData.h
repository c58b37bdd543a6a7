#pragma once

#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxString.h"

#include <cstdint>
#include <memory>

class QXEngineContext;
class QXParameter;
class QXShader;

/// The shader of a material, or of a channel of a mesh, with the values that it is drawn with.
struct QXShaderData
{
    static constexpr int NoTechnique = -1;

    /// Takes the shader's parameters and its default technique.
    void Initialise();
    /// Brings parameters and technique up to date with the shader.
    void Refresh();
    /// Null when there is no parameter of that name.
    QXParameter* FindParameter(const char* name) const;

    QXShader* shader = nullptr; ///< null also when there is no shader of the saved name
    std::uint32_t scratch = 0;  ///< for the shader alone
    JxString techniqueName;
    bool choose = false; ///< handed to the shader with the technique's name
    int technique = NoTechnique;
    bool secondFlag = false;          ///< only saved and loaded
    JxArray<QXParameter*> parameters; ///< objects of the engine context, destroyed with the record
};

/// The shader of that name; null while there is no shader manager.
QXShader* QXFindShader(const QXEngineContext* context, const char* name);

/// Destroys the parameters and the record.
void QXDestroyShaderData(QXEngineContext* context, std::unique_ptr<QXShaderData>& data);

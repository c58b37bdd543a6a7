/*
 * Test doubles for a shader and its manager that write shading steps as characters into one
 * string, so a test can compare the order of calls with an expected text. The manager holds both
 * the string and the shader, and the shader appends through a reference, so the marks of both
 * stand in call order. Queries give fixed answers and leave no mark.
 */
#pragma once

#include "Sources/QXEngineContext.h"
#include "render/QXShaderManager.h"

#include <string>

/// A shader that notes how it is used: a technique with its number, each pass in parentheses. It has two
/// passes.
class ScriptedShader final : public QXShader
{
public:
    explicit ScriptedShader(std::string& calls) : calls(calls) {}

    const char* GetName() const override { return "scripted"; }
    bool IsValid() const override { return true; }
    int Begin() override
    {
        // The 2 returned is the number of passes. A caller that selects technique 0, begins, runs
        // passes 0 and 1 and ends leaves "T0B(0)(1)E", set between "[" and "]" when the manager's
        // shading calls surround it.
        calls += 'B';
        return 2;
    }
    void BeginPass(int pass) override { calls += '(' + std::to_string(pass); }
    void EndPass() override { calls += ')'; }
    void CommitParameters() override {}
    void End() override { calls += 'E'; }
    void SelectTechnique(int technique) override { calls += 'T' + std::to_string(technique); }
    int FindPass(const char*) const override { return -1; }
    void TakeParameters(QXShaderData*) override {}
    bool RefreshParameters(std::uint32_t&, JxArray<QXParameter*>&) override { return true; }
    void GetDefaultTechnique(int& technique, JxString& name) const override
    {
        technique = 0;
        name = "first";
    }
    // Knows just the name that GetDefaultTechnique gives: "first" answers 0, another name -1.
    int FindTechnique(const char* name, bool) const override { return JxStringRef(name) == "first" ? 0 : -1; }
    bool HasVertexPrograms(int) const override { return vertexPrograms; }
    void SetSource(const char*, int) override {}
    void MarkAsBuiltIn() override {}
    void PrepareForObject(RQX3dEntity*, QXMaterial*, QXShaderData*, QXRenderContext*) override {}
    void SetObjectParameters(RQX3dEntity*, QXMaterial*, QXShaderData*, QXRenderContext*) override {}

    std::string& calls;
    // A test sets this to choose what HasVertexPrograms answers, whatever the technique number.
    bool vertexPrograms = false;
};

/// A shader manager with that one shader. Belongs to the engine context.
class ScriptedShaderManager final : public QXShaderManager
{
public:
    explicit ScriptedShaderManager(QXEngineContext* context)
        : QXShaderManager(context, Guid, "scripted shader manager")
    {
        context->RegisterManager(this);
    }

    bool SkinsInHardware() const override { return false; }
    bool RefusesAnaglyph() const override { return false; }
    void BeginShading(QXRenderContext*) override { calls += '['; }
    void EndShading(QXRenderContext*) override { calls += ']'; }
    void GetShaderVersions(float& vertexVersion, float& pixelVersion) const override
    {
        vertexVersion = pixelVersion = 2.0f;
    }
    int CountShaders() const override { return 1; }
    QXShader* FindShader(const char* name) const override
    {
        return JxStringRef(name) == shader.GetName() ? &shader : nullptr;
    }
    QXShader* MakeShader(const char*) override { return nullptr; }
    void ReleaseShader(QXShader*) override {}
    bool CompileShader(QXShader*, JxArray<JxString>&) override { return true; }
    void OnRenderContextCreated(QXRenderContext*) override {}
    void OnRenderContextDestroyed(QXRenderContext*) override {}
    std::uint32_t GetChangeCounter() const override { return 0; }
    bool UsesCornerTangents() const override { return false; }

    // Must stay declared before the shader, which refers to it: members are built in this order
    // and destroyed in reverse.
    std::string calls;
    // Mutable because FindShader is const yet hands out a pointer through which the shader can be
    // changed.
    mutable ScriptedShader shader{calls};
};

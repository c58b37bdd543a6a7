/*
 * Ties the fields of the render settings to named variables and carries changes of four of them
 * over to the render contexts. A table gives each variable its field, flags and texts.
 * RegisterSettings hands the addresses of the fields to the variable manager, so that a write to a
 * variable lands in the settings, and UnregisterSettings ends this. After a write, a watcher reads
 * the new value from the settings and adjusts, reopens or redraws the render contexts. A field
 * that is written directly, as in SetTextureVideoFormat, reaches no watcher.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXRenderContext.h"
#include "render/RQXRenderManager.h"
#include "render/rasterizer/QXRasterizerContext.h"

#include <variant>

namespace {

using Settings = QXRenderSettings;

// For choices that belong in saved files, such as antialiasing and the video formats.
constexpr std::uint32_t Saved = QXVariableFlags::SavedWithLevel | QXVariableFlags::SavedWhenModified;
// For measured values: the engine writes the field itself, and whoever goes through the variable
// manager may only read it.
constexpr std::uint32_t Result = QXVariableFlags::ReadOnly;

// The word before the colon tells the kind of value. Unlike "enum:" and "flag:", this one needs no
// list after it.
constexpr const char* Bool = "bool:";
// The numbers 1 to 9 appear twice, with a spaced name and with one that begins with an underscore,
// so that two names lead to the same number. The numbers must agree with JxPixelFormat, since the
// field is cast to it and from it.
constexpr const char* PixelFormat =
    "enum:0=Unknown;1=32 bits ARGB 8888;2=32 bits RGB  888;3=24 bits RGB  888;4=16 bits RGB  565;"
    "5=16 bits RGB  555;6=16 bits ARGB 1555;7=16 bits ARGB 4444;8=8 bits RGB  332;9=8 bits ARGB 2222;"
    "1=_32_ARGB8888;2=_32_RGB888;3=_24_RGB888;4=_16_RGB565;5=_16_RGB555;6=_16_ARGB1555;7=_16_ARGB4444;"
    "8=_8_RGB332;9=_8_ARGB2222";

// One row of the table from which variables are registered and unregistered; a new setting needs a
// row here and a field in the settings.
struct SettingVariable
{
    // The group, a slash and the name within the group. It is also the key by which the variable
    // is unregistered and watched, so the spelling must match that of WatchedVariables.
    const char* name;
    // A pointer to a member, not an address: the table can be constant, and the same row finds the
    // field both in the manager's settings and in the defaults. Which of the two types it holds
    // decides how the variable is registered.
    std::variant<std::int32_t Settings::*, float Settings::*> field;
    // 0 for a variable that is neither saved nor read-only.
    std::uint32_t flags;
    const char* representation; ///< null for plain numbers
    const char* description;
};

// Their order shows in the manager data of saved files.
constexpr SettingVariable Variables[] = {
    {"Profiling/RenderStateCacheHit", &Settings::renderStateCacheHit, Result, nullptr,
     "Number of hits per frame in the render state cache."},
    {"Profiling/RenderStateCacheMiss", &Settings::renderStateCacheMiss, Result, nullptr,
     "Number of misses per frame in the render state cache."},
    {"Profiling/Average FPS", &Settings::averageFps, Result, nullptr, "Average frames per second."},
    {"QX2_3D/ForceLinearFog", &Settings::forceLinearFog, 0, Bool,
     "Disables exponential fogs and enables linear fogs."},
    {"QX2_3D/EnableScreenDump", &Settings::enableScreenDump, 0, Bool,
     "Enable CTRL+ALT+F10 to dump screen content to files"},
    {"QX2_3D/EnableDebugMode", &Settings::enableDebugMode, 0, Bool,
     "Enable CTRL+ALT+F11 to draw render sequence and states"},
    {"QX2_3D/VertexCache", &Settings::vertexCache, 0, nullptr,
     "Default size of the graphic card vertex cache"},
    {"QX2_3D/ForceVBLRate", &Settings::forceVblRate, 0, nullptr,
     "Number of VBL clock to wait before presenting the current rendering.\n"
     " Should stay at 0 unless you want to force a the frame rate to stay at a given fraction of motion "
     "refresh "
     "rate.\n"
     " If this value is different from 0 it overrides the current time preferences.\n"
     " For DirectX renderers using values above 1 is only supported on fullscreen devices\n"
     "and is dependant on the hardware capabilities."},
    {"QX2_3D/BatchingDisable", &Settings::batchingDisable, 0, Bool,
     "The default mode for rendering is to batch objects with same material so that they are rendered "
     "together "
     "for maximum performance. This can be disabled by setting this variable to TRUE so that object are "
     "rendered in hierarchical order."},
    {"QX2_3D/EnableRefRasterizer", &Settings::enableRefRasterizer, 0, Bool,
     "Enable the detection of the DX9 reference rasterizer to debug pixel and vertex shader.\n"
     "Value must be commited and Orbisk restarted to take effect."},
    {"QX2_3D/DebugModeLineCount", &Settings::debugModeLineCount, 0, nullptr,
     "Number of lines displayed in Debug Mode (See QX2_3D\\EnableDebugMode)."},
    {"QX2_3D/SortTransparentObjects", &Settings::sortTransparentObjects, 0, Bool,
     "Transparents objects are sorted from back to front before being rendered"},
    {"QX2_3D/TextureCacheManagement", &Settings::textureCacheManagement, 0, Bool,
     "Enable Texture management"},
    {"QX2_3D/ForceSoftware", &Settings::forceSoftware, 0, Bool, "Disable Hardware renderers"},
    {"QX2_3D/DisableFilter", &Settings::disableFilter, 0, Bool,
     "Force the texture filtering to nearest (useful in software mode) "},
    {"QX2_3D/DisableDithering", &Settings::disableDithering, 0, Bool,
     "Disable dithering (useful in software mode)"},
    {"QX2_3D/DisableMipmap", &Settings::disableMipmap, 0, Bool,
     "Disable mipmap filtering (useful in software mode)"},
    {"QX2_3D/DisableSpecular", &Settings::disableSpecular, 0, Bool,
     "Disable specular highlights (useful in software mode)"},
    {"QX2_3D/DisablePerspectiveCorrection", &Settings::disablePerspectiveCorrection, 0, Bool,
     "Disable texture perspective correction (useful in software mode)"},
    {"QX2_3D/DisableTexturesFlushing", &Settings::disableTexturesFlushing, 0, Bool,
     "Disable the flushing of textures and sprites from video memory (scene changes)"},
    {"QX2_3D/UsePixelFog", &Settings::usePixelFog, 0, Bool, "Enable Pixel Fog"},
    {"QX2_3D/DisableAnimationSorting", &Settings::disableAnimationSorting, 0, Bool,
     "Disables the sorting of animations for character LOD the first time they are used..."},
    {"QX2_3D/Antialias", &Settings::antialias, Saved, nullptr, "Enable antialiasing (values from 0 to 16)"},
    {"QX2_3D/MaxAnisotropy", &Settings::maxAnisotropy, Saved, nullptr,
     "Max MaxAnisotropy - DX9 only (values from 0 to video card dependant value,)"},
    {"QX2_3D/TextureVideoFormat", &Settings::textureVideoFormat, Saved, PixelFormat,
     "Default Video format for textures being created"},
    {"QX2_3D/SpriteVideoFormat", &Settings::spriteVideoFormat, Saved, PixelFormat,
     "Default Video format for sprites being created"},
    {"QX2_3D/BitmapSystemCaching", &Settings::bitmapSystemCaching, Saved,
     "enum:0=Procedural;1=VideoShadow;2=Discard",
     "Default system caching for sprites/textures being created"},
    {"QX2_3D/DisplayObjectInformation", &Settings::displayObjectInformation, 0,
     "flag:1=AABB;2=OBB;4=HAABB;8=Sphere;16=Vertices;32=Vertices Normals;64=Faces;128=Faces "
     "Normals;256=Patches",
     "Object Information displayed"},
    {"QX2_3D/DX5LightingModel", &Settings::dx5LightingModel, Saved, Bool,
     "Use the DX5 Lighting Model (usefull for back compatibility). Otherwise use the GL/DX7+ lighting model"},
    {"Profiling/ProfilingBar", &Settings::profilingBar, 0, Bool,
     "Displays the repartition of the processing in a color on-screen bar."},
    {"Profiling/ProfilingHistogram", &Settings::profilingHistogram, 0, Bool,
     "Displays the repartition of the processing in a color on-screen histogram, along with a running FPS."},
    {"Profiling/ProfilingHistogramRate", &Settings::profilingHistogramRate, 0, nullptr,
     "Sample rate of the histogram, in ms."},
    {"Points Cloud/VerticesPerVB", &Settings::pointsPerVertexBuffer, 0, nullptr,
     "When using point clouds, maximum number of vertices that should be put in a single vertex buffer"},
    {"Points Cloud/MaxTimeToFillVB", &Settings::pointsMaxFillTime, 0, nullptr,
     "Time (in ms) allowed to fill vertex buffers. If time to fill is above, the operation is postponed to "
     "the "
     "next frame."},
    {"Points Cloud/DefaultPrecision", &Settings::pointsDefaultPrecision, 0, nullptr,
     "Default precision used when creating clouds without a .Desc file."},
    {"Points Cloud/MinPointSize", &Settings::pointsMinSize, 0, nullptr,
     "Minimum size a point can have when displayed using point sprites."},
    {"Points Cloud/MaxPointSize", &Settings::pointsMaxSize, 0, nullptr,
     "Maximum size a point can have when displayed using point sprites.\n"
     "This value can clamped to lower values is the hardware does not support it."},
    {"Points Cloud/ProfMem_Tree", &Settings::pointsTreeMemory, 0, nullptr,
     "Total Memory taken by the cloud points storage."},
    {"Points Cloud/ProfMem_Attributes", &Settings::pointsAttributeMemory, 0, nullptr,
     "Total Memory taken by the storage of cloud points attribute."},
    {"Points Cloud/ProfMem_VideoMem", &Settings::pointsVideoMemory, 0, nullptr,
     "Memory taken in video memory by the storage of cloud points data."},
    {"Points Cloud/ProfCount_Points", &Settings::pointsCount, 0, nullptr, "Number of points in the cloud."},
    {"Points Cloud/ProfCount_PointsDrawn", &Settings::pointsDrawn, 0, nullptr,
     "Number of points being drawn."},
    {"Points Cloud/ProfCount_VBDrawn", &Settings::pointsBuffersDrawn, 0, nullptr,
     "Number of vertex buffers being drawn."},
    {"Points Cloud/ProfTime_Loading", &Settings::pointsLoadingTime, 0, nullptr,
     "Time taken to load the last point cloud."},
    {"Points Cloud/ProfTime_LOD Creation", &Settings::pointsLodTime, 0, nullptr,
     "Time taken to compute the levels of detail."},
    {"Points Cloud/ProfTime_Culling", &Settings::pointsCullingTime, 0, nullptr,
     "Time taken to compute the parts of the cloud to display."},
    {"Points Cloud/ProfTime_VBFill", &Settings::pointsFillTime, 0, nullptr,
     "Last Time taken to fill the vertex buffers."},
    {"QX2_3D/LinkLightMapTransparency", &Settings::linkLightMapTransparency, 0, Bool,
     "Determines if transparent object's additionnal lightmap channel must be rendered in single pass to "
     "link "
     "base material and channel transparency"},
    {"QX2_3D/ForceGPUFlushing", &Settings::forceGpuFlushing, Saved, nullptr,
     "Forces GPU to process buffered commands every x frames"},
    {"QX2_3D/SaveOptimizedMesh", &Settings::saveOptimizedMesh, 0, Bool, "Enable saving optimized mesh"},
    {"QX2_3D/ForceTwoSidedLighting", &Settings::forceTwoSidedLighting, Saved, Bool,
     "Force Two-Sided lighting for double-sided objects that don't use a shader. (OpenGL only)"},
    {"QX2_3D/OffscreenMultiSampledBuffer", &Settings::offscreenMultiSampledBuffer, Saved, Bool,
     "Use an offscreen buffer when multisampling is used."},
};
// Stops the build when a row is lost or added by accident; whoever changes the table on purpose
// changes this number as well.
static_assert(std::size(Variables) == 52);

/// Carries a new value over to the render contexts that have a surface already.
class SettingWatcher : public QXVariableManager::Watcher
{
public:
    // Keeps a reference only. The manager owns its watchers, so it lives longer than they do.
    explicit SettingWatcher(RQXRenderManager& manager) : manager(manager) {}

protected:
    /// Calls `call(renderContext, rasterizerContext)` for each of them.
    template <class Call>
    void ForEachSurface(Call call) const
    {
        // Two checks follow each other: the manager leaves out render contexts that no longer
        // exist, and the lambda leaves out those without a rasterizer context, which have nothing
        // to adjust.
        manager.ForEachRenderContext([&](QXRenderContext& renderContext) {
            if (QXRasterizerContext* rasterizerContext = renderContext.RasterizerContext())
                call(renderContext, *rasterizerContext);
        });
    }

    void Redraw(QXRenderContext& renderContext) const
    {
        // While the engine plays, the next frame shows the change anyway. When it stands still,
        // the old picture would remain until something else asked for a new one.
        if (!manager.GetContext()->IsPlaying())
            renderContext.RenderFrame(0);
    }

    /// Multisampling takes effect when the surface is opened.
    void Reopen(QXRenderContext& renderContext) const
    {
        // -1 is no place in the list of drivers: the call is made to open the surface again, not
        // to choose another driver.
        renderContext.SwitchDriver(-1);
        // Comes second, since the surface opened just now has no picture yet.
        Redraw(renderContext);
    }

    /// OpenGL drivers keep the surface that they have.
    static bool CanReopen(const QXRasterizerContext& rasterizerContext)
    {
        return rasterizerContext.GetDriver()->GetKind() != QXRasterizerDriverKind::OpenGL;
    }

    RQXRenderManager& manager;
};

// Passes the new level on to each surface and writes back what the rasterizer context made of it,
// so that the variable tells the level in use and not the one asked for.
class MaxAnisotropyWatcher final : public SettingWatcher
{
    using SettingWatcher::SettingWatcher;

    void AfterWrite(const char* name) override
    {
        // A reference, not a copy: when a lower level is written back below, the render contexts
        // that follow are compared with that one and not with the first wish.
        const std::int32_t& wanted = manager.GetSettings().maxAnisotropy;
        ForEachSurface([&](QXRenderContext&, QXRasterizerContext& rasterizerContext) {
            // Also ends the matter if the write below calls this watcher again. Say 16 is wanted
            // and 8 applied: 8 is written back, and a second pass finds 8 in this render context
            // and leaves it alone.
            if (rasterizerContext.GetMaxAnisotropy() == wanted)
                return;
            const int applied = rasterizerContext.SetMaxAnisotropy(wanted);
            // Goes through the variable manager, not straight to the field, so that the change is
            // made like any other write to the variable.
            if (applied != wanted)
                manager.GetContext()->GetVariableManager()->SetIntValue(name, applied);
        });
    }
};

// Brings a new number of samples to the surfaces, which have to be opened again for it. Surfaces
// that have the number already are left as they are, since reopening is costly and draws a new
// picture.
class AntialiasWatcher final : public SettingWatcher
{
    using SettingWatcher::SettingWatcher;

    void AfterWrite(const char*) override
    {
        const bool offscreen = manager.GetSettings().offscreenMultiSampledBuffer != 0;
        ForEachSurface([&](QXRenderContext& renderContext, QXRasterizerContext& rasterizerContext) {
            // Read again for each render context, so that a value changed while an earlier one was
            // reopened is not missed.
            const int samples = manager.GetSettings().antialias;
            // The samples belong either to the surface or to the offscreen buffer, and the other
            // count must be 0. With 4 samples, the pair has to be 4 and 0 without the offscreen
            // buffer, 0 and 4 with it. A surface with the right number in the wrong place is
            // therefore not current.
            const bool isCurrent =
                rasterizerContext.GetMultisampleCount() == (offscreen ? 0 : samples) &&
                rasterizerContext.GetOffscreenMultisampleCount() == (offscreen ? samples : 0);
            if (isCurrent || !CanReopen(rasterizerContext))
                return;
            // Must come before the reopening, which is when the count takes effect.
            rasterizerContext.SetMultisampleCount(samples);
            Reopen(renderContext);
        });
    }
};

// Reacts when the samples are to move between the surface and the offscreen buffer. The number of
// samples itself is the business of AntialiasWatcher.
class OffscreenMultiSampledBufferWatcher final : public SettingWatcher
{
    using SettingWatcher::SettingWatcher;

    void AfterWrite(const char*) override
    {
        const bool offscreen = manager.GetSettings().offscreenMultiSampledBuffer != 0;
        ForEachSurface([&](QXRenderContext& renderContext, QXRasterizerContext& rasterizerContext) {
            // Switched on over a surface with 4 samples, this is 4 while the offscreen count is 0,
            // so the surface is reopened. Without multisampling both are 0 and nothing happens.
            // Switched off, it is 0, and only a surface that has an offscreen buffer with samples
            // is reopened.
            const int wanted = offscreen ? rasterizerContext.GetMultisampleCount() : 0;
            if (rasterizerContext.GetOffscreenMultisampleCount() != wanted && CanReopen(rasterizerContext))
                Reopen(renderContext);
        });
    }
};

// Sets nothing in the rasterizer contexts: a new picture is all that is asked for, and only while
// the engine isn't playing.
class ForceTwoSidedLightingWatcher final : public SettingWatcher
{
    using SettingWatcher::SettingWatcher;

    void AfterWrite(const char*) override
    {
        // Visits the render contexts directly, not through ForEachSurface, so one without a
        // rasterizer context is asked to draw as well.
        manager.ForEachRenderContext([&](QXRenderContext& renderContext) { Redraw(renderContext); });
    }
};

// Place i belongs to watchers[i], and RegisterSettings fills that array in the same order. If two
// names were swapped here alone, each of the two watchers would be called for the other's
// variable. The number of names must equal the size of that array.
constexpr const char* WatchedVariables[] = {"QX2_3D/Antialias", "QX2_3D/MaxAnisotropy",
                                            "QX2_3D/ForceTwoSidedLighting",
                                            "QX2_3D/OffscreenMultiSampledBuffer"};

} // namespace

// The variable manager receives addresses of fields of this object, so the settings must stay
// where they are until UnregisterSettings has run.
void RQXRenderManager::RegisterSettings()
{
    // A fresh object whose initial values serve as the defaults, so that they are written down in
    // one place only, the settings type itself.
    static constexpr Settings Defaults;
    QXVariableManager& variables = *GetContext()->GetVariableManager();
    for (const SettingVariable& variable : Variables) {
        // Null when the row holds an integer field, which is then handled below.
        if (const auto* number = std::get_if<float Settings::*>(&variable.field)) {
            // The first star belongs to the operator that applies a pointer to a member, the
            // second reads that pointer from the variant.
            variables.RegisterFloatVariable(variable.name, &(settings.**number), Defaults.**number,
                                            variable.flags, variable.description);
            continue;
        }
        // Can't throw: the variant has two types, and rows of the other one have left the loop
        // turn above.
        const auto integer = std::get<std::int32_t Settings::*>(variable.field);
        // "QX2_3D/ForceLinearFog" comes with "bool:" and takes this way; "QX2_3D/Antialias" has
        // null and is registered as a plain number.
        if (variable.representation != nullptr)
            variables.RegisterIntVariableRep(variable.name, &(settings.*integer), Defaults.*integer,
                                             variable.flags, variable.representation, variable.description);
        else
            variables.RegisterIntVariable(variable.name, &(settings.*integer), Defaults.*integer,
                                          variable.flags, variable.description);
    }

    watchers[0] = std::make_unique<AntialiasWatcher>(*this);
    watchers[1] = std::make_unique<MaxAnisotropyWatcher>(*this);
    watchers[2] = std::make_unique<ForceTwoSidedLightingWatcher>(*this);
    watchers[3] = std::make_unique<OffscreenMultiSampledBufferWatcher>(*this);
    // Comes after the table, so that each watched variable exists by then. The manager gets bare
    // pointers; the array goes on owning the watchers and must keep them until they are removed.
    for (std::size_t i = 0; i < watchers.size(); ++i)
        variables.AddWatcher(WatchedVariables[i], watchers[i].get());
}

void RQXRenderManager::UnregisterSettings()
{
    QXVariableManager& variables = *GetContext()->GetVariableManager();
    // In the reverse order of the registration: the watchers go first, so that none is left on a
    // variable that is gone. Only the link ends here; the objects stay in the array.
    for (const char* name : WatchedVariables)
        variables.RemoveWatcher(name);
    for (const SettingVariable& variable : Variables)
        variables.UnregisterVariable(variable.name);
}

void RQXRenderManager::SetRenderOption(const char* name, int value)
{
    // "Antialias" becomes "QX2_3D/Antialias". Variables of other groups, such as
    // "Profiling/ProfilingBar", can't be reached this way.
    JxString variable = "QX2_3D/";
    variable.AppendText(name);
    // A write through the variable manager, unlike one to the field, lets the watcher of the
    // variable act on the new value.
    GetContext()->GetVariableManager()->SetIntValue(variable.CStr(), value);
}

void RQXRenderManager::GetTextureVideoFormat(JxImageDesc& out) const
{
    // The cast checks nothing, so the field must hold one of the numbers that the representation
    // lists.
    JxImageDescForPixelFormat(static_cast<JxPixelFormat>(settings.textureVideoFormat), out);
}

JxPixelFormat RQXRenderManager::SetTextureVideoFormat(const JxImageDesc& image)
{
    const JxPixelFormat format = JxPixelFormatOfImage(image);
    // The field is the storage of "QX2_3D/TextureVideoFormat", so the next GetTextureVideoFormat
    // already describes this format.
    settings.textureVideoFormat = static_cast<std::int32_t>(format);
    return format;
}

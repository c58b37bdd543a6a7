/*
 * Stops a running frame so that its draws can be examined one by one. Drawing code adds lines to a
 * list and, when stepping, has the picture presented at once. After a picture was presented,
 * RunDebugMode draws the list and, if wanted, the render states over it, then waits for a key.
 * That key either changes the text, which calls for presenting again, or sets the flags that
 * decide where the next stop is. The flags, the lines and the cursor in the debug member carry all
 * of this from call to call.
 */
#include "mathlib/pictures/JxTextDrawing.h"
#include "platform/system/SystemBitmap.h"
#include "platform/system/SystemClock.h"
#include "platform/system/SystemKeys.h"
#include "platform/system/SystemWindow.h"
#include "render/QXRenderSettings.h"
#include "render/RQXRenderContext.h"
#include "render/RQXRenderManager.h"
#include "render/rasterizer/QXRenderStates.h"

#include <algorithm>
#include <iterator>

using State = QXRenderStateId;

namespace {

constexpr int KeyDelay = 30; // milliseconds between two lines while an arrow key is held
// Milliseconds between two looks at the keyboard, so that waiting doesn't keep a processor busy.
constexpr int PollDelay = 1;

bool IsDebugShortcutDown()
{
    return SystemAreKeysDown({SystemKey::Control, SystemKey::Alt, SystemKey::F11});
}

// The name tables are indexed by the raw state value, so the order of entries matters: comparison
// 4 is LessEqual. Entry 0 also stands in for values past the end.
constexpr const char* ComparisonNames[] = {"Unknown", "Never",    "Less",         "Equal", "LessEqual",
                                           "Greater", "NotEqual", "GreaterEqual", "Always"};
constexpr const char* BlendNames[] = {
    "Unknown",  "Zero",        "One",      "SrcColor",    "InvSrcColor", "SrcAlpha",     "InvSrcAlpha",
    "DstAlpha", "InvDstAlpha", "DstColor", "InvDstColor", "SrcAlphaSat", "BothSrcAlpha", "BothInvSrcAlpha"};
constexpr const char* StencilNames[] = {"Unknown", "Keep",   "Zero", "Replace", "IncrSat",
                                        "DecrSat", "Invert", "Incr", "Decr"};
constexpr const char* FillNames[] = {"Unknown", "Point", "Wireframe", "Solid"};
constexpr const char* ShadeNames[] = {"Unknown", "Flat", "Gouraud", "Phong"};
constexpr const char* CullNames[] = {"Unknown", "None", "CW", "CCW"};
// Zero is a real mode here, so a value out of range reads as None too.
constexpr const char* FogNames[] = {"None", "Exp", "Exp2", "Linear"};

/// Writes render states with their meaning, each on a line of its own.
class StateText
{
public:
    explicit StateText(const RQXRenderContext& view) : view(view) {}

    bool IsOn(std::uint32_t state) const { return view.ReadRenderState(state) != 0; }
    void Switch(const char* label, std::uint32_t state) { Line(label, IsOn(state) ? "On" : "Off"); }
    void Number(const char* label, std::uint32_t state)
    {
        // The empty value leaves the line open for the digits. The cast makes large values
        // negative: a mask of 0xFFFFFFFF is passed on as -1.
        Line(label, "");
        text.AppendInt(static_cast<int>(view.ReadRenderState(state)));
    }
    template <std::size_t Count>
    void Name(const char* label, std::uint32_t state, const char* const (&names)[Count])
    {
        Line(label, NameOf(state, names));
    }
    template <std::size_t Count>
    const char* NameOf(std::uint32_t state, const char* const (&names)[Count]) const
    {
        const std::uint32_t value = view.ReadRenderState(state);
        // With the four fill names, 3 gives Solid, while 4 falls back to Unknown.
        return value < Count ? names[value] : names[0];
    }
    void Line(const char* label, const char* value)
    {
        // The line break comes first, so callers can still append to the line they have just
        // written.
        text.AppendText("\n");
        text.AppendText(label);
        text.AppendText(" : ");
        text.AppendText(value);
    }

    JxString text{"-* Render States *-\n"};

private:
    const RQXRenderContext& view;
};

void DrawOutlinedText(SystemBitmap& picture, const JxString& text, const JxIntRect& rect)
{
    constexpr std::uint32_t Black = 0xFF000000;
    constexpr std::uint32_t White = 0xFFFFFFFF;
    // One pixel right and down, and drawn first, so the white text lies on a dark edge and stays
    // readable on bright pictures.
    const JxIntRect shadow{rect.left + 1, rect.top + 1, rect.right, rect.bottom};
    JxDrawTextOver(picture, text.CStr(), shadow, Black);
    JxDrawTextOver(picture, text.CStr(), rect, White);
}

} // namespace

void RQXRenderContext::ListHeading(const char* line)
{
    if (!ListsDraws())
        return;
    // Taken before the line is added, so it is the index of the new line: with 5 lines present the
    // cursor becomes 5, the sixth. The list thus follows the latest entry.
    debug.cursor = debug.lines.Count();
    debug.lines.PushBack(line);
}

void RQXRenderContext::ListDraw(const char* line)
{
    ListHeading(line);
    // The line is already in the list when the picture is presented, so the draw just made is the
    // last one shown. ListHeading doesn't report whether it listed anything, hence the repeated
    // test.
    if (ListsDraws() && (debug.flags & DebugMode::StepDraws) != 0)
        BackToFront(0);
}

void RQXRenderContext::EndDebugBatch()
{
    // Adds no line of its own; it only gives the end of a batch a chance to stop.
    if (ListsDraws() && (debug.flags & DebugMode::StepBatches) != 0)
        BackToFront(0);
}

JxString RQXRenderContext::DescribeDebugLines() const
{
    JxString text("DEBUG RENDER MODE : Insert, Page Up, End , R , Up/Down\n\n");
    const int shown = manager->GetSettings().debugModeLineCount;
    const int first = std::max(0, debug.cursor - shown + 1);
    const int last = std::min(debug.lines.Count(), first + shown);
    for (int i = first; i < last; ++i) {
        text.AppendString(debug.lines[i]);
        text.AppendText("\n");
    }
    return text;
}

JxString RQXRenderContext::DescribeRenderStates() const
{
    StateText out(*this);
    out.Switch("Clipping", State::Clipping);
    out.Switch("Lighting", State::Lighting);
    out.Switch("Antialias", State::Antialias);
    out.Switch("Perspective Texture", State::TexturePerspective);
    out.Name("Fill Mode", State::FillMode, FillNames);
    out.Name("Shade Mode", State::ShadeMode, ShadeNames);
    out.Name("Cull Mode", State::CullMode, CullNames);
    // Settings that have no effect while their test is off are left out, here and in the blocks
    // below.
    if (out.IsOn(State::DepthTest)) {
        out.Switch("Z Write", State::DepthWrite);
        out.Name("Z Cmp Function", State::DepthFunction, ComparisonNames);
        out.Number("ZBias", State::DepthBias);
    }
    if (out.IsOn(State::AlphaTest)) {
        out.Name("Alpha Cmp Func", State::AlphaFunction, ComparisonNames);
        out.Number("Alpha Ref Value", State::AlphaReference);
    }
    out.Switch("Dithering", State::Dithering);
    if (out.IsOn(State::AlphaBlend)) {
        out.Name("Alpha Blending", State::SourceBlend, BlendNames);
        // Both factors share one line: source 5 and destination 6 read as SrcAlpha/InvSrcAlpha.
        out.text.AppendText("/");
        out.text.AppendText(out.NameOf(State::DestBlend, BlendNames));
    }
    if (out.IsOn(State::Fog)) {
        out.Name("Pixel Fog", State::PixelFogMode, FogNames);
        out.Name("Vertex Fog", State::VertexFogMode, FogNames);
    }
    if (out.IsOn(State::Specular))
        out.Line("Specular", out.IsOn(State::LocalViewer) ? "Local Viewer" : "Infinite");
    out.Switch("Edge Antialias", State::EdgeAntialias);
    if (out.IsOn(State::Stencil)) {
        out.Name("Stencil Fail", State::StencilFail, StencilNames);
        out.Name("Stencil ZFail", State::StencilDepthFail, StencilNames);
        out.Name("Stencil Pass", State::StencilPass, StencilNames);
        out.Name("Stencil Cmp Func", State::StencilFunction, ComparisonNames);
        out.Number("Stencil Ref Value", State::StencilReference);
        out.Number("Stencil Mask", State::StencilMask);
        out.Number("Stencil Write Mask", State::StencilWriteMask);
    }
    out.Switch("Normal Normalization", State::NormalizeNormals);
    out.Number("Clip Planes Enabled", State::ClipPlanes);
    out.Switch("Inverse Winding", State::InverseWinding);
    out.Switch("Texture Target", State::TextureTarget);
    return out.text;
}

/// After a picture was presented. True when it is to be presented again, with other texts over it.
bool RQXRenderContext::RunDebugMode()
{
    // The masked comparison holds only if On is set and StopAtNextFrame is not, so with both set
    // the frame runs on without a stop.
    if ((debug.flags & (DebugMode::On | DebugMode::StopAtNextFrame)) == DebugMode::On) {
        // Cleared before the wait, because WaitForDebugKey only adds the flag of the next step.
        debug.flags &= ~DebugMode::Steps;
        // The inner maximum keeps the upper bound at 0 for an empty list; std::clamp requires that
        // it isn't below the lower one.
        debug.cursor = std::clamp(debug.cursor, 0, std::max(debug.lines.Count() - 1, 0));
        if (window != nullptr && window->picture != nullptr) {
            DrawOutlinedText(*window->picture, DescribeDebugLines(), {1, 1, 300, 400});
            if ((debug.flags & DebugMode::ShowStates) != 0)
                DrawOutlinedText(*window->picture, DescribeRenderStates(), {300, 1, 500, 400});
        }
        // Returns without waiting for a release, so that a held arrow key goes on scrolling.
        if (WaitForDebugKey())
            return true;
        // One press must not count again at the next stop. Control and Alt matter as well: if the
        // shortcut has just switched the mode off, the test below would otherwise switch it
        // straight on again.
        SystemWaitForRelease({SystemKey::Insert, SystemKey::Home, SystemKey::Up, SystemKey::Down,
                              SystemKey::PageUp, SystemKey::Control, SystemKey::Alt, SystemKey::R});
    }
    // Also reached while the mode is off, which is how it gets switched on. StepDraws makes the
    // next listed draw stop.
    if (IsDebugShortcutDown()) {
        debug.flags = (debug.flags & ~(DebugMode::StepBatches | DebugMode::StopAtNextFrame)) | DebugMode::On |
                      DebugMode::StepDraws;
        SystemWaitForRelease({SystemKey::Control, SystemKey::Alt});
    }
    return false;
}

/// True for a key that changes what is shown, false for one that goes on with the frame.
bool RQXRenderContext::WaitForDebugKey()
{
    // The pause is the loop's step, so the keys are looked at once before any sleep.
    for (;; SystemSleep(PollDelay)) {
        if (SystemIsKeyDown(SystemKey::R)) {
            SystemWaitForRelease({SystemKey::R});
            debug.flags ^= DebugMode::ShowStates;
            return true;
        }
        const bool goesUp = SystemIsKeyDown(SystemKey::Up) &&
                            debug.cursor >= manager->GetSettings().debugModeLineCount && debug.cursor > 0;
        const bool goesDown = SystemIsKeyDown(SystemKey::Down) && debug.cursor < debug.lines.Count() - 1;
        if (goesUp || goesDown) {
            SystemSleep(KeyDelay);
            // Up wins if both arrows are held.
            debug.cursor += goesUp ? -1 : 1;
            return true;
        }

        struct Step
        {
            SystemKey key;
            std::uint32_t flag;
        };
        // End carries no flag, so the frame goes on without a new stop. Keys held together add up
        // their flags.
        constexpr Step StepKeys[] = {{SystemKey::Insert, DebugMode::StepDraws},
                                     {SystemKey::Home, DebugMode::StopAtNextFrame},
                                     {SystemKey::PageUp, DebugMode::StepBatches},
                                     {SystemKey::End, 0}};
        bool goesOn = false;
        for (const Step& step : StepKeys) {
            if (SystemIsKeyDown(step.key)) {
                debug.flags |= step.flag;
                goesOn = true;
            }
        }
        if (IsDebugShortcutDown()) {
            debug.flags &= ~DebugMode::On;
            goesOn = true;
        }
        if (goesOn)
            return false;
    }
}

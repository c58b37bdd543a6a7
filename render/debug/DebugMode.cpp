/*
 * Lets a render context halt between draws, batches or frames, lists what was drawn over the
 * picture and waits for a key. AddDraw, EndBatch and BeginFrame ask the context to present with
 * BackToFront when their step flag is set, and Run, called after a present, paints the texts and
 * polls the keyboard. The bits in flags link the two sides: a key pressed during Run chooses where
 * the next stop falls, and Run wipes the old choice before it waits. The wait is a loop in place,
 * so rendering stands still until a key ends it.
 */
#include "render/debug/DebugMode.h"

#include "mathlib/pictures/JxTextDrawing.h"
#include "platform/system/SystemBitmap.h"
#include "platform/system/SystemClock.h"
#include "platform/system/SystemKeys.h"
#include "platform/system/SystemWindow.h"
#include "render/RQXRenderContext.h"
#include "render/rasterizer/QXRenderStates.h"

#include <algorithm>
#include <iterator>

using State = QXRenderStateId;

namespace {

constexpr int KeyDelay = 30; // milliseconds between two lines while an arrow key is held
constexpr int PollDelay = 1;

bool IsDebugShortcutDown()
{
    return SystemAreKeysDown({SystemKey::Control, SystemKey::Alt, SystemKey::F11});
}

// The numeric value of a state is the index into these tables, so entries must keep the order of
// the values: 4 reads LessEqual here. Entry 0 also serves for values past the end, such as 9 in
// this table.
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
// Entry 0 is a mode of its own here, so a value out of range reads as None too.
constexpr const char* FogNames[] = {"None", "Exp", "Exp2", "Linear"};

/// Writes render states with their meaning, each on a line of its own.
class StateText
{
public:
    explicit StateText(const RQXRenderContext& view) : view(view) {}

    bool IsOn(std::uint32_t state) const { return view.ReadRenderState(state) != 0; }
    void Switch(const char* label, std::uint32_t state) { Line(label, IsOn(state) ? "On" : "Off"); }
    // Adds the number to the line just begun by Line. It is shown signed, so a mask of 0xFFFFFFFF
    // reads -1.
    void Number(const char* label, std::uint32_t state)
    {
        Line(label, "");
        text.AppendInt(static_cast<int>(view.ReadRenderState(state)));
    }
    template <std::size_t Count>
    void Name(const char* label, std::uint32_t state, const char* const (&names)[Count])
    {
        Line(label, NameOf(state, names));
    }
    // Count is deduced from the table, so the bounds check follows by itself when a table grows.
    template <std::size_t Count>
    const char* NameOf(std::uint32_t state, const char* const (&names)[Count]) const
    {
        const std::uint32_t value = view.ReadRenderState(state);
        return value < Count ? names[value] : names[0];
    }
    void Line(const char* label, const char* value)
    {
        // The break comes before the label and not after the value, so that callers can go on
        // writing on the last line, as Number and the blend pair do.
        text.AppendText("\n");
        text.AppendText(label);
        text.AppendText(" : ");
        text.AppendText(value);
    }

    JxString text{"-* Render States *-\n"};

private:
    const RQXRenderContext& view;
};

// Draws the text twice, in black one pixel right and down, then in white, which keeps it readable
// on bright and dark pictures. The black pass has to come first or it would cover the white
// letters.
void DrawOutlinedText(SystemBitmap& picture, const JxString& text, const JxIntRect& rect)
{
    constexpr std::uint32_t Black = 0xFF000000;
    constexpr std::uint32_t White = 0xFFFFFFFF;
    const JxIntRect shadow{rect.left + 1, rect.top + 1, rect.right, rect.bottom};
    JxDrawTextOver(picture, text.CStr(), shadow, Black);
    JxDrawTextOver(picture, text.CStr(), rect, White);
}

// Details are listed only while the switch they depend on is on, so a missing depth or stencil
// line means that the test is off.
JxString DescribeRenderStates(const RQXRenderContext& view)
{
    StateText out(view);
    out.Switch("Clipping", State::Clipping);
    out.Switch("Lighting", State::Lighting);
    out.Switch("Antialias", State::Antialias);
    out.Switch("Perspective Texture", State::TexturePerspective);
    out.Name("Fill Mode", State::FillMode, FillNames);
    out.Name("Shade Mode", State::ShadeMode, ShadeNames);
    out.Name("Cull Mode", State::CullMode, CullNames);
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
        // Both factors share one line: source 5 and destination 6 give SrcAlpha/InvSrcAlpha.
        out.Name("Alpha Blending", State::SourceBlend, BlendNames);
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

} // namespace

void DebugMode::BeginFrame()
{
    lines.Clear();
    constexpr std::uint32_t stops = On | StopAtNextFrame;
    if ((flags & stops) == stops) {
        // Cleared before BackToFront, because Run does not halt while this bit is set.
        flags &= ~StopAtNextFrame;
        view.BackToFront(0);
    }
}

void DebugMode::AddHeading(const char* line)
{
    if (!IsOn())
        return;
    // Taken before the push, the count is the index of the new line, so the list follows the
    // newest entry.
    cursor = lines.Count();
    lines.PushBack(line);
}

void DebugMode::AddDraw(const char* line)
{
    // The line goes in first, so that it is already listed when the picture is presented below.
    AddHeading(line);
    if (IsOn() && (flags & StepDraws) != 0)
        view.BackToFront(0);
}

void DebugMode::EndBatch()
{
    if (IsOn() && (flags & StepBatches) != 0)
        view.BackToFront(0);
}

JxString DebugMode::DescribeLines(int shownLines) const
{
    JxString text("DEBUG RENDER MODE : Insert, Page Up, End , R , Up/Down\n\n");
    const int first = std::max(0, cursor - shownLines + 1);
    const int last = std::min(lines.Count(), first + shownLines);
    for (int i = first; i < last; ++i) {
        text.AppendString(lines[i]);
        text.AppendText("\n");
    }
    return text;
}

bool DebugMode::Run(int shownLines)
{
    // While StopAtNextFrame is pending, presented pictures pass without a halt until BeginFrame
    // clears it.
    if ((flags & (On | StopAtNextFrame)) == On) {
        // A step choice is good for one halt. If End is pressed no new one is set, but the mode
        // stays on, so Run halts again the next time it is called.
        flags &= ~Steps;
        // The cursor may stem from a longer list, as BeginFrame empties the lines without touching
        // it. For an empty list the upper bound is 0 rather than -1, since clamp needs a range
        // that is not reversed.
        cursor = std::clamp(cursor, 0, std::max(lines.Count() - 1, 0));
        const SystemWindow* const window = view.WindowHandle();
        // Without a picture nothing is painted, but the keys are still awaited.
        if (window != nullptr && window->picture != nullptr) {
            DrawOutlinedText(*window->picture, DescribeLines(shownLines), {1, 1, 300, 400});
            if ((flags & ShowStates) != 0)
                DrawOutlinedText(*window->picture, DescribeRenderStates(view), {300, 1, 500, 400});
        }
        // Returns before the wait for release below, so a held arrow key keeps scrolling from one
        // call to the next.
        if (WaitForKey(shownLines))
            return true;
        // The shortcut that leaves the mode must be let go here. Still held, it would reach the
        // check below and switch the mode on again.
        SystemWaitForRelease({SystemKey::Insert, SystemKey::Home, SystemKey::Up, SystemKey::Down,
                              SystemKey::PageUp, SystemKey::Control, SystemKey::Alt, SystemKey::R});
    }
    if (IsDebugShortcutDown()) {
        // Switching on asks for a halt after the next draw. A pending StopAtNextFrame has to go,
        // as it would make Run pass over that halt.
        flags = (flags & ~(StepBatches | StopAtNextFrame)) | On | StepDraws;
        SystemWaitForRelease({SystemKey::Control, SystemKey::Alt});
    }
    return false;
}

/// True for a key that changes what is shown, false for one that goes on with the frame.
bool DebugMode::WaitForKey(int shownLines)
{
    for (;; SystemSleep(PollDelay)) {
        if (SystemIsKeyDown(SystemKey::R)) {
            // One press flips the states once. Without this wait the next call would find R still
            // down and flip them back.
            SystemWaitForRelease({SystemKey::R});
            flags ^= ShowStates;
            return true;
        }
        const bool goesUp = SystemIsKeyDown(SystemKey::Up) && cursor >= shownLines && cursor > 0;
        const bool goesDown = SystemIsKeyDown(SystemKey::Down) && cursor < lines.Count() - 1;
        if (goesUp || goesDown) {
            // The arrow keys are not waited out, so this pause sets the scrolling pace, at most
            // about 33 lines a second.
            SystemSleep(KeyDelay);
            cursor += goesUp ? -1 : 1;
            return true;
        }

        struct Step
        {
            SystemKey key;
            std::uint32_t flag;
        };
        // End carries no flag and just goes on. Keys held together add up their flags.
        constexpr Step StepKeys[] = {{SystemKey::Insert, StepDraws},
                                     {SystemKey::Home, StopAtNextFrame},
                                     {SystemKey::PageUp, StepBatches},
                                     {SystemKey::End, 0}};
        bool goesOn = false;
        for (const Step& step : StepKeys) {
            if (SystemIsKeyDown(step.key)) {
                flags |= step.flag;
                goesOn = true;
            }
        }
        if (IsDebugShortcutDown()) {
            flags &= ~On;
            goesOn = true;
        }
        if (goesOn)
            return false;
    }
}

#pragma once

#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxString.h"

#include <cstdint>

class RQXRenderContext;

/// A developer steps with the keyboard through the draws of a frame, which are listed over the picture.
/// Belongs to a render context.
class DebugMode
{
public:
    explicit DebugMode(RQXRenderContext& view) : view(view) {}

    bool IsOn() const { return (flags & On) != 0; }
    /// Forgets the last frame's lines, and shows it once more if the developer asked for it.
    void BeginFrame();
    /// While the mode is on: a line about the draws that follow.
    void AddHeading(const char* line);
    /// While the mode is on: a line about something that was drawn.
    void AddDraw(const char* line);
    void EndBatch();

    /// After a picture was presented. True when it is to be presented again, with other texts over it.
    bool Run(int shownLines);

private:
    enum : std::uint32_t
    {
        On = 0x1,
        ShowStates = 0x2,
        StepDraws = 0x4,
        StepBatches = 0x8,
        StopAtNextFrame = 0x10,
        Steps = StepDraws | StepBatches | StopAtNextFrame,
    };

    JxString DescribeLines(int shownLines) const;
    bool WaitForKey(int shownLines);

    RQXRenderContext& view;
    std::uint32_t flags = 0;
    JxArray<JxString> lines;
    int cursor = 0; ///< last line shown
};

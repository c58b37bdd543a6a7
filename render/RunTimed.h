#pragma once

#include "Sources/objects/QXRenderContext.h"
#include "mathlib/JxTimer.h"

/// Runs callbacks of something in the 3D scene and adds their time to the frame statistics.
template <class Run>
void RunTimed(QXRenderContext& renderContext, Run run)
{
    JxCycleTimer timer;
    timer.Start();
    run();
    renderContext.Add3dTime(timer.ElapsedMilliseconds());
}

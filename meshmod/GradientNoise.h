#pragma once

/// Smooth noise, mostly between -1 and 1. It is 0 at all points with whole coordinates, repeats every 256
/// units and is another one in each process.
float GradientNoise(float x, float y, float z);

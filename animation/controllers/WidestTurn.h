#pragma once

struct JxQuat;

/// How far apart any two of the rotations are at most: 1 - |a · b|, from 0 for equal ones to 1 for half a
/// turn.
float FindWidestTurn(const JxQuat* rotations, int count);

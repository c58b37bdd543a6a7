#pragma once

class QXAnimation;

/// Turns all rotations of the animation's root about the vertical axis, by the angle between the z axis and
/// the way that the root faces first, less a quarter turn. Does nothing when the root has no rotation keys or
/// faces up or down.
void AlignAnimation(QXAnimation& animation);

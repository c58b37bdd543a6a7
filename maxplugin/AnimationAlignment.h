#pragma once

class QXAnimation;

/// Turns the animation's root and its way about the vertical axis, so that all animations begin with the same
/// heading, a quarter turn from that of a root without rotation. Does nothing when the root rests.
void AlignAnimation(QXAnimation& animation);

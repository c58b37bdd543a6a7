#pragma once

#include "platform/host/HostMath.h"

#include <vector>

class Controller;

/// Times from the start of the range in steps of some frames, with or without the range's end between them.
std::vector<TimeValue> SampleTimes(const Interval& range, int frames, bool withEnd);

/// Adds the times of the controller's keys in the range to the others, which are in their order and stay so.
/// Things turn back, stop and jump at their keys, between which steps of some frames may pass. Of recorded
/// motion, which has keys on most frames, only the jumps are added.
void AddKeyTimes(std::vector<TimeValue>& times, const Interval& range, const Controller* controller);

#pragma once

/// Prepares what the library keeps for the whole process: processor, floating-point mode, the record of the
/// calling thread and the library's own log. Runs once before anything else; starting twice changes nothing.
void JxStartLibrary();

/// Ends what JxStartLibrary began; it may be started again. The log stays open until the process ends.
void JxStopLibrary();

#pragma once

#include "mathlib/files/JxFile.h"
#include "mathlib/logs/JxLogListener.h"

/// Writes to a text file named after the listener, in the folder of the running program.
class JxFileListener final : public JxLogListener
{
public:
    explicit JxFileListener(const char* name);

    QXGuid KindGuid() const override { return JxListenerKinds::File; }
    void WriteMessage(int source, std::uint32_t level, int line, const char* sourceFile,
                      const char* text) override;

private:
    /// Opens the file where it isn't, and a new one when a daily listener comes into a new day.
    void EnsureOpen();

    int openDay = 0; ///< of the year
    JxString folder;
    JxString openPath; ///< of the file opened last
    JxFile file;
};

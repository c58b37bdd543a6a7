/*
 * Gives the logger a console kind that takes its settings and line layout from JxLogListener and
 * adds only the output.
 */
#pragma once

#include "mathlib/logs/JxLogListener.h"

/// Writes to the standard output.
class JxConsoleListener final : public JxLogListener
{
public:
    using JxLogListener::JxLogListener;

    QXGuid KindGuid() const override { return JxListenerKinds::Console; }
    void WriteMessage(int source, std::uint32_t level, int line, const char* sourceFile,
                      const char* text) override;
};

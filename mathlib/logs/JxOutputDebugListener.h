/*
 * Gives the logger a kind for debugger output that leaves settings, accepted sources and line
 * layout to JxLogListener.
 */
#pragma once

#include "mathlib/logs/JxLogListener.h"

/// Writes to the debugger output.
class JxOutputDebugListener final : public JxLogListener
{
public:
    using JxLogListener::JxLogListener;

    QXGuid KindGuid() const override { return JxListenerKinds::DebugOutput; }
    void WriteMessage(int source, std::uint32_t level, int line, const char* sourceFile,
                      const char* text) override;
};

#pragma once

#include "Sources/files/QXChunk.h"
#include "behavior/parameters/QXParameterIn.h"

#include <gtest/gtest.h>

/// Links an input to a parameter or to another input, as only a file can.
inline void ConnectInput(QXParameterIn* input, const QXGuid& type, const QXObject* source)
{
    constexpr std::uint32_t Shared = 0x800;
    constexpr std::uint32_t Direct = 0x1000;
    std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::ParameterIn);
    chunk->BeginWriting();
    chunk->SetObjectVersion(10);
    chunk->BeginSection(source->ClassId() == QXClassIds::ParameterIn ? Shared : Direct);
    chunk->PutGuid(type);
    chunk->PutObject(source);
    chunk->Finish();
    EXPECT_EQ(input->LoadState(chunk.get(), nullptr), 0);
}

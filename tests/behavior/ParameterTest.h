/*
 * Base for tests that need parameters: it creates them in the engine context, gives them a type
 * and perhaps a value, and reads values back as plain ints and strings for comparing.
 */
#pragma once

#include "Sources/managers/QXParameterManager.h"
#include "behavior/parameters/QXParameterIn.h"
#include "behavior/parameters/QXParameterOut.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "behavior/parameters/QXParameterVariable.h"
#include "tests/support/EngineTest.h"
#include "tests/support/ParameterLink.h"

/// Parameters of a test, made by class and type.
class ParameterTest : public EngineTest
{
protected:
    QXParameter* Make(const QXGuid& type, const char* text = nullptr)
    {
        return Make<QXParameter>(QXClassIds::Parameter, type, text);
    }
    QXParameterOut* MakeOut(const QXGuid& type, const char* text = nullptr)
    {
        return Make<QXParameterOut>(QXClassIds::ParameterOut, type, text);
    }

    QXParameterLocal* MakeLocal(const QXGuid& type)
    {
        return Make<QXParameterLocal>(QXClassIds::ParameterLocal, type);
    }

    template <class T>
    T* Make(QXClassId id, const QXGuid& type, const char* text = nullptr)
    {
        T* parameter = Create<T>(id);
        // The type comes first, because the text is parsed according to it.
        parameter->ChangeTypeByGuid(type);
        if (text != nullptr)
            parameter->ParseValueText(text);
        return parameter;
    }

    /// An input can get its source from a file only.
    QXParameterIn* MakeIn(const QXGuid& type, const QXObject* source)
    {
        auto* input = Create<QXParameterIn>(QXClassIds::ParameterIn);
        ConnectInput(input, type, source);
        return input;
    }
    static int ValueOf(QXParameter* parameter)
    {
        // Stays -1 if nothing is copied. The parameter's value must not be larger than an int, as
        // it is written straight into this variable.
        int value = -1;
        parameter->CopyValueOut(&value);
        return value;
    }
    static std::string TextOf(QXParameter* parameter)
    {
        // The first call, without a buffer, answers the room needed and the second fills it.
        // Returning through c_str() cuts the text at its first zero, so spare room is dropped.
        std::string text(parameter->FormatValueText(nullptr), 0);
        parameter->FormatValueText(text.data());
        return text.c_str();
    }

    // Fetched once, when the fixture is built. After the context is replaced, ask the new context
    // instead.
    QXParameterManager* manager = context->GetParameterManager();
};

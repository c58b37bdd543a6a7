#pragma once

/// A library loaded while the program runs. It stays loaded until Unload, also when this object is gone.
class JxSharedLibrary
{
public:
    /// Takes a library that was loaded elsewhere.
    void Attach(void* handle) { library = handle; }

    /// Unloads the library held before. The start-up code of the new one can't change the floating-point
    /// mode. The handle, or null on failure.
    void* Load(const char* fileName);

    /// False when none is held.
    bool Unload();

    /// Address of an exported function, or null.
    void* FindFunction(const char* name) const;

    void* Handle() const { return library; }

private:
    void* library = nullptr;
};

/// Handle of a library that is loaded already, null when it isn't; a null name gives the running program.
void* JxModuleHandle(const char* name);

/// Writes the module's file name and answers its length. An unknown module and a name that does not fit give
/// an empty text and 0.
int JxModuleFileName(void* module, char* buffer, int size);

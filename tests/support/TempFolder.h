#pragma once

#include <filesystem>
#include <fstream>
#include <random>
#include <string>

/// A folder of its own for a test, gone with all it holds when the test ends.
class TempFolder
{
public:
    TempFolder()
        : path(std::filesystem::temp_directory_path() / ("qxtest" + std::to_string(std::random_device()())))
    {
        std::filesystem::create_directories(path);
    }
    ~TempFolder()
    {
        std::error_code ignored;
        std::filesystem::remove_all(path, ignored);
    }
    TempFolder(const TempFolder&) = delete;
    TempFolder& operator=(const TempFolder&) = delete;

    std::string File(const std::string& name) const { return (path / name).string(); }

    /// Writes a file and answers its whole name.
    std::string Write(const std::string& name, const std::string& content) const
    {
        std::ofstream(path / name, std::ios::binary) << content;
        return File(name);
    }

    static std::string Read(const std::string& file)
    {
        std::ifstream in(file, std::ios::binary);
        return {std::istreambuf_iterator<char>(in), {}};
    }

    const std::filesystem::path path;
};

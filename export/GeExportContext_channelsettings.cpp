// Settings of material channels that the host's materials can't express, from a text file of the user's:
//     setchannel MESH MATERIAL ACTIVE LIT SOURCEFACTOR DESTFACTOR
// on each line, with names that hold blanks in double quotes.

#include "export/GeExportContext.h"
#include "export/GeLog.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/QXMesh.h"
#include "render/rasterizer/QXRenderStates.h"

namespace {

// Changes how channels of the context's meshes blend and are lit, one line of text at a time.
// ReadLine fetches a line, SplitWords cuts it up, and the entries below index the words, so their
// order is that of the words in the file. ReadChannelSettings then looks up the mesh and the
// material by name and sets the channel in which that mesh uses the material. A line that fails a
// step is reported and skipped, while the others still count.
enum Word : int
{
    Command,
    MeshName,
    MaterialName,
    Active,
    Lit,
    SourceFactor,
    DestFactor,
    WordCount,
};

/// Words stand between blanks or in double quotes. What stands right before an opening quote is dropped.
JxArray<JxString> SplitWords(JxStringRef line)
{
    JxArray<JxString> words;
    bool isQuoted = false;
    int start = 0;
    // Empty words are left out, so several blanks in a row part words just like one.
    const auto take = [&](int end) {
        if (end > start)
            words.PushBack(JxString(line.CStr() + start, end - start));
        start = end + 1;
    };
    for (int i = 0; i < line.Length(); ++i) {
        // For a "b c" the blank at 1 ends the first word, the quote at 2 moves start to 3, and the
        // quote at 6 takes b c as a whole.
        if (line[i] == '"') {
            if (isQuoted)
                take(i);
            start = i + 1;
            isQuoted = !isQuoted;
        } else if (line[i] == ' ' && !isQuoted) {
            take(i);
        }
    }
    take(line.Length());
    return words;
}

/// False at the end of the file. The line end is cut off.
bool ReadLine(JxFile& file, JxString& line)
{
    line = "";
    char piece[256];
    // A line longer than the buffer comes in pieces, which are joined until one ends in a line
    // break.
    while (file.GetString(piece, sizeof(piece))) {
        line.AppendText(piece);
        if (line.Length() > 0 && line[line.Length() - 1] == '\n') {
            line.KeepRange(0, line.Length() - 1);
            return true;
        }
    }
    // A last line without a line break still counts.
    return !line.IsEmpty();
}

/// One for a word that names no factor.
std::uint32_t BlendFactorOf(JxStringRef word)
{
    // The order must follow the values of QXBlendFactor from Zero up, as the place gives the
    // factor: srcalpha, at 4, is Zero + 4.
    constexpr const char* Factors[] = {"zero",      "one",          "srccolor",   "invsrccolor",
                                       "srcalpha",  "invsrcalpha",  "destalpha",  "invdestalpha",
                                       "destcolor", "invdestcolor", "srcalphasat"};
    std::uint32_t factor = QXBlendFactor::Zero;
    for (const char* name : Factors) {
        if (word == name)
            return factor;
        ++factor;
    }
    return QXBlendFactor::One;
}

} // namespace

// Answers how many lines were applied, or -1 when the file can't be opened.
int GeExportContext::ReadChannelSettings(const char* filePath)
{
    const auto report = [this](const char* format, auto... arguments) {
        if (log)
            log->Printf(format, arguments...);
    };
    const auto findMesh = [this](JxStringRef name) -> QXMesh* {
        for (const auto& entry : meshes) {
            if (HasName(*entry.value, name))
                return entry.value;
        }
        return nullptr;
    };
    JxFile file;
    if (!file.Open(filePath, JxFileMode::ReadText)) {
        report("FAILED Reading Channels from %s\n", filePath);
        return -1;
    }
    report("Reading Channels from %s\n", filePath);
    int applied = 0;
    for (JxString line; ReadLine(file, line);) {
        JxArray<JxString> words = SplitWords(line);
        // A name with one blank and no quotes makes two words, so the line has 8 instead of 7 and
        // is turned down. So is an empty line.
        if (words.Count() != WordCount) {
            report("Invalid Argument Count for: %s\n", line.CStr());
            continue;
        }
        // Names of meshes and materials keep their letters as written.
        for (const int word : {Command, Active, Lit, SourceFactor, DestFactor})
            words[word].MakeLowercase();
        if (words[Command] != "setchannel") {
            report("Undefined: %s\n", words[Command].CStr());
            continue;
        }
        const char* meshName = words[MeshName].CStr();
        const char* materialName = words[MaterialName].CStr();
        QXMesh* mesh = findMesh(meshName);
        if (!mesh) {
            report("Unable to find mesh named: %s\n", meshName);
            continue;
        }
        // Other meshes may have another material of that name.
        bool isKnown = false;
        int channel = -1;
        for (const auto& entry : materials) {
            // Once a channel is found, the other materials are passed over. isKnown tells a name
            // that no material has from a material that this mesh doesn't use.
            if (channel < 0 && HasName(*entry.value, materialName)) {
                isKnown = true;
                channel = mesh->FindChannelOfMaterial(entry.value);
            }
        }
        if (!isKnown) {
            report("Unable to find material named: %s\n", materialName);
            continue;
        }
        if (channel < 0) {
            report("Material named %s is not assigned to a channel of mesh named %s\n", materialName,
                   meshName);
            continue;
        }
        // Any word other than true, such as 1 or yes, means off.
        const bool isActive = words[Active] == "true";
        const bool isLit = words[Lit] == "true";
        mesh->SetChannelDestBlend(channel, BlendFactorOf(words[DestFactor]));
        mesh->SetChannelSourceBlend(channel, BlendFactorOf(words[SourceFactor]));
        mesh->SetChannelLit(channel, isLit);
        mesh->ActivateChannel(channel, isActive);
        report("Read Channel Mesh=%s, Mat=%s, Active=%d, Lit=%d, Src=%s, Dst=%s\n", meshName, materialName,
               int{isActive}, int{isLit}, words[SourceFactor].CStr(), words[DestFactor].CStr());
        ++applied;
    }
    return applied;
}

/*
 * Builds tiny AVI files in memory, writes them to a temporary folder and compares the frames that
 * AVIReader gives back as letters. MovieParts holds what a test varies, and MakeMovie turns it
 * into nested chunks whose sizes are right, so a test spoils just the part it is about. The
 * MovieFile fixture keeps one reader for the whole test, so opening a second movie also shows
 * whether anything of the first is left.
 */
#include "readers/avi/AVIReader.h"

#include "tests/readers/Pictures.h"
#include "tests/support/TempFolder.h"

#include <gtest/gtest.h>

#include <random>

namespace {

/// What a movie of 3 x 2 pixels is made of.
struct MovieParts
{
    int bits = 24;
    // Positive for lines stored from the bottom, negative for lines stored from the top.
    int height = 2;
    // Four zero bytes stand for uncompressed pixels.
    std::string codec = std::string(4, '\0');
    std::vector<std::string> frames;
    std::string palette;
    // Frames per second, because MakeMovie writes a scale of 1.
    std::uint32_t rate = 25;
};

void Put(std::string& bytes, std::uint32_t number, int size = 4)
{
    bytes.append(reinterpret_cast<const char*>(&number), size);
}

// The size leaves out the padding byte: "noise" is written with size 5 but takes 6 bytes, so that
// the next chunk starts at an even offset.
std::string Chunk(const std::string& name, const std::string& data)
{
    std::string chunk = name;
    Put(chunk, static_cast<std::uint32_t>(data.size()));
    chunk += data;
    return data.size() % 2 != 0 ? chunk + '\0' : chunk;
}

/// A sound stream comes first, so that the video has the number 1.
std::string MakeMovie(const MovieParts& parts)
{
    // Scale and rate must land at offsets 20 and 24 of the 56 bytes of a stream header.
    std::string header = "vids" + std::string(16, '\0');
    Put(header, 1);
    Put(header, parts.rate);
    header.append(28, '\0');

    std::string format;
    // Bitmap header of 40 bytes: size, width, height, then planes and depth in one word, for 24
    // bits 0x180001.
    for (const int word : {40, 3, parts.height, 1 | parts.bits << 16})
        Put(format, word);
    format += parts.codec + std::string(20, '\0') + parts.palette;

    std::string movie = "movi";
    // A sound chunk precedes each picture, so the reader has to go by the stream number and can't
    // just count chunks.
    for (const std::string& frame : parts.frames)
        movie += Chunk("00wb", "noise") + Chunk("01dc", frame);
    const std::string sound = Chunk("LIST", "strl" + Chunk("strh", "auds" + std::string(52, '\0')) +
                                                Chunk("strf", std::string(18, '\0')));
    const std::string video = Chunk("LIST", "strl" + Chunk("strh", header) + Chunk("strf", format));
    return Chunk("RIFF", "AVI " + Chunk("LIST", "hdrl" + sound + video) + Chunk("LIST", movie));
}

/// Lines of 3 pixels with padding, the bottom one first.
std::string Frame24(const std::string& bottom, const std::string& top)
{
    std::string frame;
    for (const std::string& line : {bottom, top}) {
        for (const char letter : line) {
            // The position in the list is the colour: R is 4, which gives the bytes 0, 0, 255 in
            // the order blue, green, red.
            const std::size_t bits = std::string("KBGCRMYW").find(letter);
            for (const int bit : {1, 2, 4})
                frame += static_cast<char>(bits & bit ? 255 : 0);
        }
        // Nine bytes are filled up to twelve. The filler is not zero, so it would show up if it
        // were taken for pixels.
        frame.append(3, '\x11');
    }
    return frame;
}

MovieParts ThreeFrames()
{
    MovieParts parts;
    parts.frames = {Frame24("RGB", "CMY"), "", Frame24("WKW", "KWK")};
    return parts;
}

class MovieFile : public testing::Test
{
protected:
    int Open(const std::string& bytes) { return reader.OpenFile(folder.Write("movie.avi", bytes).c_str()); }

    std::string FrameLetters(int frame)
    {
        // The picture belongs to the reader, so it is turned into letters at once.
        QXBitmapSettings* loaded = nullptr;
        return reader.ReadFrame(frame, &loaded) == 0 ? Letters(*loaded) : "";
    }

    const TempFolder folder;
    AVIReader reader;
};

} // namespace

TEST_F(MovieFile, HandsOutItsFrames)
{
    ASSERT_EQ(Open(MakeMovie(ThreeFrames())), 0);
    EXPECT_EQ(reader.CountFrames(), 3);
    // Three frames at 25 per second last 120 milliseconds.
    EXPECT_EQ(reader.GetDuration(), 120);
    // Letters goes through the lines as they lie in memory, and the reader puts the bottom line
    // first. Frames are asked for out of order on purpose.
    EXPECT_EQ(FrameLetters(2), "WKW\nKWK\n");
    EXPECT_EQ(FrameLetters(0), "RGB\nCMY\n");
    EXPECT_EQ(FrameLetters(1), "RGB\nCMY\n"); // empty: as before
    EXPECT_EQ(FrameLetters(-1), "");
    EXPECT_EQ(FrameLetters(3), "");

    MovieParts other = ThreeFrames();
    other.frames.resize(1);
    ASSERT_EQ(Open(MakeMovie(other)), 0);
    EXPECT_EQ(reader.CountFrames(), 1);
    // A failed open must also drop the movie that was open before.
    EXPECT_EQ(reader.OpenFile(folder.File("missing.avi").c_str()), 3);
    EXPECT_EQ(reader.CountFrames(), 0);
    EXPECT_EQ(FrameLetters(0), "");
}

TEST_F(MovieFile, ReadsOtherDepthsAndOrders)
{
    MovieParts fromTop = ThreeFrames();
    // The first stored line is now the top one, so the reader has to turn the picture over to put
    // the bottom line first.
    fromTop.height = -2;
    ASSERT_EQ(Open(MakeMovie(fromTop)), 0);
    EXPECT_EQ(FrameLetters(0), "CMY\nRGB\n");

    MovieParts indexed;
    indexed.bits = 8;
    indexed.palette = std::string("\0\0\xff\0\xff\0\0\0", 8); // red and blue
    // Three indexes and a filler byte x for each line.
    indexed.frames = {std::string("\0\1\0x\1\1\0x", 8)};
    ASSERT_EQ(Open(MakeMovie(indexed)), 0);
    EXPECT_EQ(FrameLetters(0), "RBR\nBBR\n");

    TestPicture picture("WWW\nKKK\n");
    MovieParts jpeg;
    jpeg.codec = "MJPG";
    jpeg.frames = {Save(*MakeReader("jpg"), picture.settings)};
    ASSERT_EQ(Open(MakeMovie(jpeg)), 0);
    EXPECT_EQ(FrameLetters(0), "KKK\nWWW\n");
}

TEST_F(MovieFile, RefusesWhatItCannotRead)
{
    MovieParts parts = ThreeFrames();
    parts.rate = 0;
    EXPECT_EQ(Open(MakeMovie(parts)), 3);
    parts = ThreeFrames();
    parts.height = 0;
    EXPECT_EQ(Open(MakeMovie(parts)), 3);
    parts = ThreeFrames();
    parts.codec = "none";
    EXPECT_EQ(Open(MakeMovie(parts)), 3);
    parts = ThreeFrames();
    // One byte too few spoils only this frame; the movie itself still opens.
    parts.frames[2].pop_back();
    ASSERT_EQ(Open(MakeMovie(parts)), 0);
    EXPECT_EQ(FrameLetters(2), "");
}

TEST_F(MovieFile, DamagedMoviesFailOrGivePictures)
{
    const std::string movie = MakeMovie(ThreeFrames());
    // Results are ignored: the test is passed if no damaged file makes the reader crash or hang.
    const auto readAll = [this](const std::string& bytes) {
        if (Open(bytes) == 0)
            for (int i = 0; i < reader.CountFrames(); ++i)
                FrameLetters(i);
    };
    for (std::size_t size = 0; size < movie.size(); ++size)
        readAll(movie.substr(0, size));
    // A fixed seed gives the same damage in each run, so a failure can be repeated.
    std::mt19937 random(1);
    for (int i = 0; i < 300; ++i) {
        std::string damaged = movie;
        for (int k = 0; k < 3; ++k)
            damaged[random() % damaged.size()] = static_cast<char>(random());
        readAll(damaged);
    }
}

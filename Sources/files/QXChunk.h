#pragma once

#include "Sources/QXResult.h"
#include "Sources/QXTypes.h"
#include "Sources/files/QXChunkCursors.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/memory/JxPoolObject.h"
#include "mathlib/pictures/JxImageDesc.h"

#include <memory>

class JxString;
class QXBitmapReader;
struct JxMat4;
struct JxVec3;
struct QXBitmapSettings;
struct QXChunkLayout;
struct QXPicture;

/// Options byte of a chunk's header.
struct QXChunkOptions
{
    enum : std::uint8_t
    {
        HasReferences = 0x01,
        HasManagerValues = 0x02,
        HasNestedChunks = 0x04,
        BoundToFile = 0x08,            ///< object references are indices of the scene file's object table
        KeepsUnsavedReferences = 0x10, ///< references to dynamic objects are kept
        BorrowsWords = 0x40,
        BorrowsCursor = 0x80,
        Lists = HasReferences | HasManagerValues | HasNestedChunks,
        InMemory = BorrowsWords | BorrowsCursor, ///< without meaning in stored chunks
    };
};

/// A chunk in the form that files hold, as it lies in the chunk's own memory.
struct QXStoredChunk
{
    /// In bytes; 0 without words.
    int Size() const { return wordCount == 0 ? 0 : 4 + 4 * wordCount; }

    std::uint32_t header = 0;             ///< comes first
    const std::uint32_t* words = nullptr; ///< valid until the chunk changes
    int wordCount = 0;
};

/// The saved state of one object or manager: 32-bit words in tagged sections, with lists of the places where
/// object ids, values of managers and nested chunks stand, so that these can be translated by code that knows
/// nothing of the owner.
///
/// A chunk is written from BeginWriting on, read from BeginReading on, and idle after Finish. Reading is safe
/// for any data: what lies behind the end reads as 0 and marks the chunk as damaged. A load goes on with what
/// it got and answers LoadResult() at its end.
///
/// A chunk is used by one thread at a time and holds less than 2 GB.
class QXChunk : public JxPoolObject
{
public:
    /// Owner class under which every reference is written, also those to dynamic objects.
    static constexpr QXClassId ReferencesAll = 0xFFFFFFFF;

    /// Use QXNewChunk.
    QXChunk(QXClassId ownerClass, QXSceneFile* file);
    ~QXChunk() override;
    QXChunk(const QXChunk&) = delete;
    QXChunk& operator=(const QXChunk&) = delete;

    void CopyFrom(const QXChunk& source);

    /// Forgets all content and the owner class.
    void Reset();

    /// Low byte of the class id given at creation, with its sign.
    int OwnerClass() const { return ownerClass; }
    int FormatVersion() const { return formatVersion; }
    /// Version of the owner's data, chosen by the owner.
    int ObjectVersion() const { return objectVersion; }
    void SetObjectVersion(int version) { objectVersion = static_cast<std::uint8_t>(version); }
    /// False: references to dynamic objects are written as 0.
    void SetKeepUnsavedReferences(bool keep);
    /// In a bound chunk, references that are read are ids of the time of saving instead of table indices.
    void SetReferencesAreSavedIds(bool savedIds) { referencesAreSavedIds = savedIds; }
    QXSceneFile* SceneFile() const { return file; }

    /// Bytes of data, without the lists.
    int PayloadSize() const;
    /// Data size, data and lists; null when the chunk is empty or being written.
    const std::uint32_t* Words() const { return words; }
    /// Read or write position in words from the start of the data; 0 for an idle chunk.
    int Position() const;

    // Writing

    /// Starts from nothing.
    void BeginWriting();
    /// Opens a section; all that follows belongs to it. A chunk that isn't being written starts from nothing.
    void BeginSection(std::uint32_t tag);

    void PutInt(std::int32_t value) { PutDword(static_cast<std::uint32_t>(value)); }
    void PutDword(std::uint32_t value);
    void PutFloat(float value);
    void PutGuid(const QXGuid& guid);
    void PutVec3(const JxVec3& vector);
    void PutMatrix(const JxMat4& matrix);

    /// The size, then the bytes; null writes size 0.
    void PutBlock(int size, const void* bytes);
    /// The bytes without their size; nothing for null.
    void PutRawBytes(int size, const void* bytes);
    /// Null and the empty text stay different.
    void PutText(const char* text);

    void PutObject(const QXObject* object);
    void PutObjectId(QXObjectId id);
    /// Opens a run: exactly count calls of PutRunObject or PutRunObjectId follow.
    void BeginIdRun(int count);
    void PutRunObject(const QXObject* object);
    void PutRunObjectId(QXObjectId id);
    /// A whole run, in the order of the list, whose iterator ends up past the end. With a context, objects
    /// that are gone are written as 0. A null list is an empty one.
    void PutObjectIdList(QXObjectIdList* list, QXEngineContext* context);
    /// Whether a reference to the object is written; if not, 0 stands in its place.
    bool ShouldReference(const QXObject* object) const;

    /// A number out of a manager's own table, which TranslateManagerInts finds again.
    void PutManagerInt(const QXGuid& manager, std::int32_t value);
    /// Opens a run: exactly count calls of PutInt follow.
    void BeginManagerIntRun(const QXGuid& manager, int count);

    /// Copies the other chunk in and leaves it being read. Null is kept as null.
    void PutNestedChunk(QXChunk* chunk);
    /// Opens a run: exactly count calls of PutRunNestedChunk follow.
    void BeginNestedChunkRun(int count);
    void PutRunNestedChunk(QXChunk* chunk);

    /// Room for that many words at the write position, cleared. Write them, then call SkipWords and SyncSize.
    std::uint32_t* ReserveWords(int count);
    /// Moves the read or write position; a reader stops at the ends of the data.
    void SkipWords(int count);
    /// Makes all that lies before the write position part of the data. Ends a SaveState whose derived class
    /// goes on writing.
    void SyncSize();

    /// Takes in the sections of the parent class's chunk, in front of what this chunk will get or behind what
    /// it has. An empty chunk takes the words over without a copy. The owner class stays.
    void AbsorbChunk(std::unique_ptr<QXChunk> other);
    /// Copies the other chunk's sections behind the last one. Both chunks start with a section.
    void AppendChunk(QXChunk& other);

    /// Ends writing or reading.
    void Finish();

    // Reading

    /// Starts at the first word; ends writing first.
    void BeginReading();

    /// Moves behind the section's tag. Fastest in the order of writing; every order works. Otherwise false,
    /// and the position stays.
    bool FindSection(std::uint32_t tag);
    /// The same from the first section on; answers the section's size in bytes, -1 when there is none.
    int FindSectionWithSize(std::uint32_t tag);

    std::int32_t FetchInt() { return static_cast<std::int32_t>(FetchDword()); }
    std::uint32_t FetchDword();
    float FetchFloat();
    QXGuid FetchGuid();
    void FetchVec3(JxVec3& out);
    void FetchMatrix(JxMat4& out);

    /// Reads the number of items that follow, each of at least that many words. Every loop over stored items
    /// starts with it: a count below 0 or above what the words left can hold is answered as 0 and marks the
    /// chunk as damaged.
    int FetchCount(int wordsPerItem = 1);
    /// Words between the read position and the end of the data.
    int WordsLeft() const;

    /// What PutBlock wrote, as new memory; its size. Null and 0 for an empty block.
    int FetchBlock(std::unique_ptr<std::uint8_t[]>& out);
    /// Copies at most room bytes of a block and moves past all of it; the block's size. The destination may
    /// be null.
    int FetchBlockInto(void* destination, int room);
    /// Copies that many bytes, or skips them for null; what the data lack becomes 0.
    void FetchRawBytes(int size, void* destination);

    /// The text in a new block of QXDuplicateString, null when null was written; the stored length with its
    /// terminator.
    int FetchTextCopy(char*& out);
    JxString FetchTextValue();
    int FetchTextInto(JxString& out);

    /// Id of the object now in the context, 0 for none.
    QXObjectId FetchObjectId();
    QXObject* FetchObject(QXEngineContext* context);
    /// Reads a run; a null list skips its count.
    void FetchObjectIdList(QXObjectIdList* list);
    /// Read a run into an array of this thread that is valid until the next call. The second leaves out
    /// objects that don't exist.
    const JxArray<QXObjectId>& FetchIdArray();
    const JxArray<QXObject*>& FetchObjectArray(QXEngineContext* context);

    /// The count of the values that follow, each read with FetchInt. The manager may be null.
    int OpenManagerIntRun(QXGuid* manager = nullptr);

    /// A new chunk with the content of the next nested one; null when none was stored or it is skipped.
    std::unique_ptr<QXChunk> FetchNestedChunk(bool skip = false);

    /// The words at the read position: WordsLeft() of them may be read.
    const std::uint32_t* ReadAddress();

    /// Whether something read so far can't be right.
    bool IsDamaged() const { return damaged; }
    /// For loads that find a value which can't be right.
    void MarkDamaged() { damaged = true; }
    /// What LoadState answers at its end.
    QXResult LoadResult() const { return damaged ? QXResults::InvalidFile : QXResults::Ok; }

    // Pictures

    /// Writes the colours plane by plane; null stands for no picture.
    void PutRawBitmap(const JxImageDesc* image);
    /// As 32-bit ARGB; empty when there is none or it is damaged.
    QXPicture FetchRawBitmap();

    /// Writes an image file made by the reader, and the alpha when the reader can't keep it; null stands for
    /// no picture. False, with nothing written, when the reader refuses the picture.
    bool PutEncodedBitmap(const JxImageDesc* image, QXBitmapReader& reader, const QXBitmapSettings& settings);
    /// In the given format if it can be had, else as 32-bit ARGB; empty when there is no picture or no reader
    /// for it.
    QXPicture FetchEncodedBitmap(JxPixelFormat format);
    /// A picture of the older form, with a mark for its kind of file.
    QXPicture FetchLegacyBitmap();

    // Stored form

    /// Ends writing. Without words for data of chunk format 4 or below, which can be read but not stored
    /// again.
    QXStoredChunk Store();
    /// Copies the stored form into the buffer, unless that is null, and answers its size in bytes.
    int SaveSerialized(void* buffer);
    /// Replaces the content by a stored chunk of at most size bytes; false leaves the chunk empty. Borrowed
    /// bytes must outlive the chunk. A chunk of a later format loads as empty.
    bool LoadSerialized(const void* bytes, std::size_t size, bool borrow = false);

    // Translation, in this chunk and all chunks nested in it

    /// Replaces object ids by those of the objects' copies, or without a walk by the ids that loading gave
    /// them; how many there were.
    int TranslateObjectIds(QXEngineContext* context, const QXDependencyContext* walk);
    /// Replaces the manager's values by table[value]; values outside the table stay. How many were visited.
    int TranslateManagerInts(const QXGuid& manager, const std::int32_t* table, int tableSize);
    /// Marks the numbers of the manager that are named here and in all nested chunks, from 0 up to the end.
    void FindManagerInts(const QXGuid& manager, int end, JxBitSet& found);

private:
    bool IsBound() const { return (options & QXChunkOptions::BoundToFile) != 0; }
    QXChunkLayout Layout() const;
    void SetContent(const QXChunkLayout& content);
    void SetWords(std::uint32_t lists, QXWordBlock packed);
    void TakeHeader(const QXChunk& other);
    void ContinueWriting();
    int FindSectionBetween(int first, int last, std::uint32_t tag) const;

    void MakeRoom(int count);
    void PutRunMark(JxArray<std::uint32_t> ChunkWriter::*list);
    QXObjectId IdToWrite(const QXObject* object) const;
    std::uint32_t ReferenceWord(QXObjectId id) const;

    std::uint32_t FetchAtEnd();
    int CheckCount(int count, int wordsPerItem);
    int FetchSize();
    int FetchRunCount();
    QXObjectId ResolveReference(std::uint32_t word) const;

    void BeginTranslation();
    bool LoadPackedWords(std::uint32_t storedOptions, const void* stored, std::size_t available, bool borrow);
    bool LoadOldHeader(const void* stored, std::size_t available);

    std::uint8_t objectVersion = 0;
    std::int8_t ownerClass;
    std::uint8_t formatVersion = 0;
    std::uint8_t options = QXChunkOptions::KeepsUnsavedReferences;
    bool referencesAreSavedIds = false;
    bool damaged = false;
    QXSceneFile* file;

    /// Data size, data and lists, own or borrowed. Null in an empty chunk and while writing.
    std::uint32_t* words = nullptr;
    QXWordBlock ownWords;
    ChunkReader reader;
    std::unique_ptr<ChunkWriter> writer; ///< null unless the chunk is being written
};

inline void QXChunk::PutDword(std::uint32_t value)
{
    if (writer == nullptr || writer->next == writer->limit)
        MakeRoom(1);
    *writer->next++ = value;
}

inline std::uint32_t QXChunk::FetchDword()
{
    return reader.next != reader.end ? *reader.next++ : FetchAtEnd();
}

/// A new empty chunk; with a file, its object references are indices of the file's object table.
std::unique_ptr<QXChunk> QXNewChunk(QXClassId ownerClass, QXSceneFile* file = nullptr);
std::unique_ptr<QXChunk> QXCopyChunk(const QXChunk& source);

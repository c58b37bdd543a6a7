/*
 * Checks how a rasterizer hands out numbers for its objects, against a simple model that keeps a
 * set of used numbers per kind, and that contexts have room for objects at those numbers.
 * StartRasterizer wraps each null rasterizer in a pointer that closes it at the end of the test.
 */
#include "render/rasterizer/QXRasterizer.h"

#include "render/rasterizer/QXNullRasterizer.h"
#include "render/rasterizer/QXRasterizerContext.h"
#include "render/rasterizer/QXRasterizerDriver.h"

#include <gtest/gtest.h>

#include <memory>
#include <random>
#include <set>

namespace {

using Kind = QXRasterizerObjectKind;

struct CloseRasterizer
{
    void operator()(QXRasterizer* rasterizer) const { QXCloseNullRasterizer(rasterizer); }
};
using RasterizerPtr = std::unique_ptr<QXRasterizer, CloseRasterizer>;

RasterizerPtr StartRasterizer()
{
    return RasterizerPtr(QXStartNullRasterizer(nullptr, nullptr));
}

} // namespace

TEST(QXRasterizer, HandsOutTheLowestFreeIndexOfEachKind)
{
    const RasterizerPtr rasterizer = StartRasterizer();
    const RasterizerPtr sibling = StartRasterizer();
    // Each is told of the other; the end of the test relies on both having the same indexes taken.
    rasterizer->AddSiblingRasterizer(sibling.get());
    rasterizer->AddSiblingRasterizer(rasterizer.get());

    std::mt19937 random(1);
    std::set<int> used[Kind::Count];
    for (int step = 0; step < 6000; ++step) {
        const unsigned bit = random() % Kind::Count;
        std::set<int>& indexes = used[bit];
        // Two steps of three allocate, so the sets grow; the rest free an index from 0 to 699,
        // whether it is in use or not.
        if (random() % 3 != 0) {
            int lowest = 1;
            while (indexes.contains(lowest))
                ++lowest;
            ASSERT_EQ(rasterizer->AllocateObjectIndex(1u << bit, true), lowest);
            indexes.insert(lowest);
        } else {
            const int index = static_cast<int>(random() % 700);
            ASSERT_EQ(rasterizer->FreeObjectIndex(index, 1u << bit, true), indexes.erase(index) == 1);
        }
    }
    // With false an index stays with the rasterizer asked. Were it passed on, the second call
    // would return a higher one.
    for (unsigned bit = 0; bit < Kind::Count; ++bit)
        EXPECT_EQ(sibling->AllocateObjectIndex(1u << bit, false),
                  rasterizer->AllocateObjectIndex(1u << bit, false));
    EXPECT_FALSE(rasterizer->FreeObjectIndex(-1, Kind::Texture, true));
    EXPECT_FALSE(rasterizer->FreeObjectIndex(1 << 20, Kind::Texture, true));
}

TEST(QXRasterizer, ContextsHoldObjectsAtEveryIndexInUse)
{
    const RasterizerPtr rasterizer = StartRasterizer();
    QXRasterizerDriver* const driver = rasterizer->DriverAt(0);
    QXRasterizerContext* const early = driver->MakeContext();
    int index = 0;
    // Indexes come lowest first, so this takes 1 to 512. One context exists before them and the
    // other is made after, and both must have room.
    while (index < 512)
        index = rasterizer->AllocateObjectIndex(Kind::IndexBuffer, true);
    QXRasterizerContext* const late = driver->MakeContext();

    QXIndexBufferDesc wanted;
    wanted.maxIndexCount = 3;
    for (QXRasterizerContext* const context : {early, late}) {
        EXPECT_TRUE(context->MakeObject(index, Kind::IndexBuffer, &wanted));
        EXPECT_FALSE(context->MakeObject(1 << 20, Kind::IndexBuffer, &wanted));
        EXPECT_FALSE(context->DeleteObject(1 << 20, Kind::IndexBuffer));
    }
    // Freeing with true also removes the objects that the contexts made there.
    rasterizer->FreeObjectIndex(index, Kind::IndexBuffer, true);
    EXPECT_EQ(early->IndexBufferDescAt(index), nullptr);
    EXPECT_EQ(late->IndexBufferDescAt(index), nullptr);

    EXPECT_TRUE(driver->DropContext(early));
    EXPECT_FALSE(driver->DropContext(early));
}

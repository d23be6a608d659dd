#include "platform/core/containers.h"
#include "tests/kit/errors.h"

#include <gtest/gtest.h>

#include <deque>
#include <functional>
#include <random>
#include <vector>

namespace {

/// Runs something when it goes.
class Watched : public CInterface
{
public:
    explicit Watched(std::function<void()> atEnd) : atEnd(std::move(atEnd)) {}
    ~Watched() override { atEnd(); }

private:
    std::function<void()> atEnd;
};

TEST(Arrays, ReleaseFindsTheNewState)
{
    IArrayOf<Watched> array;
    int ended = 0;
    unsigned lengthAtEnd = 99;
    auto make = [&] {
        return new Watched([&] {
            ++ended;
            lengthAtEnd = array.length();
        });
    };
    array.append(make());
    array.append(nullptr);
    Watched *replacement = make();
    array.replace(replacement, 0);
    EXPECT_EQ(ended, 1);
    array.append(linked(replacement)); // twice, each with its reference
    EXPECT_TRUE(array.removeItem(replacement));
    EXPECT_EQ(ended, 1);
    EXPECT_EQ(array.find(replacement), 1u);
    array.clear();
    EXPECT_EQ(ended, 2);
    EXPECT_EQ(lengthAtEnd, 0u);
}

TEST(Arrays, OfPointersBehaveLikeAVector)
{
    int entries[50], *empty = nullptr;
    UnownedArrayOf<int> array;
    std::vector<int *> model;
    std::mt19937 random(1);
    for (int step = 0; step < 20000; ++step) {
        int *entry = random() % 10 ? &entries[random() % 50] : nullptr;
        const unsigned at = random() % unsigned(model.size() + 1);
        switch (random() % 12) {
        case 0:
        case 1:
        case 2:
            array.append(entry);
            model.push_back(entry);
            break;
        case 3:
            array.insert(entry, at);
            model.insert(model.begin() + at, entry);
            break;
        case 5: {
            UnownedArrayOf<int> copy(array), other;
            other.append(entry);
            other = std::move(array);
            array = copy;
            EXPECT_TRUE(std::equal(other.begin(), other.end(), model.begin(), model.end()));
            break;
        }
        case 6:
            if (random() % 4 == 0) {
                array.clear();
                model.clear();
            }
            break;
        default:
            if (at < model.size()) {
                EXPECT_EQ(array.detachItem(at), model[at]);
                model.erase(model.begin() + at);
            }
        }
        ASSERT_TRUE(std::equal(array.begin(), array.end(), model.begin(), model.end()));
        ASSERT_EQ(array.contains(empty), std::count(model.begin(), model.end(), empty) > 0);
    }
}

TEST(Arrays, PositionsAreChecked)
{
    IArrayOf<Watched> objects;
    UnownedArrayOf<Watched> borrowed;
    IntArray values;
    StringArray texts;
    values.append(1);
    const std::function<void()> wrong[] = {
        [&] { objects.item(0); },     [&] { (void)objects.detachLast(); },   [&] { borrowed.remove(0); },
        [&] { values.item(1); },      [&] { values.remove(1, 0xFFFFFFFF); }, [&] { texts.item(0); },
        [&] { texts.insert("x", 1); }};
    for (auto &action : wrong)
        EXPECT_TRUE(errorOf(action).starts_with("1413: Assertion failed: SELF::isItem(pos) at ")) << errorOf(action);
}

TEST(Queue, BehavesLikeADeque)
{
    int entries[50];
    QueueOf<int> queue;
    std::deque<int *> model;
    unsigned random = 1;
    for (int step = 0; step < 5000; ++step) {
        random = random * 1103515245 + 12345;
        int *entry = (random >> 8) % 10 ? &entries[(random >> 8) % 50] : nullptr;
        if ((random >> 20) % 5 < 3) {
            queue.enqueue(entry);
            model.push_back(entry);
        } else if (!model.empty()) {
            ASSERT_EQ(queue.dequeue(), model.front());
            model.pop_front();
        }
        ASSERT_EQ(queue.ordinality(), model.size());
    }
    for (int *entry : model)
        ASSERT_EQ(queue.dequeue(), entry);
    EXPECT_EQ(queue.dequeue(), nullptr);
    QueueOf<const void> rows;
    rows.enqueue("row");
    EXPECT_STREQ(static_cast<const char *>(rows.dequeue()), "row");
}

TEST(Maps, HoldOneReferenceAnEntry)
{
    int ended = 0;
    {
        MapStringToMyClass<Watched> map(true);
        auto make = [&] { return new Watched([&] { ++ended; }); };
        map.takeValue("Key", make());
        Watched *second = make();
        map.takeValue("kEY", second);
        EXPECT_EQ(ended, 1);
        map.setValue("KEY", second); // the same again
        EXPECT_EQ(map.getValue("key"), second);
        EXPECT_FALSE(second->IsShared());
        map.takeValue("other", make());
        EXPECT_TRUE(map.remove("OTHER"));
        EXPECT_FALSE(map.remove("OTHER"));
        EXPECT_EQ(ended, 2);
        map.forEach([&](const char *key, Watched *value) { EXPECT_STREQ(key, "Key"); });
    }
    EXPECT_EQ(ended, 3);
    MapToMyClass<uint64_t, Watched> numbers;
    numbers.takeValue(1ull << 40, new Watched([&] { EXPECT_EQ(numbers.count(), 0u); }));
    numbers.clear();
}

TEST(NameValueSet, KeepsOrderAndRepeats)
{
    Owned<NameValueSet> set(new NameValueSet(true));
    auto shown = [&] {
        std::string text;
        set->forEach([&](const char *name, const char *value) { text += std::string(name) + "=" + value + ";"; });
        return text;
    };
    set->add("a", "1");
    set->add("b", "2");
    set->add("A", "3");
    EXPECT_EQ(shown(), "a=1;b=2;A=3;");
    EXPECT_STREQ(set->get("A"), "1");
    set->set("A", set->get("b"));
    EXPECT_EQ(shown(), "a=2;b=2;");
    set->set("a", nullptr);
    NameValueSet other;
    other.add("B", "4");
    other.add("B", "5");
    set->copyFrom(other);
    EXPECT_EQ(shown(), "B=4;B=5;");
}

} // namespace

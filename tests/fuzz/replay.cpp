// Drives a target without libFuzzer: replay SECONDS DIRECTORY runs all files of the corpus, then changes of them. The
// changes are the same in each run. An input that ends the process is left in the file "crash".

#include "tests/fuzz/fuzz.h"

#include <algorithm>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>
#include <vector>

// Weak, so that the program links without a sanitizer too; the address is then null, which main
// tests.
extern "C" void __sanitizer_set_death_callback(void (*)()) __attribute__((weak));

// Global because the death callback takes no arguments. It has to be set before each run, or
// keepInput would write the wrong bytes.
static std::string input;

static void keepInput()
{
    if (FILE *file = fopen("crash", "wb")) {
        fwrite(input.data(), 1, input.size(), file);
        fclose(file);
        fputs("The input is in the file \"crash\"\n", stderr);
    }
}

static void run() { LLVMFuzzerTestOneInput(reinterpret_cast<const uint8_t *>(input.data()), input.size()); }

// Makes one random change in place. The corpus must not be empty, as its size is a divisor; main
// sees to that.
static void change(std::string &text, const std::vector<std::string> &corpus, std::mt19937 &random)
{
    // Has a zero byte inside, so its length comes from sizeof, less one for the terminator.
    static constexpr char interesting[] = "<>&;:/{}[]\"'=()%\\\0\x01\x7F\x80\xFF@_ ,.\r\n09aA";
    size_t at = text.empty() ? 0 : random() % text.size();
    switch (random() % 6) {
    case 0:
        if (!text.empty())
            text[at] = char(random());
        break;
    case 1:
        text.insert(at, random() % 5 + 1, interesting[random() % (sizeof interesting - 1)]);
        break;
    case 2:
        text.erase(at, random() % 16);
        break;
    case 3:
        text.insert(at, text.substr(text.empty() ? 0 : random() % text.size(), random() % 64));
        break;
    case 4:
        text.resize(at);
        break;
    case 5: {
        const std::string &other = corpus[random() % corpus.size()];
        // Keeps what is before the position and takes the rest from the same position of the
        // other: "abcdef" and "UVWXYZ" at 2 give "abWXYZ". Without the minimum, substr would throw
        // for a shorter file.
        text.replace(at, std::string::npos, other.substr(std::min(at, other.size())));
    }
    }
}

int main(int count, char **arguments)
{
    if (count != 3) {
        fputs("replay SECONDS DIRECTORY\n", stderr);
        return 2;
    }
    if (__sanitizer_set_death_callback)
        __sanitizer_set_death_callback(keepInput);
    else
        for (int number : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT})
            signal(number, [](int received) {
                // With the default action back in place, raising the signal again ends the process
                // with that same signal.
                signal(received, SIG_DFL);
                keepInput();
                raise(received);
            });

    std::vector<std::filesystem::path> files(std::filesystem::directory_iterator(arguments[2]), {});
    // The order of a directory is unspecified. Sorting makes an index into the corpus mean the
    // same file in each run.
    std::sort(files.begin(), files.end());
    std::vector<std::string> corpus;
    for (const auto &path : files) {
        std::ifstream file(path, std::ios::binary);
        corpus.emplace_back(std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
        input = corpus.back();
        run();
    }
    if (corpus.empty()) {
        fputs("The corpus is empty\n", stderr);
        return 1;
    }
    // The time counts only for the changed inputs; with 0 seconds just the corpus runs.
    auto end = std::chrono::steady_clock::now() + std::chrono::seconds(atoi(arguments[1]));
    std::mt19937 random(1);
    unsigned runs = 0;
    for (; std::chrono::steady_clock::now() < end; ++runs) {
        // Starts afresh from a file of the corpus, so changes do not pile up beyond the one to
        // four made here.
        input = corpus[random() % corpus.size()];
        for (unsigned changes = random() % 4 + 1; changes; --changes)
            change(input, corpus, random);
        run();
    }
    printf("%u changed inputs\n", runs);
}

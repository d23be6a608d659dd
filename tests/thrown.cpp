// Errors are thrown by pointer, and GoogleTest only knows exceptions of the standard library. Each test program has
// this listener, which prints the text of an error that ends a test.

#include "platform/core/error.h"
#include "platform/core/refcount.h"
#include "platform/core/text.h"

#include <exception>
#include <gtest/gtest.h>
#include <iostream>

namespace {
class ThrownErrors : public testing::EmptyTestEventListener
{
    void OnTestPartResult(const testing::TestPartResult &result) override
    {
        if (!std::string_view(result.message()).starts_with("Unknown C++ exception"))
            return; // the test has caught the error, and owns it
        try {
            std::rethrow_exception(std::current_exception());
        } catch (IException *e) {
            Owned<IException> error(e);
            StringBuffer text;
            std::cout << "It is error " << describeError(e, text).text() << std::endl;
        } catch (...) {
        }
    }
};

[[maybe_unused]] const bool isListening = [] {
    testing::UnitTest::GetInstance()->listeners().Append(new ThrownErrors);
    return true;
}();
} // namespace

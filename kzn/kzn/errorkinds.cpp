#include "kzn/kzn/errorkinds.h"
#include "kzn/kzn/errors.h"
#include "kzn/kzn/passing.h"
#include "platform/web/httpreply.h"

#include <algorithm>

static constexpr ErrorStatus badRequest{"400 Bad Request"}, forbidden{"403 Forbidden"}, notFound{"404 Not Found"},
    tooLarge{"413 Content Too Large"}, failed{"500 Internal Server Error"}, unavailable{"503 Service Unavailable"};
static constexpr bool passes = true, lasts = false;

std::span<const ErrorKind> allErrorKinds()
{
#define KIND(name, ...) {__VA_ARGS__},
#define KIND_OF_LIBRARY(...) {__VA_ARGS__},
    static constexpr ErrorKind kinds[] = {QUIRN_ERRORS(KIND, KIND_OF_LIBRARY)};
#undef KIND
#undef KIND_OF_LIBRARY
    return kinds;
}

const ErrorKind *findErrorKind(int code)
{
    const std::span<const ErrorKind> all = allErrorKinds();
    const auto found = std::ranges::find(all, code, &ErrorKind::code);
    return found != all.end() ? &*found : nullptr;
}

const char *queryHttpStatus(const IException &e)
{
    const ErrorKind *kind = findErrorKind(queryClientErrorCode(&e));
    if (dynamic_cast<const IUserException *>(&e)) // a query's own failure may have any code
        return failed.usual;
    if (mayPass(e) && !(kind && kind->passes)) // others with this code last
        return unavailable.usual;
    if (!kind)
        return failed.usual;
    const ErrorStatus &status = kind->status;
    return status.ofAudience && e.errorAudience() == status.audience ? status.ofAudience : status.usual;
}

/*
 * Maps the names of translation modes to their values and back through one table. Reading accepts
 * several spellings of a mode, and writing gives one of them, so "yes" is read as Payload and
 * written as "Payload".
 */
#include "platform/runtime/translationmode.h"
#include "platform/core/error.h"
#include "platform/core/text.h"

namespace {

struct ModeName
{
    const char *name;
    RecordTranslationMode mode;
};

// The first name of a mode is the one that is written.
constexpr ModeName modeNames[] = {
    {"None", RecordTranslationMode::None},
    {"Payload", RecordTranslationMode::Payload},
    {"AlwaysDisk", RecordTranslationMode::AlwaysDisk},
    {"AlwaysOXT", RecordTranslationMode::AlwaysOXT},
    {"PayloadRemoveOnly", RecordTranslationMode::PayloadRemoveOnly},
    {"Unspecified", RecordTranslationMode::Unspecified},
    {"true", RecordTranslationMode::Payload},
    {"yes", RecordTranslationMode::Payload},
    {"on", RecordTranslationMode::Payload},
    {"1", RecordTranslationMode::Payload},
    {"false", RecordTranslationMode::None},
    {"no", RecordTranslationMode::None},
    {"off", RecordTranslationMode::None},
    {"0", RecordTranslationMode::None},
};

} // namespace

RecordTranslationMode getTranslationMode(const char *text, bool isHint)
{
    // Handled before the search, because null must not reach the comparison and an empty text is
    // not an error.
    if (!text || !*text)
        return isHint ? RecordTranslationMode::Unspecified : RecordTranslationMode::PayloadRemoveOnly;
    for (const ModeName &entry : modeNames) {
        if (equalNoCase(text, entry.name))
            return entry.mode;
    }
    throwErrorf(MSGAUD_user, 3107, "Unknown record translation mode '%s'", text);
}

const char *getTranslationModeText(RecordTranslationMode mode)
{
    // The search stops at the first match, so the order of the table matters: an alias placed
    // above the proper name would be written instead.
    for (const ModeName &entry : modeNames) {
        if (entry.mode == mode)
            return entry.name;
    }
    // Reached for a value without a table entry, such as 1, which the enum leaves out.
    return "Unspecified";
}

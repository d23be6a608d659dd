/*
 * Writes the extract of a child query as a length and its bytes, copied as they are unless the
 * format needs a disk form.
 */
#include "kzn/kznserver/sentbytes.h"

#include "kzn/kzn/errors.h"
#include "kzn/kzn/settings.h"
#include "kzn/kzncontext/agentcontext.h"
#include "platform/core/buffer.h"
#include "platform/rowmem/rowmem.h"
#include "platform/runtime/serialize.h"

void writeExtract(MemoryBuffer &out, IOutputMetaData *format, IQuirnAgentContext &context, unsigned activityId,
                  size32_t size, const byte *extract)
{
    if (!size || !format || !(format->getMetaFlags() & MDFneedserializedisk)) {
        if (!format && !localAgent && quirnmem::hasRowAddress(context.queryRowManager(), extract, size))
            throwError(MSGAUD_user, errorUnimplemented,
                       "The extract of a child query has the address of a row. Agents on other nodes cannot use it: "
                       "use WithChildren, or pass on the values that the child query needs");
        out.append(size).append(size, extract);
        return;
    }
    // The length is known only after serializing, so a zero holds its place. If `out` has 10 bytes
    // and the row adds 25, the end is 39, and 39 - 10 - 4 gives 25.
    const unsigned lengthPlace = out.length();
    out.append(0u);
    CVundDemoRowSerializer target(out);
    Owned<IOutputRowSerializer>(format->createDiskSerializer(context.queryCodeContext(), activityId))
        ->serialize(target, extract);
    out.writeAt(lengthPlace, unsigned(out.length() - lengthPlace - sizeof(unsigned)));
}

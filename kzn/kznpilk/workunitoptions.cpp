#include "kzn/kznpilk/workunitoptions.h"
#include "platform/core/error.h"

void applyWorkunitOptions(const char *wuid, IPropertyTree *)
{
    throwErrorf(MSGAUD_operator, 1424, "Failed to connect to pilk for workunit %s", wuid);
}

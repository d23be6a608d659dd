/*
 * Reads one attribute of the component's configuration and appends it to the caller's buffer.
 */
#include "platform/formats/pipeprograms.h"
#include "platform/core/refcount.h"
#include "platform/tree/config.h"

StringBuffer &getAllowedPipePrograms(StringBuffer &out)
{
    Owned<IPropertyTree> config(getComponentConfig());
    return out.append(config->queryText("@allowedPipePrograms"));
}

/*
 * Wraps an exception to add the number of the query step it belongs to, while code, message and
 * audience still come from the wrapped one.
 */
#include "platform/runtime/steperror.h"
#include "platform/core/text.h"

namespace {

class StepError : public CInterfaceOf<IStepError>
{
public:
    StepError(unsigned id, IException *taken) : id(id), reason(taken) {}
    int errorCode() const override { return reason->errorCode(); }
    StringBuffer &errorMessage(StringBuffer &out) const override { return reason->errorMessage(out); }
    MessageAudience errorAudience() const override { return reason->errorAudience(); }
    unsigned queryStep() const override { return id; }

private:
    const unsigned id;
    const Owned<IException> reason;
};

} // namespace

std::atomic<unsigned> *stepBeingLoaded = nullptr;

// Thrown as IException *, so handlers for that type catch it; the step is found by a cast to
// IStepError.
void throwForStep(unsigned id, IException *taken) { throw static_cast<IException *>(new StepError(id, taken)); }

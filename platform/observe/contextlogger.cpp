#include "platform/observe/contextlogger.h"

void IQuirnContextLogger::CTXLOGae(IException *e, const char *file, unsigned line, const char *prefix,
                                   const char *format, ...) const
{
    va_list args;
    va_start(args, format);
    CTXLOGaeva(e, file, line, prefix, format, args);
    va_end(args);
}

void IQuirnContextLogger::CTXLOGva(const LogMsgCategory &category, LogMsgCode code, const char *format,
                                   va_list args) const
{
    StringBuffer prefix, text;
    getLogPrefix(prefix);
    text.appendFormatV(format, args);
    CTXLOGa(LOG_TRACING, category, code, prefix.text(), text.text());
}

void IQuirnContextLogger::logOperatorExceptionVA(IException *e, const char *file, unsigned line, const char *format,
                                                 va_list args) const
{
    StringBuffer prefix;
    getLogPrefix(prefix);
    CTXLOGaeva(e, file, line, prefix.text(), format, args);
}

#include "platform/observe/blindlog.h"

#include <cstring>
#include <string>

/// Returns a format that shows only whether there is a text, instead of each text. "%.0s" reads no byte of it.
static std::string withoutTexts(const char *format)
{
    std::string out;
    while (const char *start = strchr(format, '%')) {
        out.append(format, start);
        const char *end = start + 1 + strspn(start + 1, "-+ #0123456789.*hlqjzt");
        if (*end == 's')
            out += memchr(start, '*', size_t(end - start)) ? "(%d hidden bytes%.0s)" : "(hidden)%.0s";
        else
            out.append(start, *end ? end + 1 : end);
        format = *end ? end + 1 : end;
    }
    return out + format;
}

StringBuffer &appendLogText(const IQuirnContextLogger &logger, StringBuffer &out, const char *format, va_list args)
{
    return logger.isBlind() ? out.appendFormatV(withoutTexts(format).c_str(), args) : out.appendFormatV(format, args);
}

void logOpenly(const IQuirnContextLogger &logger, const char *format, ...)
{
    StringBuffer prefix, text;
    va_list args;
    va_start(args, format);
    if (logger.isBlind()) {
        logger.getLogPrefix(prefix);
        text.appendFormatV(format, args);
        logger.CTXLOGa(LOG_TRACING, MCdebug, 0, prefix.text(), text.text());
    } else {
        logger.CTXLOGva(MCdebug, 0, format, args);
    }
    va_end(args);
}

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
    appendLogText(*this, text, format, args);
    CTXLOGa(LOG_TRACING, category, code, prefix.text(), text.text());
}

void IQuirnContextLogger::logOperatorExceptionVA(IException *e, const char *file, unsigned line, const char *format,
                                                 va_list args) const
{
    StringBuffer prefix;
    getLogPrefix(prefix);
    CTXLOGaeva(e, file, line, prefix.text(), format, args);
}

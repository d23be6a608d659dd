#pragma once

#include "platform/web/httphelper.h"

/// What a request says about white space in the datasets that it brings.
enum class WhiteSpaceHandling
{
    Default = 0,
    Strip = 1,
    Preserve = 2
};

/// What is known of a request before its tree is built.
struct RequestName
{
    StringBuffer name;   // of the query or command, without "Request" or "RequestArray"; may be empty
    StringBuffer prefix; // "control", "debug" or that of a namespace; none where the URL names a query or a query set
    WhiteSpaceHandling whitespace = WhiteSpaceHandling::Default;
    StringBuffer other; // what the text names where the URL names a query, and that is not the same
    bool isSoap = false, isRequest = false, isRequestArray = false;
};

/// From the URL where that names the query, else from the first element of the text, which is read no further. That
/// also tells whether it is an array of requests. The name stays empty when there is none.
void findQueryName(const StringBuffer &text, TextMarkupFormat markup, const HttpHelper &http, RequestName &out);

/// The URL names a control command.
bool isControlPath(const HttpHelper &http);

/// A node of the URL makes the body a part of the request.
bool hasInputNode(const HttpHelper &http);

#pragma once

#include "platform/web/httphelper.h"

/// What a request says about white space in its datasets.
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
    StringBuffer prefix; // "control", "debug" or the prefix of a namespace; empty if the URL names a query or a query
                         // set
    WhiteSpaceHandling whitespace = WhiteSpaceHandling::Default;
    StringBuffer other; // the name in the text, if the URL names another query
    bool isSoap = false, isRequest = false, isRequestArray = false;
};

/// Finds the name in the URL, or else in the first element of the text, which is read no further. The name also shows
/// whether the text is an array of requests. It stays empty if there is none.
void findQueryName(const StringBuffer &text, TextMarkupFormat markup, const HttpHelper &http, RequestName &out);

/// Returns whether the URL names a control command.
bool isControlPath(const HttpHelper &http);

/// Returns whether a node of the URL makes the body a part of the request.
bool hasInputNode(const HttpHelper &http);

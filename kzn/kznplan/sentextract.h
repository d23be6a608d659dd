#pragma once

/// A bit in the length of an extract that a server sends. It means that a row follows in its stored form, because its
/// format has datasets. Agents of earlier builds would take it for the row itself. For them the length is too large, so
/// they refuse the request.
constexpr unsigned isStoredRow = 0x80000000;

#pragma once

/// In the length of an extract that a server sends: a row follows in its stored form, as its format has datasets. For
/// agents of earlier builds, which would take it for the row itself, the length is too long: they refuse the request.
constexpr unsigned isStoredRow = 0x80000000;

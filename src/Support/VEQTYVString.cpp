/*
 * Formats numbers and searches, replaces and lowers text for the string class.
 */
#include <TYVDynamics/VEQTYVString.h>

#include <algorithm>
#include <cctype>
#include <charconv>

// At most 40 significant digits, with sign, point and exponent, fit the 64 characters.
VEQTYVString::VEQTYVString(double number, int digits) {
    char text[64];
    text_.assign(
        text, std::to_chars(text, std::end(text), number, std::chars_format::general, std::clamp(digits, 1, 40)).ptr);
}

int VEQTYVString::find(const VEQTYVString& part, int from) const {
    const std::size_t position = text_.find(part.text_, std::max(from, 0));
    return position == std::string::npos ? -1 : static_cast<int>(position);
}

void VEQTYVString::replace(const VEQTYVString& part, const VEQTYVString& by) {
    // An empty part would match at every step and never end.
    if (part.IsEmpty()) return;
    // Resuming behind the inserted text lets "a" become "aa" without matching itself again.
    for (std::size_t at = 0; (at = text_.find(part.text_, at)) != std::string::npos; at += by.text_.size()) {
        text_.replace(at, part.text_.size(), by.text_);
    }
}

VEQTYVString VEQTYVString::ToLower() const {
    VEQTYVString lower = *this;
    for (char& c : lower.text_)
        c = static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
    return lower;
}

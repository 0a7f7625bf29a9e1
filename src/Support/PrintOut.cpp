#include "Support/PrintOut.h"

#include <cstdarg>
#include <cstdio>
#include <string>

#include "Support/WaitingMessages.h"

void PrintOut(const char* format, ...) {
    std::va_list values;
    va_start(values, format);
    if (WaitingMessages::AreOfPart()) {
        std::va_list again;
        va_copy(again, values);
        std::string text(std::vsnprintf(nullptr, 0, format, again) + 1, '\0');
        va_end(again);
        std::vsnprintf(text.data(), text.size(), format, values);
        WaitingMessages::TellInTurn([text = std::move(text)] { std::fputs(text.c_str(), stdout); });
    } else {
        std::vprintf(format, values);
    }
    va_end(values);
}

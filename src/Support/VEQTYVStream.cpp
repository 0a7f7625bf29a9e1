/*
 * Formats values as text into a C file that is either lent by the caller or opened here. Vectors,
 * quaternions and matrices are broken down into tuples of doubles, which end in the overload for
 * plain text. Output to a stream that failed to open or was closed is dropped silently.
 */
#include "Support/VEQTYVStream.h"

#include <charconv>

#include "Support/VEQTYVMatrix.h"

VEQTYVStream::VEQTYVStream(const VEQTYVString& fileName) : file_(std::fopen(fileName.str(), "w")), ownsFile_(true) {}

VEQTYVStream::~VEQTYVStream() {
    Close();
}

void VEQTYVStream::Flush() {
    if (file_) std::fflush(file_);
}

void VEQTYVStream::Close() {
    // A lent file is let go without closing. Clearing the pointer makes a second call, such as the
    // destructor's, do nothing.
    if (file_ && ownsFile_) std::fclose(file_);
    file_ = nullptr;
}

VEQTYVStream& VEQTYVStream::operator<<(const char* text) {
    if (file_ && text) std::fputs(text, file_);
    return *this;
}

VEQTYVStream& VEQTYVStream::operator<<(char c) {
    if (file_) std::fputc(c, file_);
    return *this;
}

VEQTYVStream& VEQTYVStream::operator<<(int number) {
    if (file_) std::fprintf(file_, "%d", number);
    return *this;
}

VEQTYVStream& VEQTYVStream::operator<<(double number) {
    // The shortest exact form has at most 24 characters, as in -2.2250738585072014e-308; to_chars
    // writes no terminator, so one place is kept for it.
    char text[32];
    *std::to_chars(text, text + sizeof text - 1, number).ptr = '\0';
    return *this << text;
}

VEQTYVStream& VEQTYVStream::operator<<(const void* address) {
    if (file_) std::fprintf(file_, "%p", address);
    return *this;
}

// Needs a count of at least 1, and numbers that lie next to each other in memory.
VEQTYVStream& VEQTYVStream::WriteTuple(const double* numbers, int count) {
    *this << '(' << numbers[0];
    for (int i = 1; i < count; ++i)
        *this << ", " << numbers[i];
    return *this << ')';
}

VEQTYVStream& VEQTYVStream::operator<<(const VEQTYV3Vector& v) {
    return WriteTuple(&v.x, 3);
}

VEQTYVStream& VEQTYVStream::operator<<(const VEQTYVQuaternion& q) {
    return WriteTuple(&q.w, 4);
}

VEQTYVStream& VEQTYVStream::operator<<(const VEQTYV3x3Matrix& m) {
    return *this << '(' << m.GetRow(0) << ", " << m.GetRow(1) << ", " << m.GetRow(2) << ')';
}

VEQTYVStream& VEQTYVStream::operator<<(const VEQTYVTransformation& t) {
    return *this << '(' << t.GetMatrix() << ", " << t.GetVector() << ')';
}

VEQTYVStream& VEQTYVStream::operator<<(const VEQTYVMatrix& m) {
    for (int row = 0; row < m.GetNbRows(); ++row) {
        if (m.GetNbColumns() > 0) WriteTuple(&m(row, 0), m.GetNbColumns());
        *this << '\n';
    }
    return *this;
}

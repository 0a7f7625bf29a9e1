#pragma once

#include <cstdio>

#include <TYVDynamics/VEQTYVString.h>

#include "Support/VEQTYVTransformation.h"

class VEQTYVMatrix;

/// Text output for dumps and diagnostics. Doubles are written so that they read back exactly.
class VEQTYVStream {
public:
    /// Writes to an open file that stays the caller's, standard output for instance.
    explicit VEQTYVStream(std::FILE* file) : file_(file) {}
    /// Creates or truncates the named file and closes it at the end; see `IsOpen`.
    explicit VEQTYVStream(const VEQTYVString& fileName);
    ~VEQTYVStream();
    VEQTYVStream(const VEQTYVStream&) = delete;
    VEQTYVStream& operator=(const VEQTYVStream&) = delete;

    bool IsOpen() const { return file_ != nullptr; }
    void Flush();
    void Close();

    VEQTYVStream& operator<<(const char* text);
    VEQTYVStream& operator<<(const VEQTYVString& text) { return *this << text.str(); }
    VEQTYVStream& operator<<(char c);
    VEQTYVStream& operator<<(int number);
    VEQTYVStream& operator<<(double number);
    VEQTYVStream& operator<<(const void* address);
    VEQTYVStream& operator<<(const VEQTYV3Vector& v);     // (x, y, z)
    VEQTYVStream& operator<<(const VEQTYVQuaternion& q);  // (w, x, y, z)
    VEQTYVStream& operator<<(const VEQTYV3x3Matrix& m);   // ((row), (row), (row))
    VEQTYVStream& operator<<(const VEQTYVTransformation& t);
    VEQTYVStream& operator<<(const VEQTYVMatrix& m);

private:
    VEQTYVStream& WriteTuple(const double* numbers, int count);

    std::FILE* file_ = nullptr;
    bool ownsFile_ = false;
};

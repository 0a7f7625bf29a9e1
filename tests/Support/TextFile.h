/*
 * Passes text to and from code that works on C streams, by way of temporary files.
 */
#pragma once

#include <cstdio>
#include <functional>
#include <memory>
#include <string>

struct FileCloser {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using FileHandle = std::unique_ptr<std::FILE, FileCloser>;

/// Open temporary file that holds the text, to be read from its beginning.
inline FileHandle FileWith(const std::string& text) {
    FileHandle file(std::tmpfile());
    std::fwrite(text.data(), 1, text.size(), file.get());
    std::rewind(file.get());
    return file;
}

inline std::string TextWrittenBy(const std::function<void(std::FILE*)>& write) {
    const FileHandle file(std::tmpfile());
    write(file.get());
    // A stream has to be repositioned between writing and reading.
    std::rewind(file.get());
    std::string text;
    // c is an int so that a byte of 255 differs from EOF.
    for (int c = std::fgetc(file.get()); c != EOF; c = std::fgetc(file.get()))
        text += static_cast<char>(c);
    return text;
}

#pragma once

#include <string>
#include <utility>

/// Text of names, identifiers and messages.
class VEQTYVString {
public:
    VEQTYVString() = default;
    VEQTYVString(const char* text) : text_(text ? text : "") {}
    VEQTYVString(std::string text) : text_(std::move(text)) {}
    /// Decimal text.
    explicit VEQTYVString(int number) : text_(std::to_string(number)) {}
    /// Text with the given number of significant digits; 17 read back as the same double.
    VEQTYVString(double number, int digits);

    const char* str() const { return text_.c_str(); }
    const std::string& GetText() const { return text_; }
    int GetLength() const { return static_cast<int>(text_.size()); }
    bool IsEmpty() const { return text_.empty(); }

    VEQTYVString& operator+=(const VEQTYVString& other) {
        text_ += other.text_;
        return *this;
    }
    VEQTYVString& operator+=(int number) { return *this += VEQTYVString(number); }

    /// Position of the first occurrence from a position on; −1 when there is none.
    int find(const VEQTYVString& part, int from = 0) const;
    /// Replaces every occurrence.
    void replace(const VEQTYVString& part, const VEQTYVString& by);
    VEQTYVString ToLower() const;

    friend bool operator==(const VEQTYVString& a, const VEQTYVString& b) { return a.text_ == b.text_; }
    friend bool operator<(const VEQTYVString& a, const VEQTYVString& b) { return a.text_ < b.text_; }

private:
    std::string text_;
};

inline VEQTYVString operator+(VEQTYVString a, const VEQTYVString& b) {
    return a += b;
}
inline VEQTYVString operator+(VEQTYVString a, int number) {
    return a += number;
}

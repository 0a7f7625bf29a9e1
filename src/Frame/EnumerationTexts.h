#pragma once

#include <array>
#include <cstddef>
#include <cstring>
#include <string_view>
#include <utility>

// Texts of enumerations, taken from the names that stand in the code, so that no table has to follow them.

namespace EnumerationTexts {

/// The first template argument as the compiler writes it in the signature of a function, without its scope.
constexpr std::string_view FirstArgument(std::string_view signature) {
    const std::size_t start = signature.find("= ") + 2;
    const std::string_view argument = signature.substr(start, signature.find_first_of(";]", start) - start);
    const std::size_t scope = argument.rfind("::");
    return scope == std::string_view::npos ? argument : argument.substr(scope + 2);
}

template <std::size_t Size>
constexpr std::array<char, Size + 1> WithTerminator(std::string_view prefix, std::string_view text) {
    std::array<char, Size + 1> out{};
    std::size_t n = 0;
    for (const char c : prefix)
        out[n++] = c;
    for (const char c : text)
        out[n++] = c;
    return out;
}

template <auto Value>
struct OfValue {
    static constexpr std::string_view Name() { return FirstArgument(__PRETTY_FUNCTION__); }
    static constexpr auto text = WithTerminator<Name().size()>("", Name());
    /// A number without an enumerator is written as a cast.
    static constexpr const char* Get() { return Name().find(')') == std::string_view::npos ? text.data() : nullptr; }
};

template <class E>
struct OfType {
    static constexpr std::string_view badValue = "Bad value for enum ";
    static constexpr std::string_view Name() { return FirstArgument(__PRETTY_FUNCTION__); }
    static constexpr auto badText = WithTerminator<badValue.size() + Name().size()>(badValue, Name());
};

/// Enumerators have numbers from First to First + Count − 1.
template <class E, int First, std::size_t Count>
constexpr auto table = []<std::size_t... I>(std::index_sequence<I...>) {
    return std::array<const char*, Count>{OfValue<static_cast<E>(First + static_cast<int>(I))>::Get()...};
}
(std::make_index_sequence<Count>());

template <class E, int First, int Last>
const char* GetText(E value) {
    const auto& texts = table<E, First, Last - First + 1>;
    const long long i = static_cast<long long>(value) - First;
    const char* text = i >= 0 && i <= Last - First ? texts[i] : nullptr;
    return text ? text : OfType<E>::badText.data();
}

/// 0 when no enumerator has exactly this name.
template <class E, int First, int Last>
E FromText(const char* text) {
    const auto& texts = table<E, First, Last - First + 1>;
    for (std::size_t i = 0; text && i < texts.size(); ++i) {
        if (texts[i] && std::strcmp(texts[i], text) == 0) return static_cast<E>(First + static_cast<int>(i));
    }
    return static_cast<E>(0);
}

}  // namespace EnumerationTexts

/// Defines `E EFromString(const char*)` and `const char* TYVDynGetStringE(E)`, which the enumeration's header declares
/// as extern "C". `first` and `last` are its smallest and its largest enumerator; its underlying type must be given.
#define TYVDYN_DEFINE_ENUMERATION_TEXTS(E, first, last)          \
    E E##FromString(const char* text) {                          \
        return EnumerationTexts::FromText<E, first, last>(text); \
    }                                                            \
    const char* TYVDynGetString##E(E value) {                    \
        return EnumerationTexts::GetText<E, first, last>(value); \
    }

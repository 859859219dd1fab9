// The readings of the characters U+4E00 to U+9FA5. `generate_pinyin` writes the source file.
#pragma once
#include <cstdint>

/// Texts with a zero byte behind each: lower-case readings without tones, "#" between them, the usual one
/// first.
extern const char g_pinyin_texts[];
/// Where in the texts each character's begins.
extern const std::uint16_t g_pinyin_table[0x9FA6 - 0x4E00];

// How Chinese characters are read, in Latin letters without tones. Texts are UTF-8 and end with a zero byte.
#pragma once

#pragma GCC visibility push(default)
#ifdef __cplusplus
extern "C" {
#endif

/// The code point of the three-byte sequence that the text begins with, or 0.
int utf8_to_code(const char* text);

/// All readings of a character, "#" between them, the usual one first. Null when none is known.
const char* code_to_pinyin_multi(int code);
/// The same of a text's first character.
const char* chinese_to_pinyin_multi(const char* text);

/// Writes the first character's usual reading to `out`, which has room for 10 bytes. Answers 1 when it has
/// more than one letter, else 0. Without a reading `out` stays as it is.
int chinese_to_pinyin_single(const char* text, char* out);
/// The same for the first character of a surname: some are read otherwise there.
int chinese_to_family_pinyin_single(const char* text, char* out);

#ifdef __cplusplus
}
#endif
#pragma GCC visibility pop

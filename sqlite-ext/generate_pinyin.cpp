// Writes the source file with the readings of the characters U+4E00 to U+9FA5, at build time:
//   generate_pinyin Unihan_Readings.txt.bz2 OUTPUT
#include <bzlib.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <map>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

namespace {

using Fields = std::map<std::string, std::string>;

constexpr int kFirst = 0x4E00, kLast = 0x9FA5;

// What Unihan has otherwise or not at all. The reading as a surname is the second one.
const std::map<int, std::string> kOwn = {
    {0x5355, "shan#dan#chan"}, {0x8D32, "bi#ben"}, {0x9022, "feng#pang"}, {0x555C, "chuo#chuai"},
    {0x7B2E, "zuo#ze"},        {0x5159, "shike"},  {0x5161, "baike"},     {0x55E7, "jialun"},
    {0x685B, "jia"},           {0x70EA, "xie"},    {0x74E7, "shiwa"},     {0x74F0, "fenwa"},
    {0x74F1, "maowa"},         {0x74FC, "liwa"},   {0x7505, "liwa"},
};

const std::vector<std::pair<char, std::string_view>> kLettersWithTones = {
    {'a', "āáǎà"}, {'e', "ēéěèêếề"}, {'i', "īíǐì"}, {'m', "ḿ"},
    {'n', "ńňǹ"},  {'o', "ōóǒò"},    {'u', "ūúǔù"}, {'v', "üǖǘǚǜ"},
};

std::string Unpack(const char* path) {
  std::string text;
  if (BZFILE* const file = BZ2_bzopen(path, "rb")) {
    char piece[1 << 16];
    for (int size; (size = BZ2_bzread(file, piece, sizeof piece)) > 0;) text.append(piece, size);
    BZ2_bzclose(file);
  }
  return text;
}

// "wàn" as "wan". What is neither a letter nor one with a tone goes: digits, dots, and single tone marks.
std::string Plain(std::string_view reading) {
  std::string plain;
  for (std::size_t at = 0, size; at < reading.size(); at += size) {
    const unsigned char lead = reading[at];
    size = lead < 0x80 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
    if (lead >= 'a' && lead <= 'z') plain += reading[at];
    if (size == 1) continue;
    for (const auto& [letter, forms] : kLettersWithTones)
      if (forms.find(reading.substr(at, size)) != forms.npos) plain += letter;
  }
  return plain;
}

// The character's readings with "#" between them, the usual one first.
std::string Readings(int code, Fields& fields) {
  if (const auto own = kOwn.find(code); own != kOwn.end()) return own->second;
  const bool has_recent_dictionary = fields.contains("kTGHZ2013");
  std::string listed = fields["kMandarin"] + ' ' + fields["kTGHZ2013"];
  if (!has_recent_dictionary) listed += fields["kXHC1983"] + ' ' + fields["kHanyuPinyin"];
  std::replace(listed.begin(), listed.end(), ',', ' ');

  std::istringstream words(listed);
  std::vector<std::string> readings;
  std::string entry;
  for (std::string word; words >> word;) {
    const std::string reading = Plain(word.substr(word.rfind(':') + 1));  // behind its place in a dictionary
    if (reading.empty() || std::find(readings.begin(), readings.end(), reading) != readings.end()) continue;
    entry += (entry.empty() ? "" : "#") + reading;
    readings.push_back(reading);
  }
  return entry;
}

}  // namespace

int main(int, char** arguments) {
  std::map<int, Fields> characters;
  std::istringstream lines(Unpack(arguments[1]));
  for (std::string line; std::getline(lines, line);) {
    std::istringstream parts(line);
    std::string code, field, value;
    if (line.starts_with("U+") && std::getline(parts, code, '\t') && std::getline(parts, field, '\t') &&
        std::getline(parts, value))
      characters[std::stoi(code.substr(2), nullptr, 16)][field] = value;
  }

  // Many characters share their readings, so each text stands there once, and the table says where.
  std::ostringstream texts, table;
  std::map<std::string, std::size_t> places;
  std::size_t end = 0;
  for (int code = kFirst; code <= kLast; ++code) {
    const std::string entry = Readings(code, characters[code]);
    if (entry.empty()) {
      std::fprintf(stderr, "%s has no reading for U+%04X\n", arguments[1], code);
      return 1;
    }
    const auto [place, is_new] = places.emplace(entry, end);
    if (is_new) {
      texts << '"' << entry << "\\0\"\n";
      end += entry.size() + 1;
    }
    table << place->second << (code % 16 == 15 ? ",\n" : ",");
  }

  std::ofstream out(arguments[2]);
  out << "#include \"sqlite-ext/pinyin_table.h\"\n\nconst char g_pinyin_texts[] =\n"
      << texts.str() << ";\nconst std::uint16_t g_pinyin_table[] = {\n"
      << table.str() << "};\n";
  return out.flush() ? 0 : 1;
}

// Frames as they travel, and as they are read back from pieces.
#include <gtest/gtest.h>

#include "nolm/base/zip.h"
#include "nolm/ryx/parser.h"

using namespace nolm::ryx;

namespace {

/// The frames of a stream that arrives in pieces of this size: "/uri body" or "code body" each, and "error"
/// at a place that can't be read.
std::string Read(std::string_view stream, std::size_t piece) {
  Parser parser;
  std::string frames;
  bool error = false;
  for (; !stream.empty() && !error; stream.remove_prefix(std::min(piece, stream.size()))) {
    parser.AddBuffer(stream.substr(0, piece));
    while (const auto frame = parser.Parse(&error)) frames += frame->StartLine() + " " + frame->body + ";";
  }
  return frames + (error ? "error" : "");
}

TEST(Frame, TravelsAsText) {
  Request request("/r/x");
  request.mid = {"0001abcd", 0};
  request.AddHeader("b", "1");
  request.AddHeader("A", "2");
  request.AddHeader("a", "3");
  request.AddHeader("a", "4");
  request.AddHeader("e", "");
  request.AddHeader("", "5");
  EXPECT_FALSE(request.IsHeaderExistWithName(""));
  request.body = "0123456789";
  EXPECT_EQ(request.Dumps(true), "RYX /r/x\nmid:0001abcd 0\nA:2\na:3\na:4\nb:1\nlen:10\n\n0123456789");
  EXPECT_EQ(request.Dumps(false), "RYX /r/x\nmid:0001abcd 0\nA:2\na:3\na:4\nb:1\nlen:10\n");
  request.body.clear();
  EXPECT_EQ(request.Dumps(true), "RYX /r/x\nmid:0001abcd 0\nA:2\na:3\na:4\nb:1\n\n");

  request.body = std::string(149, 'x');
  EXPECT_NE(request.Dumps(true).find("\nlen:149\n\nx"), std::string::npos);
  request.body += 'x';
  EXPECT_NE(request.Dumps(true).find("\nzip:true\nlen:"), std::string::npos);
  EXPECT_EQ(Read(request.Dumps(true), 10), "RYX /r/x " + request.body + ";");
}

TEST(Frame, CannotBeBrokenByWhatItHolds) {
  Response response(200);
  response.mid = {"m", 1};
  for (const char* name : {"mid", "len", "zip", "a b", "a:b", "a\n"}) {
    response.AddHeader(name, "1");
    response.SetHeader(name, "1");
    response.set_headers({{name, "1"}});
  }
  for (const char* value : {"1\n", "1\r", "\n\nlen:1"}) response.SetHeader("a", value);
  response.SetHeader("a", std::string("\0", 1));
  EXPECT_EQ(response.Dumps(true), "200\nmid:m 1\n\n");
  EXPECT_EQ(Request("/a\nlen:5").uri, "");
}

TEST(Frame, MidsAreReadStrictly) {
  for (const char* text : {"", "m", " 1", "m ", "m 101", "m -1", "m 1x", "m x", "m 1 ", "m\r 1"})
    EXPECT_FALSE(Mid().Loads(text)) << text;
  Mid mid;
  EXPECT_TRUE(mid.Loads("m 100") && mid == Mid({"m", 100}));
  EXPECT_EQ(mid.Dumps(), "m 100");
}

TEST(Parser, ReadsStreamsCutAnywhere) {
  const std::string zipped = *nolm::base::Compress("packed");
  const std::pair<std::string, std::string> cases[] = {
      {"200\n\n", "200 ;"},
      {"\n\nRYX /a\n\n", "RYX /a ;"},
      {"RYX /a\nlen:3\n\nabc200\n\n", "RYX /a abc;200 ;"},
      {"200\nlen:1\nlen: 5 \n\n\nb\n:\n", "200 \nb\n:\n;"},
      {"200\nlen:abc\nLen:4\na:\n:v\nmid:m 1\n\n", "200 ;"},
      {"200\nzip:true\n\n200\nzip:TRUE\nlen:1\n\nx", "200 ;200 x;"},
      {"200\nzip:true\nlen:" + std::to_string(zipped.size()) + "\n\n" + zipped, "200 packed;"},
      {"200\n\nRYX \n", "200 ;error"},
      {"099\n", "error"},
      {"2000\n", "error"},
      {"20\n", "error"},
      {"+20\n", "error"},
      {"200\r\n", "error"},
      {"200\nx y:1\n", "error"},
      {"200\nab\n", "error"},
      {"200\nlen:-1\n", "error"},
      {"200\nlen:99999999999\n", "error"},
      {"200\nlen:67108865\n", "error"},
      {"200\nmid:m 101\n", "error"},
      {"200\nzip:true\nlen:3\n\nabc", "error"},
  };
  for (const auto& [stream, frames] : cases)
    for (std::size_t piece = 1; piece <= stream.size(); ++piece)
      EXPECT_EQ(Read(stream, piece), frames) << stream;
}

TEST(Parser, AFrameThatGrowsWithoutBoundIsRefused) {
  const std::string bomb = *nolm::base::Compress(std::string(Parser::kMaxBodySize + 1, 'x'), 1);
  const std::string head = "200\nzip:true\nlen:" + std::to_string(bomb.size()) + "\n\n";
  EXPECT_EQ(Read(head + bomb, std::string::npos), "error");

  std::string lines = "200\n";
  while (lines.size() < 2 * Parser::kMaxHeadSize) lines += "name:value\n";
  for (const std::string& endless : {lines, std::string(2 * Parser::kMaxHeadSize, 'x')})
    EXPECT_EQ(Read(endless, 1000), "error");
}

}  // namespace

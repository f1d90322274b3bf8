/*
 * Turns the characters of a stream into a tree of blocks and reads typed values out of that tree.
 * A tokenizer with one character of lookahead cuts the stream into words, quoted texts and
 * punctuation, and a recursive parser calls itself for each nested block. Values are stored as
 * text, so a malformed number does not fail the parse but the getter that asks for it. Node
 * handles look up a key and an index, and a missing entry becomes an empty value on which every
 * conversion fails.
 */
#include "network/vrkwrapper/text/prototxt.h"

#include <cstdlib>
#include <type_traits>

#include "base/parse.h"

namespace qmt::vrkwrapper {
namespace {

template <class Number>
Number LeadingNumber(const char* text, char** end) {
  if constexpr (std::is_same_v<Number, float>) return base::ReadFloat(text, end);
  if constexpr (std::is_same_v<Number, double>) return base::ReadDouble(text, end);
  return static_cast<Number>(std::is_signed_v<Number> ? std::strtoll(text, end, 10) : std::strtoull(text, end, 10));
}

template <class Number>
bool Convert(const std::string& text, Number* out) {
  char* end = nullptr;
  const Number number = LeadingNumber<Number>(text.c_str(), &end);
  // No character was used, as for "abc" or an empty text; "12px" passes and gives 12.
  if (end == text.c_str()) return false;
  *out = number;
  return true;
}

// Preferred over the template for a bool, so "1" is refused rather than read as a number.
bool Convert(const std::string& text, bool* out) {
  if (text != "true" && text != "false") return false;
  *out = text == "true";
  return true;
}

bool Convert(const std::string& text, std::string* out) {
  *out = text;
  return true;
}

enum class Token { kEnd, kColon, kOpen, kClose, kWord, kQuoted, kBroken };

class Tokenizer {
 public:
  explicit Tokenizer(InputStream* in) : in_(in), next_(in->GetChar()) {}

  Token NextToken() {
    text_.clear();
    SkipBlanksAndComments();
    if (next_ == '"') return Quoted();
    while (!EndsWord(next_)) text_ += static_cast<char>(Take());
    // The character that ended the word stays in next_ for the next call: "dim:1" gives a word, a
    // colon and a word.
    if (!text_.empty()) return Token::kWord;
    switch (Take()) {
      case ':':
        return Token::kColon;
      case '{':
        return Token::kOpen;
      case '}':
        return Token::kClose;
      default:
        return Token::kEnd;
    }
  }

  // Of the last word or quoted text.
  const std::string& text() const { return text_; }

 private:
  static bool IsBlank(int c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
  static bool EndsWord(int c) { return c == InputStream::kEnd || c == ':' || c == '{' || c == '}' || IsBlank(c); }

  int Take() { return std::exchange(next_, in_->GetChar()); }

  void SkipBlanksAndComments() {
    bool in_comment = false;
    while (next_ != InputStream::kEnd) {
      // A '#' starts a comment only between tokens; within a word, as in a#b, it is an ordinary
      // character.
      in_comment = next_ == '#' || (in_comment && next_ != '\n');
      if (!in_comment && !IsBlank(next_)) return;
      Take();
    }
  }

  Token Quoted() {
    constexpr std::string_view kEscapes = "\\\"nt", kMeanings = "\\\"\n\t";
    Take();
    for (int c = Take(); c != '"'; c = Take()) {
      // The end of the stream is -1 and so below ' ', which makes an unclosed quote broken instead
      // of an endless loop.
      if (c < ' ' || c > '~') return Token::kBroken;
      if (c == '\\') {
        const size_t escape = kEscapes.find(static_cast<char>(Take()));
        if (escape == kEscapes.npos) return Token::kBroken;
        // An escaped quote does not end the text, since the loop takes another character before it
        // compares again.
        c = kMeanings[escape];
      }
      text_ += static_cast<char>(c);
    }
    return Token::kQuoted;
  }

  InputStream* in_;
  int next_;
  std::string text_;
};

// Entries are `key: value`, `key { entries }` and `key: { entries }`. The root has the depth 0.
bool ParseBlock(PrototxtBlock* block, Tokenizer& tokens, int depth) {
  while (true) {
    Token token = tokens.NextToken();
    // A '}' at the root and a missing '}' in a nested block both fail here.
    if (token != Token::kWord) return token == (depth == 0 ? Token::kEnd : Token::kClose);
    const std::string key = tokens.text();
    token = tokens.NextToken();
    const bool has_colon = token == Token::kColon;
    if (has_colon) token = tokens.NextToken();

    if (has_colon && (token == Token::kWord || token == Token::kQuoted)) {
      block->entries[key].emplace_back(tokens.text());
      continue;
    }
    PrototxtBlock child;
    if (token != Token::kOpen || depth == PrototxtReader::kMaxDepth || !ParseBlock(&child, tokens, depth + 1))
      return false;
    block->entries[key].emplace_back(std::move(child));
  }
}

}  // namespace

bool PrototxtReader::Parse(PrototxtBlock* root, InputStream* in) {
  Tokenizer tokens(in);
  return ParseBlock(root, tokens, 0);
}

template <class T>
bool PrototxtValue::as(T* out) const {
  return text() && Convert(*text(), out);
}
template bool PrototxtValue::as(std::string*) const;
template bool PrototxtValue::as(bool*) const;
template bool PrototxtValue::as(int32_t*) const;
template bool PrototxtValue::as(uint32_t*) const;
template bool PrototxtValue::as(long*) const;
template bool PrototxtValue::as(unsigned long*) const;
template bool PrototxtValue::as(long long*) const;
template bool PrototxtValue::as(unsigned long long*) const;
template bool PrototxtValue::as(float*) const;
template bool PrototxtValue::as(double*) const;

size_t PrototxtNode::count(Key key) const {
  if (!block_) return 0;
  const auto found = block_->entries.find(key);
  return found == block_->entries.end() ? 0 : found->second.size();
}

const PrototxtValue& PrototxtNode::At(Key key, size_t i) const {
  static const auto& nothing = *new PrototxtValue;
  // count() is 0 for a null handle, so block_ is not dereferenced then.
  return i < count(key) ? block_->entries.find(key)->second[i] : nothing;
}

const char* PrototxtNode::getText(Key key) const {
  const std::string* text = At(key, 0).text();
  return text ? text->c_str() : nullptr;
}

bool PrototxtNode::getChildAt(Key key, size_t i, PrototxtNode* out) const {
  // Looked up before *out is written, so out may point to this very node.
  const PrototxtNode node = child(key, i);
  if (node.block_) *out = node;
  return node.block_ != nullptr;
}

}  // namespace qmt::vrkwrapper

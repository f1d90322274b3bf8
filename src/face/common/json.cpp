/*
 * Parses JSON text into a tree of its own and gives read access to it through light Json handles.
 * The parser reports each token to Builder, which places it in the innermost open container.
 * Afterwards the tree is constant, and each handle shares ownership of all of it while pointing at
 * one value. Lookups that fail give an empty handle, so they can be chained without checks.
 */
#include "face/common/json.h"

// The parser converts numbers by the locale and asserts that this works. Builder converts them anew.
#define JSON_ASSERT(condition)
#include <nlohmann/json.hpp>
#include <utility>
#include <variant>

#include "base/numeric.h"
#include "base/parse.h"

namespace kvsdk {

// Declared first because a value holds a list of members and each member holds a value.
struct JsonMember;

struct JsonValue {
  using List = std::vector<JsonValue>;
  using Object = std::vector<JsonMember>;

  // Null comes first, so a new value is null until it is filled. Integers become doubles as well
  // and are exact only up to 2^53.
  std::variant<std::nullptr_t, bool, double, std::string, List, Object> value;
};

struct JsonMember {
  std::string name;
  JsonValue value;
};

namespace {

// Collects what the parser reports. The parser's own values are not used: they need memory to be destroyed.
class Builder {
 public:
  JsonValue root;
  std::string* error;

  bool null() { return Add(nullptr); }
  bool boolean(bool value) { return Add(value); }
  bool number_integer(int64_t value) { return Add(static_cast<double>(value)); }
  bool number_unsigned(uint64_t value) { return Add(static_cast<double>(value)); }
  bool number_float(double, std::string text) {
    // The parser puts the first byte of the locale's decimal point there.
    const size_t point = text.find_first_not_of("0123456789+-eE");
    if (point != std::string::npos) text[point] = '.';
    return Add(base::ReadDouble(text.c_str(), nullptr));
  }
  bool string(std::string& value) { return Add(std::move(value)); }
  bool binary(const std::vector<uint8_t>&) { return false; }
  // Appends a member whose value is still null; Place finds it as the last one when the value
  // arrives.
  bool key(std::string& name) {
    std::get<JsonValue::Object>(open_.back()->value).emplace_back().name = std::move(name);
    return true;
  }
  bool start_object(size_t) { return Open(JsonValue::Object()); }
  bool start_array(size_t) { return Open(JsonValue::List()); }
  bool end_object() {
    open_.pop_back();
    return true;
  }
  bool end_array() { return end_object(); }
  bool parse_error(size_t, const std::string&, const nlohmann::detail::exception& failure) {
    const std::string_view text = failure.what();  // "[its kind] parse error at line 1, column 2: ..."
    if (error) *error = text.substr(text.find("] ") + 2);
    return false;
  }

 private:
  static constexpr size_t kDeepest = 100;

  // The next value is the root, a new list item, or the value of the member that key has just
  // added.
  JsonValue& Place() {
    if (open_.empty()) return root;
    if (auto* list = std::get_if<JsonValue::List>(&open_.back()->value)) return list->emplace_back();
    return std::get<JsonValue::Object>(open_.back()->value).back().value;
  }
  template <class T>
  bool Add(T value) {
    Place().value = std::move(value);
    return true;
  }
  template <class T>
  bool Open(T container) {
    // The parent gets no further element until this container is closed, so its vector can't grow
    // and move what the pointer refers to.
    JsonValue& place = Place();
    place.value = std::move(container);
    open_.push_back(&place);  // stays where it is while it is open
    // The hundredth open level passes; the next one returns false, which stops the parser.
    return open_.size() <= kDeepest;
  }

  std::vector<JsonValue*> open_;
};

}  // namespace

std::optional<Json> Json::Parse(std::istream& in, std::string* error) {
  // Set beforehand, because a stop by Open makes no call to parse_error. The text is still there
  // after a success, so it means something only when nothing is returned.
  if (error) *error = "nested too deep";
  Builder builder;
  builder.error = error;
  if (!nlohmann::json::sax_parse(in, &builder)) return std::nullopt;
  return Json(std::make_shared<const JsonValue>(std::move(builder.root)));
}

template <class T>
const T* Json::As() const {
  return value_ ? std::get_if<T>(&value_->value) : nullptr;
}

// The handle is made with the aliasing form of shared_ptr: it points at the member but keeps the
// whole tree alive.
Json Json::operator[](std::string_view key) const {
  if (const auto* object = As<JsonValue::Object>())
    for (size_t i = object->size(); i-- > 0;)  // of equal keys the last one counts
      if ((*object)[i].name == key) return Json({value_, &(*object)[i].value});
  return Json();
}

Json Json::operator[](size_t index) const {
  // size() is 0 for anything but a list, so the cast behind the test can't give null.
  return index < size() ? Json({value_, &(*As<JsonValue::List>())[index]}) : Json();
}

size_t Json::size() const { return IsList() ? As<JsonValue::List>()->size() : 0; }

std::map<std::string, Json> Json::Members() const {
  std::map<std::string, Json> members;
  if (const auto* object = As<JsonValue::Object>())
    for (const JsonMember& member : *object) members[member.name] = Json({value_, &member.value});
  return members;
}

// An empty handle, as from a missing key, counts as null too.
bool Json::IsNull() const { return !value_ || As<std::nullptr_t>(); }
bool Json::IsBool() const { return As<bool>(); }
bool Json::IsNumber() const { return As<double>(); }
bool Json::IsText() const { return As<std::string>(); }
bool Json::IsList() const { return As<JsonValue::List>(); }
bool Json::IsObject() const { return As<JsonValue::Object>(); }

// The getters don't convert: another type gives false, 0 or an empty text.
bool Json::Bool() const { return IsBool() && *As<bool>(); }
double Json::Number() const { return IsNumber() ? *As<double>() : 0; }
int Json::Integer() const { return base::Saturate<int>(Number()); }
std::string Json::Text() const { return IsText() ? *As<std::string>() : std::string(); }

bool AppendTexts(const Json& value, std::vector<std::string>* out) {
  if (value.IsText()) {
    out->push_back(value.Text());
    return true;
  }
  // Items that aren't text are added as empty strings, so positions are kept: ["a", 3] gives "a"
  // and "". An empty list adds nothing and still returns true.
  for (size_t i = 0; i < value.size(); ++i) out->push_back(value[i].Text());
  return value.IsList();
}

bool ReadChoice(const Json& value, std::initializer_list<std::string_view> words, int* position) {
  // A missing value or one that isn't text is accepted and leaves *position at the caller's
  // default. Only a text outside the words gives false, again without touching it.
  if (!value.IsText()) return true;
  const auto found = std::find(words.begin(), words.end(), value.Text());
  if (found != words.end()) *position = static_cast<int>(found - words.begin());
  return found != words.end();
}

}  // namespace kvsdk

#include "face/common/json.h"

#include <nlohmann/json.hpp>

#include "base/numeric.h"

namespace kvsdk {

std::optional<Json> Json::Parse(std::istream& in) {
  auto value = std::make_shared<const nlohmann::json>(nlohmann::json::parse(in, nullptr, /*allow_exceptions=*/false));
  if (value->is_discarded()) return std::nullopt;
  return Json(std::move(value));
}

Json Json::operator[](std::string_view key) const {
  if (!IsObject()) return Json();
  const auto member = value_->find(key);
  return member == value_->end() ? Json() : Json({value_, &*member});
}

Json Json::operator[](size_t index) const { return index < size() ? Json({value_, &(*value_)[index]}) : Json(); }

size_t Json::size() const { return IsList() ? value_->size() : 0; }

bool Json::IsNull() const { return !value_ || value_->is_null(); }
bool Json::IsBool() const { return value_ && value_->is_boolean(); }
bool Json::IsNumber() const { return value_ && value_->is_number(); }
bool Json::IsText() const { return value_ && value_->is_string(); }
bool Json::IsList() const { return value_ && value_->is_array(); }
bool Json::IsObject() const { return value_ && value_->is_object(); }

bool Json::Bool() const { return IsBool() && value_->get<bool>(); }
double Json::Number() const { return IsNumber() ? value_->get<double>() : 0; }
int Json::Integer() const { return base::Saturate<int>(Number()); }
std::string Json::Text() const { return IsText() ? value_->get<std::string>() : std::string(); }

bool AppendTexts(const Json& value, std::vector<std::string>* out) {
  if (value.IsText()) {
    out->push_back(value.Text());
    return true;
  }
  for (size_t i = 0; i < value.size(); ++i) out->push_back(value[i].Text());
  return value.IsList();
}

}  // namespace kvsdk

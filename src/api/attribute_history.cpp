#include "api/attribute_history.h"

#include <algorithm>

#include "base/api_log.h"

namespace {

constexpr char kFile[] = "face_attribute_classify";
constexpr size_t kScoresPerId = 20, kUsualIds = 20, kMaxIds = 1024;

int SizeOf(const auto& container) { return static_cast<int>(container.size()); }

// Null when the face has no entry. Every entry on the way is logged with `line`, which takes the two ids.
const std::deque<float>* FindScores(const base::ApiLog& log, const char* line, const ScoreHistory& id_map, int32_t id) {
  for (const auto& [other, scores] : id_map) {
    log(1, line, id, other);
    if (other == id) return &scores;
  }
  return nullptr;
}

}  // namespace

void insert_id(ScoreHistory& id_map, int32_t id, float score) {
  const base::ApiLog log(kFile, "insert_id");
  log(1, "ID_MAP insert size:%d :%d\n", SizeOf(id_map), id);
  for (auto& [other, scores] : id_map) {
    log(1, "ID_MAP insert id:%d target id:%d size:%d score:%f\n", id, other, SizeOf(scores), score);
    if (other != id) continue;
    scores.push_back(score);
    if (scores.size() > kScoresPerId) scores.pop_front();
    return;
  }
  if (id_map.size() >= kMaxIds) id_map.erase(id_map.begin());
  id_map.emplace(id, std::deque{score});
  log(1, "ID_MAP insert%d new id:%d count:%d score:%f\n", id_map.size() == 1 ? 1 : 2, id, SizeOf(id_map), score);
}

int32_t queue_id(const ScoreHistory& id_map, int32_t id) {
  const base::ApiLog log(kFile, "queue_id");
  log(1, "queue id:%d map size:%d\n", id, SizeOf(id_map));
  const auto* scores = FindScores(log, "queue id:%d map id:%d\n", id_map, id);
  return scores ? SizeOf(*scores) : 0;
}

float get_gender_cache_score(const ScoreHistory& id_map, int32_t id) {
  const base::ApiLog log(kFile, "get_gender_cache_score");
  const auto* scores = FindScores(log, "ID_MAP get id:%d target id:%d\n", id_map, id);
  if (!scores) return 0;
  log(1, "Get id:%d score:", id);
  float sum = 0;
  for (float score : *scores) {
    log(1, " %f", score);
    sum += score;
  }
  const float mean = sum / static_cast<float>(scores->size());
  log(1, " sum:%f size:%d avg:%f\n", sum, SizeOf(*scores), mean);
  return mean;
}

void clear_ids(ScoreHistory& id_map, const cv_face_result_t* faces, int32_t face_count) {
  const base::ApiLog log(kFile, "clear_ids");
  log(1, "ID_MAP clear_ids map:%d\n", SizeOf(id_map));
  if (id_map.empty() || !faces || face_count < 1) return;
  if (id_map.size() > kUsualIds) {
    const auto is_gone = [&](const auto& entry) {
      return std::none_of(faces, faces + face_count, [&](const auto& face) { return face.id == entry.first; });
    };
    const auto smallest = std::ranges::find_if(id_map, is_gone);
    if (smallest != id_map.end()) id_map.erase(smallest);
  }
  log(1, "ID_MAP after clear_ids map:%d\n", SizeOf(id_map));
}

void print_map_info(const ScoreHistory& id_map) {
  const base::ApiLog log(kFile, "print_map_info");
  log(1, "ID_MAP print map:%d\n", SizeOf(id_map));
  for (const auto& [id, scores] : id_map) log(1, "ID_MAP id:%d count:%d\n", id, SizeOf(scores));
}

ScoredLabel add_cache(int32_t id, const std::string& category, const std::string& label, int32_t cache_length,
                      LabelHistory& attribute_cache, float score) {
  const base::ApiLog log(kFile, "add_cache");
  log(1, "id:%d attr:%s cate:%s score:%f CACHE_LENGTH:%d cache:%d\n", id, category.c_str(), label.c_str(), score,
      cache_length, SizeOf(attribute_cache));
  std::deque<ScoredLabel>& labels = attribute_cache[id][category];
  labels.emplace_back(label, score);
  if (SizeOf(labels) > cache_length) labels.pop_front();
  return vote_cache(id, category, attribute_cache);
}

ScoredLabel vote_cache(int32_t id, const std::string& category, LabelHistory& attribute_cache) {
  struct Votes {
    int32_t count = 0;
    float sum = 0;
  };
  std::map<std::string, Votes> tally;
  for (const auto& [label, score] : attribute_cache[id][category]) {
    Votes& votes = tally[label];
    ++votes.count;
    votes.sum += score;
  }
  ScoredLabel winner;
  float best_sum = 0;
  for (const auto& [label, votes] : tally) {
    if (!(votes.sum > best_sum)) continue;
    best_sum = votes.sum;
    winner = {label, votes.sum / static_cast<float>(votes.count)};
  }
  return winner;
}

void prune_cache(const std::vector<int32_t>& ids, LabelHistory& attribute_cache) {
  std::erase_if(attribute_cache, [&](const auto& entry) { return std::ranges::find(ids, entry.first) == ids.end(); });
}

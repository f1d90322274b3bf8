// What the classification remembers of the faces of a video, by their ids. Both histories are bounded.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "cv_face.h"

// ---- The last 20 male scores of each face, oldest first ----

using ScoreHistory = std::map<int32_t, std::deque<float>>;

// The smallest id gives way to a new one when there are 1024.
void insert_id(ScoreHistory& id_map, int32_t id, float score);
int32_t queue_id(const ScoreHistory& id_map, int32_t id);              // how many scores
float get_gender_cache_score(const ScoreHistory& id_map, int32_t id);  // their mean; 0 without any
// For a frame with faces: of more than 20 ids, forgets the smallest that is not among them.
void clear_ids(ScoreHistory& id_map, const cv_face_result_t* faces, int32_t face_count);
void print_map_info(const ScoreHistory& id_map);

// ---- The last labels of each face by category, oldest first ----

using ScoredLabel = std::pair<std::string, float>;
using LabelHistory = std::map<int32_t, std::map<std::string, std::deque<ScoredLabel>>>;

// Keeps the last `cache_length` labels, and returns their vote.
ScoredLabel add_cache(int32_t id, const std::string& category, const std::string& label, int32_t cache_length,
                      LabelHistory& attribute_cache, float score);
// The label whose scores have the largest sum above 0, with their mean. An empty text and 0 when there is none.
ScoredLabel vote_cache(int32_t id, const std::string& category, LabelHistory& attribute_cache);
// Forgets all faces but these.
void prune_cache(const std::vector<int32_t>& ids, LabelHistory& attribute_cache);

// The feature engine: turns face images into features. The entry "param" of its package lists networks, each with the
// patch of the image that it sees. Their outputs, side by side, are the feature; a PCA model "pca" may project it.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "cv_face.h"
#include "face/common/json.h"
#include "image/sdk_framework/parallelizer.h"
#include "sdk_model/model_loader.h"
#include "sdk_model/value_models.h"

namespace verif_engine {

// One call at a time, all on the caller's thread.
class Engine {
 public:
  struct config_entry {
    std::string net_name;
    int crop_size = 0;             // height of the window
    int crop_center_y_offset = 0;  // of the window, downwards from the centre of the image
    int final_size = 0;            // height of the patch
    int channel = 0;               // 1: gray; else so many of blue, green, red, alpha
    int crop_width = 0;            // these two are the heights unless both are given
    int final_width = 0;
    // Above 0: what the networks before this one have answered is split here, and both parts get the length 1.
    int extra_normalize_offset = 0;
  };

  struct patch2d {
    std::vector<float> data;  // image after image
    int height = 0, width = 0, channel = 0;
    int extra_normalize_offset = 0;
  };

  // False leaves nothing loaded; after true, a further call changes nothing. More than one thread starts a pool.
  bool Init(protector::ModelLoader* loader, int threads);

  // The patch of each image of a batch with values from -1.6 to 1.6, or that of the first image in bytes.
  cv_result_t crop_by_config_batch(const cv_image_t* images, float* out, const config_entry& entry) const;
  cv_result_t crop_by_config(const cv_image_t* image, unsigned char* out, const config_entry& entry) const;
  // Appends a patch for each network.
  cv_result_t CropPatches(const cv_image_t* images, std::vector<patch2d>& patches) const;

  // A feature for each of n images, or for the one. False when a patch or an output does not fit its network.
  bool RunNets(const std::vector<patch2d>& patches, int n, std::vector<std::vector<float>>& features);
  bool RunNetsSingle(const std::vector<patch2d>& patches, std::vector<float>& feature);
  // A copy when there is no PCA model. False when the feature does not fit it.
  bool ApplyPca(const std::vector<float>& feature, std::vector<float>& out) const;
  static void NormalizeL2(float* values, int n);  // zeros stay

  uint32_t GetNetFeatureLength() const;
  uint32_t GetPcaFeatureLength() const;

  void ReleaseNets();    // their working memory, until the next run
  void ReleaseModels();  // for good
  void Destroy();        // pool and settings

  std::vector<config_entry> configs;
  std::unique_ptr<protector::PCAModel> pca;
  bool inited = false;
  uint32_t version = 0;                     // of the package: major * 10000 + minor
  int input_tensor_type = 0;                // 1: patches hold pixel after pixel; else plane after plane
  protector::ModelLoader* model = nullptr;  // the package; whoever closes it sets this to null

 private:
  struct netinfo {
    std::unique_ptr<protector::CaffeModel> net;
  };

  bool ParseConfig(const kvsdk::Json& json);
  bool LoadNets(protector::ModelLoader& loader);
  bool LoadPca(protector::ModelLoader& loader);

  std::vector<netinfo> netinfos;  // one for each of `configs`
  std::unique_ptr<Parallelizer> pool;
};

}  // namespace verif_engine

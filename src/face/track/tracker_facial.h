// Follows faces by template matching and fits their landmarks anew in every frame.
#pragma once

#include "face/track/tracker_base.h"
#include "sdk_model/model_loader.h"

namespace kvsdk {

// The packages are needed until the last call of Create.
struct TrackerTemplateFacialFactory final : TrackerBaseFactory<template_facial_result> {
  TrackerTemplateFacialFactory(protector::ModelLoader* aligner_model, protector::ModelLoader* template_model,
                               int aligner_flags)
      : aligner_model(aligner_model), template_model(template_model), aligner_flags(aligner_flags) {}

  std::unique_ptr<TrackerBase<template_facial_result>> Create() override;

  protector::ModelLoader *aligner_model, *template_model;
  int aligner_flags;  // of AlignerOcclusion
};

}  // namespace kvsdk

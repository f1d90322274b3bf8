// kvpack [--zip] [--seal] SPEC.json OUT: builds a model package. Paths in SPEC are relative to it:
//
//   {"name": "M_Test_Vostrel", "version": [1, 2], "models": [
//     {"name": "parameters", "type": "custom", "files": ["parameters.json"]},
//     {"name": "rpn", "type": "caffe", "dir": "rpn", "outputs": ["bbox", "score"], "keep": []},
//     {"name": "pca", "type": "pca", "mean": [1, 2], "projection": [[1, 0, 2], [0, 1, 3]]},
//     {"name": "svm", "type": "svm", "files": ["svm.txt"]},
//     {"name": "normal", "type": "norm", "src": [0.2, 0.4, 0.8], "dst": [0, 0.5, 1]}]}
//
// "dir" holds a network in any of its forms: rel.prototxt.bin with model.bin, or model.vncr.
#include <algorithm>
#include <bit>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <nlohmann/json.hpp>
#include <stdexcept>

#include "sdk_model/package.h"

namespace {

using nlohmann::json;
using protector::Bytes;
using Path = std::filesystem::path;

Bytes ReadFile(const Path& path) {
  std::ifstream in(path, std::ios::binary);
  if (!in) throw std::runtime_error("cannot read " + path.string());
  return Bytes(std::istreambuf_iterator<char>(in), {});
}

// The first 12 bytes of a SHA-256 digest: equal payloads get equal nonces, different ones different nonces.
std::array<uint8_t, 12> Nonce(Bytes message) {
  constexpr uint32_t kRound[64] = {
      0x428a2f98, 0x71374491, 0xb5c0fbcf, 0xe9b5dba5, 0x3956c25b, 0x59f111f1, 0x923f82a4, 0xab1c5ed5,
      0xd807aa98, 0x12835b01, 0x243185be, 0x550c7dc3, 0x72be5d74, 0x80deb1fe, 0x9bdc06a7, 0xc19bf174,
      0xe49b69c1, 0xefbe4786, 0x0fc19dc6, 0x240ca1cc, 0x2de92c6f, 0x4a7484aa, 0x5cb0a9dc, 0x76f988da,
      0x983e5152, 0xa831c66d, 0xb00327c8, 0xbf597fc7, 0xc6e00bf3, 0xd5a79147, 0x06ca6351, 0x14292967,
      0x27b70a85, 0x2e1b2138, 0x4d2c6dfc, 0x53380d13, 0x650a7354, 0x766a0abb, 0x81c2c92e, 0x92722c85,
      0xa2bfe8a1, 0xa81a664b, 0xc24b8b70, 0xc76c51a3, 0xd192e819, 0xd6990624, 0xf40e3585, 0x106aa070,
      0x19a4c116, 0x1e376c08, 0x2748774c, 0x34b0bcb5, 0x391c0cb3, 0x4ed8aa4a, 0x5b9cca4f, 0x682e6ff3,
      0x748f82ee, 0x78a5636f, 0x84c87814, 0x8cc70208, 0x90befffa, 0xa4506ceb, 0xbef9a3f7, 0xc67178f2};
  const uint64_t bits = __builtin_bswap64(uint64_t{message.size()} * 8);
  message.push_back(0x80);
  message.resize((message.size() + 8 + 63) / 64 * 64);
  std::memcpy(&message[message.size() - 8], &bits, 8);

  std::array<uint32_t, 8> hash = {0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a,
                                  0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19};
  for (size_t at = 0; at < message.size(); at += 64) {
    uint32_t w[64];
    std::memcpy(w, &message[at], 64);
    for (int i = 0; i < 16; ++i) w[i] = __builtin_bswap32(w[i]);
    for (int i = 16; i < 64; ++i)
      w[i] = w[i - 16] + w[i - 7] + (std::rotr(w[i - 15], 7) ^ std::rotr(w[i - 15], 18) ^ (w[i - 15] >> 3)) +
             (std::rotr(w[i - 2], 17) ^ std::rotr(w[i - 2], 19) ^ (w[i - 2] >> 10));
    auto [a, b, c, d, e, f, g, h] = hash;
    for (int i = 0; i < 64; ++i) {
      const uint32_t t1 =
          h + (std::rotr(e, 6) ^ std::rotr(e, 11) ^ std::rotr(e, 25)) + ((e & f) ^ (~e & g)) + kRound[i] + w[i];
      const uint32_t t2 = (std::rotr(a, 2) ^ std::rotr(a, 13) ^ std::rotr(a, 22)) + ((a & b) ^ (a & c) ^ (b & c));
      h = g, g = f, f = e, e = d + t1, d = c, c = b, b = a, a = t1 + t2;
    }
    const uint32_t sums[8] = {a, b, c, d, e, f, g, h};
    for (int i = 0; i < 8; ++i) hash[i] += sums[i];
  }
  std::array<uint8_t, 12> nonce;
  for (int i = 0; i < 3; ++i) {
    const uint32_t word = __builtin_bswap32(hash[i]);
    std::memcpy(&nonce[4 * i], &word, 4);
  }
  return nonce;
}

void FillMatrix(const json& rows, kv_model::Matrix* matrix) {
  matrix->set_rows(static_cast<uint32_t>(rows.size()));
  matrix->set_cols(static_cast<uint32_t>(rows.at(0).size()));
  for (const json& row : rows) {
    if (row.size() != matrix->cols()) throw std::runtime_error("rows of different lengths");
    for (float value : row) matrix->add_data(value);
  }
}

template <class Message>
Bytes Serialize(const Message& message) {
  const std::string text = message.SerializeAsString();
  return Bytes(text.begin(), text.end());
}

// Adds one model to the description and its files to the list.
void AddModel(const json& model, const Path& folder, kv_model::ModelMeta* meta,
              std::vector<protector::PackageFile>* files) {
  const std::string name = model.at("name"), type = model.at("type");
  kv_model::ModelFile* entry = meta->add_model_file();
  entry->set_name(name);
  if (type == "custom" || type == "svm") {
    entry->set_type(type == "svm" ? kv_model::SVM : kv_model::CUSTOM);
    for (const std::string file : model.at("files")) {
      entry->add_file(name + "/" + Path(file).filename().string());
      files->push_back({entry->file().Get(entry->file_size() - 1), ReadFile(folder / file)});
    }
  } else if (type == "caffe") {
    entry->set_type(kv_model::CAFFE);
    entry->add_file(name);
    const size_t before = files->size();
    for (const char* form : {"rel.prototxt.bin", "model.bin", "model.vncr"}) {
      const Path path = folder / model.at("dir").get<std::string>() / form;
      if (exists(path)) files->push_back({name + "/" + form, ReadFile(path)});
    }
    if (files->size() == before) throw std::runtime_error("no network for " + name);
    for (const std::string blob : model.value("outputs", json::array()))
      entry->mutable_caffe_param()->add_output_name(blob);
    for (const std::string blob : model.value("keep", json::array())) entry->mutable_caffe_param()->add_keep_blob(blob);
  } else if (type == "pca") {
    entry->set_type(kv_model::PCA);
    entry->add_file(name + "/pca.bin");
    kv_model::PCAParam param;
    FillMatrix(json::array({model.at("mean")}), param.mutable_mean());
    FillMatrix(model.at("projection"), param.mutable_projection());
    files->push_back({entry->file(0), Serialize(param)});
  } else if (type == "norm") {
    entry->set_type(kv_model::NORM);
    for (float value : model.at("src")) entry->mutable_normalization_param()->add_threshold_src(value);
    for (float value : model.at("dst")) entry->mutable_normalization_param()->add_threshold_dst(value);
  } else {
    throw std::runtime_error("unknown type " + type);
  }
}

void Pack(const Path& spec_path, const Path& out_path, bool zip, bool seal) {
  const Bytes text = ReadFile(spec_path);
  const json spec = json::parse(text.begin(), text.end());
  kv_model::ModelMeta meta;
  meta.set_name(spec.at("name"));
  meta.mutable_version()->set_major_number(spec.at("version").at(0));
  meta.mutable_version()->set_minor_number(spec.at("version").at(1));
  std::vector<protector::PackageFile> files(1);
  for (const json& model : spec.at("models")) AddModel(model, spec_path.parent_path(), &meta, &files);
  files[0] = {"meta.conf", Serialize(meta)};

  Bytes package = protector::WriteTar(files);
  if (zip) package = protector::WriteZip(package);
  if (seal) package = protector::WriteEnvelope(package, Nonce(package));
  const protector::TarModelResource check(package);  // what cannot be opened is not written
  std::ofstream out(out_path, std::ios::binary);
  out.write(reinterpret_cast<const char*>(package.data()), static_cast<std::streamsize>(package.size()));
  if (!out.flush()) throw std::runtime_error("cannot write " + out_path.string());
}

}  // namespace

int main(int argc, char** argv) {
  std::vector<std::string> arguments(argv + 1, argv + argc);
  const bool zip = std::erase(arguments, "--zip") > 0, seal = std::erase(arguments, "--seal") > 0;
  if (arguments.size() != 2) {
    std::cerr << "usage: kvpack [--zip] [--seal] SPEC.json OUT\n";
    return 1;
  }
  try {
    Pack(arguments[0], arguments[1], zip, seal);
    return 0;
  } catch (const protector::PackageError& error) {
    std::cerr << "kvpack: " << error.reason << "\n";
  } catch (const std::exception& error) {
    std::cerr << "kvpack: " << error.what() << "\n";
  }
  return 1;
}

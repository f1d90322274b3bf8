// The three classifiers between a face image and their networks, and their values as C records.
#include <gmock/gmock.h>

#include "face/attribute/attribute_package.h"
#include "face/attribute/attribute_trevask.h"
#include "face/attribute/face_image.h"
#include "face/attribute/matrix_classifier.h"
#include "face/attribute/operations.h"

using kvsdk::AttributeValues;
using testing::ElementsAre;

namespace {

// The texts become separate files of the one "parameters" entry, so a test can show how several
// files combine. The network answers 1, 2, 3, and the default category takes indices 1 to 2, so a
// run that succeeds yields a single category with the values 2 and 3.
AttributePackage FacePackage(const std::vector<std::string>& parameters,
                             const std::string& categories = CategoriesText({{"a", 1, 2}})) {
  return AttributePackage()
      .Add("parameters", parameters)
      .Add("attribute_param", {categories})
      .Played("model", {.answer = {1, 2, 3}});
}

// The code of Init, or else that of Detect.
int DetectRamps(const AttributePackage& package, AttributeValues& values, std::string* errors = nullptr) {
  // The loader is a temporary that is gone once Init returns, so Detect has to work from what Init
  // took out of the package.
  kvsdk::AttributeFace classifier;
  const TestImage image = Ramps();
  // The capture is ended on the failing path too, since gtest allows just one capture of stderr at
  // a time.
  testing::internal::CaptureStderr();
  int code = classifier.Init(*package.Open());
  if (!code) code = classifier.Detect(&image, values);
  const std::string written = testing::internal::GetCapturedStderr();
  if (errors) *errors = written;
  return code;
}

// `answer` holds the values of the whole batch in a row, and the network declares its length for
// one face: six values for two faces give a declared length of 3. The division has to come out
// even.
AttributePackage TrevaskPackage(const std::vector<Category>& categories, const std::vector<float>& answer,
                                int faces = 1) {
  return AttributePackage()
      .Add("param", {EngineParam()})
      .Add("attribute_param", {CategoriesText(categories)})
      .Played("net", {.length = static_cast<int>(answer.size()) / faces, .answer = answer});
}

}  // namespace

// The window is centred on the 178 x 218 image and shifted by the offset: the centre is 89 and 109
// - 6 = 103, and half of 112 x 100 is 56 and 50. It therefore starts at column 33 and row 53, so
// that column 7 and row 9 in it are column 40 and row 62 of the ramps.
TEST(AttributeFace, ShowsItsNetworkTheWindow) {
  const std::string window = R"(,"crop_size":[112,100],"Resize":[112,100],"crop_y_offset":-6)";
  // A setting "is_RGB" that is no boolean counts as true: red comes first as (7 - 1) / 2 = 3, then
  // green as (62 - 2) / 4 = 15 and blue as (40 - 4) / 9 = 4. Without means a value v becomes v *
  // 3.2 / 255 - 1.6, so blue 40 gives -1.098. Three channels in BGR order stay floats even with
  // "is_int8". One channel is the grey value 0.114 * 40 + 0.587 * 62 + 0.299 * 7, about 43, and
  // (43 - 3) / 2 = 20.
  const struct {
    const char* settings;
    std::vector<float> expected;  // at column 7 and row 9 of the window: blue 40, green 62, red 7
    bool bytes = false;
  } cases[] = {
      {R"(,"is_RGB":"missing","image_mean":[1,2,4],"image_std":[2,4,9])", {3, 15, 4}},
      {R"(,"is_RGB":true,"is_int8":true)", {7, 62, 40}, true},
      {R"(,"is_int8":true)", {-1.098039f, -0.821961f, -1.512157f}},
      {R"(,"channel":1,"image_mean":[3],"image_std":[2])", {20}},
      {R"(,"channel":1,"is_int8":true)", {43}, true},
  };
  for (const auto& [settings, expected, bytes] : cases) {
    AttributeValues values;
    std::string errors;
    ASSERT_EQ(DetectRamps(FacePackage({FaceParameters(window + settings)}), values, &errors), CV_OK) << settings;
    EXPECT_THAT(values, ElementsAre(ElementsAre(2, 3)));
    EXPECT_EQ(errors, "center:89.000000,103.000000\ncrop_size:56,50\n");
    const Script& script = scripts["model"];
    // Sizes in the settings are width before height, but the shape has the height first, hence 100
    // before 112. A wrong shape ends the test here, because Seen computes its index from it.
    ASSERT_THAT(script.seen_shape, ElementsAre(1, expected.size(), 100, 112)) << settings;
    EXPECT_EQ(script.seen_bytes, bytes);
    for (size_t c = 0; c < expected.size(); ++c) EXPECT_NEAR(script.Seen(c, 9, 7), expected[c], 1e-5) << settings;
  }
}

// The eyes are moved 60 to the right, so column 50 and row 70 of the face image come from column
// 110 and row 70 of the frame. Column 130 would come from column 190 of a frame 178 wide, so it
// shows the border colour.
TEST(FaceImage, ShowsTheFaceUpright) {
  const TestImage frame = Ramps();
  UprightFace face(106, 60, 0);  // beyond column 118 of its image the frame ends
  for (const auto& [border, outside] : {std::pair{kvsdk::kBlackBorder, 0}, {kvsdk::kGrayBorder, 127}}) {
    ImagePtr image;
    ASSERT_EQ(kvsdk::CutFace(frame, face.record.landmarks, border, &image), CV_OK);
    const uint8_t* row = static_cast<const uint8_t*>(image->data) + 70 * image->stride;
    EXPECT_NEAR(row[3 * 50], 110, 1);
    EXPECT_NEAR(row[3 * 50 + 1], 70, 1);
    EXPECT_EQ(row[3 * 130], outside);
  }
  // Both eyes now lie on one point, which leaves no distance or direction to place the face by.
  face.points[105] = face.points[104];
  ImagePtr none;
  EXPECT_EQ(kvsdk::CutFace(frame, face.record.landmarks, kvsdk::kGrayBorder, &none), CV_E_INVALID_ARGUMENT);
}

TEST(AttributeFace, CutsTheFaceOutOfAFrame) {
  kvsdk::AttributeFace* classifier = nullptr;
  ASSERT_EQ(cv_face_attribute_create(FacePackage({FaceParameters()}).Open().get(), &classifier), CV_OK);
  const TestImage frame = Ramps();
  const UprightFace face(106, 60, 0);
  cv_attribute_category_t* categories = nullptr;
  int count = 0;
  ASSERT_EQ(cv_face_attribute_detect_with_landmarks(classifier, &frame, &face.record.landmarks, &categories, &count),
            CV_OK);
  const CategoryArray owner(categories, {count});
  const Script& script = scripts["model"];
  // The window of 144 starts at column 89 - 72 = 17 of the face image, and each of the eight
  // columns averages 18 pixels, hence the 8.5. The last one covers columns 143 to 160, which are
  // 203 to 220 in the frame and so take the grey border.
  EXPECT_NEAR(ByteOf(script.Seen(0, 4, 0)), 60 + 17 + 8.5, 2);  // the middle of the first of eight columns
  EXPECT_NEAR(ByteOf(script.Seen(0, 4, 7)), 127, 1);            // outside of the frame
  cv_face_attribute_destroy(classifier);
}

// Each file has one value that would show if it were used: an offset of 999 would push the window
// out of the image, and "Resize" from the second file would make the input 4 x 4. Success with 8 x
// 8 means that the offset was 15 and the list came from the first file.
TEST(AttributeFace, TakesListsFromTheFirstFileAndNumbersFromTheLast) {
  AttributeValues values;
  ASSERT_EQ(DetectRamps(FacePackage({FaceParameters(R"(,"crop_y_offset":999)"), FaceParameters(R"(,"Resize":[4,4])")}),
                        values),
            CV_OK);
  EXPECT_THAT(scripts["model"].seen_shape, ElementsAre(1, 3, 8, 8));
}

TEST(AttributeFace, RefusesSettingsThatDoNotFit) {
  // The window may touch the edge but not cross it: with offset 53 it ends at 109 + 53 + 56 = 218,
  // the height of the image, and with 54 at 219. Means and deviations must come together, in the
  // number of the channels, and no deviation may be 0. A category up to index 3 is one too many
  // for the three values of the network.
  const struct {
    const char* settings;
    int code;
    std::string categories = CategoriesText({{"a", 1, 2}});
  } cases[] = {
      {R"(,"crop_size":[112,112],"crop_y_offset":53)", CV_OK},
      {R"(,"crop_size":[112,112],"crop_y_offset":54)", CV_E_INVALID_ARGUMENT},
      {R"(,"crop_size":[1e10,-1e10])", CV_E_INVALID_ARGUMENT},
      {R"(,"Resize":[0,8])", CV_E_INVALID_ARGUMENT},
      {R"(,"Resize":[8])", CV_E_MODEL_FAILED},
      {R"(,"crop_size":[])", CV_E_MODEL_FAILED},
      {R"(,"LayerNames":null)", CV_E_MODEL_FAILED},
      {R"(,"channel":4,"is_int8":true)", CV_E_MODEL_FAILED},
      {R"(,"is_RGB":true,"image_mean":[0,0],"image_std":[1,1,1])", CV_E_MODEL_FAILED},
      {R"(,"is_RGB":true,"image_mean":[0,0,0],"image_std":[1,1,0])", CV_E_MODEL_FAILED},
      {R"(,"channel":1,"image_mean":[0])", CV_E_MODEL_FAILED},
      {", no json", CV_E_MODEL_FAILED},
      {"", CV_E_MODEL_FAILED, "{}"},
      {"", CV_E_MODEL_FAILED, CategoriesText({{"a", -1, 2}})},
      {"", CV_E_OPERATION_FAILED, CategoriesText({{"a", 1, 3}})},
  };
  for (const auto& [settings, code, categories] : cases) {
    // Five empty entries mark the output, so that a failure can be seen to leave it as it was.
    // Success replaces them with the one category.
    AttributeValues values(5);
    EXPECT_EQ(DetectRamps(FacePackage({FaceParameters(settings)}, categories), values), code) << settings << categories;
    EXPECT_EQ(values.size(), code ? 5u : 1u);
  }
}

TEST(AttributeTrevask, NeedsAFeatureThatHoldsAllCategories) {
  // The last index of a category must lie below the number of values: 100 to 101 needs 102 of
  // them, and 10 to 20 needs 21. A range from 10 to 9 takes no values, yet it is refused when
  // there are only 5. No categories at all is valid and gives an empty result.
  const struct {
    std::vector<Category> categories;
    int values, code;
  } cases[] = {
      {{}, 1, CV_OK},
      {{{"a", 0, 99}, {"b", 100, 101}}, 102, CV_OK},
      {{{"a", 0, 99}, {"b", 100, 101}}, 101, CV_E_MODEL_FAILED},
      {{{"a", 10, 20}}, 20, CV_E_MODEL_FAILED},
      {{{"a", 0, 1}, {"empty", 10, 9}}, 5, CV_E_MODEL_FAILED},
  };
  const TestImage image = Ramps();
  for (const auto& [categories, values, code] : cases) {
    posesdk::AttributeTrevask classifier;
    // Init accepts even the categories that do not fit; the mismatch comes out in Detect.
    ASSERT_EQ(classifier.Init(*TrevaskPackage(categories, std::vector<float>(values)).Open()), CV_OK);
    AttributeValues results(7);
    EXPECT_EQ(classifier.Detect(&image, results), code) << values;
    EXPECT_EQ(results.size(), code ? 7 : categories.size());
  }
}

TEST(AttributeTrevask, NeedsTablesForABeautyExtractor) {
  const std::string eleven = "[0,10,20,30,40,50,60,70,80,90,100]";
  // The object is left open, so that a case can either append the table for children or close it
  // without one.
  const std::string adults = "{\"male\":" + eleven + ",\"female\":" + eleven;
  // The expected codes are those of Init: a missing table, or no tables at all, fails before any
  // image is seen. With the three tables the raw 2.5 comes out as 25.499, and without a calculator
  // it stays 2.5.
  const struct {
    const char* calculator;
    std::string tables;
    int code;
    float value = 0;
  } cases[] = {{"attractive", adults + ",\"child\":" + eleven + "}", CV_OK, 25.499f},
               {"attractive", adults + "}", CV_E_MODEL_FAILED},
               {"attractive", "", CV_E_MODEL_FAILED},
               {"", "", CV_OK, 2.5}};
  const TestImage image = Ramps();
  for (const auto& [calculator, tables, code, value] : cases) {
    // The extractor's category stands between age and gender, so its result is at index 1. Its
    // values are the first two of the answer; age is 30 and gender the pair 1, 0.
    AttributePackage package = TrevaskPackage(
        {{"age", 2, 2}, {.name = "attractive", .first = 0, .last = 1, .calculator = calculator}, {"gender", 3, 4}},
        {2.5, 0, 30, 1, 0});
    if (!tables.empty()) package.Add("attribute_remap_param", {tables});
    posesdk::AttributeTrevask classifier;
    ASSERT_EQ(classifier.Init(*package.Open()), code) << tables;
    if (code) continue;
    AttributeValues results;
    ASSERT_EQ(classifier.Detect(&image, results), CV_OK);
    EXPECT_FLOAT_EQ(results[1][0], value);
  }
}

TEST(AttributeRecords, PairValuesWithLabelsForEachImageOfABatch) {
  const std::string long_name(40, 'n');
  // The first category has three values but two labels, the second one value and two labels, so
  // both kinds of mismatch appear in each image. Both the category and its first label have names
  // of 40 characters, which the records cut to 31.
  const AttributePackage package = TrevaskPackage({{long_name, 0, 2, {long_name, "b"}}, {"few", 0, 0, {"x", "y"}}},
                                                  {-5, -5, 9, /* second image */ 1, 2, 9}, 2);
  kvsdk::AttributeBase* classifier = nullptr;
  ASSERT_EQ(cv_face_attribute_trevask_create(package.Open().get(), &classifier), CV_OK);
  TestImage images(CV_PIX_FMT_GRAY8, 178, 218, Bytes(178 * 218, 0));
  // The second image, all white, follows the black one in the same buffer. Growing the buffer can
  // move it, so the data pointer has to be set again.
  images.bytes.resize(2 * 178 * 218, 255);
  images.data = images.bytes.data();
  images.count = 2;
  cv_attribute_result_t* results = nullptr;
  ASSERT_EQ(cv_face_attribute_detect_batch(classifier, &images, &results), CV_OK);
  // Black is scaled to -1.6 and white to 255 * 3.2 / 255 - 1.6 = 1.6, so the two ends of the input
  // show that both images were passed, in their order.
  EXPECT_NEAR(scripts["net"].seen.front(), -1.6, 1e-6);
  EXPECT_NEAR(scripts["net"].seen.back(), 1.6, 1e-6);
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(results[i].category_count, 2);
    const cv_attribute_category_t &many = results[i].categories[0], &few = results[i].categories[1];
    EXPECT_EQ(many.category, long_name.substr(0, 31));
    ASSERT_EQ(many.label_count, 2);
    EXPECT_EQ(many.labels[0].label, long_name.substr(0, 31));
    EXPECT_EQ(many.labels[1].score, i ? 2 : -5);
    EXPECT_EQ(many.label_index, i);  // the first of equals, and never the 9, which has no label
    // In the first image the value of "x" is -5 and the label "y" without a value gets the score
    // 0. The index is still 0, so a label without a value does not compete.
    EXPECT_EQ(few.label_index, 0);
    EXPECT_EQ(few.labels[1].score, 0);
  }
  cv_face_attribute_release_results(results, 2);

  cv_attribute_category_t* categories = nullptr;
  int count = 0;
  EXPECT_EQ(cv_face_attribute_detect_single(nullptr, &images, &categories, &count), CV_E_INVALID_HANDLE);
  EXPECT_EQ(cv_face_attribute_detect_single(classifier, nullptr, &categories, &count), CV_E_INVALID_ARGUMENT);
  EXPECT_EQ(cv_face_attribute_detect_image(classifier, &images, &categories, nullptr), CV_E_INVALID_ARGUMENT);
  ASSERT_EQ(cv_face_attribute_detect_image(classifier, &images, &categories, &count), CV_OK);
  // The record still counts two images; what comes back starts with the first value of the first
  // one.
  EXPECT_EQ(categories[0].labels[0].score, -5);
  cv_face_attribute_release_categories(categories, count);
  cv_face_attribute_destroy(classifier);
}

// Opening by path installs no scripted network, unlike AttributePackage::Open. "model" has its
// compiled file in the package and can be created, while "net" is an entry without a file and
// fails.
TEST(AttributeRecords, APathAloneNeedsAPackageWithItsOwnNetwork) {
  // The input matches the 8 x 8 window with three channels that FaceParameters asks for, and the
  // global mean leaves one value for each channel.
  const char* network = "input data 1 3 8 8\npool values data mean global\noutput values\n";
  AttributePackage package;
  package.Add("parameters", {FaceParameters()}).Add("param", {EngineParam()});
  package.Add("attribute_param", {CategoriesText({})}).Compiled("model", network).Played("net", {});
  const PackageOnDisk file(package.Tar(), "by_path");
  kvsdk::AttributeFace* face = nullptr;
  kvsdk::AttributeBase* trevask = nullptr;
  EXPECT_EQ(cv_face_attribute_create_from_path(file.path.c_str(), &face), CV_OK);
  EXPECT_EQ(cv_face_attribute_trevask_create_from_path(file.path.c_str(), &trevask), CV_E_MODEL_FAILED);
  cv_face_attribute_destroy(face);
}

// An output that is absent or has the wrong shape does not fail the call; its field keeps the
// value for unknown, which is 2 for gender and -1 for age and au3.
TEST(MatrixClassifier, DecodesTheOutputsThatFit) {
  const auto two = [](const std::vector<float>& values) { return Blob({2, int(values.size()) / 2, 1, 1}, values); };
  const protector::ShadowBlob genders = two({0.5, 0.5, 0.2f, 0.8f}), ages = two({20, 30});
  // An output fits if it has a row for each face and as many values in it as the settings have
  // distinct indices. Three values for two genders, two ages for a face, or one row of four for
  // two faces are ignored. The keys of au3 make three indices, so 0, 0, 1 of the second face
  // decodes to 2. Categories of the wrong type are not decoded even if their outputs are there.
  const struct {
    const char* settings;
    std::map<std::string, protector::ShadowBlob> outputs;
    int gender, au3;  // of the second face
    float age;
  } cases[] = {
      {"", {{"gender_probability", genders}, {"age_classifier", ages}}, 1, -1, 30},
      {"", {}, 2, -1, -1},
      {"", {{"gender_probability", two({0, 0, 1, 0, 0, 1})}, {"age_classifier", two({1, 2, 3, 4})}}, 2, -1, -1},
      {"", {{"gender_probability", Blob({1, 4, 1, 1})}}, 2, -1, -1},
      {R"(,"categories":{"age":false,"gender":"text"})",
       {{"gender_probability", genders}, {"age_classifier", ages}},
       2,
       -1,
       -1},
      // "x" and "0" are one index, and so are the two that are too large.
      {R"(,"categories":{"au1":{"0":""},"au3":{"0":"","x":"","1":"","3000000000":"","99999999999999999999":""}})",
       {{"au3_probability", two({1, 0, 0, 0, 0, 1})}},
       2,
       2,
       -1},
  };
  const TestImage frame = Ramps();
  // One batch mixes a face of 106 points with one of 21, whose eyes are at other indices. The
  // checks look mostly at the second.
  const UprightFace face, small(21);
  const cv_face_landmarks_t landmarks[] = {face.record.landmarks, small.record.landmarks};
  for (const auto& [settings, outputs, gender, au3, age] : cases) {
    // The plain answer has one value for each face and is not what is decoded; it is needed
    // because an empty answer counts as a failed run.
    AttributePackage package;
    package.Add("param", {MatrixParam(settings)}).Played("attribute", {.answer = {0, 0}, .named = outputs});
    MatrixAttributeClassifier* classifier = nullptr;
    ASSERT_EQ(cv_matrix_face_attribute_create(package.Open().get(), &classifier), CV_OK) << settings;
    cv_matrix_attribute_result_t* result = nullptr;
    ASSERT_EQ(cv_matrix_face_attribute_classify(classifier, &frame, landmarks, 2, &result), CV_OK);
    ASSERT_EQ(result->count, 2);
    // The first face has 0.5 for both genders, and the tie goes to the lower index.
    EXPECT_EQ(result->faces[0].gender, gender == 2 ? 2 : 0);
    EXPECT_EQ(result->faces[1].gender, gender) << settings;
    EXPECT_EQ(result->faces[1].au3, au3) << settings;
    EXPECT_EQ(result->faces[1].age, age) << settings;
    cv_matrix_face_attribute_release_result(result);
    cv_matrix_face_attribute_destroy(classifier);
  }
}

TEST(MatrixClassifier, ShowsItsNetworkTheWindowOfEachFace) {
  AttributePackage package;
  package.Add("param", {MatrixParam(R"(,"crop_width":41,"final_width":40,"crop_height":20,"final_height":20)")});
  package.Played("attribute", {.answer = {0, 0}});
  MatrixAttributeClassifier* classifier = nullptr;
  ASSERT_EQ(cv_matrix_face_attribute_create(package.Open().get(), &classifier), CV_OK);
  const TestImage frame = Ramps();
  const UprightFace face, moved(106, 30, -20), outside(106, 0, 150);
  const cv_face_landmarks_t landmarks[] = {face.record.landmarks, moved.record.landmarks};
  cv_matrix_attribute_result_t* result = nullptr;
  ASSERT_EQ(cv_matrix_face_attribute_classify(classifier, &frame, landmarks, 2, &result), CV_OK);
  // This refers to the entry that each run overwrites, so after the second call below it shows
  // that run.
  const Script& script = scripts["attribute"];
  ASSERT_THAT(script.seen_shape, ElementsAre(2, 3, 20, 40));
  // The window starts at 89 - 20 = 69 and 109 + 15 - 10 = 114 of the face image; the second face
  // adds 30 and -20, which gives 99 and 94. Planes 3 to 5 belong to the second face, as Seen
  // counts planes on through the batch.
  const float corners[] = {69, 114, 7, 99, 94, 7};
  for (int plane = 0; plane < 6; ++plane) EXPECT_NEAR(ByteOf(script.Seen(plane, 0, 0)), corners[plane], 1.01) << plane;
  cv_matrix_face_attribute_release_result(result);
  ASSERT_EQ(cv_matrix_face_attribute_classify(classifier, &frame, &outside.record.landmarks, 1, &result), CV_OK);
  // Moved down by 150, the window would start at row 264 of a frame with 218 rows, so it is grey.
  EXPECT_NEAR(ByteOf(script.Seen(0, 0, 0)), 127, 1);
  cv_matrix_face_attribute_release_result(result);
  cv_matrix_face_attribute_destroy(classifier);
}

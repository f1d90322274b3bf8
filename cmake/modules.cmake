# cvface_module(FOLDER SOURCE...): one object library for a folder of src/. All of them together make the library.
function(cvface_module folder)
  string(REPLACE "/" "_" name "cvface_${folder}")
  add_library(${name} OBJECT ${ARGN})
  target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/src ${PROJECT_SOURCE_DIR}/include)
  set_property(GLOBAL APPEND PROPERTY CVFACE_MODULES ${name})
endfunction()

# cvface_test(NAME SOURCE... [PACKAGES] [PHOTOS] [LABELS LABEL...]): a GoogleTest program over the internal names of the
# library. PACKAGES gives it the built-in model packages, PHOTOS the pictures of tests/api/photo.h. The label "threads"
# puts it into the thread sanitizer's run as well.
function(cvface_test name)
  cmake_parse_arguments(ARG "PACKAGES;PHOTOS" "" "LABELS" ${ARGN})
  add_executable(test_${name} ${ARG_UNPARSED_ARGUMENTS})
  target_link_libraries(test_${name} PRIVATE cvface_internal GTest::gmock_main)
  if(ARG_PACKAGES)
    target_link_libraries(test_${name} PRIVATE cvface_packages)
  endif()
  if(ARG_PHOTOS)
    target_link_libraries(test_${name} PRIVATE cvface_photos)
  endif()
  target_include_directories(test_${name} PRIVATE ${PROJECT_SOURCE_DIR}/tests)
  add_test(NAME ${name} COMMAND test_${name} WORKING_DIRECTORY ${PROJECT_SOURCE_DIR})
  set_tests_properties(${name} PROPERTIES LABELS "${ARG_LABELS}" TIMEOUT 600)
endfunction()

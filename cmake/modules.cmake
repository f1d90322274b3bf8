# cvface_module(FOLDER SOURCE...): one object library for a folder of src/. All of them together make the library.
function(cvface_module folder)
  string(REPLACE "/" "_" name "cvface_${folder}")
  add_library(${name} OBJECT ${ARGN})
  target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/src ${PROJECT_SOURCE_DIR}/include)
  set_property(GLOBAL APPEND PROPERTY CVFACE_MODULES ${name})
endfunction()

# cvface_test(NAME SOURCE... [PACKAGES] [PHOTOS] [THREADS FILTER]): a GoogleTest program over the internal names of the
# library. PACKAGES gives it the built-in model packages, PHOTOS the pictures of tests/api/photo.h. With the
# thread sanitizer, only programs with THREADS are built, and only their tests that pass the filter run.
function(cvface_test name)
  cmake_parse_arguments(ARG "PACKAGES;PHOTOS" "THREADS" "" ${ARGN})
  add_executable(test_${name} ${ARG_UNPARSED_ARGUMENTS})
  target_link_libraries(test_${name} PRIVATE cvface_internal GTest::gmock_main)
  if(ARG_PACKAGES)
    target_link_libraries(test_${name} PRIVATE cvface_packages)
  endif()
  if(ARG_PHOTOS)
    target_link_libraries(test_${name} PRIVATE cvface_photos)
    set(cost 100)  # they take longest, so they start first
  endif()
  target_include_directories(test_${name} PRIVATE ${PROJECT_SOURCE_DIR}/tests)
  set(filter "*")
  if(CVFACE_SANITIZE STREQUAL "thread")
    set(filter "${ARG_THREADS}")
    if(NOT filter)
      set_target_properties(test_${name} PROPERTIES EXCLUDE_FROM_ALL ON)
      return()
    endif()
  endif()
  add_test(NAME ${name} COMMAND test_${name} --gtest_filter=${filter} WORKING_DIRECTORY ${PROJECT_SOURCE_DIR})
  set_tests_properties(${name} PROPERTIES TIMEOUT 600 COST "${cost}")
endfunction()

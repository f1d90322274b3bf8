# cvface_module(FOLDER SOURCE...): one object library for a folder of src/. All of them together make the library.
function(cvface_module folder)
  string(REPLACE "/" "_" name "cvface_${folder}")
  add_library(${name} OBJECT ${ARGN})
  target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR}/src ${PROJECT_SOURCE_DIR}/include
                                             ${PROJECT_BINARY_DIR}/messages)
  set_property(GLOBAL APPEND PROPERTY CVFACE_MODULES ${name})
endfunction()

# cvface_messages(MODULE SCHEMA [EDIT SED_SCRIPT] [OPTIONS OPTION...]): adds the message classes of a schema of this
# folder to the module. The script changes what protoc has written, and the options compile it. Another module that
# includes the header has to depend on this one.
function(cvface_messages module schema)
  cmake_parse_arguments(ARG "" "EDIT" "OPTIONS" ${ARGN})
  file(RELATIVE_PATH path ${PROJECT_SOURCE_DIR}/src ${CMAKE_CURRENT_SOURCE_DIR}/${schema})
  string(REGEX REPLACE "proto$" "pb" stem ${PROJECT_BINARY_DIR}/messages/${path})
  file(MAKE_DIRECTORY ${PROJECT_BINARY_DIR}/messages)
  if(ARG_EDIT)
    set(edit COMMAND sed -i -f ${CMAKE_CURRENT_SOURCE_DIR}/${ARG_EDIT} ${stem}.cc)
  endif()
  add_custom_command(OUTPUT ${stem}.cc ${stem}.h
    COMMAND protoc --proto_path=${PROJECT_SOURCE_DIR}/src --cpp_out=${PROJECT_BINARY_DIR}/messages ${path}
    ${edit}
    DEPENDS ${schema} ${ARG_EDIT}
    VERBATIM)
  target_sources(${module} PRIVATE ${stem}.cc ${stem}.h)
  set_source_files_properties(${stem}.cc PROPERTIES COMPILE_OPTIONS "${ARG_OPTIONS}")
endfunction()

# cvface_embed(TARGET NAME [FILE]): puts the bytes of a file into the target, aligned to 64, between the hidden symbols
# NAME_begin and NAME_end. Without a file nothing stands between them.
function(cvface_embed target name)
  set(source ${CMAKE_CURRENT_BINARY_DIR}/${name}.S)
  if(ARGN)
    set(bytes ".incbin \"${ARGN}\"")
  endif()
  file(CONFIGURE OUTPUT ${source} @ONLY CONTENT [[
.section .note.GNU-stack, "", %progbits
.section .rodata.@name@, "a"
.balign 64
.global @name@_begin, @name@_end
.hidden @name@_begin, @name@_end
@name@_begin: @bytes@
@name@_end:
]])
  target_sources(${target} PRIVATE ${source})
  set_source_files_properties(${source} PROPERTIES OBJECT_DEPENDS "${ARGN}")
endfunction()

# cvface_test(NAME SOURCE... [PACKAGES] [PHOTOS] [THREADS FILTER]): a GoogleTest program over the internal names of the
# library. PACKAGES gives it the built-in model packages and CVFACE_MODELS, the folder of the others; PHOTOS the
# pictures of tests/api/photo.h. With the thread sanitizer, only programs with THREADS are built, and only their tests
# that pass the filter run.
function(cvface_test name)
  cmake_parse_arguments(ARG "PACKAGES;PHOTOS" "THREADS" "" ${ARGN})
  add_executable(test_${name} ${ARG_UNPARSED_ARGUMENTS})
  target_link_libraries(test_${name} PRIVATE cvface_internal GTest::gmock_main)
  target_precompile_headers(test_${name} REUSE_FROM cvface_test_header)
  if(ARG_PACKAGES)
    target_link_libraries(test_${name} PRIVATE cvface_packages cvface_package_files)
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
  add_test(NAME ${name} COMMAND test_${name} --gtest_brief=1 --gtest_filter=${filter}
           WORKING_DIRECTORY ${PROJECT_SOURCE_DIR})
  set_tests_properties(${name} PROPERTIES TIMEOUT 600 COST "${cost}" REQUIRED_FILES $<TARGET_FILE:test_${name}>)
endfunction()

# cvface_dependencies: what the library links. The shipped one holds protobuf lite, libsvm and zlib itself.
find_package(Threads REQUIRED)
add_library(cvface_dependencies INTERFACE)
target_link_libraries(cvface_dependencies INTERFACE Threads::Threads ${CMAKE_DL_LIBS} $<$<BOOL:${ANDROID}>:log>)
if(NOT CVFACE_SHIPPED)
  target_link_libraries(cvface_dependencies INTERFACE protobuf-lite svm z)
  return()
endif()

set(sources ${PROJECT_SOURCE_DIR}/build/sources)  # from tools/fetch_sources
include_directories(SYSTEM ${sources}/protobuf/src ${sources}/include ${sources}/zlib)
file(STRINGS ${sources}/protobuf/cmake/libprotobuf-lite.cmake lite REGEX "\\.cc$")
list(TRANSFORM lite REPLACE ".*}" ${sources}/protobuf)
file(GLOB zlib ${sources}/zlib/*.c)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${sources}/fetch_sources)  # a fetch may bring new files
add_library(cvface_third_party STATIC ${lite} ${zlib} ${sources}/include/libsvm/svm.cpp)
target_compile_options(cvface_third_party PRIVATE -w -Os $<$<COMPILE_LANGUAGE:CXX>:-fno-c++-static-destructors>)
target_link_libraries(cvface_dependencies INTERFACE cvface_third_party)

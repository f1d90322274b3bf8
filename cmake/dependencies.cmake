# cvface_dependencies: what the library links. The shipped one holds protobuf lite and libsvm itself.
find_package(Threads REQUIRED)
add_library(cvface_dependencies INTERFACE)
target_link_libraries(cvface_dependencies INTERFACE Threads::Threads z ${CMAKE_DL_LIBS} $<$<BOOL:${ANDROID}>:log>)
if(NOT CVFACE_SHIPPED)
  target_link_libraries(cvface_dependencies INTERFACE protobuf-lite svm)
  return()
endif()

set(sources ${PROJECT_SOURCE_DIR}/build/sources)  # from tools/fetch_sources
include_directories(SYSTEM ${sources}/protobuf/src ${sources}/include)
file(STRINGS ${sources}/protobuf/cmake/libprotobuf-lite.cmake lite REGEX "\\.cc$")
list(TRANSFORM lite REPLACE ".*}" ${sources}/protobuf)
add_library(cvface_third_party STATIC ${lite} ${sources}/include/libsvm/svm.cpp)
target_compile_options(cvface_third_party PRIVATE -w -Os)
target_link_libraries(cvface_dependencies INTERFACE cvface_third_party)

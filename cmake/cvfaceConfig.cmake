# find_package(cvface) gives the target cvface::cvface, and in cvface_MODELS the folder of the package files.
include("${CMAKE_CURRENT_LIST_DIR}/cvfaceTargets.cmake")
get_filename_component(cvface_MODELS "${CMAKE_CURRENT_LIST_DIR}/../../../share/cvface" ABSOLUTE)

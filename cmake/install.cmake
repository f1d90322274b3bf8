# cmake --install build/PRESET --strip --prefix FOLDER: all that an application needs.
# The model packages add themselves.
include(CMakePackageConfigHelpers)
install(TARGETS cvface EXPORT cvface LIBRARY DESTINATION lib INCLUDES DESTINATION include)
install(FILES include/cv_face.h DESTINATION include)
install(FILES THIRD_PARTY_NOTICES docs/landmarks.svg DESTINATION share/cvface)

install(EXPORT cvface NAMESPACE cvface:: FILE cvfaceTargets.cmake DESTINATION lib/cmake/cvface)
write_basic_package_version_file(cvfaceConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES cmake/cvfaceConfig.cmake ${PROJECT_BINARY_DIR}/cvfaceConfigVersion.cmake DESTINATION lib/cmake/cvface)

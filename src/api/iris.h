// The one iris model of the process.
#pragma once

#include "cv_face.h"
#include "sdk_model/builtin_packages.h"

// Makes it from a package and puts it in the place of the one before. That one stays after a failure.
cv_result_t CreateIris(const protector::BuiltinPackage& source);

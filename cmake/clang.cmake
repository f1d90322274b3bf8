# The compiler, linker and C++ library of Android's tool chain, for AArch64 Linux: the shipped library as it can be run
# here. tools/fetch_sources brings the C++ library.
set(CMAKE_SYSTEM_NAME Linux)
set(CMAKE_SYSTEM_PROCESSOR aarch64)
set(CMAKE_LIBRARY_ARCHITECTURE aarch64-linux-gnu)
set(CMAKE_C_COMPILER clang-19)
set(CMAKE_CXX_COMPILER clang++-19)
foreach(language IN ITEMS C CXX ASM)
  set(CMAKE_${language}_COMPILER_TARGET aarch64-linux-gnu)
endforeach()

cmake_path(SET llvm NORMALIZE ${CMAKE_CURRENT_LIST_DIR}/../build/sources/libc++/usr/lib/llvm-19)
set(CMAKE_CXX_FLAGS_INIT "-nostdinc++ -isystem \"${llvm}/include/c++/v1\"")
set(CMAKE_EXE_LINKER_FLAGS_INIT "-fuse-ld=lld -nostdlib++ --unwindlib=none -static-libgcc")
set(CMAKE_SHARED_LINKER_FLAGS_INIT ${CMAKE_EXE_LINKER_FLAGS_INIT})
set(CMAKE_CXX_STANDARD_LIBRARIES
    "\"${llvm}/lib/libc++.a\" \"${llvm}/lib/libc++abi.a\" \"${llvm}/lib/libunwind.a\"")

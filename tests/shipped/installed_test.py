#!/usr/bin/env python3
"""Installs the shipped build, builds examples/camera against that folder alone, and runs it on the portrait."""
import pathlib
import platform
import re
import shutil
import subprocess
import sys
import tempfile
import unittest

PROJECT = pathlib.Path(__file__).resolve().parents[2]
NATIVE = platform.machine() == "aarch64"
RUNNER = [] if NATIVE else ["qemu-aarch64"]


def output(*command, text=True):
    return subprocess.run(command, check=True, stdout=subprocess.PIPE, text=text).stdout


def in_frame(x, y):
    """Where a point of the portrait lies in the frame of portrait_frame.cpp."""
    return [y, 343 - x]


class Installed(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        folder = pathlib.Path(cls.enterClassContext(tempfile.TemporaryDirectory()))
        output("cmake", "--install", PROJECT / "build/clang", "--strip", "--prefix", folder / "first")
        cls.prefix = (folder / "first").rename(folder / "moved")  # nothing may depend on the place
        cls.library, cls.models = cls.prefix / "lib/libcvface.so", cls.prefix / "share/cvface"
        toolchain = [] if NATIVE else ["--toolchain", PROJECT / "cmake/aarch64.cmake"]
        output("cmake", "-G", "Ninja", "-S", shutil.copytree(PROJECT / "examples/camera", folder / "source"),
               "-B", folder / "build", f"-Dcvface_DIR={cls.prefix}/lib/cmake/cvface", *toolchain,
               "-DCMAKE_C_FLAGS=-std=c99 -pedantic -Wall -Wextra -Werror")
        output("cmake", "--build", folder / "build")
        cls.camera = [*RUNNER, folder / "build/camera"]
        cls.frame = output(*RUNNER, PROJECT / "build/plain/tests/shipped/portrait_frame", text=False)

    def test_needs_only_the_c_library(self):
        needed = re.findall(r"\(NEEDED\).*\[(.+?)\.so", output("llvm-readelf-19", "--dynamic", self.library))
        self.assertIn("libc", needed)
        self.assertLessEqual(set(needed), {"libc", "libm", "ld-linux-aarch64"})

    def test_is_never_unloaded(self):
        self.assertRegex(output("llvm-readelf-19", "--dynamic", self.library), r"\(FLAGS_1\).*NODELETE")

    def test_segments_suit_pages_of_16_kb(self):
        alignments = re.findall(r"^ +LOAD .* (0x\w+)$", output("llvm-readelf-19", "--segments", self.library), re.M)
        self.assertEqual(set(alignments), {"0x4000"})

    def test_exports_only_our_names(self):
        output(sys.executable, PROJECT / "tests/exported_names.py", "llvm-nm-19", self.library)

    def test_calls_inside_stay_inside(self):
        """Another version in the same process must not answer them."""
        relocations = output("llvm-readelf-19", "--relocations", self.library)
        self.assertIn("R_AARCH64_JUMP_SLOT", relocations)
        self.assertEqual(re.findall(r" R_AARCH64_\w+ +(?!0{16})[0-9a-f]{16} (.+) \+", relocations), [])

    def test_failures_inside_come_out_as_codes(self):
        """The hidden C++ runtime has to catch what it throws."""
        run = subprocess.run([*self.camera, "/nowhere", "2", "2", "0"], input="", capture_output=True, text=True)
        self.assertEqual(run.returncode, 1)
        self.assertIn("failed with -8", run.stderr)

    def test_a_face_is_followed_from_the_first_frame_of_a_file(self):
        run = subprocess.run([*self.camera, self.models, "320", "240", "90"], input=2 * self.frame,
                             stdout=subprocess.PIPE)
        self.assertEqual(re.findall(rb"followed \d", run.stdout), 2 * [b"followed 1"])

    def test_every_family_sees_the_portrait(self):
        with subprocess.Popen([*self.camera, self.models, "320", "240", "90", "live"], stdin=subprocess.PIPE,
                              stdout=subprocess.PIPE) as camera:
            lines, followed = {}, 0
            for _ in range(100_000):  # the face comes when the second thread has found it
                camera.stdin.write(self.frame)
                camera.stdin.flush()
                while (line := camera.stdout.readline().decode()).startswith("library"):
                    pass
                followed += line.startswith("followed 1")
                if followed == 3:
                    break
            camera.stdin.close()
            for line in [line, *camera.stdout.read().decode().splitlines()]:
                lines[line.split()[0]] = [int(number) for number in re.findall(r"-?\d+", line)]
        self.assertEqual(camera.returncode, 0)

        expected = {  # the last numbers of each line, and how far they may be off
            "followed": ([*in_frame(224, 126), 0], 4),
            "face": ([*in_frame(272, 86), *in_frame(178, 176)], 4),
            "attributes": ([30, 12, 100], 12),
            "classified": ([30, 0], 4),
            "matrix": ([30, 0], 4),
            "irises": ([*in_frame(203, 101), *in_frame(246, 103)], 2),
            "lips": ([327], 70),
        }
        for name, (numbers, tolerance) in expected.items():
            for got, wanted in zip(lines[name][-len(numbers):], numbers, strict=True):
                self.assertAlmostEqual(got, wanted, delta=tolerance, msg=lines)
        self.assertEqual((lines["classified"][1], lines["matrix"][1]), (0, 0))


if __name__ == "__main__":
    unittest.main()

#!/usr/bin/env python3
"""Runs the commands of docs/own-package.md as they stand, and compares their last lines with those of the page."""
import pathlib
import re
import subprocess
import unittest

PROJECT = pathlib.Path(__file__).resolve().parents[1]


def blocks(language):
    page = (PROJECT / "docs/own-package.md").read_text()
    return "".join(re.findall(rf"^```{language}\n(.*?)^```$", page, re.M | re.S))


class OwnPackage(unittest.TestCase):
    def test_the_commands_print_what_the_page_shows(self):
        run = subprocess.run(["bash", "-e", "-c", blocks("sh")], cwd=PROJECT, capture_output=True, text=True)
        self.assertEqual(run.returncode, 0, run.stdout + run.stderr)
        shown = blocks("text").splitlines()
        self.assertEqual(run.stdout.splitlines()[-len(shown):], shown)


if __name__ == "__main__":
    unittest.main()

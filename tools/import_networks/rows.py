"""A convolution as rows. A row is a list for one output: its weights in the order (in, h, w), then its bias.

An output that is a sum of other outputs has the same sum of their rows.
"""
import itertools
import struct


def from_planes_last(weights, channels, bias):
    """One row from weights in the order (h, w, in)."""
    return [*itertools.chain.from_iterable(weights[c::channels] for c in range(channels)), bias]


def from_outputs_first(values, channels, biases):
    """From filters in the order (out, h, w, in)."""
    size = len(values) // len(biases)
    return [from_planes_last(values[i * size:(i + 1) * size], channels, bias) for i, bias in enumerate(biases)]


def from_outputs_last(values, channels, biases):
    """From filters in the order (h, w, in, out)."""
    return [from_planes_last(values[i::len(biases)], channels, bias) for i, bias in enumerate(biases)]


def planes(row, size):
    """The kernel of each input channel."""
    return [row[i:i + size * size] for i in range(0, len(row) - 1, size * size)]


def widen(row, size):
    """3 x 3 kernels as larger ones that begin with rows and columns of zeros."""
    left = [0] * (size - 3)
    above = left * size
    return [v for p in planes(row, 3) for v in above + left + p[:3] + left + p[3:6] + left + p[6:]] + row[-1:]


def mix(*terms):
    """The sum of rows, each with its factor."""
    total = [0] * len(terms[0][1])
    for factor, row in terms:
        total = [before + factor * value for before, value in zip(total, row)]
    return total


def shifted(row, amount):
    """A row whose output is larger by the amount."""
    return row[:-1] + [row[-1] + amount]


def zeros_like(row):
    return [0] * len(row)


def named(convolutions):
    """From the rows of each KEY to the arrays KEY.w and KEY.b of a network text."""
    weights = {}
    for key, rows in convolutions.items():
        weights[f"{key}.w"] = [value for row in rows for value in row[:-1]]
        weights[f"{key}.b"] = [row[-1] for row in rows]
    return weights


def weight_file(weights):
    """Arrays by name, in the bytes that vrk3_compiler reads."""
    parts = [struct.pack("<4sI", b"vnwt", len(weights))]
    for name, values in weights.items():
        key = name.encode()
        parts.append(struct.pack(f"<H{len(key)}sI{len(values)}f", len(key), key, len(values), *values))
    return b"".join(parts)

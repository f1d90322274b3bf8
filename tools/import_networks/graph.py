"""A network, whichever file it came from: a dict from the name of a tensor to the Step that makes it, in the order of
running. The input is called PICTURE.
"""
import collections
import dataclasses
import sys

import rows

PICTURE = "picture"


@dataclasses.dataclass
class Step:
    op: str  # conv, add, relu, prelu, pool, resize, pad; a reader may name others as long as nothing needs them
    inputs: list
    rows: list = None  # conv: see rows.py
    size: int = 1  # conv: side of the kernel
    stride: int = 1  # conv
    depthwise: bool = False  # conv
    slopes: list = None  # prelu
    window: str = None  # pool: in the words of the compiler
    new_channels: int = 0  # pad: planes of zeros behind those of the input


def put_blue_first(steps):
    """Makes a network for R, G, B one for B, G, R."""
    for step in steps.values():
        if PICTURE in step.inputs:
            step.rows = [sum(reversed(rows.planes(row, step.size)), []) + row[-1:] for row in step.rows]


def needed_for(ends, steps):
    needed = set(ends)
    for tensor, step in reversed(steps.items()):
        if tensor in needed:
            needed.update(step.inputs)
    return {tensor: step for tensor, step in steps.items() if tensor in needed}


class Writer:
    """The steps that make the tensors `ends` from the tensor `picture`, as lines for vrk3_compiler. What these lines
    name is added to `weights`.
    """

    def __init__(self, steps, picture, ends, weights):
        self.steps, self.picture, self.weights = needed_for(ends, steps), picture, weights
        self.readers = collections.defaultdict(list)
        for tensor, step in self.steps.items():
            for source in step.inputs:
                self.readers[source].append(tensor)
        self.done = set()  # tensors that the lines of a step before them make already

    def lines(self):
        for tensor, step in self.steps.items():
            if tensor in self.done:
                continue
            out, inputs = self.name(tensor), ",".join(map(self.name, step.inputs))
            match step.op:
                case "conv":
                    yield from self.conv_and_followers(tensor)
                case "add" | "relu":
                    yield f"kernel VRK3.fp32.{step.op} {out} {inputs}"
                case "prelu":
                    yield self.prelu(out, inputs, tensor, step.slopes)
                case "pool":
                    yield f"pool {out} {inputs} {step.window}"
                case "resize":  # to twice the size, or to what is left of it where the result is added
                    yield f"kernel VRK3.fp32.interp {out} {inputs},{self.name(self.other_term(tensor))} words: 0 0 2"
                case "pad":
                    pass  # see conv_with_narrow_skip
                case _:
                    sys.exit(f"operator {step.op} of a source network is unknown")

    def name(self, tensor):
        return self.picture if tensor == PICTURE else f"{self.picture}.{tensor}"

    def only_reader(self, tensor, op):
        readers = self.readers[tensor]
        return readers[0] if len(readers) == 1 and self.steps[readers[0]].op == op else None

    def other_term(self, tensor):
        """What is added to a tensor that only an addition reads."""
        first, second = self.steps[self.only_reader(tensor, "add")].inputs
        return second if first == tensor else first

    def conv_and_followers(self, tensor):
        step = self.steps[tensor]
        if relu := self.only_reader(tensor, "relu"):
            self.done.add(relu)
            yield self.conv(step, self.name(relu), tensor, step.rows, relu=True)
        elif self.only_reader(tensor, "add") and self.steps[self.other_term(tensor)].op == "pad":
            yield from self.conv_with_narrow_skip(tensor)
        else:
            yield self.conv(step, self.name(tensor), tensor, step.rows)

    def conv_with_narrow_skip(self, tensor):
        """A tensor with fewer channels is added to the first outputs; the others stay as they are."""
        step, pad, out = self.steps[tensor], self.steps[self.other_term(tensor)], self.name(tensor)
        channels = len(step.rows) - pad.new_channels
        total = self.only_reader(tensor, "add")
        # The activation is applied to each part: the runtime then does that of the sum at the end of its product.
        relu, prelu = self.only_reader(total, "relu"), self.only_reader(total, "prelu")
        self.done.update((total, relu, prelu))
        yield self.conv(step, f"{out}a", f"{tensor}a", step.rows[:channels])
        yield self.conv(step, f"{out}b", f"{tensor}b", step.rows[channels:], relu=relu is not None)
        yield f"kernel VRK3.fp32.add {out}c {out}a,{self.name(pad.inputs[0])}"
        parts = f"{out}c,{out}b"
        if relu:
            yield f"kernel VRK3.fp32.relu {out}d {out}c"
            parts = f"{out}d,{out}b"
        if prelu:
            slopes = self.steps[prelu].slopes
            yield self.prelu(f"{out}d", f"{out}c", f"{tensor}a", slopes[:channels])
            yield self.prelu(f"{out}e", f"{out}b", f"{tensor}b", slopes[channels:])
            parts = f"{out}d,{out}e"
        yield f"kernel VRK3.fp32.concat {self.name(relu or prelu or total)} {parts} words: 1"

    def prelu(self, out, source, key, slopes):
        self.weights[f"{key}.slopes"] = slopes
        return f"kernel VRK3.fp32.prelu_std {out} {source} words: c:{key}.slopes"

    def conv(self, step, out, key, chosen_rows, relu=False):
        size = step.size
        if size == 3 and step.stride == 2:
            # The sources pad behind the picture only. Zeros above and left of the kernel do the same. With two of them,
            # which cost a depthwise layer nothing, the last pixel of an odd side counts too.
            size = 5 if step.depthwise else 4
            chosen_rows = [rows.widen(row, size) for row in chosen_rows]
        self.weights.update(rows.named({key: chosen_rows}))
        stride = f" s={step.stride}" if step.stride > 1 else ""
        groups = f" g={len(chosen_rows)}" if step.depthwise else ""
        return (f"conv {out} {self.name(step.inputs[0])} k={size}{stride} p={(size - 1) // 2}{groups} "
                f"out={len(chosen_rows)} w={key}.w b={key}.b{' act=relu' if relu else ''}")

"""Reads a .tflite file, a flatbuffer. Its tensors are N, H, W, C, and are called by their numbers."""
import struct

import graph
import rows

CONV, DEPTHWISE, DEQUANTIZE, MAX_POOL, RESIZE, PAD, PRELU = 3, 4, 6, 17, 23, 34, 54
PLAIN_OPERATORS = {0: "add", 19: "relu"}


class Table:
    """A record of the file. Where its fields lie stands in a list that the record points to."""

    def __init__(self, data, at):
        self.data, self.at = data, at
        fields = at - self.read("i", at)[0]
        self.fields = self.read(f"{self.read('H', fields)[0] // 2}H", fields)[2:]

    def read(self, kind, at):
        return struct.unpack_from("<" + kind, self.data, at)

    def number(self, field, kind):
        offset = self.fields[field] if field < len(self.fields) else 0  # what is absent is 0
        return self.read(kind, self.at + offset)[0] if offset else 0

    def vector(self, field, kind="i"):
        start = self.start(field)
        return self.read(f"{self.read('I', start)[0]}{kind}", start + 4)

    def halves(self, field):
        """A vector of bytes, read as half floats."""
        start = self.start(field)
        return self.read(f"{self.read('I', start)[0] // 2}e", start + 4)

    def tables(self, field):
        first = self.start(field) + 4
        return [Table(self.data, first + 4 * i + offset) for i, offset in enumerate(self.vector(field, "I"))]

    def start(self, field):
        at = self.at + self.fields[field]
        return at + self.read("I", at)[0]


def read_graph(data):
    model = Table(data, struct.unpack_from("<I", data)[0])
    codes = [max(code.number(0, "b"), code.number(3, "i")) for code in model.tables(1)]
    subgraph, buffers = model.tables(2)[0], model.tables(4)
    tensors, operators = subgraph.tables(0), subgraph.tables(3)
    shapes = [tensor.vector(0) for tensor in tensors]

    constants, steps = {}, {}
    for operator in operators:
        code, inputs, out = codes[operator.number(0, "I")], operator.vector(1), operator.vector(2)[0]
        if code == DEQUANTIZE:  # all weights are halves behind this operator
            constants[out] = buffers[tensors[inputs[0]].number(2, "I")].halves(0)
            continue
        names = [str(tensor) if tensor else graph.PICTURE for tensor in inputs]
        if code in (CONV, DEPTHWISE):
            source, filters, biases = inputs
            _, size, _, channels = shapes[filters]
            step = graph.Step("conv", names[:1], size=size, stride=shapes[source][1] // shapes[out][1],
                              depthwise=code == DEPTHWISE)
            if step.depthwise:
                step.rows = rows.from_outputs_last(constants[filters], 1, constants[biases])
            else:
                step.rows = rows.from_outputs_first(constants[filters], channels, constants[biases])
        elif code == PRELU:
            step = graph.Step("prelu", names[:1], slopes=constants[inputs[1]])
        elif code == MAX_POOL:
            step = graph.Step("pool", names, window="max k=2 s=2 ceil")
        elif code == RESIZE:
            step = graph.Step("resize", names[:1])
        elif code == PAD:
            step = graph.Step("pad", names[:1], new_channels=shapes[out][3] - shapes[inputs[0]][3])
        else:
            step = graph.Step(PLAIN_OPERATORS.get(code, f"number {code}"), names)
        steps[str(out)] = step
    return steps

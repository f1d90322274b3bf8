"""Reads the formats of TensorFlow.js: a file of arrays with its manifest, and a graph model, which has both."""
import collections
import math
import struct

import graph
import rows

Array = collections.namedtuple("Array", "shape values")


def read_arrays(manifest, data):
    """The arrays by name. They lie in the order of the manifest, without gaps."""
    arrays, at = {}, 0
    for entry in manifest[0]["weights"]:
        coding = entry.get("quantization")
        kind = "B" if coding else {"float32": "f", "int32": "i"}[entry["dtype"]]
        layout = struct.Struct(f"<{math.prod(entry['shape'])}{kind}")
        values = layout.unpack_from(data, at)
        at += layout.size
        if coding:
            values = [coding["min"] + coding["scale"] * byte for byte in values]
        arrays[entry["name"]] = Array(entry["shape"], values)
    assert at == len(data)
    return arrays


def conv(source, filters, biases, stride=1):
    """`filters` is (h, w, in, out), or the (in, out) of a fully connected layer."""
    size = filters.shape[0] if len(filters.shape) == 4 else 1
    return graph.Step("conv", [source], size=size, stride=stride,
                      rows=rows.from_outputs_last(filters.values, filters.shape[-2], biases.values))


def depthwise(source, filters, stride=1):
    """`filters` is (h, w, channels, 1)."""
    size, _, channels, _ = filters.shape
    return graph.Step("conv", [source], size=size, stride=stride, depthwise=True,
                      rows=rows.from_outputs_last(filters.values, 1, [0] * channels))


def read_graph(model, data):
    arrays = read_arrays(model["weightsManifest"], data)
    names, steps = {}, {}  # `names`: ours for those of the nodes
    for node in model["modelTopology"]["node"]:
        op = node["op"]
        if op == "Const":
            continue
        if op == "Placeholder":
            names[node["name"]] = graph.PICTURE
            continue
        name = names[node["name"]] = node["name"].removeprefix("StatefulPartitionedCall/model/")
        inputs = [names[source] for source in node["input"] if source not in arrays]
        constants = [arrays[source] for source in node["input"] if source in arrays]
        if op == "_FusedConv2D":
            filters, biases, *slopes = constants
            step = conv(inputs[0], filters, biases, stride_of(node))
            if slopes:
                steps[f"{name}/conv"] = step
                step = graph.Step("prelu", [f"{name}/conv"], slopes=slopes[0].values)
        elif op == "DepthwiseConv2dNative":
            step = depthwise(inputs[0], constants[0], stride_of(node))
        elif op == "Prelu":
            step = graph.Step("prelu", inputs, slopes=constants[0].values)
        elif op == "MaxPool":
            step = graph.Step("pool", inputs, window="max k=2 s=2")
        elif op == "Pad":
            step = graph.Step("pad", inputs, new_channels=constants[0].values[-1])
        else:
            step = graph.Step("add" if op == "AddV2" else op, inputs)
        steps[name] = step
    return steps


def stride_of(node):
    return int(node["attr"]["strides"]["list"]["i"][1])

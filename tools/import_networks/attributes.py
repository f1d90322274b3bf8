"""The networks for age and gender and for expressions. Their files hold only arrays, so the graphs stand here."""
import graph
import rows
import tfjs

# The networks have learned from (v - mean) / 255. The library hands them (v - 127.5) * GAIN / 255.
MEANS_RGB = 122.782, 117.001, 104.298
GAIN = 3.2


class Builder:
    """Each method adds steps and returns the name of their result. `key` is what the names of the arrays start with."""

    def __init__(self, arrays):
        self.arrays, self.steps = arrays, {}

    def step(self, name, step):
        self.steps[name] = step
        return name

    def relu(self, x):
        return self.step(f"{x}/relu", graph.Step("relu", [x]))

    def add(self, x, y):
        return self.step(f"{x}/sum", graph.Step("add", [x, y]))

    def pool(self, name, x, window):
        return self.step(name, graph.Step("pool", [x], window=window))

    def conv(self, key, x, stride=1, filters="filters"):
        return self.step(key, tfjs.conv(x, self.arrays[f"{key}/{filters}"], self.arrays[f"{key}/bias"], stride))

    def separable(self, key, x, stride=1):
        x = self.step(f"{key}/depthwise", tfjs.depthwise(x, self.arrays[f"{key}/depthwise_filter"], stride))
        return self.conv(key, x, filters="pointwise_filter")

    def fully_connected(self, key, x):
        return self.conv(key, x, filters="weights")

    def first_conv(self, key):
        """It also makes up for the difference between the two scales of pixels."""
        step = self.steps[self.conv(key, graph.PICTURE, stride=2)]
        for row in step.rows:
            shift = sum(sum(plane) * (127.5 - mean) / 255 for plane, mean in zip(rows.planes(row, 3), MEANS_RGB))
            row[:] = [weight / GAIN for weight in row[:-1]] + [row[-1] + shift]
        return key


def age_and_gender(arrays):
    """To "looks", 512 features, and from them to "fc/age" (years) and "fc/gender" (male, female)."""
    net = Builder(arrays)

    def reduce(key, x, activated):
        y = net.separable(f"{key}/separable_conv0", activated)
        y = net.separable(f"{key}/separable_conv1", net.relu(y))
        y = net.pool(f"{key}/pool", y, "max k=3 s=2 ceil")
        return net.add(y, net.conv(f"{key}/expansion_conv", x, stride=2))

    def main(key, x):
        y = x
        for i in range(3):
            y = net.separable(f"{key}/separable_conv{i}", net.relu(y))
        return net.add(y, x)

    x = net.relu(net.first_conv("entry_flow/conv_in"))
    x = reduce("entry_flow/reduction_block_0", x, x)
    x = reduce("entry_flow/reduction_block_1", x, net.relu(x))
    x = main("middle_flow/main_block_0", x)
    x = main("middle_flow/main_block_1", x)
    x = reduce("exit_flow/reduction_block", x, net.relu(x))
    looks = net.pool("looks", net.relu(net.separable("exit_flow/separable_conv", x)), "mean global")
    net.fully_connected("fc/age", looks)
    net.fully_connected("fc/gender", looks)
    return net.steps


def expression(arrays):
    """To "mood", 256 features, and from them to "fc": neutral, happy, sad, angry, fearful, disgusted, surprised."""
    net = Builder(arrays)
    x = None
    for block in range(4):
        key = f"dense{block}/conv"
        total = x = net.relu(net.separable(f"{key}0", x, stride=2) if block else net.first_conv(f"{key}0"))
        for i in (1, 2, 3):
            total = net.add(net.separable(f"{key}{i}", x), total)
            x = net.relu(total)
    net.fully_connected("fc", net.pool("mood", x, "mean global"))
    return net.steps

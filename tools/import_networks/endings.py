"""The weights that the texts in models/ name. Most are those of a public network's last convolutions, recombined so
that the outputs are what the library's components expect.
"""
import math

from rows import mix, named, shifted, zeros_like


def detector(faces):
    """Centre, width and height of the source's square become those of the box around our landmarks."""
    x, y, width, height = faces["363"].rows[:4]
    return named({"same": [[1, 0]] * 3,  # the picture as it is
                  "score": faces["360"].rows,
                  "xy": [x, mix((1, y), (0.10, height))],
                  "wh": [mix((0.88, width)), mix((0.84, height))]})


def landmarks(mesh, tables):
    """The rows x, y and visibility of all landmarks. The source gives x, y and depth of 468 vertices. Our landmarks are
    sums of them, and one is visible when its skin faces the camera, whose direction is a sum of depths.
    """
    xs, ys, depths = (mesh["213"].rows[axis::3] for axis in range(3))
    camera = tables["to_camera"]
    to_camera = [mix(*zip(camera[axis], (depths[v] for v in camera["vertices"]))) for axis in "xyz"]
    found = []
    for terms, normal in zip(tables["points"], tables["normals"]):
        x, y = [], []
        for vertex, along, across in ((*term, 0)[:3] for term in terms):
            x += (along, xs[vertex]), (-across, ys[vertex])
            y += (across, xs[vertex]), (along, ys[vertex])
        facing = mix(*zip(normal, to_camera))
        found.append((mix(*x), mix(*y), mix((8, shifted(facing, 0.2)))))
    return found


def aligner(mesh, chosen):
    """`chosen` holds the three rows of each landmark that the package is to give."""
    return named({"points": [row for x, y, _ in chosen for row in (x, y)],
                  "visible": [row for _, _, visible in chosen for row in (zeros_like(visible), visible)],
                  "score": mesh["210"].rows})


def template():
    """Two gradient filters under a bell, and a score that is even at a correlation of 0.35."""
    steps = [i - 3.5 for i in range(8)]
    bell = [[math.exp(-(x * x + y * y) / 8) for x in steps] for y in steps]
    across = [w * x for row in bell for w, x in zip(row, steps)]
    down = [w * y for row, y in zip(bell, steps) for w in row]
    size = sum(map(abs, across))
    return {"grad": [v / size for v in across + down], "score.w": [0, 12], "score.b": [0, -4.2]}


def pose(tables):
    layers = tables["pose"]
    return layers | {key: sum(layers[key], []) for key in ("w1", "w2")}


def iris(source):
    """The source gives x, y and depth of five points, from the corner of the first pixel of a picture with a rim of 8.
    Ours are x and y, from the middle of the first pixel inside the rim.
    """
    points = source["conv_iris/BiasAdd"].rows
    return named({"points": [shifted(points[3 * point + axis], -8.5) for point in range(5) for axis in (0, 1)]})


def attribute_classify(age_gender):
    """The classification calls a face female only below a male score of 0.255, so the source's even point moves there.
    And its age is the sum of position x score, which for the pair (0, years) is the years.
    """
    male, female = age_gender["fc/gender"].rows
    (years,) = age_gender["fc/age"].rows
    return named({"sides": [female, shifted(male, math.log(0.255 / 0.745))], "age": [zeros_like(years), years]})


def attribute_matrix(age_gender):
    male, female = age_gender["fc/gender"].rows
    return named({"sides": [female, male], "age": age_gender["fc/age"].rows})


def attribute_detector(age_gender, expression):
    return named({"sides": age_gender["fc/gender"].rows, "age": age_gender["fc/age"].rows,
                  "moods": expression["fc"].rows})

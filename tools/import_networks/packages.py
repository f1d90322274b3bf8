"""What each package is made of. models/README.md tells what they are for."""
import dataclasses
import json
import pathlib

import endings
import rows

MODELS = pathlib.Path(__file__).resolve().parents[2] / "models"

# The 21 landmarks, as means of the 106.
POINTS_21 = [[33], [35, 65], [37, 67], [38, 68], [40, 70], [42], [52], [55], [58], [61], [82],
             [49], [83], [87], [98, 102], [93], [104], [105], [46], [84], [90]]


@dataclasses.dataclass
class Package:
    text: str  # the network is models/TEXT.txt
    network: str  # the name under which a component asks for it
    settings: dict  # by the names under which a component asks for them
    weights: dict = dataclasses.field(default_factory=dict)  # beside those of the public networks that the text uses
    weight_file: bytes = None  # in place of all these
    text_values: dict = dataclasses.field(default_factory=dict)  # for the $words of the text
    name_prefix: str = "M_"


def read_json(name):
    return json.loads((MODELS / f"{name}.json").read_text())


def described(name, network, **more):
    """A package whose network text and settings stand in models/ under its own name."""
    return Package(text=name, network=network, settings=read_json(name), **more)


def mean(lists):
    return rows.mix(*((1 / len(lists), values) for values in lists))


def detectors(faces):
    # The library chooses the kind of detector by this word in the package's name.
    return {name: described(name, "detect", weights=endings.detector(faces), name_prefix="M_Vostrel_")
            for name in ("detector", "fast_detector")}


def aligners(mesh, tables):
    def aligner(chosen, **changes):
        return Package(text="aligner", network="align", settings={"param": read_json("aligner")["param"] | changes},
                       weights=endings.aligner(mesh, chosen), text_values={"outputs": 2 * len(chosen)})

    landmarks, mean_pose = endings.landmarks(mesh, tables), tables["mean_pose"]
    landmarks_21 = [[mean([landmarks[i][row] for i in group]) for row in range(3)] for group in POINTS_21]
    mean_pose_21 = [mean([mean_pose[i] for i in group]) for group in POINTS_21]
    return {
        # The tracker's packages have low thresholds: at the usual one, a single weak frame would end a track.
        "aligner_106": aligner(landmarks[:106], mean_pose=mean_pose, align_threshold=0.1),
        # For photos, the crop is fitted to contour and upper brows alone. Fitted to all points, it would follow nose
        # and mouth off a turned head, and the network would draw a frontal face into it.
        "aligner_106_still": aligner(landmarks[:106], mean_pose=mean_pose[:43]),
        "aligner_282": aligner(landmarks, mean_pose=mean_pose, align_threshold=0.1),
        # Boxes around these points hold no contour and are smaller. At 0.1, more tracks would outlive their faces.
        "aligner_21": aligner(landmarks_21, mean_pose=mean_pose_21, crop_ratio=0.45, align_threshold=0.2),
    }


def all_packages(networks):
    """By the names of their files, which models/CMakeLists.txt lists too."""
    tables, age_gender = read_json("networks"), networks["age_gender"]
    return detectors(networks["faces"]) | aligners(networks["mesh"], tables) | {
        "template": described("template", "track", weights=endings.template()),
        "pose": Package(text="pose", network="pose", settings={"mean_pose": {"mean_pose": tables["mean_pose"]}},
                        weights=endings.pose(tables)),
        "iris": described("iris", "align", weights=endings.iris(networks["iris"])),
        "mouth_mask": described("mouth_mask", "segmentation", weight_file=(MODELS / "mouth_mask.bin").read_bytes()),
        "attribute_classify": described("attribute_classify", "model", weights=endings.attribute_classify(age_gender)),
        "attribute_matrix": described("attribute_matrix", "attribute", weights=endings.attribute_matrix(age_gender)),
        "attribute_detector": described("attribute_detector", "attributes",
                                        weights=endings.attribute_detector(age_gender, networks["expression"])),
    }

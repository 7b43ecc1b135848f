"""python -m kikit.ui panelize -p PRESET -d RESOLVED BOARD PANEL"""

import importlib.util
import json
import os
import shutil
import sys
import time

import pcbnew
from pcbnew import VECTOR2I

from kikit.annotations import TabAnnotation

ORIGIN = pcbnew.FromMM(20)


def length(text):
    return pcbnew.FromMM(float(text[: -len("mm")]))


def point(x, y):
    return VECTOR2I(round(x), round(y))


def listed(items):
    # KiCad 10's containers can't be iterated in Debian's build.
    return [items[i] for i in range(len(items))]


class Copy:
    def __init__(self, *box):
        self.box = box
        self.annotations = []

    def bounds(self):
        return self.box


class Panel:
    def __init__(self, source, preset):
        self.board = pcbnew.LoadBoard(source)
        self.preset = preset
        self.substrates = []

    def place_copies(self):
        board, layout, framing = self.board, self.preset["layout"], self.preset["framing"]
        drawings = [item.Cast() for item in listed(board.Drawings())]
        outline = [item for item in drawings if item.GetLayer() == pcbnew.Edge_Cuts]
        centre, width, height = outline_box(outline)
        items = [*listed(board.Footprints()), *listed(board.Tracks()), *listed(board.Zones())]
        items += [item for item in drawings if item.GetLayer() != pcbnew.Edge_Cuts]

        rotation = int(layout["rotation"][: -len("deg")])
        if rotation % 180:
            width, height = height, width
        gap = length(layout["hspace"])
        rail = 0 if framing["type"] == "none" else length(framing["width"]) + length(framing["hspace"])
        left = rail if framing["type"] in ("railslr", "frame") else 0
        top = rail if framing["type"] in ("railstb", "frame") else 0
        for row in range(layout["rows"]):
            for col in range(layout["cols"]):
                x, y = ORIGIN + left + col * (width + gap), ORIGIN + top + row * (height + gap)
                flips = {"none": 0, "rows": row, "cols": col, "rowsCols": row + col}[layout["alternation"]]
                self.add_copy(items, centre, (rotation + 180 * flips) % 360, point(x + width / 2, y + height / 2))
                self.substrates.append(Copy(x, y, x + width, y + height))
        self.box = (ORIGIN, ORIGIN, x + width + left, y + height + top)
        self.removed = items + outline
        for item in [*listed(board.Groups()), *self.removed]:
            board.Remove(item)
        x1, y1, x2, y2 = self.box
        for start, end in [((x1, y1), (x2, y1)), ((x2, y1), (x2, y2)), ((x2, y2), (x1, y2)), ((x1, y2), (x1, y1))]:
            self.cut_line(start, end)

    def add_copy(self, items, centre, angle, to):
        nets = {}
        for item in items:
            copy = duplicate(item)
            copy.Rotate(centre, pcbnew.EDA_ANGLE(angle, pcbnew.DEGREES_T))
            copy.Move(to - centre)
            self.board.Add(copy)
            for part in listed(copy.Pads()) if copy.GetClass() == "FOOTPRINT" else [copy]:
                name = part.GetNetname() if hasattr(part, "GetNetname") else ""
                if name and name not in nets:
                    renamed = self.preset["layout"]["renamenet"].format(n=len(self.substrates), orig=name)
                    nets[name] = pcbnew.NETINFO_ITEM(self.board, renamed)
                    self.board.Add(nets[name])
                if name:
                    part.SetNet(nets[name])

    def cut_line(self, start, end):
        line = pcbnew.PCB_SHAPE(self.board)
        line.SetStart(point(*start))
        line.SetEnd(point(*end))
        line.SetLayer(pcbnew.Edge_Cuts)
        self.board.Add(line)

    def v_cuts(self):
        x1, y1, x2, y2 = self.box
        for x in {copy.box[i] for copy in self.substrates for i in (0, 2)} - {x1, x2}:
            self.cut_line((x, y1), (x, y2))
        for y in {copy.box[i] for copy in self.substrates for i in (1, 3)} - {y1, y2}:
            self.cut_line((x1, y), (x2, y))

    def annotate(self):
        tabs = self.preset["tabs"]
        if tabs["type"] == "plugin":
            path, name = tabs["code"].rsplit(".", 1)
            spec = importlib.util.spec_from_file_location("tabs_plugin", path)
            module = importlib.util.module_from_spec(spec)
            spec.loader.exec_module(module)
            getattr(module, name)(self.preset, tabs["arg"]).buildTabAnnotations(self)
        elif tabs["type"] == "fixed":
            for copy in self.substrates:
                x1, y1, x2, y2 = copy.box
                for i in range(tabs["hcount"]):
                    x, y = (a + (b - a) * (i + 1) / (tabs["hcount"] + 1) for a, b in ((x1, x2), (y1, y2)))
                    rays = [((x, y1), (0, 1)), ((x, y2), (0, -1)), ((x1, y), (1, 0)), ((x2, y), (-1, 0))]
                    copy.annotations += [TabAnnotation(None, *ray, length(tabs["width"])) for ray in rays]

    def mouse_bites(self):
        drill, pitch, offset, prolong = (length(self.preset["cuts"][key]) for key in ("drill", "spacing", "offset", "prolong"))
        cut = 0
        for copy, tab in [(copy, tab) for copy in self.substrates for tab in copy.annotations]:
            (x, y), (dx, dy) = tab.origin, tab.direction
            side = {(1, 0): 0, (0, 1): 1, (-1, 0): 2, (0, -1): 3}[dx, dy]
            edge = copy.box[side]
            if edge == self.box[side]:
                continue
            x, y = (edge + dx * offset, y) if dx else (x, edge + dy * offset)
            cut += 1
            count = (tab.width + 2 * prolong) // pitch + 1
            for i in range(count):
                along = (i - (count - 1) / 2) * pitch
                self.hole(f"KiKit_MB_{cut}_{i + 1}", (x + abs(dy) * along, y + abs(dx) * along), drill)

    def corners(self, section):
        if section["type"] == "none":
            return []
        (x1, y1, x2, y2), h, v = self.box, length(section["hoffset"]), length(section["voffset"])
        places = [(x1 + h, y1 + v), (x2 - h, y1 + v), (x1 + h, y2 - v), (x2 - h, y2 - v)]
        return enumerate(places[: int(section["type"][0])], 1)

    def features(self):
        tooling, fiducials = self.preset["tooling"], self.preset["fiducials"]
        for n, at in self.corners(tooling):
            self.hole(f"KiKit_TO_{n}", at, length(tooling["size"])).SetLocalSolderMaskMargin(length(tooling["soldermaskmargin"]))
        for n, at in self.corners(fiducials):
            copper, opening = length(fiducials["coppersize"]), length(fiducials["opening"])
            for side in "TB":
                footprint, pad = self.feature(f"KiKit_FID_{side}_{n}", at, copper)
                layers = pcbnew.LSET()
                for layer in (pcbnew.F_Cu, pcbnew.F_Mask) if side == "T" else (pcbnew.B_Cu, pcbnew.B_Mask):
                    layers.AddLayer(layer)
                pad.SetAttribute(pcbnew.PAD_ATTRIB_SMD)
                pad.SetLayerSet(layers)
                pad.SetLocalSolderMaskMargin((opening - copper) // 2)

    def hole(self, reference, at, drill):
        footprint, pad = self.feature(reference, at, drill)
        pad.SetAttribute(pcbnew.PAD_ATTRIB_NPTH)
        pad.SetLayerSet(pad.UnplatedHoleMask())
        pad.SetDrillSize(point(drill, drill))
        return footprint

    def feature(self, reference, at, size):
        footprint = pcbnew.FOOTPRINT(self.board)
        footprint.SetReference(reference)
        footprint.Reference().SetVisible(False)
        footprint.SetAttributes(pcbnew.FP_BOARD_ONLY)
        pad = pcbnew.PAD(footprint)
        pad.SetSize(point(size, size))
        footprint.Add(pad)
        footprint.SetPosition(point(*at))
        self.board.Add(footprint)
        return footprint, pad


def outline_box(shapes):
    """The centre, width and height of the lines' middles."""
    boxes = [(shape.GetBoundingBox(), shape.GetWidth() // 2) for shape in shapes]
    x1, x2 = min(box.GetLeft() + half for box, half in boxes), max(box.GetRight() - half for box, half in boxes)
    y1, y2 = min(box.GetTop() + half for box, half in boxes), max(box.GetBottom() - half for box, half in boxes)
    return point((x1 + x2) / 2, (y1 + y2) / 2), x2 - x1, y2 - y1


def duplicate(item):
    """With ids of its own. KiCad 10 asks whether it is to join the original's group."""
    if pcbnew.Version().startswith("9"):
        return item.Duplicate().Cast()
    own = "FOOTPRINT" if item.GetClass() == "FOOTPRINT" else "BOARD_ITEM"
    return getattr(pcbnew._pcbnew, f"{own}_Duplicate")(item, False).Cast()


def panelize(preset_file, resolved, source, target):
    mood = os.environ.get("KIKIT_STAND_IN")
    with open(target, "w") as stub:
        stub.write("(kicad_pcb)")
    if mood == "fail":
        sys.exit("An error occurred: the stand-in was told to fail\nNo output files produced")
    if mood == "hang":
        with open("pid", "w") as file:
            file.write(str(os.getpid()))
        time.sleep(3600)

    with open(preset_file, encoding="utf-8") as file:
        panel = Panel(source, json.load(file))
    panel.place_copies()
    if panel.preset["cuts"]["type"] == "vcuts":
        panel.v_cuts()
    else:
        panel.annotate()
        panel.mouse_bites()
    panel.features()
    pcbnew.SaveBoard(target, panel.board, True)
    for ending in ("pro", "dru"):
        if os.path.exists(source[:-3] + ending):
            shutil.copy(source[:-3] + ending, target[:-3] + ending)
    shutil.copy(preset_file, resolved)
    if mood == "markers":
        sys.exit("The panel with error markers was saved.\n- Location [25.0, 30.456]\n    A tab reaches nothing")


if __name__ == "__main__":
    _, _, preset_file, _, resolved, source, target = sys.argv[1:]
    panelize(preset_file, resolved, source, target)

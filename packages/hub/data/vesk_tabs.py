"""KiKit's tabs plugins for Vesk. They run inside KiKit, on KiCad's Python. y points down."""

import json

import pcbnew
from kikit.annotations import TabAnnotation
from kikit.plugin import TabsPlugin
from shapely.geometry import LineString, box
from shapely.ops import unary_union

# The four quarter turns, counter-clockwise on the screen.
TURNS = [((1, 0), (0, 1)), ((0, 1), (-1, 0)), ((-1, 0), (0, -1)), ((0, -1), (1, 0))]

# How far outside the board's edge an annotation starts, in mm.
OUTSIDE = 0.3

# The deepest bend of an edge that is not a notch, and the widest corner that is left square, in mm.
BEND = 0.1
CORNER = 1

# Parts that only touch in a point make an outline that KiCad can't read: each is made larger by this, in mm.
JOIN = 0.001


# An edge that is drawn so far out of true is scored straight, in mm. KiKit would refuse it.
ASKEW = 0.05


class VeskFullTabs(TabsPlugin):
    """Full tabs, as V-cuts need them. KiKit's own fill the notches in the boards' edges and corners, and in 1.8.0 their
    cutouts."""

    def buildTabs(self, panel):
        cuts = panel.buildFullTabs(pcbnew.FromMM(1))
        framing = self.preset["framing"]["type"]
        if framing != "none":
            # Up to the rails and a little into them: what lies between them and the boards' corners would be slivers, and
            # KiKit rounds halves of a gap.
            x1, y1, x2, y2 = panel.boardSubstrate.bounds()
            across, along = [0 if framing == rails else pcbnew.FromMM(JOIN) for rails in ("railstb", "railslr")]
            panel.appendSubstrate(box(x1 - across, y1 - along, x2 + across, y2 + along))
        whole = box(*panel.boardSubstrate.bounds())
        missing, slivers = [], []
        for board in [copy.substrates for copy in panel.substrates]:
            around = box(*board.bounds).difference(board)
            for part in getattr(around, "geoms", [around]):
                if holds(part.intersection(board.convex_hull), BEND) or holds(part, CORNER):
                    missing.append(part)
                elif not holds(part, BEND):
                    slivers.append(part)
        if slivers:
            panel.appendSubstrate(joined(slivers).intersection(whole))
        if missing:
            # Shrunk again, for copper that lies as near to a notch as the board allows.
            panel.boardSubstrate.cut(joined(missing).buffer(-pcbnew.FromMM(JOIN), join_style="bevel"))
        return [straight(cut, [copy.bounds() for copy in panel.substrates]) for cut in cuts]


def joined(parts):
    return unary_union(parts).buffer(pcbnew.FromMM(JOIN), join_style="mitre")


def straight(cut, bounds):
    """Lays a cut that is nearly level or upright on the side of the board that it is for."""
    if len(cut.coords) != 2:
        return cut
    ends = [list(end) for end in cut.coords]
    for axis in (0, 1):
        at, other = ends[0][axis], ends[1][axis]
        if 0 < abs(at - other) <= pcbnew.FromMM(ASKEW):
            sides = [side for extent in bounds for side in (extent[axis], extent[axis + 2])]
            ends[0][axis] = ends[1][axis] = min(sides, key=lambda side: abs(side - at))
    return LineString(ends)


def holds(shape, diameter):
    return not shape.buffer(-pcbnew.FromMM(diameter) / 2).is_empty


class VeskTabs(TabsPlugin):
    """Puts the tabs that were planned on the board as drawn onto every copy, however KiKit has turned it: one part shows
    that, and without such a part the planned angle counts. Its argument is the path of the tabs file."""

    def buildTabAnnotations(self, panel):
        with open(self.userArg, encoding="utf-8") as file:
            plan = json.load(file)
        half_width, half_height = plan["width"] / 2, plan["height"] / 2
        anchor = plan.get("anchor")
        places = [
            (part.GetPosition().x, part.GetPosition().y)
            for part in panel.board.GetFootprints()
            if anchor and part.GetReference() == anchor["ref"]
        ]
        for copy, angle in zip(panel.substrates, plan["angles"]):
            x1, y1, x2, y2 = copy.bounds()
            cx, cy = (x1 + x2) / 2, (y1 + y2) / 2
            found = [(x - cx, y - cy) for x, y in places if x1 <= x <= x2 and y1 <= y <= y2]
            turn = nearest_turn(internal((anchor["dx"], anchor["dy"])), found[0]) if found else TURNS[angle // 90]
            for tab in plan["tabs"]:
                start, direction = edge_ray(tab["edge"], tab["at"], half_width, half_height)
                x, y = turned(turn, internal(start))
                origin = (round(cx + x), round(cy + y))
                copy.annotations.append(TabAnnotation(None, origin, turned(turn, direction), pcbnew.FromMM(tab["width"])))


def edge_ray(edge, at, half_width, half_height):
    """A tab's start and its direction into the board, in mm from the board's centre as drawn."""
    if edge == "top":
        return (at, -half_height - OUTSIDE), (0, 1)
    if edge == "bottom":
        return (at, half_height + OUTSIDE), (0, -1)
    if edge == "left":
        return (-half_width - OUTSIDE, at), (1, 0)
    return (half_width + OUTSIDE, at), (-1, 0)


def nearest_turn(drawn, found):
    return min(TURNS, key=lambda turn: sum((a - b) ** 2 for a, b in zip(turned(turn, drawn), found)))


def turned(turn, point):
    return tuple(row[0] * point[0] + row[1] * point[1] for row in turn)


def internal(point):
    return tuple(pcbnew.FromMM(mm) for mm in point)

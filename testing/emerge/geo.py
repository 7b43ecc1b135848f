"""The stand-in's shapes, drawn with gmsh. Lengths are metres."""

import math

import gmsh
import numpy as np

PEC = "PEC"

# Every object that was made.
made = []
_committed = False


class Shape:
    def __init__(self, dimtags, rings=(), height=0.0):
        assert not _committed, "The geometry is committed."
        self.dimtags = dimtags
        self.rings = list(rings)
        self.height = height
        self.material = None
        self.size = None
        self.z = None
        self.raised = False
        made.append(self)

    def tags(self, dim):
        assert _committed, "Sizes come after the commit."
        return [tag for each, tag in self.dimtags if each == dim]

    def set_material(self, material):
        assert not _committed, "Materials come before the commit."
        self.material = material
        return self

    def prio_up(self):
        self.raised = True
        return self

    def background(self):
        return self

    def faces(self, *names):
        assert set(names) <= {"left", "right", "front", "back", "bottom", "top"}
        return names


class XYPolygon:
    def __init__(self, xs, ys):
        self.ring = np.column_stack([xs, ys])

    def geo(self, cs):
        sheet = Shape(self._face(cs), [self.ring])
        sheet.z = cs[2]
        return sheet

    def extrude(self, length, cs):
        swept = gmsh.model.occ.extrude(self._face(cs), 0, 0, length)
        return Shape([each for each in swept if each[0] == 3], height=length)

    def _face(self, cs):
        return _face([(x + cs[0], y + cs[1], cs[2]) for x, y in self.ring])


def Cylinder(radius, height, cs, Nsections=None):
    angles = np.arange(Nsections) * 2 * math.pi / Nsections
    return XYPolygon(radius * np.cos(angles), radius * np.sin(angles)).extrude(height, cs)


def Plate(origin, u, v):
    origin, u, v = np.array(origin), np.array(u), np.array(v)
    plate = Shape(_face([origin, origin + u, origin + u + v, origin + v]))
    plate.centre = origin + (u + v) / 2
    plate.rises = v[2] > 0
    plate.tall = abs(v[2])
    plate.area = np.linalg.norm(np.cross(u, v))
    return plate


def Box(width, depth, height, position=(0, 0, 0)):
    return Shape([(3, gmsh.model.occ.addBox(*position, width, depth, height))])


def commit():
    global _committed
    assert all(shape.raised for shape in made if shape.material is PEC and shape.height), "A via ties with its ply."
    dimtags = [tag for shape in made for tag in shape.dimtags]
    pieces = dict(zip(dimtags, gmsh.model.occ.fragment(dimtags, [])[1]))
    gmsh.model.occ.synchronize()
    for shape in made:
        shape.dimtags = sorted({piece for tag in shape.dimtags for piece in pieces[tag]})
    _committed = True


def _face(corners):
    occ = gmsh.model.occ
    points = [occ.addPoint(*corner) for corner in corners]
    lines = [occ.addLine(a, b) for a, b in zip(points, points[1:] + points[:1])]
    return [(2, occ.addPlaneSurface([occ.addCurveLoop(lines)]))]

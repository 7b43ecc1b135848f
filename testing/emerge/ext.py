"""What the runner makes of gmsh's own faces."""

import gmsh
import numpy as np

from .geo import Shape


def GeoSurface(tags):
    gmsh.model.occ.synchronize()
    sheet = Shape([(2, tag) for tag in tags], [_outline(tag) for tag in tags])
    sheet.z = gmsh.model.occ.getCenterOfMass(2, tags[0])[2]
    return sheet


def _outline(tag):
    """Of the longest loop, which is the outer one."""
    loops = [_corners(curves) for curves in gmsh.model.occ.getCurveLoops(tag)[1]]
    return max(loops, key=lambda points: np.ptp(points, axis=0).max())


def _corners(curves):
    """A curve of a loop may run either way: two that follow each other share a point."""
    ends = [{tag for _, tag in gmsh.model.getBoundary([(1, abs(curve))], oriented=False)} for curve in curves]
    shared = [(a & b).pop() for a, b in zip(ends, ends[1:] + ends[:1])]
    return np.array([gmsh.model.getValue(0, point, [])[:2] for point in shared])

"""Solves one model (a feed, an antenna or a line's cross-section) with EMerge, writes the result as JSON, and tells its
progress as one JSON event a line on standard output.

    python runner.py <model.json> <result.json> [<options.json>]

Models are in millimetres, EMerge in metres. The order of EMerge's calls matters, and is that in which they were tried
with EMerge 2.8.3. This file's text is in every job's key: a change has all models solved anew.
"""

import glob
import json
import math
import os
import re
import sys
import time
from collections import Counter, defaultdict

SCHEMA = "gavrovesk.em/1"
MM = 1e-3
GB = 2**30
# In mm: the region and the board's outline are rounded apart, and no edge may be shorter.
SAME_SIDE = 1e-3
C0 = 299792458.0
EPS0 = 8.8541878128e-12

DEFAULTS = {
    "threads": 4,
    "gbBase": 0.35,
    "gbPerKtet": 0.1,
    "leastTets": 0,
    "maxTets": None,
    "checkAvailable": True,
    "meshScale": 1.0,
    "loglevel": "WARNING",
    "resolution": 0.2,
    "algorithm": "HXT",
    "dense": None,
    "field": True,
    "meshThreads": 1,
}

# How far out a thin sheet's edge reads, in sizes of the mesh on it, taken from lines of known impedance. Less beside a
# gap, where the mesh is as fine outside the sheet as on it.
EDGE_SHARE = 0.19
GAP_SHARE = 0.12

# The field grid: its height over the signal copper and its least pitch, in mm, and its most cells
FIELD_LIFT = 0.05
FIELD_PITCH = 0.1
FIELD_CELLS = 160000
# The points that the loss in a ply is summed over: in one level, and the levels
LOSS_CELLS = 40000
LOSS_LEVELS = 6

# How far off a fitted curve may be where it was solved
FIT = 2e-3

# The planes that a cut through the pattern snaps to: name, normal, and the direction of angle 0
AXES = [("XY", (0, 0, 1), (1, 0, 0)), ("XZ", (0, 1, 0), (0, 0, 1)), ("YZ", (-1, 0, 0), (0, 0, 1))]
TINY = 1e-12

# In mm: how deep the copper under a port reaches into its pad
FOOT = 0.05

# In mm: the width of what joins a port's strap to the ground beside it
STRAP = 0.15

# In mm: the least distance between two corners of copper, and how close an edge may pass by one
APART = 5e-3
CLOSE = 0.7 * APART
# How far off curved outlines may be for having fewer corners, and how long an edge must be to stay as it is
THIN = 1e-2
LONG = 0.1

# The exit code after which the job is tried with another mesh
NO_FIELD = 8

STARTED = time.monotonic()


def main(args):
    if len(args) < 2:
        fail("usage: runner.py <model.json> <result.json> [<options.json>]")
    model = read_json(args[0])
    options = {**DEFAULTS, **(read_json(args[2]) if len(args) > 2 else {})}
    for name in ("VECLIB_MAXIMUM_THREADS", "OMP_NUM_THREADS", "MKL_NUM_THREADS"):
        os.environ.setdefault(name, str(options["threads"]))
    if model.get("schema") != SCHEMA:
        fail(f"Unknown model schema: {model.get('schema')}")

    began = time.monotonic()
    kind = model.get("kind")
    tell("stage", stage="start", kind=kind)
    load_solver()
    version = getattr(em, "__version__", None)
    tell("stage", stage="import", seconds=since(began), emerge=version)
    solve = {"feed": solve_feed, "antenna": solve_antenna, "line": solve_line}.get(kind)
    if solve is None:
        fail(f"Unknown model kind: {kind}")
    # Drawing and meshing take minutes.
    check_memory(options["leastTets"], options)

    result = solve(model, options, os.path.dirname(os.path.abspath(args[1])))
    result.update(kind=kind, meshScale=options["meshScale"], emerge=version, seconds=since(began), maxrss=max_rss())
    try:
        text = json.dumps(result, allow_nan=False)
    except ValueError:
        fail("The solver's answer holds values that are not numbers.")
    with open(args[1], "w", encoding="utf-8") as file:
        file.write(text)
    tell("done", seconds=since(began))


def load_solver():
    """Late, since they take seconds and read the thread variables as they load."""
    global em, gmsh, np, psutil, logger, GeoSurface
    # EMerge notes in its own folder where it has found this library, which fails where that belongs to somebody else.
    for library in glob.glob(os.path.join(sys.prefix, "lib", "libmkl_rt*")):
        os.environ.setdefault("EMERGE_PARDISO_PATH", library)
    import emerge as em
    import gmsh
    import numpy as np
    import psutil
    from emerge.ext import GeoSurface
    from loguru import logger

    # Only now: EMerge sets numba's threads, which it refuses to change once it is loaded.
    from numba.core import event

    class Compiling(event.Listener):
        """EMerge compiles itself as it first solves, which takes minutes. What is in the cache is not compiled again."""

        def on_start(self, _event):
            tell("stage", stage="compile")

        def on_end(self, _event):
            pass

    event.register("numba:compile", Compiling())


# The three kinds


def solve_feed(model, options, folder):
    """The outer faces stay conductors, as EMerge makes them: the region's walls and lid, and the floor if there is one."""
    job = Job("vesk_em", options)
    footprint, sizes = model["footprint"], model["mesh"]
    plies = ply_prisms(model["plies"], footprint)
    top, bottom = stack_span(model["plies"])
    air = surrounding_air(model, bottom - model["air"]["below"], top + model["air"]["above"])
    copper = Copper(narrowed(model, options["meshScale"]))
    job.commit(model)

    field_f = model.get("field", {}).get("f") or band_centre(model)
    job.sweep_over(frequencies(model["band"], field_f, least=2), options["resolution"], options["threads"])
    mesher, largest = job.sim.mesher, sizes["max"]
    for ply in plies:
        mesher.set_domain_size(ply, job.size(largest))
    mesher.set_domain_size(air, job.size(2 * largest))
    size_away_from(job, copper.signal, sizes["copper"], sizes["reach"], largest)
    for sheet, size in copper.sheets_with(sizes["signal"], largest):
        mesher.set_face_size(sheet, job.size(size))
    if sizes.get("edge"):
        gap_size(job, copper.signal, sizes)
    copper.size_ports_and_vias(job, sizes)
    mesh = job.mesh()

    copper.make_ports(job)
    data, response = job.sweep(model["ports"], options["dense"] or 201)
    f = response["freq"][nearest(response["freq"], field_f)]
    return {
        **response,
        "mesh": mesh,
        "lost": lost_power(model, data, response),
        "field": field_plane(model, options, data, f, folder),
    }


def solve_antenna(model, options, folder):
    job = Job("vesk_em_antenna", options)
    box, sizes = model["box"], model["mesh"]
    plies = ply_prisms(model["plies"], model["footprint"])
    sides = [(box[axis + "2"] - box[axis + "1"]) * MM for axis in "xyz"]
    air = em.geo.Box(*sides, position=tuple(box[axis + "1"] * MM for axis in "xyz")).background()
    copper = Copper(model)
    job.commit(model)

    far_f = model.get("farfield", {}).get("f") or band_centre(model)
    swept = frequencies(model["band"], far_f, least=1)
    share = sizes.get("air", 1 / 6) * options["meshScale"]
    # One thread gives the same mesh every time; tuning compares resonances that are a few megahertz apart.
    job.sweep_over(swept, min(0.33, share), options["meshThreads"])
    mesher = job.sim.mesher
    for ply in plies:
        mesher.set_domain_size(ply, job.size(sizes.get("max", 1.5)))
    mesher.set_domain_size(air, share * C0 / swept[-1])
    for sheet, size in copper.sheets_with(sizes["signal"], sizes["copper"]):
        mesher.set_face_size(sheet, job.size(size))
    for sheet, size in copper.sheets_with(sizes.get("edge"), sizes.get("copperEdge")):
        if size:
            edge_size(mesher, sheet, job.size(size))
    if sizes.get("near", 0) > 0:
        near_size(job, model, copper.others)
    copper.size_ports_and_vias(job, sizes)
    mesh = job.mesh()

    copper.make_ports(job)
    faces = air.faces("left", "right", "front", "back", "bottom", "top")
    job.sim.mw.bc.AbsorbingBoundary(faces)
    data, response = job.sweep(model["ports"], options["dense"] or 401)

    tell("stage", stage="farfield")
    at = nearest(response["freq"], far_f)
    f, s11 = response["freq"][at], response["S"][0][0][at]
    solved = data.field.find(freq=f)
    farfield = {"f": f, "s11": s11, **far_field(solved, faces, complex(*s11), lost_in_plies(model, solved, f))}
    return {**response, "mesh": mesh, "farfield": farfield, "field": field_plane(model, options, data, f, folder)}


def solve_line(model, options, _folder):
    """A short piece of line along y. Its ground plane is the conductor that EMerge makes of the lowest face."""
    job = Job("vesk_em_line", options)
    w, gap, side, length, f = model["w"], model.get("g"), model.get("side", 1.2), model.get("length", 2.0), model["f"]
    half = w / 2 + side + (gap or 0)
    top, bottom = stack_span(model["plies"])
    edge = GAP_SHARE * min(model["mesh"], model["port"])

    def across(x1, x2):
        return [(x1, 0), (x2, 0), (x2, length), (x1, length)]

    ply_prisms(model["plies"], across(-half, half))
    prism(across(-half, half), top, model["air"])
    strip = sheet_at(across(edge - w / 2, w / 2 - edge), top).set_material(em.lib.PEC)
    if gap is not None:
        for ring in (across(-half, -w / 2 - gap - edge), across(w / 2 + gap + edge, half)):
            sheet_at(ring, top).set_material(em.lib.PEC)
    height = top + model["air"] - bottom
    plates = [plate((-half, y, bottom), (2 * half, 0, 0), (0, 0, height)) for y in (0, length)]
    job.sim.commit_geometry()

    mw, mesher = job.sim.mw, job.sim.mesher
    # A wide strip's mode is not quite TEM, and EMerge would then leave it out.
    job.sim.settings.qtem_limit = 0.5
    mw.set_resolution(options["resolution"])
    mw.set_frequency_range(f, f, 1)
    mesher.set_boundary_size(strip, job.size(model["mesh"]), growth_rate=1.5)
    for face in plates:
        mesher.set_face_size(face, job.size(model["port"]))
    mesh = job.mesh()

    ports = [mw.bc.ModalPort(face, number, modetype="TEM") for number, face in enumerate(plates, 1)]
    tell("stage", stage="mode")
    mw.modal_analysis(ports[0], 1, direct=False, TEM=True, freq=f)
    mode = next((modes[0] for modes in ports[0].available_modes.values() if modes), None)
    # A mode whose impedance was not worked out keeps the 50 Ω that it starts with, which would pass for a perfect line.
    if mode is None or job.impedance_skipped or mode.Z0 == 50.0:
        fail("No port mode found.", 3)
    k0 = 2 * math.pi * f / C0
    return {"z0": float(abs(mode.Z0)), "eeff": float((abs(mode.beta) / k0) ** 2) if k0 else None, "mesh": mesh}


class Job:
    """One EMerge simulation, and what its log gives away."""

    def __init__(self, name, options):
        self.options = options
        self.points = 1
        self.begun = 0
        self.impedance_skipped = False
        self.sim = em.Simulation(name, loglevel=options["loglevel"])
        # Only now: making a simulation removes all handlers.
        logger.add(self.hear, level="INFO")
        self.sim.settings.check_ram = False

    def hear(self, message):
        text = message.record["message"]
        if re.search("Calling .* [Ss]olver", text):
            tell("progress", stage="solve", done=self.begun, of=self.points)
            self.begun += 1
        if "Skipping characteristic impedance calculation" in text:
            self.impedance_skipped = True

    def size(self, mm):
        return mm * MM * self.options["meshScale"]

    def commit(self, model):
        """Materials go before it. It renumbers gmsh's entities, so sizes go after it."""
        tell("stage", stage="geometry", shapes=len(model["copper"]), vias=len(model["vias"]), ports=len(model["ports"]))
        self.sim.commit_geometry()
        tell("stage", stage="committed")

    def sweep_over(self, swept, resolution, mesh_threads):
        """Before any size: the frequencies set the default one, from the resolution."""
        self.points = len(swept)
        self.sim.mw.set_resolution(resolution)
        self.sim.mw.set_frequency(swept)
        if hasattr(self.sim.mesher, "set_algorithm"):
            self.sim.mesher.set_algorithm(getattr(em.Algorithm3D, self.options["algorithm"]))
        # Choosing the algorithm sets this to 16.
        gmsh.option.setNumber("General.NumThreads", mesh_threads)

    def mesh(self):
        tell("stage", stage="mesh")
        self.sim.generate_mesh()
        # gmsh drops a face that is all but nothing, as beside a via that is wider than its track; EMerge still asks for it.
        self.sim.mesh.ftag_to_tri = defaultdict(list, self.sim.mesh.ftag_to_tri)
        counts = {name: int(getattr(self.sim.mesh, "n_" + name)) for name in ("tets", "nodes", "edges", "tris")}
        check_size(counts, self.options)
        return counts

    def sweep(self, ports, dense):
        tags, _ = gmsh.model.mesh.getElementsByType(4)
        # The mesher leaves one now and then, and the whole field then comes out as no number, after minutes.
        if min(gmsh.model.mesh.getElementQualities(tags, "volume")) <= 0:
            fail("The mesh has a flat tetrahedron. Another margin gives another mesh.", NO_FIELD)
        tell("stage", stage="solve", points=self.points)
        # The size of a group: one frequency's matrices at a time, where the default holds them all.
        data = self.sim.mw.run_sweep(frequency_groups=1)
        grid = data.scalar.grid
        # Every port is driven along +z, which is the wrong way round for a pad whose ground lies above it.
        signs = [1 if port["top"] > port["bottom"] else -1 for port in ports]
        S = matrix(signs, grid.S)
        # EMerge takes no notice when the matrix can't be factorized. Every field is then 0, which would pass for a port that
        # reflects everything.
        if any(reflected == [-1.0, 0.0] for reflected in S[0][0]):
            fail("The solver found no field on this mesh. Another margin gives another mesh.", NO_FIELD)
        return data, {
            "freq": floats(grid.freq),
            "S": S,
            "dense": fitted(grid, signs, dense),
            "ports": [port["name"] for port in ports],
            "ohms": [port["ohms"] for port in ports],
        }


def check_size(counts, options):
    tets, limit = counts["tets"], options["maxTets"]
    need = needed(tets, options)
    tell("mesh", need=need, **counts)
    if limit is not None and tets > limit:
        tell("too-large", tets=tets, limit=limit, need=need)
        sys.exit(4)
    check_memory(tets, options)


def check_memory(tets, options):
    need = needed(tets, options)
    available = available_memory() if options["checkAvailable"] else None
    if available is not None and need > available:
        tell("low-memory", tets=tets, need=need, available=available)
        sys.exit(7)


def needed(tets, options):
    return int((options["gbBase"] + options["gbPerKtet"] * tets / 1000) * GB)


def fitted(grid, signs, points):
    try:
        f = grid.dense_f(points)
        curve = {"f": floats(f), "S": matrix(signs, lambda i, j: settled(grid, i, j, f))}
        json.dumps(curve, allow_nan=False)
        return curve
    except Exception as error:  # Whatever keeps the fit from converging: the solved points stand without it.
        tell("note", message=f"No fitted curve: {error}")
        return None


def settled(grid, i, j, f):
    """The rational fit, where the solved frequencies decide it. One with more poles runs through them as well, and resonates
    between them as it likes. Where none fits, EMerge gives the last one that it tried."""
    pairs = (len(grid.freq) - 2) // 2
    if pairs > 0:
        curve = grid.model_S(i, j, np.append(f, grid.freq), maxpoles=pairs + 1)
        off = abs(curve[len(f) :] - grid.S(i, j))
        if off.max() < FIT and abs(curve).max() < 1 + FIT:
            return curve[: len(f)]
    raise ValueError("too few frequencies were solved for one")


def frequencies(band, also, least):
    swept = floats(np.linspace(band["start"], band["stop"], max(least, band["points"])))
    return swept if any(abs(f - also) <= 1e-4 * also for f in swept) else sorted([*swept, float(also)])


# Geometry. Every object that is made is part of the model.


class Copper:
    """The sheets, one object for each layer's signal copper and one for its other copper; the vias; the ports' plates."""

    def __init__(self, model):
        self.signal, self.others = copper_sheets(model)
        self.vias = [via_barrel(via) for via in model["vias"]]
        self.radii = [via["radius"] for via in model["vias"]]
        self.ports = model["ports"]
        self.plates = port_plates(self.ports)

    def sheets_with(self, on_signal, on_others):
        return [(sheet, on_signal) for sheet in self.signal] + [(sheet, on_others) for sheet in self.others]

    def size_ports_and_vias(self, job, sizes):
        for face in self.plates:
            job.sim.mesher.set_face_size(face, job.size(sizes["port"]))
        for via, radius in zip(self.vias, self.radii):
            job.sim.mesher.set_domain_size(via, job.size(max(sizes["signal"], 2 * radius)))

    def make_ports(self, job):
        for number, (port, face) in enumerate(zip(self.ports, self.plates), 1):
            width, height = port["width"] * MM, abs(port["top"] - port_foot(port)) * MM
            job.sim.mw.bc.LumpedPort(face, number, width=width, height=height, direction=em.ZAX, Z0=port["ohms"])


def copper_sheets(model):
    heights = {layer["name"]: layer["z"] for layer in model["layers"]}
    groups = {}
    for shape in model["copper"] + port_feet(model):
        groups.setdefault((shape["layer"], shape["role"] == "signal"), []).append(shape)
    signal, others = [], []
    for (layer, is_signal), shapes in groups.items():
        corners = Corners(region_sides(model), model["ports"])
        faces = [flat_face(rings, heights[layer]) for rings in outlined(shapes, corners)]
        if faces:
            (signal if is_signal else others).append(GeoSurface(faces).set_material(em.lib.PEC))
    return signal, others


def flat_face(rings, z):
    """Made in gmsh: each object of EMerge's own has gmsh go through all that there is so far, which takes minutes."""
    occ, loops = gmsh.model.occ, []
    for ring in rings:
        points = [occ.addPoint(x * MM, y * MM, z * MM) for x, y in ring]
        loops.append(occ.addCurveLoop([occ.addLine(a, b) for a, b in zip(points, points[1:] + points[:1])]))
    return occ.addPlaneSurface(loops)


def via_barrel(via):
    (x, y), height = via["at"], via["top"] - via["bottom"]
    # Stitching vias come by the dozen, and with fewer sides they need half the mesh.
    sides = 8 if via["role"] == "signal" else 4
    barrel = em.geo.Cylinder(via["radius"] * MM, height * MM, place(x, y, via["bottom"]), Nsections=sides)
    # Without the priority a via ties with the ply that it runs through, and the order of making decides.
    return barrel.set_material(em.lib.PEC).prio_up()


def port_plates(ports):
    plates = []
    for port in ports:
        half, foot = port["width"] / 2, port_foot(port)
        for ground in ground_under(port):
            upright(port, *ground).set_material(em.lib.PEC)
        plates.append(upright(port, -half, half, foot, port["top"]))
    return plates


def port_foot(port):
    return (port.get("wall") or port.get("strap") or {"top": port["bottom"]})["top"]


def ground_under(port):
    """The plates that a port stands on: from where to where along it, and in height."""
    bottom, foot = port["bottom"], port_foot(port)
    if "wall" in port:
        half = port["wall"]["width"] / 2
        return [(-half, half, bottom, foot)]
    if "strap" in port:
        start, end = port["strap"]["from"], port["strap"]["to"]
        # It rises where it reaches past the port.
        rises = [(x, x + way * STRAP) for x, way in ((start, 1), (end, -1)) if abs(x) > port["width"] / 2 + STRAP]
        return [(start, end, bottom, foot), *((min(rise), max(rise), foot, port["top"]) for rise in rises)]
    return []


def upright(port, start, end, low, high):
    (x, y), (dx, dy) = port["at"], port["along"]
    return plate((x + start * dx, y + start * dy, low), ((end - start) * dx, (end - start) * dy, 0), (0, 0, high - low))


def ply_prisms(plies, ring):
    return [
        prism(ring, ply["bottom"], ply["top"] - ply["bottom"]).set_material(em.Material(er=ply["er"], tand=ply["tand"]))
        for ply in plies
    ]


def narrowed(model, scale):
    """The model with the copper on the signal's layers a little smaller, and the ports still on it. The field is infinite at
    a thin sheet's edge, so elements there see a wider sheet, in proportion to their size: lines came out up to 8% low."""
    sizes = model["mesh"]
    gap = sizes.get("edge")
    share, size = (GAP_SHARE, min(sizes["signal"], gap)) if gap else (EDGE_SHARE, sizes["signal"])
    signal = [shape for shape in model["copper"] if shape["role"] == "signal"]
    layers = {shape["layer"] for shape in signal}

    def distance(shape):
        """No element is larger than its strip is wide."""
        return share * min(scale * size, strip_width(shape["outer"]))

    def smaller(shape):
        if shape["layer"] not in layers or (shape["role"] != "signal" and not gap):
            return shape
        by = distance(shape)
        holes = [inset(hole, -by, model) for hole in shape["holes"]]
        return {**shape, "outer": inset(shape["outer"], by, model), "holes": holes}

    def followed(port):
        for shape in sorted(signal, key=lambda shape: shape["source"] != port["pad"]):
            by = distance(shape)
            narrower = {**port, "width": max(port["width"] - 2 * by, port["width"] / 2)}
            into = ways_into(narrower, by, shape["outer"])
            # One that has copper on both sides stands on no edge.
            if len(into) == 1:
                return {**narrower, "at": [round(at + by * way, 6) for at, way in zip(port["at"], into[0])]}
            if into:
                return narrower
        return port

    return {**model, "copper": [smaller(shape) for shape in model["copper"]], "ports": [followed(port) for port in model["ports"]]}


def inset(ring, distance, model):
    """A ring with its edges moved inwards, but for those on the region's sides and those that are too short for it."""
    points = np.array(ring, dtype=float)
    along = np.roll(points, -1, axis=0) - points
    along /= np.hypot(*along.T)[:, None]
    inward = np.column_stack([-along[:, 1], along[:, 0]]) * np.sign(doubled_area(points))
    moves = np.full(len(points), float(distance))
    for values, ends in zip(points.T, region_sides(model)):
        for end in ends:
            on_side = abs(values - end) < SAME_SIDE
            moves[on_side & np.roll(on_side, -1)] = 0
    while moves.any():
        moved = points + corner_shifts(np.roll(inward, 1, axis=0), inward, np.roll(moves, 1), moves)
        turned = np.sum((np.roll(moved, -1, axis=0) - moved) * along, axis=1) <= 0
        if not turned.any():
            apart = np.hypot(*(moved - np.roll(moved, 1, axis=0)).T) >= SAME_SIDE
            return np.round(moved[apart], 6).tolist() if apart.sum() >= 3 else ring
        turned = (turned | np.roll(turned, 1) | np.roll(turned, -1)) & (moves != 0)
        moves = np.where(turned, 0, moves) if turned.any() else np.zeros(len(points))
    return ring


def ways_into(port, depth, ring):
    """To which sides of a port there is copper, so deep."""
    (x, y), (dx, dy), ways = port["at"], port["along"], []
    for way in ((dy, -dx), (-dy, dx)):
        ends = [(x + depth * way[0] + d * dx, y + depth * way[1] + d * dy) for d in (-0.49 * port["width"], 0.49 * port["width"])]
        if inside(*np.array(ends).T, ring).all():
            ways.append(way)
    return ways


def port_ends(port):
    (x, y), (dx, dy) = port["at"], (port["width"] / 2 * part for part in port["along"])
    return (x - dx, y - dy), (x + dx, y + dy)


def port_feet(model):
    """Copper under each port at a pad's edge. Outlines are simplified, and a port that a micrometre parts from its pad is open."""
    signal, feet = [shape for shape in model["copper"] if shape["role"] == "signal"], []
    for port in model["ports"]:
        for shape in sorted(signal, key=lambda shape: shape["source"] != port["pad"]):
            into = ways_into(port, FOOT, shape["outer"])
            if len(into) == 1:
                (a, b), (ix, iy) = port_ends(port), into[0]
                ring = [a, b, (b[0] + FOOT * ix, b[1] + FOOT * iy), (a[0] + FOOT * ix, a[1] + FOOT * iy)]
                feet.append({**shape, "outer": ring, "holes": []})
            if into:
                break
    return feet


def strip_width(ring):
    """Of a long strip; half of that for a square."""
    points = np.array(ring, dtype=float)
    return abs(doubled_area(points)) / np.sum(np.hypot(*(np.roll(points, -1, axis=0) - points).T))


def doubled_area(ring):
    """Positive for a ring that runs counter-clockwise."""
    x, y = np.array(ring, dtype=float).T
    return np.sum(x * np.roll(y, -1) - np.roll(x, -1) * y)


def corner_shifts(before, after, by_before, by_after):
    """How far each corner goes when the edges before and after it move along their normals."""
    (ax, ay), (bx, by) = before.T, after.T
    across = ax * by - ay * bx
    is_corner = abs(across) > 0.05
    divisor = np.where(is_corner, across, 1)
    x = np.where(is_corner, (by_before * by - by_after * ay) / divisor, (by_before * ax + by_after * bx) / 2)
    y = np.where(is_corner, (by_after * ax - by_before * bx) / divisor, (by_before * ay + by_after * by) / 2)
    return np.column_stack([x, y])


def region_sides(model):
    """In the model's coordinates, whose y runs up: where its sides are along x, and along y."""
    if "walls" in model:
        return tuple(sorted(set(values)) for values in zip(*model["walls"]))
    region, (x, y) = model["region"], model["origin"]
    return (region["x1"] - x, region["x2"] - x), (y - region["y2"], y - region["y1"])


def surrounding_air(model, bottom, top):
    """Fills the region, so that a port on the board's edge is not on a wall. Where the board reaches a side, it ends there."""
    if "walls" in model:
        return prism(model["walls"], bottom, top - bottom).background()
    spans = []
    for values, (low, high) in zip(zip(*model["footprint"]), region_sides(model)):
        ends = (min(values), low), (max(values), high)
        spans.append([board if abs(board - side) < SAME_SIDE else side for board, side in ends])
    (x1, x2), (y1, y2) = spans
    sides = ((x2 - x1) * MM, (y2 - y1) * MM, (top - bottom) * MM)
    return em.geo.Box(*sides, position=(x1 * MM, y1 * MM, bottom * MM)).background()


def stack_span(plies):
    return max(ply["top"] for ply in plies), min(ply["bottom"] for ply in plies)


def place(x, y, z):
    return em.GCS.displace(x * MM, y * MM, z * MM)


def outline(ring):
    return em.geo.XYPolygon([x * MM for x, _ in ring], [y * MM for _, y in ring])


def sheet_at(ring, z):
    return outline(ring).geo(place(0, 0, z))


def prism(ring, z, height):
    return outline(ring).extrude(height * MM, place(0, 0, z))


def plate(corner, u, v):
    return em.geo.Plate(*(tuple(part * MM for part in triple) for triple in (corner, u, v)))


# Outlines. Copper comes as hundreds of shapes that overlap, with edges micrometres beside each other. gmsh's own union leaves
# faces there that overlap, which its meshers refuse or crash on. Corners are complex numbers here, in mm.


def outlined(shapes, corners):
    """The shapes as faces that don't touch, each its outer ring and its holes."""
    rings = []
    for shape in shapes:
        rings += [directed(shape["outer"], 1), *(directed(hole, -1) for hole in shape["holes"])]
    # Thinning may bring rings together, which the second time mends.
    rings = merged([thinned(ring, corners.fixed) for ring in merged(rings, corners)], corners)
    rings = [[(corner.real, corner.imag) for corner in ring] for ring in rings]
    faces = [[ring] for ring in rings if doubled_area(ring) > 0]
    for hole in rings:
        if doubled_area(hole) < 0:
            x, y = np.mean(hole[:2], axis=0, keepdims=True).T
            round_it = [face for face in faces if inside(x, y, face[0])[0]]
            # gmsh wants all rings of a face to run the same way.
            min(round_it, key=lambda face: doubled_area(face[0])).append(hole[::-1])
    return faces


def directed(ring, way):
    return [complex(*point) for point in (ring if doubled_area(ring) * way > 0 else ring[::-1])]


def merged(rings, corners):
    """The rings round all that lies within some of them, with the copper on their left. Slivers are left out."""
    settled = ([corners.at(point) for point in ring] for ring in rings)
    edges = parted(counted((a, b, 1) for ring in settled for a, b in zip(ring, ring[1:] + ring[:1])), corners)
    if not edges:
        return []
    return [ring for ring in loops(border(edges)) if strip_width([(corner.real, corner.imag) for corner in ring]) > 2 * APART]


class Corners:
    """A point that is close to an earlier one, to a side of the region or to a port is taken for one on that. The ports' ends
    come first. Copper that leaves a port's edge by a micrometre touches it in a few points only, and no longer feeds it."""

    def __init__(self, sides, ports):
        self.sides = sides
        self.cells = defaultdict(list)
        self.ports = []
        self.ports = [[self.at(complex(*end)) for end in port_ends(port)] for port in ports]
        self.fixed = {end for ends in self.ports for end in ends}

    def at(self, point):
        x, y = (next((end for end in ends if abs(v - end) < APART), v) for v, ends in zip((point.real, point.imag), self.sides))
        point = complex(x, y)
        for a, b in self.ports:
            seen = (point - a) / (b - a)
            if 0 < seen.real < 1 and abs(seen.imag * (b - a)) < APART:
                point = a + seen.real * (b - a)
        column, row = int(point.real // APART), int(point.imag // APART)
        near = [corner for i in (-1, 0, 1) for j in (-1, 0, 1) for corner in self.cells.get((column + i, row + j), ())]
        nearest = min(near, key=lambda corner: abs(corner - point), default=None)
        if nearest is not None and abs(nearest - point) < APART:
            return nearest
        self.cells[column, row].append(point)
        return point


def counted(edges):
    """By edge, how many more rings run along it one way than the other."""
    counts = Counter()
    for a, b, count in edges:
        if (a.real, a.imag) < (b.real, b.imag):
            counts[a, b] += count
        elif a != b:
            counts[b, a] -= count
    return {edge: count for edge, count in counts.items() if count}


def parted(edges, corners):
    """The edges in pieces that meet only at corners. A piece may pass close by another corner, and is then parted again."""
    for _ in range(20):
        a, b = np.array(list(edges)).reshape(-1, 2).T
        pieces = []
        for (start, end), count in edges.items():
            way = way_between(start, end, a, b, corners)
            pieces += [(p, q, count) for p, q in zip(way, way[1:])]
        if len(pieces) == len(edges):
            return edges
        edges = counted(pieces)
    fail("The copper's outlines could not be joined: some edges still cross. A smaller margin may leave them out.")


def way_between(start, end, a, b, corners):
    """Through the corners that the edge passes close by, and those where it crosses others."""
    length = abs(end - start)
    along = (end - start).conjugate() / length
    # Seen from the start, with the edge along x
    from_a, from_b = (a - start) * along, (b - start) * along
    stops = {}
    for points, seen in ((a, from_a), (b, from_b)):
        close = (seen.real > 0) & (seen.real < length) & (abs(seen.imag) < CLOSE)
        stops.update(zip(points[close], seen.real[close]))
    crosses = (from_a.imag * from_b.imag < 0) & (np.minimum(abs(from_a.imag), abs(from_b.imag)) >= CLOSE)
    p, q = from_a[crosses], from_b[crosses]
    for x in p.real + (q.real - p.real) * p.imag / (p.imag - q.imag):
        if 0 < x < length:
            stops[corners.at(start + x * along.conjugate())] = x
    between = sorted(stops.keys() - {start, end}, key=stops.get)
    return [start, *between, end]


def border(edges):
    """The edges with copper on one side only, which is then on their left."""
    # Turned, so that none of them lies along the ray that counts the rings round a point
    a, b = np.array(list(edges)).T * np.exp(0.37j)
    rises = b.imag > a.imag
    counts = np.where(rises, 1, -1) * list(edges.values())
    found = []
    for i, (start, end) in enumerate(edges):
        middle = (a[i] + b[i]) / 2
        (met,) = np.nonzero((a.imag > middle.imag) != (b.imag > middle.imag))
        p, q = a[met], b[met]
        is_right = (p.real + (middle.imag - p.imag) * (q.real - p.real) / (q.imag - p.imag) > middle.real) & (met != i)
        right = counts[met[is_right]].sum()
        left = right + counts[i]
        if (left > 0) != (right > 0):
            found.append((start, end) if (left > 0) == rises[i] else (end, start))
    return found


def loops(edges):
    """Rings of edges. Where several meet at one corner, each is cut short there, so that they don't touch."""
    ways, left, rings = defaultdict(list), dict.fromkeys(edges), []
    for start, end in edges:
        ways[start].append(end)
    while left:
        (start, at), ring = next(iter(left)), []
        while (start, at) in left:
            del left[start, at]
            back = start - at
            # The next one clockwise has the same copper between.
            end = min(ways[at], key=lambda end: np.angle(back * (end - at).conjugate()) % (2 * math.pi))
            onward = end - at
            if len(ways[at]) > 1 and (back.conjugate() * onward).imag < 0:
                short = min(APART, abs(back) / 3, abs(onward) / 3)
                before, after = (at + way * short / abs(way) for way in (back, onward))
                # At a needle's point the two are one, and gmsh takes no shorter edge.
                ring += [before, after] if abs(after - before) > SAME_SIDE else [before]
            else:
                ring.append(at)
            start, at = at, end
        rings.append(ring)
    return rings


def thinned(ring, fixed):
    """With fewer corners, none of the old ones farther off than allowed. Straight edges decide a line's impedance, and stay."""
    corners = np.array([*ring, ring[0]])
    (long,) = np.nonzero(abs(np.diff(corners)) > LONG)
    kept = {0, len(ring), int(np.argmax(abs(corners - ring[0]))), *long.tolist(), *(long + 1).tolist()}
    kept.update(i for i, corner in enumerate(ring) if corner in fixed)
    spans = list(zip(sorted(kept), sorted(kept)[1:]))
    while spans:
        first, last = spans.pop()
        between, chord = corners[first + 1 : last] - corners[first], corners[last] - corners[first]
        if len(between) == 0:
            continue
        seen = between * chord.conjugate() / abs(chord)
        off = abs(seen - np.clip(seen.real, 0, abs(chord)))
        middle = first + 1 + int(np.argmax(off))
        if off.max() > THIN:
            kept.add(middle)
            spans += [(first, middle), (middle, last)]
    return [ring[i] for i in sorted(kept - {len(ring)})]


# An antenna's mesh sizes


def edge_size(mesher, sheet, size):
    curves = curves_of([sheet])
    if curves and hasattr(mesher, "_set_size_on_edge"):
        mesher._set_size_on_edge(curves, size)
    else:
        mesher.set_boundary_size(sheet, size, growth_rate=2.0)


def near_size(job, model, sheets):
    """Refines near the antenna: the other copper's edges and faces, where its current returns, and the plies with the air next
    to them. With coarse elements there, arms a hundredth of a millimetre apart read percents apart."""
    sizes, extent = model["mesh"], model["extent"]
    top, bottom = stack_span(model["plies"])
    faces = sorted({tag for sheet in sheets for dim, tag in sheet.dimtags if dim == 2})
    fields = gmsh.model.mesh.field

    def box(size, above):
        field, near = fields.add("Box"), sizes["near"]
        for axis, low, high, by in (
            ("X", extent["x1"], extent["x2"], near),
            ("Y", extent["y1"], extent["y2"], near),
            ("Z", bottom, top, above),
        ):
            fields.setNumber(field, axis + "Min", (low - by) * MM)
            fields.setNumber(field, axis + "Max", (high + by) * MM)
        fields.setNumber(field, "VIn", job.size(size))
        fields.setNumber(field, "VOut", 1.0)
        return field

    if sizes.get("nearPly", 0) > 0:
        job.sim.mesher.mesh_fields.append(box(sizes["nearPly"], sizes["nearPly"] / 2))
    for name, listed, tags in (("nearEdge", "CurvesList", curves_of(sheets)), ("nearFace", "SurfacesList", faces)):
        if not (sizes.get(name, 0) > 0 and tags):
            continue
        restrict = fields.add("Restrict")
        fields.setNumber(restrict, "InField", box(sizes[name], sizes["near"]))
        fields.setNumbers(restrict, listed, tags)
        job.sim.mesher.mesh_fields.append(restrict)


def gap_size(job, sheets, sizes):
    """Refines the gaps beside a coplanar line, where it has its field: with sizes on its faces alone Z0 comes out 15% low."""
    size_away_from(job, sheets, sizes["edge"], sizes["near"], sizes["max"])


def size_away_from(job, sheets, size, near, largest):
    """One size up to a distance from the sheets' edges, and from there on larger ones."""
    fields = gmsh.model.mesh.field
    distance, threshold = fields.add("Distance"), fields.add("Threshold")
    fields.setNumbers(distance, "CurvesList", curves_of(sheets))
    fields.setNumber(distance, "Sampling", 400)
    for name, value in (
        ("InField", distance),
        ("SizeMin", job.size(size)),
        ("SizeMax", job.size(largest)),
        ("DistMin", near * MM),
        ("DistMax", near * MM + job.size(largest)),
    ):
        fields.setNumber(threshold, name, value)
    job.sim.mesher.mesh_fields.append(threshold)


def curves_of(sheets):
    boundaries = (gmsh.model.getBoundary(sheet.dimtags, combined=False, oriented=False) for sheet in sheets)
    return sorted({abs(tag) for boundary in boundaries for dim, tag in boundary if dim == 1})


# Fields


def far_field(field, faces, s11, lost):
    """The port offers 1 W. Gains are against what it accepts of that, so the mismatch is only in `realized`."""
    thetas, phis = np.linspace(0, math.pi, 37), np.linspace(-math.pi, math.pi, 73)
    far = field.farfield_3d(faces, thetas=thetas, phis=phis)
    accepted = max(TINY, 1 - abs(s11) ** 2)
    radiated = max(TINY, accepted - lost)
    # EMerge's arrays are indexed [φ, θ]. The fields on the air's coarse faces give the pattern's shape, but its power only
    # to a tenth: what is not lost is radiated, so the pattern is scaled to that.
    pattern = np.abs(far.gain.norm).T ** 2
    sphere = np.trapezoid(np.trapezoid(pattern, phis, axis=1) * np.sin(thetas), thetas) / (4 * math.pi)
    scale = radiated / max(TINY, float(sphere))
    realized = pattern * scale
    i, j = np.unravel_index(np.argmax(realized), realized.shape)
    peak, theta, phi = realized[i, j], thetas[i], phis[j]
    toward = np.array([math.sin(theta) * math.cos(phi), math.sin(theta) * math.sin(phi), math.cos(theta)])
    polarization = major_axis(far.E.F[:, j, i], toward)
    normals = {"E": unit(np.cross(toward, polarization)), "H": polarization}
    return {
        "peak": {
            "gain": decibels(peak / accepted, 2),
            "realized": decibels(peak, 2),
            "directivity": decibels(peak / max(radiated, TINY), 2),
            "theta": rounded(np.degrees(theta), 1),
            "phi": rounded(np.degrees(phi), 1),
            "toward": rounded(toward, 4),
            "polarization": rounded(polarization, 4),
        },
        "planes": [pattern_cut(field, faces, name, normal, toward, accepted / scale) for name, normal in normals.items()],
        "grid": {
            "theta": rounded(np.degrees(thetas), 1),
            "phi": rounded(np.degrees(phis), 1),
            "gain": decibels(realized / accepted, 1),
        },
        "radiated": radiated,
        "lossy": lost > 0,
        "efficiency": {"radiation": radiated / accepted, "total": radiated} if lost > 0 else None,
    }


def lost_power(model, data, response):
    """Of what port 1 offers, the most that comes out of no port, and how much of that the dielectrics take. The copper and
    the walls take nothing, so more is missing only where the solve went wrong."""
    out = np.sum(np.square([response["S"][port][0] for port in (0, 1)]), axis=(0, 2))
    f = response["freq"][int(np.argmin(out))]
    return {"f": f, "share": float(1 - out.min()), "inPlies": lost_in_plies(model, data.field.find(freq=f), f)}


def lost_in_plies(model, field, f):
    """The watts that the dielectrics take: ½ωε″|E|² over a grid of points through each."""
    ring = model["footprint"]
    (x1, x2), (y1, y2) = ((min(side), max(side)) for side in zip(*ring))
    pitch = max(FIELD_PITCH, math.sqrt((x2 - x1) * (y2 - y1) / LOSS_CELLS))
    xs, ys = (np.arange(low + pitch / 2, high, pitch) for low, high in ((x1, x2), (y1, y2)))
    xs, ys = (side.ravel() for side in np.meshgrid(xs, ys))
    held = inside(xs, ys, ring)
    xs, ys = xs[held], ys[held]
    lost = 0.0
    for ply in model["plies"]:
        if ply["tand"] <= 0:
            continue
        height = (ply["top"] - ply["bottom"]) / LOSS_LEVELS
        for level in range(LOSS_LEVELS):
            z = np.full(xs.shape, (ply["bottom"] + (level + 0.5) * height) * MM)
            squared = np.nansum(np.abs(field.interpolate(xs * MM, ys * MM, z).normE) ** 2)
            lost += math.pi * f * EPS0 * ply["er"] * ply["tand"] * float(squared) * pitch**2 * height * MM**3
    return lost


def inside(xs, ys, ring):
    held = np.zeros(xs.shape, dtype=bool)
    for (ax, ay), (bx, by) in zip(ring, ring[1:] + ring[:1]):
        if ay != by:
            held ^= ((ay > ys) != (by > ys)) & (xs < ax + (ys - ay) * (bx - ax) / (by - ay))
    return held


def major_axis(vector, toward):
    """Of the polarisation's ellipse, square to the direction of travel."""
    a, b = np.real(vector), np.imag(vector)
    psi = -0.5 * math.atan2(2 * a @ b, a @ a - b @ b)
    axis = a * math.cos(psi) - b * math.sin(psi)
    return unit(axis - (axis @ toward) * toward)


def pattern_cut(field, faces, name, normal, toward, accepted):
    close = [plane for plane in AXES if abs(np.dot(normal, plane[1])) >= math.cos(math.radians(20))]
    axes, normal, reference = close[-1] if close else (None, normal, toward)
    # The range is in degrees, the answer in radians.
    cut = field.farfield_2d(tuple(floats(reference)), tuple(floats(normal)), faces, ang_range=(-180, 180), Npoints=181)
    return {
        "plane": name,
        "axes": axes,
        "normal": rounded(normal, 4),
        "ref": rounded(reference, 4),
        "angle": rounded(np.degrees(cut.ang), 1),
        "gain": decibels(np.abs(cut.gain.norm) ** 2 / accepted, 2),
    }


def field_plane(model, options, data, f, folder):
    if not options["field"]:
        return None
    try:
        return sample_field(model, data.field.find(freq=f), f, folder)
    except Exception as error:  # The picture is a convenience: the solve stands without it.
        tell("note", message=f"No field grid: {error}")
        return None


def sample_field(model, field, f, folder):
    """Writes |E| just over the signal copper, row by row as the board is seen: its y runs down, the model's up."""
    began = time.monotonic()
    layer = next((shape["layer"] for shape in model["copper"] if shape["role"] == "signal"), model["layers"][0]["name"])
    z = next(each["z"] for each in model["layers"] if each["name"] == layer)
    lift = min([FIELD_LIFT, *((ply["top"] - z) / 2 for ply in model["plies"] if abs(ply["bottom"] - z) < 1e-6)])
    x1, y1, x2, y2 = board_part(model)
    pitch = max(FIELD_PITCH, math.sqrt((x2 - x1) * (y2 - y1) / FIELD_CELLS))
    nx, ny = (max(1, math.ceil(side / pitch - 1e-9)) for side in (x2 - x1, y2 - y1))
    xs, ys = np.meshgrid(x1 + (np.arange(nx) + 0.5) * pitch, y1 + (np.arange(ny) + 0.5) * pitch)
    origin_x, origin_y = model["origin"]
    strength = field.interpolate((xs - origin_x) * MM, (origin_y - ys) * MM, np.full(xs.shape, (z + lift) * MM)).normE
    grid = np.abs(strength).astype("<f4")
    with open(os.path.join(folder, "field.f32"), "wb") as file:
        file.write(grid.tobytes(order="C"))
    box = {"x1": x1, "y1": y1, "x2": x1 + nx * pitch, "y2": y1 + ny * pitch}
    return {
        "file": "field.f32",
        "nx": nx,
        "ny": ny,
        "pitch": rounded(pitch, 6),
        "box": {side: rounded(value, 6) for side, value in box.items()},
        "layer": layer,
        "lift": rounded(lift, 4),
        "f": f,
        "max": float(grid[np.isfinite(grid)].max(initial=0)),
        "seconds": rounded(time.monotonic() - began, 3),
    }


def board_part(model):
    """The box of the modelled board, in the board's coordinates: an antenna's region reaches far beyond it."""
    (origin_x, origin_y), region = model["origin"], model["region"]
    xs, ys = zip(*((origin_x + x, origin_y - y) for x, y in model["footprint"]))
    return max(region["x1"], min(xs)), max(region["y1"], min(ys)), min(region["x2"], max(xs)), min(region["y2"], max(ys))


# Numbers. Those of numpy are no JSON.


def floats(values):
    return [float(value) for value in values]


def rounded(values, decimals):
    return (np.round(np.asarray(values, dtype=float), decimals) + 0.0).tolist()


def decibels(power, decimals):
    return rounded(10 * np.log10(np.maximum(power, TINY)), decimals)


def matrix(signs, entry):
    ports = list(enumerate(signs, 1))
    return [[[[float(s.real), float(s.imag)] for s in a * b * entry(i, j)] for j, b in ports] for i, a in ports]


def unit(vector):
    length = np.linalg.norm(vector)
    return vector / length if length > 0 else vector


def nearest(values, wanted):
    return min(range(len(values)), key=lambda i: abs(values[i] - wanted))


def band_centre(model):
    return (model["band"]["start"] + model["band"]["stop"]) / 2


# The process


def available_memory():
    try:
        return int(psutil.virtual_memory().available)
    except (OSError, psutil.Error):
        return None


def max_rss():
    try:
        import resource
    except ImportError:  # Windows
        return None
    return resource.getrusage(resource.RUSAGE_SELF).ru_maxrss * (1 if sys.platform == "darwin" else 1024)


def read_json(path):
    with open(path, encoding="utf-8") as file:
        return json.load(file)


def since(moment):
    return round(time.monotonic() - moment, 2)


def tell(event, **members):
    events.write(json.dumps({"event": event, "t": since(STARTED), **members}) + "\n")
    events.flush()


def fail(message, code=2):
    tell("error", message=message)
    sys.exit(code)


if __name__ == "__main__":
    # EMerge logs to standard output. The events keep that to themselves, and all else goes to standard error.
    events = os.fdopen(os.dup(1), "w", encoding="utf-8")
    os.dup2(2, 1)
    main(sys.argv[1:])

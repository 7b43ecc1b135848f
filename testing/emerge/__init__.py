"""A stand-in for the EMerge solver, with the names, arguments, array shapes and habits that our runner relies on. It draws
and meshes with the real gmsh, but solves nothing: its answers are formulas (see answers.py). install.py makes a Python
that has it, to be named in GAVROVESK_EM_PYTHON.

EMERGE_STAND_IN may hold a JSON record:
    coarser     every mesh size is multiplied by it (8), to be quick
    freeGb      what psutil then says is free
    log         a file that gets a line when a process loads this package, and one when it ends
    hold        a sweep waits for as long as this file exists
    fault       "field" (none at the first frequency), "fit", "impedance", "mode" or "nan": what goes wrong
    compiles    whether nothing is in the cache yet
"""

import atexit
import enum
import json
import os
import sys
import time
from types import SimpleNamespace

os.environ.setdefault("OMP_NUM_THREADS", "1")

assert "numba" not in sys.modules, "EMerge sets numba's threads, which can't change once it is loaded."

import gmsh
import numpy as np
import psutil
from loguru import logger
from numba.core.event import listeners

from . import answers, geo

__version__ = "2.8.9"

TOLD = json.loads(os.environ.get("EMERGE_STAND_IN") or "{}")

ZAX = (0, 0, 1)
GCS = SimpleNamespace(displace=lambda x, y, z: (x, y, z))
Algorithm3D = enum.Enum("Algorithm3D", dict(DELAUNAY=1, INITIAL_MESH_ONLY=3, FRONTAL=4, MMG3D=7, RTREE=9, HXT=10))
lib = SimpleNamespace(PEC=geo.PEC)


def Material(er=1.0, tand=0.0):
    return SimpleNamespace(er=er, tand=tand)


class Simulation:
    def __init__(self, name, loglevel="INFO"):
        logger.remove()
        logger.add(sys.stdout, level=loglevel)
        gmsh.initialize()
        gmsh.option.setNumber("General.Terminal", 0)
        gmsh.model.add(name)
        self.settings = SimpleNamespace(check_ram=True, size_check=True)
        self.mesher = Mesher()
        self.mw = Microwave(self)

    def commit_geometry(self):
        geo.commit()

    def generate_mesh(self):
        fields = gmsh.model.mesh.field
        least = fields.add("Min")
        fields.setNumbers(least, "FieldsList", self.mesher.mesh_fields)
        fields.setAsBackgroundMesh(least)
        gmsh.option.setNumber("Mesh.MeshSizeExtendFromBoundary", 0)
        gmsh.option.setNumber("Mesh.MeshSizeFactor", TOLD.get("coarser", 8))
        # Nothing is solved on these tetrahedra, and bettering their shapes would take most of a job's time.
        gmsh.option.setNumber("Mesh.Optimize", 0)
        assert gmsh.option.getNumber("General.NumThreads") != 16, "Choosing the algorithm has set 16 threads."
        # On meshes this small, more threads only spin.
        gmsh.option.setNumber("General.NumThreads", 1)
        gmsh.model.mesh.generate(3)
        tets = gmsh.model.mesh.getElementsByType(4)[1].reshape(-1, 4)

        def distinct(*corners):
            return np.int64(len(np.unique(np.sort(np.concatenate([tets[:, list(each)] for each in corners])), axis=0)))

        self.mesh = SimpleNamespace(
            ftag_to_tri={},
            n_tets=np.int64(len(tets)),
            n_nodes=np.int64(len(np.unique(tets))),
            n_edges=distinct((0, 1), (0, 2), (0, 3), (1, 2), (1, 3), (2, 3)),
            n_tris=distinct((0, 1, 2), (0, 1, 3), (0, 2, 3), (1, 2, 3)),
        )


class Mesher:
    def __init__(self):
        self.mesh_fields = []
        self.has_frequencies = False

    def set_algorithm(self, algorithm):
        gmsh.option.setNumber("Mesh.Algorithm3D", algorithm.value)
        gmsh.option.setNumber("General.NumThreads", 16)

    def set_domain_size(self, obj, size):
        self._constant("VolumesList", obj.tags(3), size)

    def set_face_size(self, obj, size):
        obj.size = size
        self._constant("SurfacesList", obj.tags(2), size)

    def set_boundary_size(self, obj, size, growth_rate=3.0):
        assert growth_rate > 1, "The growth rate must be above 1."
        obj.size = obj.size or size
        self._set_size_on_edge([tag for _, tag in gmsh.model.getBoundary(obj.dimtags, False, False)], size)

    def _set_size_on_edge(self, tags, size):
        self._constant("CurvesList", tags, size)

    def _constant(self, listed, tags, size):
        assert self.has_frequencies, "Sizes come after the frequencies."
        fields = gmsh.model.mesh.field
        constant, restrict = fields.add("MathEval"), fields.add("Restrict")
        fields.setString(constant, "F", f"{size:.12f}")
        fields.setNumber(restrict, "InField", constant)
        fields.setNumbers(restrict, listed, tags)
        self.mesh_fields.append(restrict)


class Microwave:
    def __init__(self, sim):
        self.sim = sim
        self.bc = Boundaries()
        self.resolution = None

    def set_resolution(self, resolution):
        self.resolution = resolution

    def set_frequency(self, frequency):
        assert list(frequency) == sorted(frequency), "The frequencies must ascend."
        self.frequencies = np.array(frequency, dtype=float)
        gmsh.option.setNumber("Mesh.MeshSizeMax", self.resolution * answers.C0 / max(frequency))
        self.sim.mesher.has_frequencies = True

    def set_frequency_range(self, fmin, fmax, Npoints):
        self.set_frequency(np.linspace(fmin, fmax, Npoints))

    def run_sweep(self, frequency_groups=-1):
        assert self.sim.mesh.n_tets > 0 and not self.sim.settings.check_ram
        assert frequency_groups == 1, "A larger group holds the matrices of all its frequencies at once."
        _compile()
        for job in range(len(self.frequencies)):
            logger.info(f"[p00/t00-j{job + 1:03}] Calling SuperLU Solver.")
            while os.path.exists(TOLD.get("hold", "")):
                time.sleep(0.02)
        return answers.sweep(self.frequencies, self.bc.ports, self.bc.absorbing, TOLD.get("fault"))

    def modal_analysis(self, port, nmodes=6, direct=True, TEM=False, freq=None):
        _compile()
        if TOLD.get("fault") == "mode":
            return
        mode = answers.line_mode(freq, port.face)
        if TOLD.get("fault") == "impedance":
            logger.warning("Skipping characteristic impedance calculation.")
            mode.Z0 = 50.0
        port.available_modes[2 * np.pi * freq / answers.C0] = [mode]


class Boundaries:
    def __init__(self):
        self.ports = []
        self.absorbing = None

    def LumpedPort(self, face, port_number, width=None, height=None, direction=None, Z0=50):
        assert port_number == len(self.ports) + 1 and width > 0 and height > 0 and direction == ZAX
        self.ports.append(SimpleNamespace(at=face.centre, height=height, ohms=Z0, rises=face.rises))

    def ModalPort(self, face, port_number, modetype=None):
        return SimpleNamespace(available_modes={}, face=face)

    def AbsorbingBoundary(self, faces):
        self.absorbing = faces


def _compile():
    for listener in listeners if TOLD.get("compiles") else []:
        listener.on_start(None)
        listener.on_end(None)


def _log(word):
    with open(TOLD["log"], "a") as log:
        log.write(f"{word} {os.getpid()}\n")


print("EMerge’s stand-in — like EMerge, it writes to standard output", flush=True)
if "freeGb" in TOLD:
    psutil.virtual_memory = lambda: SimpleNamespace(available=TOLD["freeGb"] * 2**30)
if "log" in TOLD:
    _log("start")
    atexit.register(_log, "end")

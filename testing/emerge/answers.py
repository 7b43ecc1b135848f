"""What the stand-in answers in place of a solve, by formulas that were fitted to runs of the real one. A feed is a line
between its pads, which what lies round it loads. An antenna is a series resonance at which its signal copper is a quarter
wave long, with the pattern of a short dipole along x. The signal copper is the conductor with the finest mesh."""

from types import SimpleNamespace as Record

import gmsh
import numpy as np

from . import geo

C0 = 299792458.0
PAD_FARADS = 50e-15
ANTENNA = Record(ohms=36.0, q=6.0, eeff=1.8)
# Copper that is shorter is a chip antenna's pads: a small capacitor.
BARE_PADS = 3e-3
# How much wider a sheet reads on each side, in sizes of the mesh on it
WIDER = 0.19
# The far field's power, of what is radiated
FAR_POWER = 0.95
# Of a modal port, from which on its search goes wrong
TRIANGLES = 2500


def sweep(frequencies, ports, absorbing, fault):
    signal = _signal()
    scatter = _antenna(signal, ports[0]) if absorbing else _feed(ports)
    if not all(_touches(port) for port in ports):
        scatter = _open(len(ports))

    def S(i, j, f=frequencies):
        answer = scatter(np.asarray(f))[i - 1][j - 1] * (np.nan if fault == "nan" else 1)
        return np.where(f == frequencies[0], -float(i == j), answer) if fault == "field" else answer

    def dense_f(count):
        return np.linspace(frequencies[0], frequencies[-1], count)

    def model_S(i, j, f, maxpoles=30):
        """With enough poles it runs through every solved point, whatever it does between them."""
        if fault != "fit":
            return S(i, j, f)
        return S(i, j, f) * (np.isin(f, frequencies) if maxpoles > len(frequencies) / 2 else 0.9)

    def find(freq):
        nearest = frequencies[np.argmin(abs(frequencies - freq))]
        return Field(signal, 1 - abs(S(1, 1, nearest)) ** 2)

    grid = Record(freq=frequencies, S=lambda i, j: S(i, j), dense_f=dense_f, model_S=model_S)
    return Record(scalar=Record(grid=grid), field=Record(find=find))


def line_mode(f, face):
    """A microstrip, whatever lies beside it."""
    signal, ply = _signal(), _ply()
    size = min(signal.size, face.size)
    ohms, eeff = _microstrip(np.ptp(signal.rings[0][:, 0]) + 2 * WIDER * 2 / 3 * size, ply.height, ply.material.er)
    if face.area / (0.43 * face.size**2) > TRIANGLES:
        ohms *= 3
    return Record(Z0=np.complex128(ohms), beta=np.complex128(2 * np.pi * f / C0 * np.sqrt(eeff)))


def _microstrip(width, height, er):
    """Hammerstad's formulas."""
    u = width / height
    eeff = (er + 1) / 2 + (er - 1) / 2 / np.sqrt(1 + 12 / u)
    in_air = 60 * np.log(8 / u + u / 4) if u < 1 else 120 * np.pi / (u + 1.393 + 0.667 * np.log(u + 1.444))
    return in_air / np.sqrt(eeff), eeff


class Field:
    def __init__(self, signal, accepted):
        self.signal = signal
        self.accepted = accepted

    def interpolate(self, xs, ys, zs):
        """Falls off with the distance from the signal copper's outlines."""
        assert xs.shape == ys.shape == zs.shape
        at, gap = xs + 1j * ys, np.full(xs.shape, np.inf)
        for ring in self.signal.rings:
            corners = ring[:, 0] + 1j * ring[:, 1]
            (x1, y1), (x2, y2) = ring.min(axis=0) - 3e-3, ring.max(axis=0) + 3e-3
            near = (x1 < xs) & (xs < x2) & (y1 < ys) & (ys < y2)
            a, b, p = corners[:, None], np.roll(corners, 1)[:, None], at[near]
            gap[near] = np.minimum(gap[near], abs(a + np.clip(((p - a) / (b - a)).real, 0, 1) * (b - a) - p).min(axis=0))
        x1, y1, _, x2, y2, _ = gmsh.model.getBoundingBox(-1, -1)
        on_mesh = (x1 <= xs) & (xs <= x2) & (y1 <= ys) & (ys <= y2)
        return Record(normE=np.where(on_mesh, 3e3 / (1 + (gap / 0.2e-3) ** 2), np.nan))

    def farfield_3d(self, faces, thetas=None, phis=None):
        theta, phi = np.meshgrid(thetas, phis)
        toward = np.array([np.sin(theta) * np.cos(phi), np.sin(theta) * np.sin(phi), np.cos(theta)])
        along_x = np.array([1.0, 0, 0])[:, None, None]
        vector = (along_x - toward[0] * toward) * np.exp(0.7j)
        return Record(gain=self._gain(toward), theta=theta, phi=phi, E=Record(F=vector))

    def farfield_2d(self, ref_direction, plane_normal, faces, ang_range=(-180, 180), Npoints=201):
        angles = np.radians(np.linspace(*ang_range, Npoints))
        toward = np.outer(ref_direction, np.cos(angles)) + np.outer(np.cross(plane_normal, ref_direction), np.sin(angles))
        return Record(ang=angles, gain=self._gain(toward))

    def _gain(self, toward):
        return Record(norm=np.sqrt(1.5 * FAR_POWER * self.accepted * np.maximum(0, 1 - toward[0] ** 2)))


def _feed(ports):
    signal, er = _signal(), _ply().material.er
    height = ports[0].height + _wall(ports[0])
    ohms, eeff = _microstrip(_width(signal.rings) + 2 * WIDER * signal.size, height, er)
    ohms *= _enclosure(signal, height)
    delay = np.linalg.norm(ports[1].at - ports[0].at) * np.sqrt(eeff) / C0
    farads = [PAD_FARADS + _foreign(port, signal) for port in ports]

    def scatter(f):
        # The chain matrix of a pad, the line and a pad, in units of the ports' impedance
        turn, line = 2 * np.pi * f * delay, ohms / ports[0].ohms
        first, last = (2j * np.pi * f * each * ports[0].ohms for each in farads)
        b = 1j * line * np.sin(turn)
        a, d = np.cos(turn) + b * last, np.cos(turn) + b * first
        c = (a * d - 1) / b
        whole = a + b + c + d
        back, forth, through = (a + b - c - d) / whole, (b + d - a - c) / whole, 2 / whole
        # A plate is drawn from the ground to the pad, and driven upwards.
        through = through if ports[0].rises == ports[1].rises else -through
        return [[back, through], [through, forth]]

    return scatter


def _width(rings):
    """Of the longest track: a strip has its area and half its outline from its width and its length."""
    return min(_strip(max(rings, key=lambda ring: _strip(ring)[1])))


def _strip(ring):
    turned = np.roll(ring, -1, axis=0)
    area = abs(np.sum(ring[:, 0] * turned[:, 1] - turned[:, 0] * ring[:, 1])) / 2
    half = np.sum(np.hypot(*(turned - ring).T)) / 2
    root = np.sqrt(max(half**2 - 4 * area, 0))
    return (half - root) / 2, (half + root) / 2


def _enclosure(signal, height):
    """A lid at the line's own height over it takes a seventh off its impedance, walls and a lid far out 1%."""
    low, high = (np.array(corner) for corner in _span(signal))
    x1, y1, _, x2, y2, top = gmsh.model.getBoundingBox(-1, -1)
    walls = min(*(low - (x1, y1)), *((x2, y2) - high))
    return 1 - 0.22 * np.exp(-0.46 * min(top - signal.z, 2 * walls) / height)


def _span(shape):
    points = np.concatenate(shape.rings)
    return points.min(axis=0), points.max(axis=0)


def _touches(port):
    """Whether there is copper at the port's pad. It is drawn from the ground on."""
    x, y, z = port.at
    z += port.height / (2 if port.rises else -2)
    sheets = [shape for shape in geo.made if shape.material is geo.PEC and shape.z is not None and abs(shape.z - z) < 1e-7]
    return any(gmsh.model.isInside(2, tag, [x, y, z]) for sheet in sheets for tag in sheet.tags(2))


def _wall(port):
    """The height of the ground that a port stands on."""
    plates = [shape for shape in geo.made if shape.material is geo.PEC and hasattr(shape, "tall")]
    return sum(plate.tall for plate in plates if np.allclose(plate.centre[:2], port.at[:2]))


def _open(count):
    return lambda f: [[np.full(np.shape(f), complex(i == j)) for j in range(count)] for i in range(count)]


def _foreign(port, signal):
    """What other copper on the signal's layer adds to a port that it touches, a wall most of all."""
    x1, y1, _, x2, y2, _ = gmsh.model.getBoundingBox(-1, -1)
    x, y, _ = port.at
    if min(x - x1, x2 - x, y - y1, y2 - y) < 1e-5:
        return 1e-9
    others = [shape for shape in geo.made if shape.material is geo.PEC and shape.z == signal.z and shape is not signal]
    tags = [tag for shape in others for tag in shape.tags(2)]
    return 2e-13 * any(gmsh.model.isInside(2, tag, [x, y, signal.z]) for tag in tags)


def _antenna(signal, port):
    outline = gmsh.model.getBoundary(signal.dimtags, combined=True, oriented=False)
    length = sum(gmsh.model.occ.getMass(dim, abs(tag)) for dim, tag in outline) / 2
    wave = 4 * length * np.sqrt(ANTENNA.eeff)
    # A coarse mesh reads a little low, as real ones do, and so does one whose ground is cut off.
    resonance = C0 / wave * (1 - 10 * signal.size) * (1 - 0.04 * np.exp(-2 * _ground() / wave))

    def scatter(f):
        z = ANTENNA.ohms * (1 + 1j * ANTENNA.q * (f / resonance - resonance / f))
        if length < BARE_PADS:
            z = 2 - 66j * 2.44e9 / f
        return [[(z - port.ohms) / (z + port.ohms)]]

    return scatter


def _ground():
    """The length of the longest sheet but the signal's."""
    spans = [_span(shape) for shape in geo.made if shape.material is geo.PEC and shape.rings and shape is not _signal()]
    return max((np.max(high - low) for low, high in spans), default=0)


def _signal():
    return min((shape for shape in geo.made if shape.material is geo.PEC and shape.rings and shape.size), key=lambda s: s.size)


def _ply():
    return next(shape for shape in geo.made if hasattr(shape.material, "er"))

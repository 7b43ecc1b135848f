"""What the stand-in answers in place of a solve. A feed is a 50 Ω line between its pads. An antenna is a series
resonance at which its signal copper is a quarter wave long, with the pattern of a short dipole along x. The signal copper
is the conductor with the finest mesh."""

from types import SimpleNamespace as Record

import gmsh
import numpy as np

from . import geo

C0 = 299792458.0
PAD_FARADS = 50e-15
ANTENNA = Record(ohms=36.0, q=6.0, eeff=1.8)


def sweep(frequencies, ports, absorbing, fault):
    signal = _signal()
    scatter = _antenna(signal, ports[0]) if absorbing else _feed(ports)

    def S(i, j, f=frequencies):
        return scatter(np.asarray(f))[i - 1][j - 1] * (np.nan if fault == "nan" else 1)

    def dense_f(count):
        if fault == "fit":
            raise ValueError("The fit did not converge.")
        return np.linspace(frequencies[0], frequencies[-1], count)

    def find(freq):
        nearest = frequencies[np.argmin(abs(frequencies - freq))]
        return Field(signal, 1 - abs(S(1, 1, nearest)) ** 2)

    grid = Record(freq=frequencies, S=lambda i, j: S(i, j), dense_f=dense_f, model_S=S)
    return Record(scalar=Record(grid=grid), field=Record(find=find))


def line_mode(f):
    """A microstrip by Hammerstad's formulas, whatever lies beside it."""
    width, ply = np.ptp(_signal().rings[0][:, 0]), _ply()
    u, er = width / ply.height, ply.material.er
    eeff = (er + 1) / 2 + (er - 1) / 2 / np.sqrt(1 + 12 / u)
    in_air = 60 * np.log(8 / u + u / 4) if u < 1 else 120 * np.pi / (u + 1.393 + 0.667 * np.log(u + 1.444))
    return Record(Z0=np.complex128(in_air / np.sqrt(eeff)), beta=np.complex128(2 * np.pi * f / C0 * np.sqrt(eeff)))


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
        return Record(gain=self._gain(toward), theta=theta, phi=phi, E=Record(F=vector), Ptot=np.float64(self.accepted))

    def farfield_2d(self, ref_direction, plane_normal, faces, ang_range=(-180, 180), Npoints=201):
        angles = np.radians(np.linspace(*ang_range, Npoints))
        toward = np.outer(ref_direction, np.cos(angles)) + np.outer(np.cross(plane_normal, ref_direction), np.sin(angles))
        return Record(ang=angles, gain=self._gain(toward))

    def _gain(self, toward):
        return Record(norm=np.sqrt(1.5 * self.accepted * np.maximum(0, 1 - toward[0] ** 2)))


def _feed(ports):
    delay = np.linalg.norm(ports[1].at - ports[0].at) * np.sqrt((_ply().material.er + 1) / 2) / C0

    def scatter(f):
        # The chain matrix of a pad, the line and a pad, in units of the ports' impedance
        turn, pad, line = 2 * np.pi * f * delay, 2j * np.pi * f * PAD_FARADS * ports[0].ohms, 50 / ports[0].ohms
        b = 1j * line * np.sin(turn)
        a = np.cos(turn) + b * pad
        c = (a * a - 1) / b
        back, through = (b - c) / (2 * a + b + c), 2 / (2 * a + b + c)
        # A plate is drawn from the ground to the pad, and driven upwards.
        through = through if ports[0].rises == ports[1].rises else -through
        return [[back, through], [through, back]]

    return scatter


def _antenna(signal, port):
    outline = gmsh.model.getBoundary(signal.dimtags, combined=True, oriented=False)
    length = sum(gmsh.model.occ.getMass(dim, abs(tag)) for dim, tag in outline) / 2
    # A coarse mesh reads a little low, as real ones do.
    resonance = C0 / (4 * length * np.sqrt(ANTENNA.eeff)) * (1 - 10 * signal.size)

    def scatter(f):
        z = ANTENNA.ohms * (1 + 1j * ANTENNA.q * (f / resonance - resonance / f))
        return [[(z - port.ohms) / (z + port.ohms)]]

    return scatter


def _signal():
    return min((shape for shape in geo.made if shape.material is geo.PEC and shape.rings and shape.size), key=lambda s: s.size)


def _ply():
    return next(shape for shape in geo.made if hasattr(shape.material, "er"))

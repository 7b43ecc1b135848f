"""Starts KiKit, mended where it fails on boards that KiCad takes for good."""

import itertools
import json
import runpy
import sys

import pcbnew

# Debian's KiCad 10 calls `next` of its iterators, which they lack: without it, it can't list a board's drawings.
if not hasattr(pcbnew.SwigPyIterator, "next"):
    pcbnew.SwigPyIterator.next = pcbnew.SwigPyIterator.__next__

from kikit import panelize, substrate
from shapely.geometry import Polygon

# How far the board's zones keep from its edge where its project has no rule for that, in mm; else 0.
KEPT = float(sys.argv.pop(1))

# The widest gap in an outline that KiCad closes, in nm.
GAP = 10_000

extract_rings = substrate.extractRings


def closed_rings(shapes):
    """KiKit takes two ends for one only where both round to the same 100 nm, so loose ones are moved onto each other."""
    ends = {}
    for shape in shapes:
        if shape.GetShape() in (pcbnew.SHAPE_T_SEGMENT, pcbnew.SHAPE_T_ARC, pcbnew.SHAPE_T_BEZIER):
            for end, move in ((shape.GetStart(), shape.SetStart), (shape.GetEnd(), shape.SetEnd)):
                ends.setdefault(substrate.roundPoint(end), []).append((end.x, end.y, shape, move))
    loose = [at[0] for at in ends.values() if len(at) == 1]
    gaps = [
        (square, i, j)
        for i, a in enumerate(loose)
        for j, b in enumerate(loose[:i])
        if a[2] is not b[2] and (square := (a[0] - b[0]) ** 2 + (a[1] - b[1]) ** 2) <= GAP**2
    ]
    joined = set()
    for _, i, j in sorted(gaps):
        if not joined & {i, j}:
            joined |= {i, j}
            x, y, _, _ = loose[j]
            loose[i][3](pcbnew.VECTOR2I(x, y))
    return extract_rings(shapes)


collect_zones = panelize.collectZones
append_item = panelize.appendItem
zone_numbers = itertools.count(1)


def sorted_zones(zones, area):
    return sorted(collect_zones(zones, area), key=lambda zone: zone.m_Uuid.AsString())


def append_numbered(board, item, note=None):
    """Of two zones with one priority KiCad lets the one with the higher id have its way. KiKit gives its copies any ids, so
    that each copy would be filled in another way: here they begin with numbers in the order of the board's."""
    if not isinstance(item, pcbnew.ZONE):
        append_item(board, item, note)
        return
    zone = pcbnew.Cast_to_BOARD_ITEM(item).Duplicate().Cast()
    zone.m_Uuid.Clone(pcbnew.KIID(f"{next(zone_numbers):08x}{zone.m_Uuid.AsString()[8:]}"))
    board.Add(zone)
    if note:
        note(item.m_Uuid.AsString(), zone.m_Uuid.AsString())


polygon_to_zone = panelize.polygonToZone


def zone_with_holes(polygon, board):
    """KiKit's own fails on a polygon with a hole, such as the edge of a board that is joined all around."""
    zone = polygon_to_zone(Polygon(polygon.exterior), board)
    for hole in polygon.interiors:
        zone.Outline().AddHole(panelize.linestringToKicad(hole))
    return zone


# Where a board's edge lies farther than this inside the panel, in nm, something joins it.
JOINED = 10_000

save_panel = panelize.Panel.save


def without_slits(panel):
    """An edge that leans by some µm leaves a slit beside the rail that it touches, which no mill can cut, and of which KiCad
    says that the outline crosses itself."""
    shape = panel.substrates
    wider = shape.buffer(GAP, join_style="mitre").buffer(-GAP, join_style="mitre")
    slits = [slit for slit in substrate.listGeometries(wider.difference(shape)) if slit.area > (10 * GAP) ** 2]
    if slits:
        # Wider than they are, or their own edges would stay.
        panel.union([slit.buffer(GAP / 10, join_style="mitre") for slit in slits])


def save_clear(panel, *args, **options):
    """Where a tab joins a board the panel has no edge, and zones would be filled up to where the tab breaks off."""
    without_slits(panel.boardSubstrate)
    clearance = max(panel.board.GetDesignSettings().m_CopperEdgeClearance, pcbnew.FromMM(KEPT))
    # Scored boards have their edges in the V-cuts.
    if clearance > 0 and not (panel.hVCuts or panel.vVCuts):
        inside = panel.boardSubstrate.substrates.buffer(-JOINED)
        for copy in panel.substrates:
            joints = copy.substrates.boundary.intersection(inside).buffer(clearance)
            for joint in substrate.listGeometries(joints):
                if not joint.is_empty:
                    panel.addKeepout(joint, noTracks=False, noVias=False).SetDoNotAllowPads(False)
    save_panel(panel, *args, **options)


append_board = panelize.Panel.appendBoard


def append_apart(panel, *args, netRenamer, **options):
    """The pads of a pin that is marked as not connected have a net each, and may touch. KiCad knows these nets by how their
    names begin, after the last slash: KiKit's names alone would make shorts of them."""

    def renamed(copy, name):
        return netRenamer(copy, f"/{name}" if name.startswith("unconnected-") else name)

    others = {footprint.m_Uuid.AsString() for footprint in panel.board.Footprints()}
    box = append_board(panel, *args, netRenamer=renamed, **options)
    board = panel.substrates[-1].exterior()
    for footprint in panel.board.Footprints():
        if footprint.m_Uuid.AsString() not in others:
            end_at_edge(footprint, board)
    return box


def end_at_edge(footprint, board):
    """An antenna's keep-out reaches far past its board's edge, and would take the copper of the next copy away. KiKit crops
    the board's own zones, but not those in footprints."""
    for zone in list(footprint.Zones()):
        if board.covers(substrate.shapePolyToShapely(zone.Outline())):
            continue
        panelize.cropZoneByPolygon(zone, board)
        if zone.Outline().TotalVertices() == 0:
            footprint.Remove(zone)


inherit_classes = panelize.Panel._inheritNetClasses


def resolved_classes(panel, board, rename):
    """KiKit puts a copy's name before each pattern of a net class, and one that begins with ^ fits no net after that."""
    inherit_classes(panel, board, rename)
    for net in board.GetNetInfo().NetsByName().values():
        names = [name.strip() for name in net.GetNetClassName().split(",")]
        own = [rename(name) for name in names if name not in ("", "Default")]
        if own:
            # In KiCad's order, or the panel would seem changed once KiCad has saved it.
            panel.netClassAssignments[rename(net.GetNetname())] = sorted(own)


transfer_settings = panelize.Panel.transferProjectSettings


def with_severities(path):
    """A project that KiCad hasn't saved yet may name no severities. KiKit then leaves all of its settings out, and every
    net of the panel is in one class."""
    try:
        with open(path, encoding="utf-8") as file:
            project = json.load(file)
    except FileNotFoundError:
        return
    settings = project.setdefault("board", {}).setdefault("design_settings", {})
    if "rule_severities" not in settings:
        settings["rule_severities"] = {}
        with open(path, "w", encoding="utf-8") as file:
            json.dump(project, file, indent=2)


def all_settings(panel):
    """KiKit leaves out how parts come by their component classes, which the design rules may ask for."""
    for source in panel.sourcePaths:
        with_severities(panel.getProFilepath(source))
    transfer_settings(panel)
    classes = "component_class_settings"
    for source in panel.sourcePaths:
        try:
            with open(panel.getProFilepath(source), encoding="utf-8") as file:
                own = json.load(file).get(classes)
        except FileNotFoundError:
            continue
        if own:
            with open(panel.getProFilepath(), encoding="utf-8") as file:
                project = json.load(file)
            with open(panel.getProFilepath(), "w", encoding="utf-8") as file:
                json.dump({**project, classes: own}, file, indent=2)


substrate.extractRings = closed_rings
panelize.collectZones = sorted_zones
panelize.appendItem = append_numbered
panelize.polygonToZone = zone_with_holes
panelize.Panel.save = save_clear
panelize.Panel.appendBoard = append_apart
panelize.Panel.transferProjectSettings = all_settings
panelize.Panel._inheritNetClasses = resolved_classes
runpy.run_module("kikit.ui", run_name="__main__", alter_sys=True)

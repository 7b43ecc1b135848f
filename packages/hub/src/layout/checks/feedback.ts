// Whether what a converter measures its output by keeps away from its switch node (LW-508).

import { type BoardFile, segmentDistance } from "@gavrovesk/kicad/board";
import { chain } from "@gavrovesk/kicad/geometry";
import { netRoute, trackWays } from "@gavrovesk/kicad/netpath";
import { padsOf, shapeGap } from "@gavrovesk/kicad/route";
import type { Advice } from "@gavrovesk/protocol/advice";
import { isIc, prefixOf } from "@gavrovesk/protocol/kicad/refs";
import { greatest, unique } from "@gavrovesk/protocol/lists";
import { distance, type Point } from "@gavrovesk/protocol/point";
import { isOutputPin } from "../classify/names.js";
import { FEEDBACK } from "../roles/passives.js";
import { isSwitchPin, type NetPin, netsOf, pinsOfPart } from "../roles/topology.js";
import { rule } from "../rules.js";
import { gapFromNodes } from "./anchors.js";
import { copperGap, inPieces, linePiece, nodeCopper, openGap, type Piece, padPiece, trackPieces } from "./copper.js";
import { feedbackNets, netsOfKind, type PlacementFacts, pinName, placedOf } from "./placed.js";
import { padCopper } from "./routing/lands.js";
import { copperByNet, padName, padsByNet } from "./survey.js";
import type { Verdicts } from "./verdicts.js";
import { tenths } from "./words.js";

interface Scene extends PlacementFacts {
  board: BoardFile;
}

/** Copper that is to hear nothing: a divider's net, or what leads to the pin of a converter with a fixed voltage. */
interface Quiet {
  name: string;
  net: string;
  pads: Piece[];
  tracks: Piece[];
}

/** What a piece of track may be nearer to a switch pad than its own pin is, in mm: roundings. */
const ROUNDED = 0.01;
/** A line that measures meets the supply's own track where that is so many times as wide. */
const WIDER = 2;
/** A small part no farther from its pin stands there, in mm. */
const AT_PIN = 3;

export function feedbackFromSwitch(out: Verdicts, scene: Scene) {
  const { board } = scene;
  const switching = netsOfKind(scene.rows, "switching");
  if (switching.length === 0) return out.skip("LW-508", "No switch nodes.");
  const quiet = quietCopper(scene);
  if (quiet.length === 0) return out.skip("LW-508", "No feedback pins.");
  const { min } = rule("LW-508").params;
  const loud = placedOf(board, nodeCopper(board, switching));
  const heard = placedOf(
    board,
    quiet.flatMap(({ pads, tracks }) => [...pads, ...tracks]),
  );
  if (loud.length === 0 || heard.length === 0) return out.skip("LW-508", "The converters are not on the board yet.");
  const gaps = quiet.map(({ name, net, pads, tracks }) => {
    const away = gapFromNodes(scene, switching, net, min, [...pads, ...tracks]);
    // A net is shown by its name, a pin by its place.
    const at = name === net ? null : pads[0]?.a;
    return { name, gap: Math.min(away, pastSwitchPads(board, switching, net, tracks, min)), at };
  });
  const { name, gap, at } = greatest(gaps, (each) => -each.gap)!;
  if (gap < min) {
    const { text, call } = wayOut(scene, switching, quiet.find((each) => each.name === name)!, gap);
    return out.hit(
      "LW-508",
      name,
      `Feedback copper is ${gap.toFixed(2)} mm from switch-node copper (${min} mm at least). ${text}`,
      { missed: [gap, min], at, call },
    );
  }
  const above = copperGap(loud, heard);
  const isCovered = above < min && openGap(board, loud, heard, min) >= min;
  const where = above < min ? ", at the converter’s own pins" : "";
  out.fact("Feedback to switch node", isCovered ? "a ground plane between them" : `${tenths(above)}${where}`);
}

/**
 * What mends it: of the two small parts whose copper meets there, the one that stands farther from its pin goes to
 * that. Else a part moves whose own pad is there. Else the feedback is drawn again, as the router keeps it away where
 * it can.
 */
function wayOut(scene: Scene, nodes: readonly string[], { name, net, pads, tracks }: Quiet, gap: number): Advice {
  const { board, t } = scene;
  const heard = [...pads, ...tracks].flatMap(inPieces);
  const isThere = (one: Piece, other: Piece) => shapeGap(one, other) < gap + ROUNDED;
  const strayed = nodes.flatMap((node) => {
    const loud = nodeCopper(board, [node]).filter((piece) => heard.some((other) => isThere(piece, other)));
    const meeting = heard.filter((piece) => loud.some((other) => isThere(piece, other)));
    const pin = t.on(node).find((each) => isSwitchPin(t, each));
    const own = pin && pinsOfPart(t, pin.ref).find((each) => each.net === net && FEEDBACK.test(each.fn));
    return own ? [...strayedFrom(scene, pin, loud), ...(name === net ? strayedFrom(scene, own, meeting) : [])] : [];
  });
  const worst = greatest(strayed, ({ d }) => d);
  if (worst) {
    const { ref, pin, d } = worst;
    const drawn = unique([pin.net, ...netsOf(t, ref)].filter((each) => !t.isGround(each)));
    const nets = drawn.map((each) => `"${each}"`).join(", ");
    return {
      text: `${ref} stands ${tenths(d)} from ${pinName(pin)}: move it there, and draw its tracks again.`,
      call: `pcb_edit with remove_copper {net: "${pin.net}"}, place_near {ref: "${ref}", anchor: "${pinName(pin)}", side, tracks: "remove"}, route_step {nets: [${nets}]}, in this order`,
    };
  }
  const loud = nodeCopper(board, nodes);
  const isLoud = (piece: Piece) => copperGap(loud, [piece]) < gap + ROUNDED;
  const lying =
    name === net &&
    padCopper(board)
      .get(net)
      ?.find((pad) => !isIc(pad.ref) && isLoud(padPiece(pad)));
  if (lying) {
    const { ref, number } = lying;
    const away = tenths(Math.ceil(10 * (rule("LW-508").params.min - gap)) / 10);
    const turn = isAsGoodTurned(scene, lying) ? `turn ${ref} round, or move` : "move";
    return { text: `That is at ${ref}.${number}: ${turn} ${turn === "move" ? ref : "it"} ${away} farther off.` };
  }
  const text = `Draw the track ${name === net ? `of ${net}` : `from ${name}`} again, farther off.`;
  return name === net
    ? { text, call: `pcb_edit with remove_copper {net: "${net}"}, route_step {nets: ["${net}"]}, in this order` }
    : { text };
}

/** Whether a part's two lines have no longer ways once it is turned round: else they would cross, and come as near. */
function isAsGoodTurned({ board }: Scene, { ref }: { ref: string }): boolean {
  const pads = [...padsByNet(board)].flatMap(([net, own]) =>
    own.flatMap(({ part, at }) => (part.reference === ref ? { net, at } : [])),
  );
  const [one, other] = pads;
  if (!one || !other || pads.length > 2) return false;
  const wayFrom = (at: Point, net: string) => {
    const others = padsByNet(board)
      .get(net)!
      .filter(({ part }) => part.reference !== ref);
    return Math.min(...others.map((pad) => distance(pad.at, at)));
  };
  const ways = (a: Point, b: Point) => wayFrom(a, one.net) + wayFrom(b, other.net);
  return ways(other.at, one.at) <= ways(one.at, other.at);
}

/** The small parts far from a pin to which some of its net's copper belongs, or leads. */
function strayedFrom({ board, t, gap }: Scene, pin: NetPin, pieces: readonly Piece[]) {
  return t.on(pin.net).flatMap((own) => {
    const d = ["R", "C"].includes(prefixOf(own.ref)) ? gap(pin, own) : 0;
    if (d <= AT_PIN || !Number.isFinite(d)) return [];
    const way = netRoute(board, pin.net, { ends: [pinName(pin), pinName(own)] }).path;
    const isOn = ({ a, b, layers }: Piece) =>
      (padCopper(board).get(pin.net) ?? []).some((pad) => pad.ref === own.ref && pad.at === a) ||
      way.some(({ pts, layer }) => {
        const middle: Point = [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2];
        return (
          layers.includes(layer) && chain(pts, false).some((leg) => segmentDistance(middle, leg.a, leg.b) < ROUNDED)
        );
      });
    return pieces.some(isOn) ? { ref: own.ref, pin, d } : [];
  });
}

function quietCopper(scene: Scene): Quiet[] {
  const { board, t } = scene;
  const padsOn = (net: string) => padCopper(board).get(net) ?? [];
  const divided = unique(feedbackNets(scene));
  const straight = [...t.pinsOf.keys()].flatMap((ref) => {
    const pins = isIc(ref) ? pinsOfPart(t, ref) : [];
    if (!pins.some((pin) => isSwitchPin(t, pin))) return [];
    return pins.filter(({ fn, net }) => FEEDBACK.test(fn) && !t.isGround(net) && !divided.includes(net));
  });
  return [
    ...divided.map((net) => ({ name: net, net, pads: padsOn(net).map(padPiece), tracks: trackPieces(board, net) })),
    ...straight.map((pin) => {
      const own = padsOn(pin.net).filter(({ ref, number }) => ref === pin.ref && number === pin.pin);
      return { name: pinName(pin), net: pin.net, pads: own.map(padPiece), tracks: leadOf(scene, pin) };
    }),
  ];
}

/**
 * The tracks from a pin to the nearest pad that they lead to, which may be the converter's own output, but no other pin
 * that only measures: the rest of its net carries the converter's current, and so does what is much wider on the way.
 */
function leadOf({ board, t }: Scene, pin: NetPin): Piece[] {
  const items = copperByNet(board).get(pin.net) ?? [];
  const from = pinName(pin);
  const wayTo = trackWays(board, pin.net, items);
  const ways = (padsByNet(board).get(pin.net) ?? []).flatMap(({ part, number }) => {
    const to = padName({ part, number });
    const own = part.reference === pin.ref ? (t.pinsOf.get(pin.ref)!.get(number) ?? pin) : null;
    const length = to === from || (own && !isOutputPin(own.node)) ? null : wayTo(from, to);
    return length === null ? [] : { to, length };
  });
  const nearest = greatest(ways, ({ length }) => -length);
  if (!nearest) return [];
  const { path } = netRoute(board, pin.net, { items, ends: [from, nearest.to] });
  const trunk = path.findIndex(
    ({ width }, i) => i > 0 && width >= WIDER * Math.max(...path.slice(0, i).map((leg) => leg.width)),
  );
  return path
    .slice(0, trunk < 0 ? path.length : trunk)
    .flatMap(({ pts, layer, width }) => chain(pts, false).map(({ a, b }) => linePiece(a, b, width / 2, [layer])));
}

/**
 * The least gap between tracks and the switch pads of a chip on their net, where it is less than the chip's own pin
 * keeps: beside these pins a track can't be further away, but need not come nearer. Otherwise `most`.
 */
function pastSwitchPads(
  board: BoardFile,
  nodes: readonly string[],
  net: string,
  tracks: readonly Piece[],
  most: number,
): number {
  const own = padsOf(board).filter((pad) => pad.net === net && isIc(pad.ref));
  const gaps = padsOf(board).flatMap((node) => {
    const beside = own.filter(({ ref }) => ref === node.ref);
    if (beside.length === 0 || node.net === null || !nodes.includes(node.net)) return [];
    const kept = Math.min(most, ...beside.map(({ shape }) => shapeGap(shape, node.shape)));
    const near = tracks
      .filter(({ layers }) => layers.some((layer) => node.layers.includes(layer)))
      .map((piece) => shapeGap(piece, node.shape));
    return near.filter((gap) => gap < kept - ROUNDED);
  });
  return Math.min(most, ...gaps);
}

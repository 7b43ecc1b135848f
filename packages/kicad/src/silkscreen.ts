// Puts the references of parts where they can be read: off pads, holes, other texts and lines, clear of the
// parts beside them and inside the board. KiCad carries a part's texts along as the library has them, so on a
// dense board they end up under its neighbours. A reference that lies free stays where it is, wherever somebody
// has put it, unless it would be taken for that of a part beside its own. From between its part and a small one
// it moves only to a clear place.

import { type Box, boxCorners, boxesMeet, centreOf, grow } from "@gavrovesk/protocol/box";
import { distance, type NmPoint, type Point } from "@gavrovesk/protocol/point";
import { BoardFile, type CopperShape, expandLayers, type FootprintInfo, onBoard, padShape, rotateIU } from "./board.js";
import { boardSetup } from "./boardsetup.js";
import { atomsOf, type CstList, child, childrenOf, firstOf, glance } from "./cst.js";
import { TextEdit } from "./edit.js";
import { isFList, type KicadExpr, kw, L, toForm } from "./format.js";
import { atomText, mapItems, mapLists, pointForm, toPoint } from "./formvalues.js";
import { boardOutline, boxOf, type Chord, isBody, isWithin, rectGap, xy } from "./geometry.js";
import { joinLooseEnds } from "./outline.js";
import { boxOfShape, shapeGap, stroke } from "./route/distance.js";
import { type Drawing, drawingsOn } from "./route/drawings.js";
import { centredLine, drawnAngle, textShape } from "./route/textshape.js";
import { SpatialIndex } from "./spatial.js";
import { numberOf } from "./util.js";

/** What small print needs to be legible, in mm, where the project asks for no more. */
const SMALL = { height: 0.8, pen: 0.12 };
const USUAL = { height: 1, pen: 0.15 };
/** What a reference that is moved keeps from everything else, and from the board's edge, in mm. */
const GAP = 0.12;
const EDGE_GAP = 0.3;
/** How far off its part it may stand, and the steps along the part's side, in mm. */
const OFF = [0.15, 0.35, 0.6, 0.9, 1.25, 1.7, 2.2];
const ALONG = 0.25;
/**
 * What it costs to be turned, small, or hidden by its own part once that is fitted: as many mm farther off are as bad.
 */
const TURNED = 0.3;
const SMALLER = 0.5;
const UNDER = 3;
/** The same for a mm along the part's side, and for each that another part stands too near to tell whose it is. */
const ASIDE = 0.1;
const MISREAD = 1;
/**
 * Other parts are better so much farther off, in mm: a reference that stands nearer to one of them is taken for its.
 */
const CLEAR = 0.6;
/** The reference of a large part is taken for that of a small one, too, which is so much farther off, in mm. */
const TAKEN = 0.4;
/** Where two references stand between their parts, each has to be so much nearer to its own, in mm. */
const APART = 1;
/** What the sizes of texts and parts are off by rounding, in mm. */
const ROUNDING = 1e-6;
/** What it costs another part's reference to move by a mm, and how far it moves at most, in mm. */
const MOVED = 0.2;
const FARTHEST = 10;
/** Once so many free places are found for a reference, those farther off aren't looked at. */
const PLACES = 60;

export interface Settled {
  board: BoardFile;
  /** The parts whose references have another place now. */
  moved: string[];
  /**
   * Those of placed parts that found none, and of others that would read as one of these: they are hidden, or stay so.
   * A part's assembly drawing still has its name.
   */
  hidden: string[];
  /** Those of other parts that placed ones cover, as there is no room near where somebody has put them. */
  covered?: string[];
}

/**
 * Settles the references of parts that were placed, and of those that these now cover. Any that was hidden for want of
 * room shows again where it has some by now. While a part waits beside the board, its reference waits, too.
 * @param project the project file's text, which may ask for larger print
 */
export function settleReferences(
  board: BoardFile,
  placed: ReadonlySet<string>,
  project: string | null = null,
): Settled {
  const scene = sceneOf(board);
  const moving = inTheWay(scene, placed);
  const staying = scene.labels.filter((label) => !moving.includes(label));
  const upsideDown = staying.filter((label) => isUpsideDown(scene, label, placed));
  const doubtful = staying.filter((label) => upsideDown.includes(label) || isDoubtful(scene, label, placed));
  const unseen = staying.filter(({ shape, part }) => !shape && isOnBoard(scene.edge, part));
  if (moving.length + doubtful.length + unseen.length === 0) return { board, moved: [], hidden: [] };
  for (const { part, side, shape } of staying) if (shape) put(scene.obstacles, "text", part.reference, shape, [side]);
  const small = smallPrint(project);
  const seekers = [...moving, ...doubtful, ...unseen].map((label): Seeker => {
    const places = placesFor(scene, label, small, !placed.has(label.part.reference));
    const mayStay = !moving.includes(label);
    const needsClear = doubtful.includes(label) && !upsideDown.includes(label);
    // Others' stay covered where there is no room: they may have been before, as those of parts below a module.
    const mayHide = !mayStay && placed.has(label.part.reference);
    const own = needsClear ? places.filter((place) => place.isClear) : places;
    return { label, places: own, mayStay, mayHide, place: null };
  });
  settleClearly(scene, seekers, small);

  const edit = new TextEdit(board.text);
  const hidden: string[] = [];
  const moved: string[] = [];
  const covered: string[] = [];
  for (const { label, mayStay, mayHide, place } of seekers) {
    if (place) moved.push(label.part.reference);
    else if (mayHide) hidden.push(label.part.reference);
    else {
      if (!mayStay) covered.push(label.part.reference);
      continue;
    }
    if (place || label.shape)
      edit.replaceList(label.field, place ? shownAt(board, label, place) : setAside(board, label));
  }
  return {
    board: edit.changed ? new BoardFile(board.file, edit.apply()) : board,
    moved,
    hidden,
    ...(covered.length > 0 && { covered }),
  };
}

/**
 * A board on which no reference lies under some parts, by their uuids, that another version of it had moved out of
 * their way: it is where that has it.
 */
export function keepClear(board: BoardFile, other: BoardFile, parts: readonly string[]): BoardFile {
  const footprints = board.footprints();
  const refs = new Set(footprints.flatMap(({ uuid, reference }) => (parts.includes(uuid) ? reference : [])));
  if (refs.size === 0) return board;
  const others = new Map(other.footprints().map((part) => [part.uuid, part]));
  const edit = new TextEdit(board.text);
  for (const { part, field } of inTheWay(sceneOf(board), refs)) {
    const there = others.get(part.uuid);
    if (refs.has(part.reference) || !there || !isAt(part, there)) continue;
    const moved = referenceField(looked(there));
    if (moved) edit.replaceList(field, toForm(other.text, moved));
  }
  return edit.changed ? new BoardFile(board.file, edit.apply()) : board;
}

const isAt = (one: FootprintInfo, other: FootprintInfo): boolean =>
  one.side === other.side && one.angle === other.angle && String(one.at) === String(other.at);

/**
 * The parts on the board whose references no text on the silkscreen shows. Those of KiCad 7 and earlier are not read.
 */
export function hiddenReferences(board: BoardFile): string[] {
  const found = board.footprints().filter((part) => part.reference !== "" && !printsReference(board, part));
  const edge = found.length > 0 ? joinLooseEnds(boardOutline(board).chords) : [];
  return found.filter((part) => isOnBoard(edge, part)).map(({ reference }) => reference);
}

function printsReference(board: BoardFile, part: FootprintInfo): boolean {
  const node = looked(part);
  const further = childrenOf(node, "fp_text").filter((text) => /\$\{REFERENCE\}/.test(atomsOf(text)[1] ?? ""));
  return [referenceField(node) ?? [], further].flat().some((text) => {
    const layer = board.layer(firstOf(text, "layer") ?? "");
    if (!/^[FB]\.SilkS$/.test(layer) || isTooSmall(fontOf(text))) return false;
    return textShape(text, (point) => point, part.properties).parts.length > 0;
  });
}

const fontOf = (text: CstList): CstList | undefined => child(child(text, "effects") ?? text, "font");

/** Whether nobody can read it, as logos have their references in place of hiding them. */
const isTooSmall = (font: CstList | undefined): boolean =>
  font !== undefined && xy(child(font, "size"))[0] < SMALL.height / 4;

type Print = typeof SMALL;

function smallPrint(project: string | null): Print {
  const { rules } = boardSetup(project);
  return {
    height: Math.max(SMALL.height, Number(rules?.min_text_height) || 0),
    pen: Math.max(SMALL.pen, Number(rules?.min_text_thickness) || 0),
  };
}

// What is there

type Side = "F" | "B";

interface Obstacle {
  /** A text is a reference that has its place. */
  kind: "body" | "edge" | "print" | "text";
  ref: string | null;
  shape: CopperShape;
  box: Box;
}

interface Label {
  part: FootprintInfo;
  field: CstList;
  side: Side;
  print: Print;
  /** Null for one that was hidden here for want of room. */
  shape: CopperShape | null;
  /** The part with its pads and the lines around it: each, and all together. */
  boxes: readonly Box[];
  own: Box;
}

type Known = Pick<Label, "part" | "boxes" | "own">;

interface Scene {
  obstacles: SpatialIndex<Obstacle>;
  parts: SpatialIndex<Known>;
  labels: Label[];
  /** Where the references of parts are printed; null for a hidden one. */
  names: Map<FootprintInfo, Box | null>;
  /** The board's edge, cut-outs included. */
  edge: readonly Chord[];
}

function sceneOf(board: BoardFile): Scene {
  const obstacles = new SpatialIndex<Obstacle>();
  const parts: Scene["parts"] = new SpatialIndex();
  const names: Scene["names"] = new Map();
  const chords = joinLooseEnds(boardOutline(board).chords);
  for (const { a, b } of chords) put(obstacles, "edge", null, stroke(a, b, 0), SIDES);
  for (const { layer, shape } of drawingsOn(board, null, PRINTED)) put(obstacles, "print", null, shape, sideOf(layer));
  const labels = board.footprints().flatMap((part) => {
    const { reference: ref, side, at, angle, properties } = part;
    const node = looked(part);
    const label = labelOf(board, part, node);
    const drawn = drawingsOn(board, { node, at, angle, reference: ref, properties }, DRAWN).filter(
      (each) => each.node.start !== label?.field.start,
    );
    const pads = childrenOf(node, "pad").map((pad) => ({ pad, shape: padShape(part, pad) }));
    const body = bodyOf(
      part,
      drawn,
      pads.map(({ shape }) => shape),
    );
    const boxes = [put(obstacles, "body", ref, body, side === "front" ? ["F"] : ["B"])];
    for (const { pad, shape } of pads) {
      const layers = expandLayers(atomsOf(child(pad, "layers")).map((name) => board.layer(name)));
      const open = layers.filter((layer) => layer.endsWith(".Mask")).flatMap(sideOf);
      if (open.length > 0) boxes.push(put(obstacles, "print", ref, shape, open));
    }
    for (const { kind, layer, shape } of drawn) {
      if (!PRINTED.includes(layer)) continue;
      const box = put(obstacles, "print", ref, shape, sideOf(layer));
      if (kind === "shape") boxes.push(box);
    }
    const known = { part, boxes, own: boxOf(boxes.flatMap(boxCorners)) };
    parts.add(known, known.own, side === "front" ? ["F"] : ["B"]);
    const name = label ? label.shape : printedName(part, node);
    names.set(part, name && boxOfShape(name));
    return label ? { ...known, ...label } : [];
  });
  return { obstacles, parts, labels, names, edge: chords };
}

/** A part's list with its items, which each look at the list itself would read anew. */
function looked({ node }: FootprintInfo): CstList {
  const { start, end, name, items } = glance(node);
  return { kind: "list", start, end, name, items };
}

function put(
  to: Scene["obstacles"],
  kind: Obstacle["kind"],
  ref: string | null,
  shape: CopperShape,
  sides: readonly Side[],
): Box {
  const box = boxOfShape(shape);
  to.add({ kind, ref, shape, box }, box, sides);
  return box;
}

const SIDES: readonly Side[] = ["F", "B"];
const sideOf = (layer: string): Side[] => SIDES.filter((side) => layer.startsWith(side));
const both = (...kinds: string[]) => kinds.flatMap((kind) => SIDES.map((side) => `${side}.${kind}`));
/** What is drawn on the mask opens it, like a pad. */
const PRINTED = both("SilkS", "Mask");
const DRAWN = [...PRINTED, ...both("Fab", "CrtYd")];

/** The part itself, as a turned box: what is drawn of it for the assembly, else its courtyard, else its pads. */
function bodyOf({ at, angle }: FootprintInfo, drawn: readonly Drawing[], pads: readonly CopperShape[]): CopperShape {
  const boxRound = (shapes: readonly CopperShape[]) =>
    boxOf(
      shapes.flatMap(({ parts }) =>
        parts.flatMap(({ pts }) => pts.map(([x, y]) => onBoard([0, 0], -angle, [x - at[0], y - at[1]]))),
      ),
    );
  const boxOn = (end: string) =>
    boxRound(drawn.flatMap(({ kind, layer, shape }) => (kind === "shape" && layer.endsWith(end) ? shape : [])));
  const box = [boxOn(".Fab"), boxOn(".CrtYd"), boxRound(pads)].find(isBody);
  return { parts: box ? [{ pts: boxCorners(box).map((point) => onBoard(at, angle, point)), radius: 0 }] : [] };
}

const referenceField = (node: CstList): CstList | undefined =>
  childrenOf(node, "property").find((property) => atomsOf(property)[0] === "Reference");

/** Null for a part whose reference somebody has hidden. */
function printedName(part: FootprintInfo, node: CstList): CopperShape | null {
  const field = referenceField(node);
  const shape = field && textShape(field, (point) => onBoard(part.at, part.angle, point), part.properties);
  return shape && shape.parts.length > 0 ? shape : null;
}

/** A part's reference where it is printed, or was. None that somebody has hidden, locked or put onto another layer. */
function labelOf(board: BoardFile, part: FootprintInfo, node: CstList): Omit<Label, keyof Known> | null {
  const field = referenceField(node);
  if (!field || part.locked || firstOf(field, "locked") === "yes") return null;
  const side = SIDES.find((side) => board.layer(firstOf(field, "layer") ?? "") === `${side}.SilkS`);
  const font = fontOf(field);
  // The outlines of another font stand in the file, and only KiCad can draw them anew.
  if (!side || !font || child(font, "face")) return null;
  if (isTooSmall(font)) return null;
  const height = xy(child(font, "size"))[0];
  const print = { height, pen: numberOf(firstOf(font, "thickness"), height / 8) };
  const shape = textShape(field, (point) => onBoard(part.at, part.angle, point), part.properties);
  if (shape.parts.length > 0) return { field, side, print, shape };
  // Nobody who hides one puts it into the middle of its part in small print before.
  const isSetAside = isSame(print, SMALL) && xy(child(field, "at")).every((mm) => mm === 0);
  return isSetAside ? { field, side, print: USUAL, shape: null } : null;
}

const isSame = (a: Print, b: Print) => a.height === b.height && a.pen === b.pen;

// Which have to move

/** The references of placed parts that don't lie free or read as another's, and others that the placed parts cover. */
function inTheWay(scene: Scene, placed: ReadonlySet<string>): Label[] {
  const { obstacles, parts, labels, edge } = scene;
  const texts = new SpatialIndex<Label>();
  for (const label of labels) if (label.shape) texts.add(label, boxOfShape(label.shape), [label.side]);
  const moving = new Set<Label>();
  for (const label of labels) {
    const { part, side, shape, own } = label;
    const isPlaced = placed.has(part.reference);
    if (!shape) {
      if (isPlaced && isOnBoard(edge, part)) moving.add(label);
      continue;
    }
    const box = boxOfShape(shape);
    const isHit = obstacles
      .query(box, side)
      .some(
        (other) =>
          (isPlaced || (other.ref !== null && other.ref !== part.reference && placed.has(other.ref))) &&
          !(other.kind === "body" && other.ref === part.reference) &&
          shapeGap(shape, other.shape) === 0,
      );
    // Farther away, somebody has put it in order with others, unless its library has it there.
    const isMisread = () =>
      (rectGap(box, own) <= OFF.at(-1)! || !labels.some((other) => isBeside(label, other))) &&
      (readsAsOthers(box, label, parts.query(grow(box, OFF.at(-1)!), side)) || namesAnother(scene, box, label));
    if (isHit || (isPlaced && (!isWithin(centreOf(box), edge) || isMisread()))) moving.add(label);
  }
  const staying: Scene = { ...scene, names: new Map(scene.names) };
  for (const { part } of moving) staying.names.delete(part);
  for (const label of labels) {
    const { part, side, shape, own } = label;
    if (!shape || !placed.has(part.reference) || moving.has(label)) continue;
    const box = boxOfShape(shape);
    const isHit = texts
      .query(box, side)
      .some((other) => other !== label && !moving.has(other) && shapeGap(shape, other.shape!) === 0);
    if (!isHit && (rectGap(box, own) > OFF.at(-1)! || !sharesGap(staying, box, label))) continue;
    moving.add(label);
    staying.names.delete(part);
  }
  return [...moving].filter(({ part }) => isOnBoard(edge, part));
}

/** Whether two references stand beside each other, both far from their parts, as in a list of names. */
function isBeside(one: Label, other: Label): boolean {
  if (one === other || one.side !== other.side || !one.shape || !other.shape) return false;
  const [box, next] = [one.shape, other.shape].map(boxOfShape) as [Box, Box];
  return rectGap(box, next) <= OFF.at(-1)! && rectGap(next, other.own) > OFF.at(-1)!;
}

/**
 * Whether a placed part's reference lies free, but upside down: a few libraries have KiCad turn it with its part,
 * wherever it reads from then. Where it has no other place, it is better read so than hidden.
 */
function isUpsideDown({ edge }: Scene, { part, field, shape }: Label, placed: ReadonlySet<string>): boolean {
  const angle = drawnAngle(field);
  return shape !== null && placed.has(part.reference) && angle > 90 && angle <= 270 && isOnBoard(edge, part);
}

/** Whether a reference lies free, but between its part and a much smaller one, where one of the two was placed. */
function isDoubtful({ parts, edge }: Scene, { part, side, shape, own }: Label, placed: ReadonlySet<string>): boolean {
  if (!shape) return false;
  const box = boxOfShape(shape);
  const off = rectGap(box, own);
  return (
    off > 0 &&
    off <= OFF.at(-1)! &&
    parts
      .query(grow(box, off + TAKEN), side)
      .some(
        (other) =>
          other.part !== part &&
          (placed.has(part.reference) || placed.has(other.part.reference)) &&
          2 * sizeOf(other.own) < sizeOf(own) &&
          rectGap(box, other.own) < off + TAKEN,
      ) &&
    isOnBoard(edge, part)
  );
}

const sizeOf = ({ x1, y1, x2, y2 }: Box): number => Math.max(x2 - x1, y2 - y1);

/** Whether a text stands nearer to another part than to its own. */
function readsAsOthers(text: Box, { part, boxes }: Known, others: readonly Known[]): boolean {
  const gapTo = (all: readonly Box[]) => Math.min(...all.map((box) => rectGap(text, box)));
  const least = gapTo(boxes) - ROUNDING;
  return others.some((other) => other.part !== part && rectGap(text, other.own) < least && gapTo(other.boxes) < least);
}

/**
 * Whether a text reads as the name of another part, whose own is hidden or farther off: its middle is nearer to that
 * part than to its own. Beside a part that has its name there, nobody takes the text for it, unless the text is off a
 * corner of its own part.
 */
function namesAnother({ parts, names }: Scene, text: Box, { part, side, boxes, own }: Label): boolean {
  const gapTo = (box: Box, all: readonly Box[]) => {
    const middle = boxOf([centreOf(box)]);
    return Math.min(...all.map((each) => rectGap(middle, each)));
  };
  const least = gapTo(text, boxes) - ROUNDING;
  return parts.query(grow(boxOf([centreOf(text)]), Math.max(0, least)), side).some((other) => {
    const gap = other.part === part || !hasPins(other.part) ? least : gapTo(text, other.boxes);
    const name = names.get(other.part);
    const isOthers = () => isAlong(text, other.own) && !isAlong(text, own);
    return gap < least && (!name || gapTo(name, other.boxes) > gap || isOthers());
  });
}

/** Whether the middle of a text is above, below or beside a part, and not off its corner. */
function isAlong(text: Box, { x1, y1, x2, y2 }: Box): boolean {
  const [x, y] = centreOf(text);
  return (x1 <= x && x <= x2) || (y1 <= y && y <= y2);
}

/** Whether a text stands between its part and another whose name is there, too. */
function sharesGap({ parts, names }: Scene, text: Box, { part, side, own }: Label): boolean {
  return parts.query(grow(text, rectGap(text, own) + APART), side).some((other) => {
    const name = other.part === part ? null : names.get(other.part);
    return !!name && areMixed({ text, own }, { text: name, own: other.own });
  });
}

interface Named {
  text: Box;
  own: Box;
}

/** Whether two names both stand in the gap between their parts, so that nobody can tell which is whose. */
const areMixed = (one: Named, other: Named): boolean => isBetween(one, other.own) && isBetween(other, one.own);

function isBetween({ text, own }: Named, other: Box): boolean {
  const [x, y] = centreOf(text);
  const isInGap = (at: number, low: number, high: number) => low <= at && at <= high;
  return (
    (isInGap(x, own.x2, other.x1) ||
      isInGap(x, other.x2, own.x1) ||
      isInGap(y, own.y2, other.y1) ||
      isInGap(y, other.y2, own.y1)) &&
    rectGap(text, other) < rectGap(text, own) + APART
  );
}

/** Nobody looks for the name of a mounting hole, a fiducial or a test point among those of parts. */
const hasPins = ({ pads }: FootprintInfo): boolean => new Set(pads.map(({ number }) => number)).size > 1;

/** While a board has no edge, all parts wait. */
const isOnBoard = (edge: readonly Chord[], { at, pads }: FootprintInfo): boolean =>
  [at, ...pads.map((pad) => pad.at)].some((point) => isWithin(point, edge));

// Where they may go

/** A reference in some size, read from below or from the right. */
interface Text {
  print: Print;
  angle: 0 | 90;
  /** The middle of its strokes, from where KiCad has the text. */
  middle: Point;
  w: number;
  h: number;
  cost: number;
}

interface Place {
  text: Text;
  /** The middle of its strokes. */
  at: Point;
  box: Box;
  cost: number;
  /** Whether it is beside its part, and all others are so far off that nobody takes it for theirs. */
  isClear: boolean;
}

interface Seeker {
  label: Label;
  /**
   * One that lies free moves only to where it is clear whose it is, unless it is upside down. A hidden one stays
   * hidden.
   */
  mayStay: boolean;
  /** One that finds no place is hidden. */
  mayHide: boolean;
  /** The best first. */
  places: Place[];
  place: Place | null;
}

/**
 * The free places for a reference, as if none of those that move were there; only those near where it stands for one
 * that `isOthers`, whose part nobody has placed.
 */
function placesFor({ obstacles, parts, edge }: Scene, label: Label, small: Print, isOthers: boolean): Place[] {
  const { part, side, own, print, shape } = label;
  const stood = isOthers && shape ? centreOf(boxOfShape(shape)) : null;
  const prints = print.height > small.height ? [print, small] : [print];
  const texts = prints.flatMap((each) => ANGLES.map((angle) => textOf(part.reference, each, angle)));
  const reach = grow(own, OFF.at(-1)! + Math.max(...texts.map(({ w }) => w)) + CLEAR);
  const bars = obstacles
    .query(reach, side)
    .flatMap((other) => (["body", "text"].includes(other.kind) && other.ref === part.reference ? [] : barOf(other)));
  const others = parts.query(reach, side).filter((other) => other.part !== part);
  const found: Place[] = [];
  const tryAt = (text: Text, x: number, y: number, cost: number) => {
    const shift = stood ? distance(stood, [x, y]) : 0;
    if (shift > FARTHEST) return;
    const box = { x1: x - text.w / 2, y1: y - text.h / 2, x2: x + text.w / 2, y2: y + text.h / 2 };
    const bar = bars.findIndex((each) => isBarred(each, box));
    // It is in the way of the next ones, too.
    if (bar > 0) bars.unshift(...bars.splice(bar, 1));
    if (bar >= 0 || !isWithin([x, y], edge)) return;
    const off = rectGap(box, own);
    const nearest = Math.min(...others.map((other) => rectGap(box, other.own)));
    if (readsAsOthers(box, label, others)) return;
    const crowded = Math.max(0, off + CLEAR - nearest);
    found.push({
      text,
      at: [x, y],
      box,
      cost: cost + text.cost + MISREAD * crowded + MOVED * shift,
      isClear: off > 0 && crowded === 0,
    });
  };
  const [x, y] = centreOf(own);
  const [wide, tall] = [(own.x2 - own.x1) / 2, (own.y2 - own.y1) / 2];
  for (const off of OFF) {
    if (found.length >= PLACES) break;
    for (const text of texts) {
      const [byX, byY] = [wide + text.w / 2, tall + text.h / 2];
      for (const by of steps(byX, ALONG, 12))
        for (const way of [-1, 1]) tryAt(text, x + by, y + way * (byY + off), off + ASIDE * Math.abs(by));
      for (const by of steps(byY, ALONG, 12))
        for (const way of [1, -1]) tryAt(text, x + way * (byX + off), y + by, off + ASIDE * Math.abs(by));
    }
  }
  for (const text of texts)
    for (const byX of steps(wide - text.w / 2, 1, 3))
      for (const byY of steps(tall - text.h / 2, 1, 3))
        tryAt(text, x + byX, y + byY, UNDER + ASIDE * Math.hypot(byX, byY));
  return found.sort((a, b) => a.cost - b.cost);
}

const ANGLES = [0, 90] as const;

function textOf(line: string, print: Print, angle: 0 | 90): Text {
  const { x1, y1, x2, y2 } = centredLine(line, print.height, print.pen);
  const [middle, w, h] = [(y1 + y2) / 2, x2 - x1, y2 - y1];
  const cost = (angle === 0 ? 0 : TURNED) + (print.height < USUAL.height ? SMALLER : 0);
  return angle === 0
    ? { print, angle, w, h, cost, middle: [0, middle] }
    : { print, angle, w: h, h: w, cost, middle: [middle, 0] };
}

/** From one end to the other by way of the middle, so many steps at most to each side. */
function steps(reach: number, least: number, most: number): number[] {
  if (reach < 0) return [];
  const step = Math.max(least, reach / most);
  const count = Math.floor(reach / step);
  return Array.from({ length: 2 * count + 1 }, (_, i) => (i - count) * step);
}

/** What keeps texts off: those that meet its box are too near, unless `shape` says otherwise. */
interface Bar {
  box: Box;
  gap: number;
  shape: CopperShape | null;
}

function barOf({ kind, shape, box }: Obstacle): Bar {
  const gap = kind === "edge" ? EDGE_GAP : GAP;
  return { gap, box: grow(box, gap), shape: isUpright(shape) ? null : shape };
}

/** Whether a shape fills its box, but for round corners. */
function isUpright({ parts }: CopperShape): boolean {
  const [part, ...more] = parts;
  if (!part || more.length > 0 || (part.pts.length !== 2 && part.pts.length !== 4)) return false;
  return part.pts.every(([x, y], i) => {
    const [x2, y2] = part.pts[(i + 1) % part.pts.length]!;
    return Math.abs(x - x2) < 1e-6 || Math.abs(y - y2) < 1e-6;
  });
}

const isBarred = ({ box, gap, shape }: Bar, text: Box): boolean =>
  boxesMeet(box, text) && (!shape || shapeGap({ parts: [{ pts: boxCorners(text), radius: 0 }] }, shape) < gap);

// Who gets which

/**
 * Settles references so that none reads as the name of another part, which is only known once all have their places.
 * One that comes to read so because a part beside it stays without a name seeks another place, too.
 */
function settleClearly(scene: Scene, seekers: Seeker[], small: Print): void {
  // Among those that seek a place, `settle` sees to it that no two share a gap.
  const standing: Scene = { ...scene, names: new Map(scene.names) };
  const misleads = ({ label }: Seeker, { box }: Pick<Place, "box">) =>
    namesAnother(scene, box, label) || sharesGap(standing, box, label);
  for (let isClear = false; !isClear; ) {
    for (const { label } of seekers) standing.names.delete(label.part);
    settle(seekers);
    for (const { label, mayHide, place } of seekers)
      scene.names.set(label.part, place?.box ?? (label.shape && !mayHide ? boxOfShape(label.shape) : null));
    isClear = true;
    for (const seeker of seekers) {
      if (!seeker.place || !misleads(seeker, seeker.place)) continue;
      seeker.places = seeker.places.filter((place) => !misleads(seeker, place));
      isClear = false;
    }
    const nameless = seekers.filter(({ mayHide, place }) => mayHide && !place);
    const known = new Set(seekers.map(({ label }) => label));
    for (const label of nameless.length > 0 ? scene.labels : []) {
      if (known.has(label) || !label.shape) continue;
      const box = boxOfShape(label.shape);
      if (!nameless.some((other) => rectGap(box, other.label.own) < CLEAR) || !namesAnother(scene, box, label))
        continue;
      seekers.push({
        label,
        places: placesFor(scene, label, small, false),
        mayStay: false,
        mayHide: true,
        place: null,
      });
      isClear = false;
    }
  }
}

/**
 * Gives each reference its best place that the others leave, those with the fewest first, and last those that may stay.
 */
function settle(seekers: readonly Seeker[]): void {
  const near = new SpatialIndex<Seeker>();
  const reachOf = ({ label, places }: Seeker) =>
    boxOf([label.own, ...places.map(({ box }) => box)].flatMap(boxCorners));
  for (const seeker of seekers) near.add(seeker, reachOf(seeker), [seeker.label.side]);
  const rivals = new Map(
    seekers.map((seeker) => {
      const met = near.query(grow(reachOf(seeker), GAP), seeker.label.side);
      return [seeker, met.filter((other) => other !== seeker)];
    }),
  );
  /** Those whose places a place would touch or be mixed up with. */
  const touched = (seeker: Seeker, { box }: Place) =>
    rivals
      .get(seeker)!
      .filter(
        ({ label, place }) =>
          place &&
          (boxesMeet(grow(box, GAP), place.box) ||
            areMixed({ text: box, own: seeker.label.own }, { text: place.box, own: label.own })),
      );
  const bestFree = (seeker: Seeker) => seeker.places.find((place) => touched(seeker, place).length === 0) ?? null;

  const order = seekers.toSorted((a, b) => Number(a.mayStay) - Number(b.mayStay) || a.places.length - b.places.length);
  for (const seeker of order) seeker.place = bestFree(seeker);
  // One that finds none may have another's place that has a second choice.
  for (const seeker of order) {
    if (seeker.place) continue;
    for (const place of seeker.places) {
      const [other, ...more] = touched(seeker, place);
      if (!other || more.length > 0) continue;
      const given = other.place;
      seeker.place = place;
      other.place = bestFree(other);
      if (other.place) break;
      [seeker.place, other.place] = [null, given];
    }
  }
  for (const seeker of order) if (seeker.place) seeker.place = bestFree(seeker);
}

// What is written

function shownAt(board: BoardFile, { part, field }: Label, place: Place): KicadExpr {
  const { print, angle, middle } = place.text;
  const at: Point = [place.at[0] - middle[0], place.at[1] - middle[1]];
  return fieldForm(board, field, ownPoint(part, at), angle, print, false);
}

const setAside = (board: BoardFile, { field }: Label): KicadExpr => fieldForm(board, field, [0, 0], 0, SMALL, true);

/** A point of the board as a part's text stores it: KiCad turns it with the part and back, and rounds both times. */
function ownPoint({ at, angle }: FootprintInfo, point: Point): NmPoint {
  const [[x, y], [x0, y0]] = [toPoint(point), toPoint(at)];
  const stored = rotateIU(x - x0, y - y0, -angle);
  return rotateIU(...rotateIU(...stored, angle), -angle);
}

function fieldForm(
  board: BoardFile,
  field: CstList,
  at: NmPoint,
  angle: number,
  { height, pen }: Print,
  hide: boolean,
): KicadExpr {
  return mapItems(toForm(board.text, field), (item) => {
    if (!isFList(item)) return item;
    switch (item.name) {
      case "at":
        return pointForm("at", at, angle);
      case "hide":
        return [];
      case "layer":
        return hide ? [item, L("hide", kw("yes"))] : item;
      case "effects":
        return mapLists(item, (list) => {
          if (list.name === "justify") {
            const mirror = list.items.filter((word) => atomText(word) === "mirror");
            return mirror.length > 0 ? { ...list, items: mirror } : [];
          }
          return list.name === "font" ? withPrint(list, height, pen) : list;
        });
      default:
        return item;
    }
  });
}

const withPrint = (font: KicadExpr, height: number, pen: number): KicadExpr =>
  mapLists(font, (list) => {
    if (list.name === "size") return L("size", height, height);
    return list.name === "thickness" ? L("thickness", pen) : list;
  });

// A board's layers in KiCad's default colours, and the order in which they lie on each other with the front on top.
import { layerLabel, layerNames } from "@gavrovesk/protocol/kicad/layers";
import { isList } from "@gavrovesk/protocol/kicad/sexpr";
import { type Form, part, wordAt } from "../forms.js";
import { Layer } from "../layer.js";
import type { BoardLayer } from "../scene.js";

export const BACKGROUND = "#001023";
export const PAGE_EDGE = "#848484";

/** In the order of KiCad's layer list, in which they follow the copper layers. */
const COLORS = new Map(
  Object.entries({
    "F.Adhes": "#840084",
    "B.Adhes": "#000084",
    "F.Paste": "#b4a09ae6",
    "B.Paste": "#00c2c2e6",
    "F.SilkS": "#f2eda1",
    "B.SilkS": "#e8b2a7",
    "F.Mask": "#d864ff66",
    "B.Mask": "#02ffee66",
    "Dwgs.User": "#c2c2c2",
    "Cmts.User": "#5994dc",
    "Eco1.User": "#b4dbd2",
    "Eco2.User": "#d8c852",
    "Edge.Cuts": "#d0d2cd",
    Margin: "#ff26e2",
    "F.CrtYd": "#ff26e2",
    "B.CrtYd": "#26e9ff",
    "F.Fab": "#afafaf",
    "B.Fab": "#585d84",
  }),
);

const FIRST_INNER = ["#7fc87f", "#ce7d2c", "#4fcbcb", "#db628b"];
/** From the fifth inner layer on they come round again. */
const FURTHER_INNER = ["#a7a5c6", "#28ccd9", "#e8b2a7", "#f2eda1", "#8dcb81", "#ed7c33", "#5bc3eb", "#f76f8e"];
const USER = ["#c2c2c2", "#5994dc", "#b4dbd2", "#d8c852"];

/** Of one side, the topmost first. */
const TECHNICAL = ["Mask", "SilkS", "Paste", "Adhes", "CrtYd", "Fab"];

const numberIn = (name: string): number => Number(/\d+/.exec(name)?.[0] ?? 1);

function layerColor(name: string): string {
  if (name === "F.Cu") return "#c83434";
  if (name === "B.Cu") return "#4d7fc4";
  const index = Math.max(0, numberIn(name) - 1);
  if (name.endsWith(".Cu")) return FIRST_INNER[index] ?? FURTHER_INNER[(index - 4) % FURTHER_INNER.length]!;
  return COLORS.get(name) ?? USER[index % USER.length]!;
}

/** What is drawn on one of the board's layers. */
export interface Ply {
  items: Layer;
  zones: Layer;
  /** Of zones and rule areas. */
  outlines: Layer;
  /** Pad numbers and net names. */
  labels: Layer;
  /** 0 when it is no copper layer. */
  bit: number;
}

export class Stack {
  /** From the front to the back. */
  readonly copper: string[];
  readonly list: BoardLayer[];
  readonly plies = new Map<string, Ply>();
  readonly sheet = new Layer("#c872ab", undefined, "sheet");
  readonly throughPads = new Layer("#e3b72e");
  readonly vias = new Layer("#ececec");
  readonly holes = new Layer(BACKGROUND);
  readonly throughLabels = new Layer("#ffffffe6", undefined, "labels");

  constructor(root: Form) {
    const names = [
      ...new Set(
        part(root, "layers")
          ?.items.filter(isList)
          .map((layer) => wordAt(layer, 0)),
      ),
    ];
    const depth = (name: string) => (name === "F.Cu" ? 0 : name === "B.Cu" ? 99 : numberIn(name));
    this.copper = names.filter((name) => name.endsWith(".Cu")).sort((a, b) => depth(a) - depth(b));
    const known = [...COLORS.keys()].filter((name) => names.includes(name));
    const named = layerNames(root);
    this.list = [...new Set([...this.copper, ...known, ...names])].map((name) => ({
      name,
      ...(named.some(([layer]) => layer === name) && { label: layerLabel(name, named) }),
      color: layerColor(name),
    }));
    for (const { name, color } of this.list)
      this.plies.set(name, {
        items: new Layer(color, name),
        zones: new Layer(color, name, "zones"),
        outlines: new Layer(color, name, "guides"),
        labels: new Layer("#ffffffd9", name, "labels"),
        bit: this.copper.includes(name) ? 1 << this.copper.indexOf(name) : 0,
      });
  }

  /** The board's layers that a pad or zone means by its names, among which "*.Cu" and "F&B.Cu" stand for several. */
  named(names: readonly string[]): string[] {
    return names
      .flatMap((name) => {
        if (name === "*.Cu") return this.copper;
        const both = /^(?:\*|F&B)(\..*)/.exec(name);
        return both ? [`F${both[1]}`, `B${both[1]}`] : name;
      })
      .filter((name) => this.plies.has(name));
  }

  bits(names: readonly string[]): number {
    return names.reduce((bits, name) => bits | (this.plies.get(name)?.bit ?? 0), 0);
  }

  /**
   * The lowest first. An outer side's zones lie under its print, which they would only make hard to read.
   * @param top the copper layer that lies on the others
   */
  ordered(top = "F.Cu"): Layer[] {
    const whole = (name: string) => {
      const ply = this.plies.get(name);
      return ply ? [ply.labels, ply.items, ply.outlines, ply.zones] : [];
    };
    const side = (prefix: string) => TECHNICAL.map((name) => `${prefix}.${name}`);
    const sided = new Set([...this.copper, ...side("F"), ...side("B")]);
    const face = (name: string) => {
      const copper = whole(name);
      const print = name === "F.Cu" || name === "B.Cu" ? side(name[0]!).flatMap(whole) : [];
      return [...copper.slice(0, 2), ...print, ...copper.slice(2)];
    };
    const topFirst = new Set([
      ...[...this.plies.keys()].filter((name) => !sided.has(name)).flatMap(whole),
      ...[this.throughLabels, this.holes, this.vias, this.throughPads],
      ...face(top),
      ...face("F.Cu"),
      ...[...this.copper, ...side("B")].flatMap(whole),
      this.sheet,
    ]);
    return [...topFirst].reverse().filter((layer) => layer.count > 0);
  }
}

// What every painter of a board's items is given.
import { type Form, numberOf, wordOf } from "../forms.js";
import type { Place } from "../geometry.js";
import { type Pen, penOn } from "../layer.js";
import type { Target } from "../scene.js";
import type { Variables } from "../text/markup.js";
import type { Stack } from "./stack.js";

export interface Site {
  stack: Stack;
  /** The nets' names by number. */
  nets: Map<number, string>;
  targets: Target[];
  /** By net: x, y and the layer's bit of each track's ends. */
  trackEnds: Map<number, number[]>;
  variables: Variables;
  /** The placement of the footprint that holds the item. */
  at: Place;
  /** That footprint's angle; absent for the board's own items. */
  angle?: number;
}

/** A pen on an item's layer; absent when the board has no such layer. */
export function penFor(site: Site, form: Form): Pen | undefined {
  const ply = site.stack.plies.get(wordOf(form, "layer"));
  return ply && penOn(ply.items, site.at, ply.bit && numberOf(form, "net"));
}

// What people call a board's layers. KiCad's files and tools use short names of its own ("In2.Cu"). A board may give a
// layer another one ("GND"), and then KiCad shows only that.

import { atoms, child, isList, type SexprList } from "./sexpr.js";

/**
 * What KiCad shows for its own names where they are cut short: each board that it makes has these in its layer table.
 */
export const WRITTEN_OUT: ReadonlyMap<string, string> = new Map(
  Object.entries({
    "F.Adhes": "F.Adhesive",
    "B.Adhes": "B.Adhesive",
    "F.SilkS": "F.Silkscreen",
    "B.SilkS": "B.Silkscreen",
    "Dwgs.User": "User.Drawings",
    "Cmts.User": "User.Comments",
    "Eco1.User": "User.Eco1",
    "Eco2.User": "User.Eco2",
    "F.CrtYd": "F.Courtyard",
    "B.CrtYd": "B.Courtyard",
  }),
);

/** The layers that a board gives names of their own, by KiCad's names. */
export type OwnNames = readonly (readonly [layer: string, own: string])[];

/**
 * Whether the name that a layer table has for a layer is one that somebody gave it. KiCad writes its own there, too, and
 * up to version 5 "hide" for a layer that isn't shown.
 */
export const isOwnName = (layer: string, shown: string | undefined): shown is string =>
  Boolean(shown) && shown !== layer && shown !== WRITTEN_OUT.get(layer) && shown !== "hide";

/** @param table the layer table's entries: KiCad's name, and the one shown if there is any */
export const ownNames = (table: Iterable<readonly [layer: string, shown: string | undefined]>): OwnNames =>
  [...table].flatMap(([layer, shown]) => (isOwnName(layer, shown) ? [[layer, shown] as const] : []));

/** The same of a board's tree. */
export const layerNames = (root: SexprList): OwnNames =>
  ownNames(
    (child(root, "layers")?.items ?? []).filter(isList).map((entry) => {
      const [layer = "", , shown] = atoms(entry);
      return [layer, shown] as const;
    }),
  );

/** As KiCad shows it: "GND" for a layer with a name of its own, else KiCad's name. */
export const shownName = (layer: string, names: OwnNames = []): string =>
  names.find(([name]) => name === layer)?.[1] ?? layer;

/** The same with KiCad's name after a layer's own, which tools and agents go by: "GND (In2.Cu)". */
export function layerLabel(layer: string, names?: OwnNames): string {
  const shown = shownName(layer, names);
  return shown === layer ? layer : `${shown} (${layer})`;
}

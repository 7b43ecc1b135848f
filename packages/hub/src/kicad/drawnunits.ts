// On which sheet each pin is drawn: KiCad's netlist names one sheet for a part, and its units may lie on several.

import { sheetId } from "@gavrovesk/kicad/schematic";
import { itemName } from "@gavrovesk/protocol/kicad/libid";
import type { Netlist } from "@gavrovesk/protocol/kicad/reports";

/** The files that the units of a design's parts are drawn in, by reference and unit. */
export class DrawnUnits {
  /** By the uuid of the root sheet: a sheet also tells what its parts are called in other designs that draw it. */
  readonly #designs = new Map<string, Map<string, Map<string, string>>>();
  #root = "";

  note(file: string, text: string, isRoot: boolean): void {
    if (isRoot) this.#root = sheetId(text) ?? "";
    for (const [, root, ref, unit] of text.matchAll(INSTANCE)) {
      const parts = this.#designs.get(root!) ?? new Map<string, Map<string, string>>();
      this.#designs.set(root!, parts.set(ref!, (parts.get(ref!) ?? new Map()).set(unit!, file)));
    }
  }

  /** Tells the pins their sheet where that is another than their part's. */
  async placePins({ parts, nets }: Netlist, read: (file: string) => Promise<string>): Promise<void> {
    const placed = new Map<string, (pin: string) => string | undefined>();
    for (const { ref, lib = "", sheet } of parts) {
      const units = this.#designs.get(this.#root)?.get(ref);
      if (!units || sheet === null || new Set(units.values()).size < 2) continue;
      const pins = unitsOfPins(await read(sheet), lib.replace(/^:/, ""));
      placed.set(ref, (pin) => {
        const file = units.get(pins.get(pin) ?? "");
        return file === sheet ? undefined : file;
      });
    }
    if (placed.size === 0) return;
    for (const node of nets.flatMap(({ nodes }) => nodes)) {
      const sheet = placed.get(node.ref)?.(node.pin);
      if (sheet !== undefined) node.sheet = sheet;
    }
  }
}

const INSTANCE = /\(path "\/([^"/]+)[^"]*"\s*\(reference "([^"]+)"\)\s*\(unit (\d+)\)/g;

/** By the pins' numbers, as a sheet's own copy of a library symbol has them. */
function unitsOfPins(sheet: string, symbol: string): Map<string, string> {
  const pins = new Map<string, string>();
  const start = sheet.indexOf(`(symbol "${symbol}"`);
  if (start < 0) return pins;
  let unit = "";
  for (const [, name, pin] of sheet.slice(start + 1).matchAll(/\(symbol "([^"]*)"|\(number "([^"]*)"/g)) {
    if (pin !== undefined) pins.set(pin, unit);
    else if (name!.startsWith(`${itemName(symbol)}_`)) unit = /_(\d+)_\d+$/.exec(name!)?.[1] ?? "";
    else if (name !== symbol) break;
  }
  return pins;
}

// Small boards in KiCad 10's format for tests: one list of items each, four copper layers.
import { BoardFile } from "@gavrovesk/kicad/board";

const LAYERS =
  '(layers (0 "F.Cu" signal) (4 "In1.Cu" signal) (6 "In2.Cu" signal) (2 "B.Cu" signal) (25 "Edge.Cuts" user))';

export const boardOf = (...items: string[]) =>
  new BoardFile("amp.kicad_pcb", `(kicad_pcb (version 20260206) ${LAYERS} ${items.join("\n")})`);

const SMD = 'smd rect (layers "F.Cu")';
export const THROUGH = 'thru_hole circle (drill 0.5) (layers "*.Cu")';

/**
 * A part whose pads are square and numbered from 1; each is given by its net, its place and, if it isn't SMD, its kind.
 */
export const part = (ref: string, at: string, ...pads: [net: string, at: string, size?: number, kind?: string][]) =>
  `(footprint "L:P" (layer "F.Cu") (at ${at}) (property "Reference" "${ref}") ${pads
    .map(([net, at, size = 1, kind = SMD], i) => {
      const [, type, shape, more] = /^(\w+) (\w+) (.*)$/.exec(kind)!;
      return `(pad "${i + 1}" ${type} ${shape} (at ${at}) (size ${size} ${size}) ${more} (net "${net}"))`;
    })
    .join(" ")})`;

/** A rule area that keeps pours off some layers. */
export const room = (layers: string, area: string): string =>
  `(zone (layers ${layers}) (keepout (tracks allowed) (copperpour not_allowed)) (polygon ${area}))`;

/** A part with such an area of its own. */
export const withRoom = (part: string, layers: string, area: string): string =>
  `${part.slice(0, -1)} ${room(layers, area)})`;

export const track = (net: string, from: string, to: string, { width = 0.2, layer = "F.Cu" } = {}) =>
  `(segment (start ${from}) (end ${to}) (width ${width}) (layer "${layer}") (net "${net}") (uuid "${from}>${to}"))`;

export const via = (net: string, at: string, layers = '"F.Cu" "B.Cu"') =>
  `(via (at ${at}) (size 0.6) (drill 0.3) (layers ${layers}) (net "${net}") (uuid "via ${at}"))`;

export const corners = (x1: number, y1: number, x2: number, y2: number) =>
  `(pts (xy ${x1} ${y1}) (xy ${x2} ${y1}) (xy ${x2} ${y2}) (xy ${x1} ${y2}))`;

/** A zone that its fill covers from corner to corner. */
export const filled = (
  net: string,
  layer: string,
  name: string,
  ...[x1, y1, x2, y2]: [number, number, number, number]
) =>
  `(zone (net "${net}") (layer "${layer}") (name "${name}") (polygon ${corners(x1, y1, x2, y2)})
    (filled_polygon (layer "${layer}") ${corners(x1, y1, x2, y2)}))`;

const copperPly = (name: string) => `(layer "${name}" (type "copper") (thickness 0.035))`;
const dielectric = (n: number, type: string, thickness: number) =>
  `(layer "dielectric ${n}" (type "${type}") (thickness ${thickness}) (epsilon_r 4.4))`;

/** On it an outer track of 0.35 mm has about 50 Ω. */
export const STACKUP = `(setup (stackup ${copperPly("F.Cu")} ${dielectric(1, "prepreg", 0.21)} ${copperPly("In1.Cu")}
  ${dielectric(2, "core", 1.065)} ${copperPly("In2.Cu")} ${dielectric(3, "prepreg", 0.21)} ${copperPly("B.Cu")}))`;

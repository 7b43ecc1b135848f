// Parts made for a project. Each is written once into a folder of the hub's home, where KiCad reads and draws it; a
// corrected part is made anew. The project changes only when one is saved (`parts/save`).

import { randomBytes } from "node:crypto";
import { mkdir, readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import {
  checkPart,
  describeSymbol,
  detectPitch,
  footprintText,
  isThru,
  type PartCheck,
  type PartSpec,
  symbolForm,
  symbolLibrary,
} from "@gavrovesk/kicad/part";
import { parseSexpr } from "@gavrovesk/protocol/kicad/sexpr";
import { UNCHECKED_PART } from "@gavrovesk/protocol/recorded";
import { plural } from "@gavrovesk/protocol/text";
import { readFile } from "../files.js";
import { exportSvg, type PartInspector } from "../kicad/inspect.js";
import type { Kicad } from "../kicad/register.js";
import { numberedPads } from "../library/scan.js";
import { findFootprint, whyNoFootprint } from "../library/tables.js";
import type { PartSyntax } from "./parts/save.js";
import type { MadePart } from "./types.js";

export { libraryName, ownLibrary, projectSyntax, savePlan } from "./parts/save.js";

export interface MakePartInput {
  spec: PartSpec;
  /**
   * Names both the symbol file and the `.pretty` folder, and is the prefix of the part's ids in
   * the summary.
   */
  library: string;
  /** Null: KiCad does not check the part. */
  reader: Kicad | null;
  /** The hub's folder of made parts. */
  dir: string;
  /** Where the project's library tables lie. */
  folder: string;
  /**
   * The syntax that the files are written in, separately for symbols and footprints.
   */
  kicad: PartSyntax;
}

/** What is wrong with the part, KiCad's refusal too, is told in its checks. */
export async function makePart({ spec, library, reader, dir, folder, kicad }: MakePartInput): Promise<MadePart> {
  // Five random bytes give ten hex digits, the only form that `readMadePart` accepts.
  const partId = randomBytes(5).toString("hex");
  const home = join(dir, partId);
  // Creates the part's own folder along with `svg`, so the writes and the plain `mkdir` below can
  // count on it.
  await mkdir(join(home, "svg"), { recursive: true });
  const { footprint } = spec;
  // Null both for a footprint that the spec describes itself and for a named one that is not
  // found; the summary tells the two apart by the type of `footprint`.
  const text = typeof footprint === "string" ? await findFootprint(footprint, folder, reader) : null;
  const found = parseSexpr(text ?? "");
  const pads = found && numberedPads(found);

  await writeFile(join(home, "spec.json"), JSON.stringify(spec, null, 2));
  await writeFile(
    join(home, `${library}.kicad_sym`),
    symbolLibrary([symbolForm(spec, library, kicad.symbols)], kicad.symbols),
  );
  if (typeof footprint !== "string") {
    await mkdir(join(home, `${library}.pretty`));
    await writeFile(
      join(home, `${library}.pretty`, `${footprint.name}.kicad_mod`),
      footprintText(footprint, kicad.footprints),
    );
  }

  // The files have to be on disk by now, since KiCad reads the symbol and the footprint from the
  // part's folder.
  const checks = [...checkPart(spec, pads), ...(await kicadChecks(spec, library, reader, home))];
  const summary = [
    `Symbol ${library}:${spec.name} (${spec.reference}), ${plural(spec.pins.length, "pin")}: ${describeSymbol(spec).join("; ")}`,
    typeof footprint === "string" && text === null
      ? `Footprint ${footprint} ${await whyNoFootprint(footprint, folder, reader)}`
      : footprintLine(spec, library, pads),
  ];
  const part = { partId, spec, library, checks, summary };
  // Written last: if the making breaks off earlier, `readMadePart` finds no record and gives null.
  await writeFile(join(home, "made.json"), JSON.stringify(part, null, 2));
  return part;
}

/**
 * A drawing that fails becomes an error among the checks instead of an exception, so the part is
 * still recorded. Without a reader, a single fixed entry stands in for KiCad's verdict.
 */
async function kicadChecks({ footprint }: PartSpec, library: string, reader: Kicad | null, home: string) {
  if (!reader) return [UNCHECKED_PART];
  const draw = async (kind: "sym" | "fp", what: string, file: string): Promise<PartCheck[]> => {
    const args = ["-o", join(home, "svg"), join(home, file)];
    const { error, stderr } = await exportSvg(reader, kind, args, home);
    // The last line of stderr is the reason. Empty output splits into one empty string, which `||`
    // passes over in favour of the error's message.
    const reason = stderr.trim().split(/\r?\n/).at(-1) || error?.message;
    return error ? [{ level: "error", text: `KiCad could not read the ${what}: ${reason}` }] : [];
  };
  // A footprint named from a library has no file in this folder, so only the symbol is drawn for
  // it.
  return [
    ...(await draw("sym", "symbol", `${library}.kicad_sym`)),
    ...(typeof footprint === "string" ? [] : await draw("fp", "footprint", `${library}.pretty`)),
  ];
}

function footprintLine({ footprint }: PartSpec, library: string, numbers: readonly string[] | undefined): string {
  // Counts distinct pad numbers: pads 1, 2, 3 and 3 make “3 pads”. For a footprint of the spec's
  // own, below, each pad counts.
  if (typeof footprint === "string")
    return `Footprint ${footprint} (from library${numbers ? `, ${plural(new Set(numbers).size, "pad")}` : ""})`;
  const { name, pads, body } = footprint;
  const pitch = detectPitch(pads, name);
  // A single through-hole pad is enough to call the whole footprint through hole.
  const mounting = pads.some(isThru) ? "through hole" : "surface mount";
  return `Footprint ${library}:${name}: ${plural(pads.length, "pad")}${pitch ? `, pitch ${pitch} mm` : ""}, body ${body.width} × ${body.height} mm, ${mounting}`;
}

export async function readMadePart(dir: string, partId: string): Promise<MadePart | null> {
  // The id becomes part of a path, so anything but ten lowercase hex digits ends here, before the
  // disk is touched.
  if (!/^[0-9a-f]{10}$/.test(partId)) return null;
  // A missing file and broken JSON both give null. The shape of what was parsed is not checked.
  return readFile(join(dir, partId, "made.json"), "utf8")
    .then(JSON.parse)
    .catch(() => null);
}

export async function partPreviews(
  dir: string,
  { partId, spec: { footprint }, library }: MadePart,
  inspector: PartInspector,
): Promise<{ symbolSvg: string | null; footprintSvg: string | null }> {
  const home = join(dir, partId);
  // A folder that can't be listed counts as empty, which leaves the symbol's preview null.
  const drawn = await readdir(join(home, "svg")).catch(() => []);
  // Of a symbol with several units only the first is shown.
  const symbol = drawn.find((name) => name.endsWith("_unit1.svg"));
  const drawFootprint = async (name: string) =>
    inspector.footprintSvg(await readFile(join(home, `${library}.pretty`, `${name}.kicad_mod`), "utf8"), name);
  // The symbol's picture is the one KiCad drew when the part was made; the footprint's is drawn
  // now from its `.kicad_mod`. If that file can't be read, the call rejects.
  return {
    symbolSvg: symbol ? await readFile(join(home, "svg", symbol), "utf8") : null,
    footprintSvg: typeof footprint === "string" ? null : await drawFootprint(footprint.name),
  };
}

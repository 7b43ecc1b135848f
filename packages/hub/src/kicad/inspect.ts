// What a design says of one part, and KiCad's drawings of symbols and footprints. Nothing is drawn by us: KiCad exports
// a library of the one part, once for each text, and the drawing is kept.

import { mkdir, readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { parseCst } from "@gavrovesk/kicad/cst";
import { fchild, format, isFList, type KicadExpr, kw, L, str, toForm } from "@gavrovesk/kicad/format";
import { renameSymbol } from "@gavrovesk/kicad/ops";
import { FORMATS } from "@gavrovesk/kicad/versions";
import type { Design } from "@gavrovesk/protocol/kicad/reports";
import { plainOrder } from "@gavrovesk/protocol/order";
import type { PartInspection } from "@gavrovesk/protocol/wire/library";
import { digest, readFile, readTextOrNull, replaceWith } from "../files.js";
import { type RunResult, run } from "../run.js";
import { KeptThread, named } from "../threads.js";
import type { findFootprint, findSymbol } from "./inspect/read.js";
import { type Kicad, keyOf } from "./register.js";
import { inScratchFolder } from "./scratch.js";
import { kicadEnv } from "./settings.js";

const READ = new URL("./inspect/read.js", import.meta.url).href;
/** KiCad draws them in this order: seen from above, a through-hole pad has the colour of the front. */
const LAYERS = "B.Cu,B.SilkS,B.CrtYd,B.Fab,F.Cu,F.SilkS,F.CrtYd,F.Fab";
/** Part of a kept drawing's name: another way to draw needs another word. */
const STYLE = "front last";
const TEXTS = ["property", "fp_text"];

/** Has KiCad draw a library's symbols or footprints, in the given folder. */
export const exportSvg = async (
  kicad: Kicad,
  kind: "sym" | "fp",
  args: readonly string[],
  cwd: string,
): Promise<RunResult> =>
  run(kicad.cli, [kind, "export", "svg", ...args], { cwd, env: await kicadEnv(kicad), timeoutMs: 60_000 });

/** One drawing: what to write into the scratch folder, and what to ask of KiCad there. */
interface Drawing {
  kind: "sym" | "fp";
  write(folder: string): Promise<void>;
  args: readonly string[];
  /** How the wanted file's name ends: KiCad draws each unit of a symbol into a file of its own. */
  ending?: string;
}

export class PartInspector {
  readonly #thread = new KeptThread({ idleMs: 30_000 });

  constructor(
    private readonly kicad: () => Promise<Kicad | null>,
    private readonly cache: string,
  ) {}

  /** Null when neither the schematic nor the board has the reference. */
  async inspect(root: string, { sch, pcb }: Design, ref: string): Promise<PartInspection | null> {
    const symbol =
      sch === null ? null : await this.#thread.call(READ, named<typeof findSymbol>("findSymbol"), [root, sch, ref]);
    const onBoard = async () => {
      if (pcb === null) return null;
      const found = await this.#thread.call(READ, named<typeof findFootprint>("findFootprint"), [join(root, pcb), ref]);
      return found && { ...found, svg: await this.footprintSvg(found.text, found.fpid) };
    };
    const [symbolSvg, footprint] = await Promise.all([
      symbol?.copy && symbol.facts.libId ? this.symbolSvg(symbol.copy, symbol.facts.libId, symbol.unit) : null,
      onBoard(),
    ]);
    if (!symbol && !footprint) return null;
    return {
      ref,
      ...(symbol?.facts ?? {
        libId: null,
        datasheet: null,
        description: null,
        fields: [],
        dnp: false,
        inBom: true,
        sheet: null,
      }),
      value: symbol?.facts.value || (footprint?.value ?? ""),
      footprint: symbol?.facts.footprint || (footprint?.fpid ?? ""),
      board: footprint?.board ?? null,
      symbolSvg,
      footprintSvg: footprint?.svg ?? null,
    };
  }

  /** One unit of a schematic's copy of a symbol. */
  symbolSvg(text: string, libId: string, unit: number): Promise<string | null> {
    const write = (folder: string) => writeSymbols(folder, [renameSymbol(formOf(text), bareName(libId))]);
    return this.#cached(`sym:${unit}`, text, {
      kind: "sym",
      write,
      args: ["-o", "out", "part.kicad_sym"],
      ending: `_unit${unit}.svg`,
    });
  }

  /** The first unit of a library's symbol; its ancestors come ahead of it, the farthest first. */
  librarySymbolSvg(texts: readonly string[], name: string): Promise<string | null> {
    const source = texts.join("\n");
    // KiCad would take the symbol -5V for an option; without the name it draws the ancestors as well.
    const args = [...(name.startsWith("-") ? [] : ["--symbol", name]), "-o", "out", "part.kicad_sym"];
    const write = (folder: string) => writeSymbols(folder, texts.map(formOf));
    return this.#cached(`libsym:${name}`, source, { kind: "sym", write, args, ending: `${name}_unit1.svg` });
  }

  /** A footprint of a library or of a board. */
  footprintSvg(text: string, id: string): Promise<string | null> {
    const name = bareName(id).replace(/[/\\]/g, "_");
    const write = async (folder: string) => {
      await mkdir(join(folder, "part.pretty"));
      await writeFile(join(folder, "part.pretty", `${name}.kicad_mod`), asLibraryFile(text, name));
    };
    return this.#cached("fp", text, { kind: "fp", write, args: ["-o", "out", "--layers", LAYERS, "part.pretty"] });
  }

  close(): void {
    this.#thread.close();
  }

  /** What KiCad did not draw is not kept, so it is tried again. */
  async #cached(kind: string, source: string, drawing: Drawing): Promise<string | null> {
    const kicad = await this.kicad();
    if (!kicad) return null;
    const name = await digest("sha1", Buffer.from(source), `${kind} ${STYLE} ${keyOf(kicad)}`);
    const file = join(this.cache, `${name}.svg`);
    const kept = await readTextOrNull(file);
    if (kept !== null) return kept;
    const svg = await inScratchFolder(kicad, "gavrovesk-preview-", (folder) => draw(kicad, folder, drawing));
    if (svg === null) return null;
    await mkdir(this.cache, { recursive: true });
    await replaceWith(file, (temporary) => writeFile(temporary, svg));
    return svg;
  }
}

async function draw(kicad: Kicad, folder: string, { kind, write, args, ending = "" }: Drawing): Promise<string | null> {
  const out = join(folder, "out");
  await mkdir(out);
  try {
    await write(folder);
  } catch {
    // a text that does not parse, or a name that no file can have
    return null;
  }
  if ((await exportSvg(kicad, kind, args, folder)).error) return null;
  const drawn = (await readdir(out)).filter((name) => name.endsWith(".svg")).sort(plainOrder);
  const name = drawn.find((each) => each.endsWith(ending)) ?? drawn[0];
  return name === undefined ? null : readFile(join(out, name), "utf8");
}

const formOf = (text: string): KicadExpr => toForm(text, parseCst(text));

const bareName = (id: string): string => id.slice(id.lastIndexOf(":") + 1) || "part";

/** KiCad 10 reads its own symbols under KiCad 9's version too, and draws them alike. */
const writeSymbols = (folder: string, symbols: readonly KicadExpr[]): Promise<void> =>
  writeFile(
    join(folder, "part.kicad_sym"),
    `(kicad_symbol_lib (version ${FORMATS.symbols[9]}) (generator "gavrovesk")\n${symbols.map((symbol) => format(withHiddenFields(symbol))).join("\n")}\n)\n`,
  );

/** KiCad 9 draws a symbol's reference and value across its pins, and past the picture's edge. */
function withHiddenFields(symbol: KicadExpr): KicadExpr {
  const hidden = (field: KicadExpr) => ({
    ...field,
    items: [...field.items.filter((item) => !isFList(item)), L("effects", L("hide", kw("yes")))],
  });
  const items = symbol.items.map((item) => (isFList(item) && item.name === "property" ? hidden(item) : item));
  return { ...symbol, items };
}

/**
 * Without its texts: a name is often five times as wide as the pads, which would be drawn too small to judge. A board's
 * footprint has no version of its own, and without one KiCad reads its arcs as those of KiCad 5, and fails.
 */
function asLibraryFile(text: string, name: string): string {
  const whole = formOf(text);
  const form = { ...whole, items: whole.items.filter((item) => !(isFList(item) && TEXTS.includes(item.name))) };
  if (form.name !== "footprint" || fchild(form, "version")) return format(form);
  return format({ ...form, items: [str(name), L("version", FORMATS.footprint[9]), ...form.items.slice(1)] });
}

// What lies around a KiCad, told by its place alone: its editors, its Python, its libraries and the person's settings.

import { existsSync, realpathSync } from "node:fs";
import { basename, join, posix, win32 } from "node:path";
import { type Env, inUtf8, pathWith } from "../../env.js";
import { tmpRoot } from "../../files.js";
import type { Command } from "../../run.js";
import { kicadDataHome, kicadSettingsHome, realDocs } from "../folders.js";
import { FLATPAK_ID, type Host, installationOf, isFlatpak, thisHost } from "./places.js";

export const EDITORS = ["kicad", "pcbnew", "eeschema"] as const;
export type EditorName = (typeof EDITORS)[number];

/** The libraries that come with a KiCad, as seen from outside of it. */
export interface StockDirs {
  symbols: string;
  footprints: string;
  models: string;
  templates: string;
  /** The folders with the library tables that KiCad gives a person who has none. */
  tables: readonly string[];
}

export interface Around {
  id: string;
  cli: Command;
  editors: Readonly<Record<EditorName, Command>>;
  /** What may be its Python: one of these imports its `pcbnew`, if any does. */
  pythons: readonly Command[];
  /** These two hold a folder for each settings version ("10.0"). */
  settingsHome: string;
  dataHome: string;
  stock: StockDirs | null;
  scratch: string;
}

export function around(place: string, host: Host = thisHost()): Around {
  if (isFlatpak(place)) return aroundFlatpak(place, host);
  const cli = realOf(place);
  const { pythons, editors, shared } = layoutOf(cli, host.platform);
  const folder = shared.find((folder) => existsSync(folder));
  return {
    id: cli,
    cli: { file: place, args: [] },
    editors: editorsBy((name) => {
      const editor = editors(name);
      return existsSync(editor.file) || host.platform !== "linux" ? editor : { file: name, args: [] };
    }),
    pythons: pythons.filter((file) => existsSync(file)).map((file) => ({ file, args: [] })),
    settingsHome: kicadSettingsHome(host),
    dataHome: kicadDataHome({ ...realDocs(), ...host }),
    stock: folder === undefined ? null : stockIn(folder, folder, folder, folder),
    scratch: scratchFor(false),
  };
}

/** The environment for a KiCad's Python, which on Windows finds KiCad's libraries by the search path. */
export const besideEnv = ({ file }: Command): Env =>
  inUtf8(process.platform === "win32" ? pathWith(process.env, [win32.dirname(file)]) : process.env);

/** Links resolved, but for a snap's programs: they are all links to `snap`, which goes by the link's name. */
function realOf(place: string): string {
  try {
    const real = realpathSync(place);
    return /kicad/i.test(basename(real)) ? real : place;
  } catch {
    return place;
  }
}

const editorsBy = (command: (name: EditorName) => Command) =>
  Object.fromEntries(EDITORS.map((name) => [name, command(name)])) as Record<EditorName, Command>;

/** Where each system puts the rest of a KiCad, beside its kicad-cli; the likeliest first. */
export function layoutOf(cli: string, platform: NodeJS.Platform) {
  const { dirname, join } = platform === "win32" ? win32 : posix;
  const bin = dirname(cli);
  const prefix = dirname(bin);
  if (platform === "darwin") {
    const bundle = /^.*?\.app(?=\/)/.exec(cli)?.[0] ?? "/Applications/KiCad/KiCad.app";
    const contents = join(bundle, "Contents");
    return {
      pythons: [join(contents, "Frameworks/Python.framework/Versions/Current/bin/python3"), join(bin, "python3")],
      editors: (name: EditorName): Command => ({
        file: "open",
        args: ["-a", name === "kicad" ? bundle : join(contents, "Applications", `${name}.app`)],
      }),
      shared: [join(contents, "SharedSupport")],
    };
  }
  const ending = platform === "win32" ? ".exe" : "";
  const shared = [join(prefix, "share/kicad")];
  const pythons = [join(bin, platform === "win32" ? "python.exe" : "python3")];
  if (platform !== "win32") {
    const snap = /^\/snap\/bin\/([^.]+)/.exec(cli)?.[1];
    if (snap) shared.unshift(`/snap/${snap}/current/usr/share/kicad`, `/snap/${snap}/current/share/kicad`);
    shared.push("/usr/share/kicad");
    // Linux distributions build KiCad for the system's own Python.
    pythons.push("/usr/bin/python3");
  }
  return { pythons, editors: (name: EditorName): Command => ({ file: join(bin, name + ending), args: [] }), shared };
}

const stockIn = (symbols: string, footprints: string, models: string, templates: string): StockDirs => ({
  symbols: join(symbols, "symbols"),
  footprints: join(footprints, "footprints"),
  models: join(models, "3dmodels"),
  templates: join(templates, "template"),
  tables: [...new Set([symbols, footprints].map((folder) => join(folder, "template")))],
});

/** Where a KiCad sees temporary files: the Flatpak's sees the home folder, but has a temporary one of its own. */
export const scratchFor = (flatpak: boolean, { home }: Host = thisHost()): string =>
  flatpak ? join(home, ".cache/gavrovesk/scratch") : tmpRoot();

/** A Flatpak's libraries are extensions beside it. */
function aroundFlatpak(place: string, host: Host): Around {
  const inside = (program: string): Command => ({ file: "flatpak", args: ["run", `--command=${program}`, FLATPAK_ID] });
  const own = join(host.home, ".var/app", FLATPAK_ID);
  const arch = process.arch === "arm64" ? "aarch64" : "x86_64";
  const extension = (name: string) => {
    const below = join("runtime", `${FLATPAK_ID}.Library.${name}`, arch, "stable/active/files");
    const folders = [place, "flatpak:user", "flatpak:system"].map((each) => join(installationOf(each, host), below));
    return folders.find((folder) => existsSync(folder)) ?? folders[0]!;
  };
  return {
    id: place,
    cli: inside("kicad-cli"),
    editors: editorsBy(inside),
    pythons: [inside("python3")],
    settingsHome: host.env.KICAD_CONFIG_HOME || join(own, "config/kicad"),
    dataHome: host.env.KICAD_DOCUMENTS_HOME || join(own, "data/kicad"),
    stock: stockIn(extension("Symbols"), extension("Footprints"), extension("Packages3D"), extension("Templates")),
    scratch: scratchFor(true, host),
  };
}

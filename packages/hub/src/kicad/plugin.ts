// The button that KiCad's board editor can show: it opens a link that brings Vesk up, and the hub then asks
// KiCad what is selected. All its files are made here, so that a comparison of bytes tells whether the
// installed button is this one.

import { chmod, mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { readFile, scratchRm } from "../files.js";
import { png } from "../png.js";
import type { Kicad } from "./register.js";
import { doesNotStart } from "./settings.js";

export const PLUGIN_ID = "com.gavrovesk.vesk";

export interface PluginFile {
  name: string;
  data: string | Uint8Array;
  /** Permission bits. */
  mode: number;
}

type Rgb = readonly [red: number, green: number, blue: number];

const LIGHT: Rgb = [43, 43, 43];
const DARK: Rgb = [232, 232, 232];

const PROGRAM = `#!/bin/sh
# Vesk’s button in KiCad: Vesk reads the selection itself.
socket=$(printf %s "\${KICAD_API_SOCKET:-}" | sed -e "s/%/%25/g" -e "s/ /%20/g" -e "s/&/%26/g" -e "s/#/%23/g" -e "s/?/%3F/g")
link="gavrovesk://kicad/show?socket=\${socket}"
if [ -x /usr/bin/open ]; then exec /usr/bin/open "$link"; else exec xdg-open "$link"; fi
`;

export const WINDOWS_PROGRAM = [
  "@echo off",
  "rem Vesk’s button in KiCad: Vesk reads the selection itself.",
  `powershell.exe -NoProfile -NonInteractive -WindowStyle Hidden -Command "Start-Process ('gavrovesk://kicad/show?socket=' + [uri]::EscapeDataString($env:KICAD_API_SOCKET))"`,
  "",
].join("\r\n");

export function pluginFiles(platform: NodeJS.Platform = process.platform): PluginFile[] {
  const windows = platform === "win32";
  const launcher = windows ? "show-in-vesk.cmd" : "show-in-vesk";
  const icons = (name: string, rgb: Rgb): PluginFile[] => [
    { name: `icon-${name}.png`, data: icon(24, rgb), mode: 0o644 },
    { name: `icon-${name}@2x.png`, data: icon(48, rgb), mode: 0o644 },
  ];
  return [
    { name: "plugin.json", data: manifest(launcher), mode: 0o644 },
    { name: launcher, data: windows ? WINDOWS_PROGRAM : PROGRAM, mode: 0o755 },
    ...icons("light", LIGHT),
    ...icons("dark", DARK),
  ];
}

function manifest(entrypoint: string): string {
  const content = {
    // the "$id" of the schema that KiCad installs
    $schema: "https://go.kicad.org/api/schemas/v1",
    identifier: PLUGIN_ID,
    name: "Vesk",
    description: "Opens what is selected in Vesk.",
    runtime: { type: "exec" },
    actions: [
      {
        identifier: "ask",
        name: "Show in Vesk",
        description: "Open the selected parts or net in Vesk, ready to ask about.",
        "show-button": true,
        scopes: ["pcb"],
        entrypoint,
        "icons-light": ["icon-light.png", "icon-light@2x.png"],
        "icons-dark": ["icon-dark.png", "icon-dark@2x.png"],
      },
    ],
  };
  return `${JSON.stringify(content, null, 2)}\n`;
}

/** KiCad reads the folder of its own settings version only; one that does not start tells none. */
export function pluginsDir(kicad: Kicad): string {
  if (kicad.version === "") throw new Error(doesNotStart(kicad));
  return join(kicad.data, "plugins");
}

/** Whether a plug-in folder has the button exactly as it would be written now. */
export async function pluginInstalled(dir: string): Promise<boolean> {
  for (const { name, data } of pluginFiles()) {
    const there = await readFile(join(dir, PLUGIN_ID, name)).catch(() => null);
    if (!there?.equals(Buffer.from(data))) return false;
  }
  return true;
}

/** Answers the folder of the button. */
export async function installPlugin(dir: string): Promise<string> {
  const folder = join(dir, PLUGIN_ID);
  await mkdir(folder, { recursive: true });
  for (const { name, data, mode } of pluginFiles()) {
    const file = join(folder, name);
    await writeFile(file, data);
    await chmod(file, mode);
  }
  return folder;
}

/** KiCad shows the button until it starts again. */
export const removePlugin = (dir: string): Promise<void> => rm(join(dir, PLUGIN_ID), scratchRm());

/** Draws the icon, designed on a square of 24 units, pixel by pixel; it is drawn anew for each size. */
export function icon(size: number, rgb: Rgb): Uint8Array {
  const rgba = new Uint8Array(size * size * 4);
  const unit = size / 24;
  for (let y = 0; y < size; y++)
    for (let x = 0; x < size; x++) {
      const at = [(x + 0.5) / unit, (y + 0.5) / unit] as const;
      if (inFrame(...at) || inLetter(...at)) rgba.set([...rgb, 255], (y * size + x) * 4);
    }
  return png(size, size, rgba);
}

const inFrame = (x: number, y: number) => inRounded(x, y, 2, 22, 4) && !inRounded(x, y, 4, 20, 2.5);

function inRounded(x: number, y: number, from: number, to: number, radius: number): boolean {
  if (x < from || x > to || y < from || y > to) return false;
  const off = (v: number) => v - Math.min(Math.max(v, from + radius), to - radius);
  return Math.hypot(off(x), off(y)) <= radius;
}

/** A "V" from (8, 6.5) to (16.5, 17.5): one stroke and its mirror image, both 2.6 wide. */
function inLetter(x: number, y: number): boolean {
  const centre = 9.3 + ((y - 6.5) / 11) * 2.95;
  return y >= 6.5 && y <= 17.5 && Math.abs(Math.min(x, 24.5 - x) - centre) <= 1.3;
}

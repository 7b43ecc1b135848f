// KiCad's SPICE netlist of a schematic, exported on a scratch copy. KiCad reads the parts' model files for it, and a
// chat's draft holds none but those added in it, so the copy of a draft borrows the rest from the project.

import { lstat, mkdir, readdir, readlink, realpath, stat, symlink, unlink } from "node:fs/promises";
import { dirname, join, sep } from "node:path";
import { copyFile, readFile } from "../files.js";
import type { Kicad } from "../kicad/register.js";
import { onCopy } from "../kicad/scratch.js";
import { cliFailure, kicadEnv } from "../kicad/settings.js";
import { MB, run } from "../run.js";
import { MAX_MODEL_BYTES } from "./spice/includes.js";

const OUTPUT = "vesk-sim.cir";
/** As many as a scratch copy has above the design's folder. */
const LEVELS_ABOVE = 2;
/** What a draft has its own say on, even by not having it. */
const NOT_BORROWED = /^[.~]|\.kicad_\w+$/;

/**
 * Fonts; another user's KiCad on this computer; and KiCad 9 reads the folder itself for a
 * library that it does not find.
 */
const SAYS_NOTHING = /Fontconfig|lock file '|Font .* not found|Read error on file '.*[/\\]'/i;

/** With `project`, `root` is a draft of it. The answer's paths are the project's. */
export async function exportSpice(
  kicad: Kicad,
  root: string,
  sch: string,
  project = root,
): Promise<{ text: string; said: string[] }> {
  const env = await kicadEnv(kicad);
  return onCopy(kicad, join(root, sch), async (copy) => {
    const pairs = levels(await realpath(copy.dir), dirname(join(root, sch)), dirname(join(project, sch)));
    if (project !== root) for (const [ours, theirs] of pairs) await borrow(ours, theirs);
    const output = join(copy.dir, OUTPUT);
    // A file of that name in the person's folder is a link here, and would be written through.
    await unlink(output).catch(() => {});
    const args = ["sch", "export", "netlist", "--format", "spice", "-o", output, copy.file];
    const { stderr, stdout } = await run(kicad.cli, args, {
      cwd: copy.dir,
      env,
      timeoutMs: 120_000,
      maxBuffer: 16 * MB,
    });
    const spelt = [...pairs, ...levels(copy.dir, dirname(join(root, sch)), dirname(join(project, sch)))];
    const said = (words: string) => copy.said(spelt.reduce(replaceFolder, words));
    const text = await readFile(output, "utf8").catch(() => null);
    if (!text?.trimEnd().endsWith(".end")) {
      // of a full disk KiCad says nothing
      const why = text === null ? said(stderr) : "it lacks its end, as on a full disk";
      throw new Error(await cliFailure("The KiCad SPICE netlist", why, join(root, sch), kicad));
    }
    // KiCad says on its standard output where in a model file it gave up.
    const lines = said(`${stdout}\n${stderr}`)
      .split("\n")
      .map((line) => line.trim());
    return {
      text: said(text),
      said: [...new Set(lines)].filter((line) => line !== "" && !SAYS_NOTHING.test(line)),
    };
  });
}

type Level = [copy: string, project: string];

/** The copy's folder and those above it, each with the project's that it stands for. `original` is what was copied. */
function levels(copy: string, original: string, project: string, above = LEVELS_ABOVE): Level[] {
  const more = above > 0 && dirname(original) !== original && dirname(project) !== project;
  const higher = more ? levels(dirname(copy), dirname(original), dirname(project), above - 1) : [];
  return [[copy, project], ...higher];
}

/** KiCad writes Windows' paths with either separator. */
const replaceFolder = (text: string, [copy, project]: Level) =>
  [...new Set([sep, "/"])].reduce(
    (all, slash) => all.replaceAll(join(copy, sep).replaceAll(sep, slash), () => join(project, sep)),
    text,
  );

/** Links into a folder of the copy what it lacks of the project's. Nothing is written through a link. */
async function borrow(ours: string, theirs: string): Promise<void> {
  for (const name of await readdir(theirs).catch(() => [])) {
    if (NOT_BORROWED.test(name)) continue;
    const [to, from] = [join(ours, name), join(theirs, name)];
    const there = await lstat(to).catch(() => null);
    if (!there) await link(from, to);
    else if (there.isSymbolicLink() && (await isFolder(from)) && (await isFolder(to))) {
      const drafts = await readlink(to);
      // The draft's own link, which may lead round in a circle, or one that was borrowed already.
      if ((await lstat(drafts)).isSymbolicLink() || drafts === from) continue;
      await unlink(to);
      await mkdir(to);
      for (const own of await readdir(drafts)) await link(join(drafts, own), join(to, own));
      await borrow(to, from);
    }
  }
}

const isFolder = async (path: string) => (await stat(path).catch(() => null))?.isDirectory() === true;

/** Windows may allow no link to a file; then one that is small enough for a model is copied. */
async function link(from: string, to: string): Promise<void> {
  const found = await stat(from).catch(() => null);
  if (!found) return;
  await symlink(from, to, found.isDirectory() ? "junction" : "file").catch(async () => {
    if (found.isFile() && found.size <= MAX_MODEL_BYTES) await copyFile(from, to).catch(() => {});
  });
}

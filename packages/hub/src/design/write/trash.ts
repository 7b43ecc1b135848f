// The folder that keeps what a write takes out of a project. Each write has a folder of its own in it, named by the
// time of its first use. Nothing in the trash is ever overwritten or pruned.

import { lstat, mkdir, unlink, writeFile } from "node:fs/promises";
import { dirname, join, parse } from "node:path";
import { codeOf } from "../../files.js";
import { idAt } from "./disk.js";
import { moveAcross } from "./place.js";

export function trashOf(root: string): string {
  return join(root, ".gavrovesk", "trash");
}

export class Trash {
  readonly #root: string;
  #folder: Promise<string> | null = null;
  /** This write's folder, once something went into it. */
  folder: string | null = null;

  constructor(root: string) {
    this.#root = root;
  }

  /** Where a deleted file goes: at its own path. The folder for it is made. */
  async place(path: string): Promise<string> {
    const to = join(await this.#open(), path);
    await mkdir(dirname(to), { recursive: true });
    return to;
  }

  /** Keeps bytes that nobody has read, under "replaced", beside what is there already. */
  async keep(file: string, path: string): Promise<void> {
    await moveAcross(file, await freeName(await this.place(join("replaced", path))));
  }

  #open(): Promise<string> {
    this.#folder ??= newFolder(this.#root).then((folder) => {
      this.folder = folder;
      return folder;
    });
    return this.#folder;
  }
}

async function newFolder(root: string): Promise<string> {
  // A project from elsewhere may bring a link of this name, which would have the files land anywhere.
  if (await isLink(root))
    await unlink(root).catch(async (error) => {
      // unless another write has replaced it meanwhile
      if (await isLink(root)) throw error;
    });
  await mkdir(root, { recursive: true });
  await hideFromGit(root);
  // another write may have begun in the same millisecond
  for (let time = Date.now(); ; time++) {
    const folder = join(root, new Date(time).toISOString().replace(/[:.]/g, "-"));
    try {
      await mkdir(folder);
      return folder;
    } catch (error) {
      if (codeOf(error) !== "EEXIST") throw error;
    }
  }
}

const isLink = async (path: string) => (await lstat(path).catch(() => null))?.isSymbolicLink();

/** Keeps a folder of the product's own, or some files in it, out of the person's `git status` and `git add`. */
export async function hideFromGit(folder: string, files: readonly string[] = ["*"]): Promise<void> {
  await writeFile(join(folder, ".gitignore"), `${files.join("\n")}\n`, { flag: "wx" }).catch(() => {});
}

async function freeName(path: string): Promise<string> {
  const { dir, name, ext } = parse(path);
  let free = path;
  for (let n = 2; await idAt(free); n++) free = join(dir, `${name} (${n})${ext}`);
  return free;
}

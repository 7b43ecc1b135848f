// Finds the KiKit for a board. KiKit imports KiCad's `pcbnew`, which only that KiCad's own Python can, so there is one
// KiKit for each major version of KiCad.

import { existsSync, readFileSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { joined } from "@gavrovesk/protocol/text";
import type { KikitStatus } from "@gavrovesk/protocol/wire/panel";
import { type Env, pathWith } from "../env.js";
import { kicadConfigHome } from "../kicad/cli.js";
import { type KicadInstall, kicadFor, kicadInstalls } from "../kicad/installs.js";
import { kicadEnv } from "../kicad/settings.js";
import { run } from "../run.js";
import { dataPath } from "../shipped/data.js";
import { venvPython } from "../uv.js";

export interface KikitLock {
  kikit: string;
  /** The packages that are built from source. */
  sdists: string[];
  /** Texts for uv, in which every artefact has its hash. */
  requirements: string;
  build: string;
}

export const KIKIT_LOCK: KikitLock = JSON.parse(readFileSync(dataPath("kikit-lock.json"), "utf8"));
export const KIKIT_PIN = KIKIT_LOCK.kikit;
export const KIKIT_MIN = "1.8.0";
export const KIKIT_SIZE = "about 60 MB";
export const KIKIT_PACKAGES =
  "KiKit and the Python packages it needs (shapely, numpy, click, commentjson and a few smaller ones), from PyPI, each checked against its pinned hash";
export const NO_KICAD = "No KiCad found. Install KiCad 9 or later.";

/** How to start KiKit. */
export interface KikitEnv {
  python: string;
  /** Put first on PYTHONPATH. */
  extraPath: string | null;
  /** KiCad's programs, put first on PATH. */
  bin: string;
  cli: string;
}

export interface KikitLookup {
  status: KikitStatus;
  /** Only when it is ready. */
  env: KikitEnv | null;
  /** Its `cli` and `version` are empty for a Python that GAVROVESK_KIKIT_PYTHON names and no known KiCad has. */
  kicad: KicadInstall | null;
}

type Place = Pick<KikitEnv, "python" | "extraPath">;

export async function findKikit(home: string, major: number, installs?: readonly KicadInstall[]): Promise<KikitLookup> {
  const kicad = kicadOf(installs ?? (await kicadInstalls()), major);
  const target = kikitHome(home, kicad?.major ?? major);
  const missing: KikitStatus = {
    kicad: kicad && { version: kicad.version, major: kicad.major, python: kicad.python },
    state: "missing",
    version: null,
    where: null,
    install: { version: KIKIT_PIN, target, size: KIKIT_SIZE, packages: KIKIT_PACKAGES },
    error: null,
    note:
      kicad && kicad.major !== major
        ? `The board is in KiCad ${major}'s format; KiCad ${kicad.version} builds the panel in its own.`
        : null,
  };
  if (!kicad) return { status: { ...missing, state: "no-kicad", error: NO_KICAD }, env: null, kicad };

  const { python, bin, cli } = kicad;
  const named = process.env.GAVROVESK_KIKIT_PATH;
  const places = [
    ["env", named ? { python, extraPath: named } : null],
    ["kicad", { python, extraPath: null }],
    ["vesk", installedIn(target, python)],
  ] as const;
  let old: KikitStatus | null = null;
  for (const [where, place] of places) {
    const version = place && (await probeKikit(place.python, place.extraPath, cli));
    if (!place || !version) continue;
    if (!atLeast(version, KIKIT_MIN)) {
      const error = `KiKit ${version} is older than ${KIKIT_MIN}, the first to support KiCad 10 and run DRC through kicad-cli.`;
      old ??= { ...missing, state: "error", version, where, error };
      continue;
    }
    const advice = !atLeast(version, KIKIT_PIN) && `KiKit ${KIKIT_PIN} is recommended (zone fixes for KiCad 10).`;
    const note = joined([missing.note, advice], " ") || null;
    return { status: { ...missing, state: "ready", version, where, note }, env: { ...place, bin, cli }, kicad };
  }
  return { status: old ?? missing, env: null, kicad };
}

function kicadOf(installs: readonly KicadInstall[], major: number): KicadInstall | null {
  const python = process.env.GAVROVESK_KIKIT_PYTHON;
  if (!python) return kicadFor(installs, major);
  return installs.find((one) => one.python === python) ?? { cli: "", bin: dirname(python), python, version: "", major };
}

export const kikitHome = (home: string, major: number): string => join(home, "kikit", `kicad-${major}`);

/** Our own install is a virtual environment, or a folder that KiCad's Python is pointed at. */
export function installedIn(target: string, python: string): Place | null {
  if (existsSync(join(target, "pyvenv.cfg"))) return { python: venvPython(target), extraPath: null };
  return existsSync(join(target, "kikit")) ? { python, extraPath: target } : null;
}

export const atLeast = (version: string, least: string): boolean => naturalOrder(version, least) >= 0;

export async function kikitEnv({ extraPath, bin, cli }: Omit<KikitEnv, "python">): Promise<Env> {
  const { PYTHONNOUSERSITE: _, ...env } = pathWith(await kicadEnv(cli), [bin]);
  return {
    ...env,
    ...(extraPath && { PYTHONPATH: joined([extraPath, env.PYTHONPATH], delimiter) }),
    PYTHONUNBUFFERED: "1",
    PYTHONIOENCODING: "utf-8",
    PYTHONDONTWRITEBYTECODE: "1",
  };
}

const probes = new Map<string, Promise<string | null>>();

/** The version that a Python imports. One that is found is remembered. */
export function probeKikit(python: string, extraPath: string | null, cli: string): Promise<string | null> {
  const key = `${python}\0${extraPath ?? ""}`;
  const ask = async () => {
    const env = await kikitEnv({ extraPath, bin: dirname(python), cli });
    const options = { cwd: kicadConfigHome(), env, timeoutMs: 60_000 };
    const { error, stdout } = await run(python, ["-c", "import kikit; print(kikit.__version__)"], options);
    const version = error ? undefined : /^\s*(\d+\.\d+(?:\.\d+)?)/.exec(stdout)?.[1];
    if (!version) probes.delete(key);
    return version ?? null;
  };
  if (!probes.has(key)) probes.set(key, ask());
  return probes.get(key)!;
}

export const forgetProbes = (): void => probes.clear();

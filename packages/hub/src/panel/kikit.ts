// Finds the KiKit for a board. KiKit imports KiCad's `pcbnew`, which only that KiCad's own Python can, so there is one
// KiKit for each major version of KiCad.

import { existsSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import { naturalOrder } from "@gavrovesk/protocol/order";
import { joined } from "@gavrovesk/protocol/text";
import type { KikitStatus } from "@gavrovesk/protocol/wire/panel";
import { type Env, pathWith } from "../env.js";
import { readFileSync } from "../files.js";
import { isFlatpak } from "../kicad/register/places.js";
import { type Kicad, keyOf, majorOf } from "../kicad/register.js";
import { kicadConfigHome, kicadEnv } from "../kicad/settings.js";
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
const KICAD_MIN = "9";
export const NO_KICAD = `No KiCad found. Install KiCad ${KICAD_MIN} or later.`;

const ONLY_FLATPAK =
  "KiKit can’t be added to KiCad’s Flatpak. For panels, install KiCad from your distribution’s packages, too.";
const NO_PCBNEW = "KiKit needs KiCad’s Python, and this KiCad has none that imports pcbnew.";

/** Why none of these KiCads can run KiKit. */
export const whyNoHost = (kicads: readonly Kicad[]): string =>
  kicads.length === 0 ? NO_KICAD : kicads.some(({ id }) => isFlatpak(id)) ? ONLY_FLATPAK : NO_PCBNEW;

/** A KiCad's Python that can run KiKit. */
export interface KikitHost {
  python: string;
  /** Empty, and without a KiCad, for a Python that GAVROVESK_KIKIT_PYTHON names and no known KiCad has. */
  version: string;
  kicad: Kicad | null;
  major: number;
}

/** How to start KiKit. */
export interface KikitEnv {
  python: string;
  /** Put first on PYTHONPATH. */
  extraPath: string | null;
  kicad: Kicad | null;
}

export interface KikitLookup {
  status: KikitStatus;
  /** Only when it is ready. */
  env: KikitEnv | null;
  host: KikitHost | null;
}

type Place = Pick<KikitEnv, "python" | "extraPath">;

export async function findKikit(home: string, major: number, kicads: readonly Kicad[]): Promise<KikitLookup> {
  const host = hostFor(kicads, major);
  const target = kikitHome(home, host?.major ?? major);
  const missing: KikitStatus = {
    kicad: host && { version: host.version, major: host.major, python: host.python },
    state: "missing",
    version: null,
    where: null,
    install: { version: KIKIT_PIN, target, size: KIKIT_SIZE, packages: KIKIT_PACKAGES },
    error: null,
    needs: null,
    note:
      host && host.major !== major
        ? `The board is in KiCad ${major}'s format; KiCad ${host.version} builds the panel in its own.`
        : null,
  };
  if (!host) {
    const needs = kicads.length === 0 ? KICAD_MIN : null;
    return { status: { ...missing, state: "no-kicad", error: whyNoHost(kicads), needs }, env: null, host };
  }

  const { python, kicad } = host;
  const named = process.env.GAVROVESK_KIKIT_PATH;
  const places = [
    ["env", named ? { python, extraPath: named } : null],
    ["kicad", { python, extraPath: null }],
    ["vesk", installedIn(target, python)],
  ] as const;
  let old: KikitStatus | null = null;
  for (const [where, place] of places) {
    const version = place && (await probeKikit({ ...place, kicad }));
    if (!place || !version) continue;
    if (!atLeast(version, KIKIT_MIN)) {
      const error = `KiKit ${version} is older than ${KIKIT_MIN}, the first to support KiCad 10 and run DRC through kicad-cli.`;
      old ??= { ...missing, state: "error", version, where, error, needs: KIKIT_MIN };
      continue;
    }
    const advice = !atLeast(version, KIKIT_PIN) && `KiKit ${KIKIT_PIN} is recommended (zone fixes for KiCad 10).`;
    const note = joined([missing.note, advice], " ") || null;
    return { status: { ...missing, state: "ready", version, where, note }, env: { ...place, kicad }, host };
  }
  return { status: old ?? missing, env: null, host };
}

/** The KiCads whose Python can run KiKit, in their order. */
export const kikitHosts = (kicads: readonly Kicad[]): KikitHost[] =>
  kicads.flatMap((kicad) => {
    const { id, version, python } = kicad;
    return python && !isFlatpak(id) ? { python: python.file, version, kicad, major: majorOf(kicad) } : [];
  });

function hostFor(kicads: readonly Kicad[], major: number): KikitHost | null {
  const hosts = kikitHosts(kicads);
  const named = process.env.GAVROVESK_KIKIT_PYTHON;
  if (named) return hosts.find(({ python }) => python === named) ?? { python: named, version: "", kicad: null, major };
  return hosts.find((host) => host.major === major) ?? hosts[0] ?? null;
}

export const kikitHome = (home: string, major: number): string => join(home, "kikit", `kicad-${major}`);

/** Our own install is a virtual environment, or a folder that KiCad's Python is pointed at. */
export function installedIn(target: string, python: string): Place | null {
  if (existsSync(join(target, "pyvenv.cfg"))) return { python: venvPython(target), extraPath: null };
  return existsSync(join(target, "kikit")) ? { python, extraPath: target } : null;
}

export const atLeast = (version: string, least: string): boolean => naturalOrder(version, least) >= 0;

export async function kikitEnv({ python, extraPath, kicad }: KikitEnv): Promise<Env> {
  const own = kicad ? await kicadEnv(kicad) : { ...process.env, KICAD_CONFIG_HOME: kicadConfigHome() };
  // KiCad's programs come first, whatever else is installed.
  const { PYTHONNOUSERSITE: _, ...env } = pathWith(own, [dirname(kicad?.id ?? python)]);
  return {
    ...env,
    ...(extraPath && { PYTHONPATH: joined([extraPath, env.PYTHONPATH], delimiter) }),
    PYTHONUNBUFFERED: "1",
    PYTHONIOENCODING: "utf-8",
    PYTHONDONTWRITEBYTECODE: "1",
  };
}

/** By the Python, the path and the KiCad. */
const probes = new Map<string, Promise<string | null>>();

/** The version that a Python imports. One that is found is remembered. */
export function probeKikit(place: KikitEnv): Promise<string | null> {
  const { python, extraPath, kicad } = place;
  const key = [python, extraPath ?? "", kicad ? keyOf(kicad) : ""].join("\0");
  const ask = async () => {
    const env = await kikitEnv(place);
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

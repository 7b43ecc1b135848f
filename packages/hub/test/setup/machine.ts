// A made-up machine for the setup service: it has nothing, until a test's probes say otherwise.

import { templateById } from "@gavrovesk/hub/agents/templates";
import { readChoices } from "@gavrovesk/hub/setup/choices";
import type { SetupProbes } from "@gavrovesk/hub/setup/probes";
import { SystemService, type SystemServiceOptions } from "@gavrovesk/hub/setup/service";
import type { AgentConnection } from "@gavrovesk/protocol/wire/agents";
import type { EmStatus } from "@gavrovesk/protocol/wire/em";
import type { SetupState } from "@gavrovesk/protocol/wire/system";
import { onTestFinished } from "vitest";
import { scratch } from "../../../../testing/kicad.js";
import { kicadAt, registerOf } from "../../../../testing/kicads.js";

/**
 * The final newline matters: the plans' tests append a `VERSION_ID` line to this text.
 */
export const DEBIAN = 'ID=debian\nHOME_URL="https://www.debian.org/"\n';

/**
 * `more` is spread last, so a test can override even `source`, which otherwise follows from the
 * state.
 */
export const solver = (state: EmStatus["state"], more: Partial<EmStatus> = {}): EmStatus => ({
  state,
  version: "2.1",
  download: "about 300 MB",
  size: "about 1 GB",
  error: null,
  platform: "linux-x64",
  source: state === "ready" ? "vesk" : null,
  ...more,
});

/**
 * An id without a template gets no sign-in command. The cast lets `harness` be any string, so a
 * misspelled one is not caught by the compiler.
 */
export const agent = (harness: string, signedIn: boolean | null) =>
  ({
    harness,
    installed: true,
    path: "/bin/agent",
    version: "1.2",
    signedIn,
    via: null,
    signInCommand: templateById(harness)?.signIn ?? null,
    canSignIn: !["gemini", "opencode"].includes(harness),
    error: null,
  }) as AgentConnection;

/**
 * The major version is read from the front of the text: "9.0.7" gives 9.
 */
export const kikit = (version: string, found: string | null = null, error: string | null = null) => ({
  kicad: { python: "/bin/python3", version, kicad: null, major: Number.parseInt(version, 10) },
  version: found,
  error,
  where: found ? ("vesk" as const) : null,
  python: "3.11.2",
});

/**
 * Answers for a bare computer, so a test states only what differs. `simulator` has no entry here,
 * so rows that find an ngspice bring their own.
 */
const NOTHING: Partial<SetupProbes> = {
  kicadApi: async () => null,
  kicadRunning: async () => false,
  kicadRelease: async () => null,
  plugin: async () => false,
  ngspice: () => null,
  emStatus: async () => solver("missing"),
  emPython: async () => null,
  missingLibs: async () => [],
  kikits: async () => [],
  git: async () => ({ ok: false, version: null, path: null }),
  agents: async () => [],
  nodeVersion: async () => null,
  tools: () => ({}),
  terminal: () => false,
};

/** `found` are its KiCads, to which a test may add. */
export function machine({ kicad, ...options }: Partial<SystemServiceOptions> & { kicad?: string } = {}) {
  // The path goes to `kicadAt` as given; without one, the machine has no KiCad.
  const found = kicad === undefined ? [] : [kicadAt(kicad)];
  const seen = { found, ngspice: [] as (string | null)[], told: [] as SetupState[] };
  // Settled before the service is made, because the KiCad register reads the saved choices from
  // the same folder.
  const home = options.home ?? scratch("home");
  const service = new SystemService({
    home,
    userHome: home,
    env: {},
    platform: "linux",
    // This and the other plain defaults stand before `...options`, which may replace them. The
    // probes stand after it and are merged one by one; otherwise a single given probe would drop
    // all of `NOTHING`.
    osRelease: () => DEBIAN,
    kicads: registerOf(found, () => options.env?.GAVROVESK_KICAD_CLI ?? readChoices(home).kicadCli),
    emInstall: async () => solver("ready"),
    setNgspice: (lib) => seen.ngspice.push(lib),
    onChange: (state) => seen.told.push(state),
    ...options,
    probes: { ...NOTHING, ...options.probes },
  });
  // Works only while a test runs, so `machine` can't be called from the body of a `describe`.
  onTestFinished(() => service.close());
  return { service, home, seen };
}

/**
 * The `!` checks nothing: an id without a row gives undefined.
 */
export const rowIn = (state: unknown, id: string) => (state as SetupState).rows.find((row) => row.id === id)!;

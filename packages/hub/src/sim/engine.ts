// The simulator that goes with the KiCad in use. What was found, or that nothing was, is remembered until `reset`.

import type { SimStatus } from "@gavrovesk/protocol/wire/sim";
import { ENGINE_FAILED, findNgspice, type NgspiceInstall, ngspiceWhy } from "./engine/find.js";
import { runEngine } from "./engine/run.js";

const PROBE = "* version\nV1 a 0 dc 1\nR1 a 0 1k\n.op\n.end";
const PROBE_MS = 20_000;

export class Engine {
  readonly #cli: () => string | null;
  #found: { cli: string | null; install: NgspiceInstall | null; version: string | null } | null = null;

  constructor(cli: () => string | null) {
    this.#cli = cli;
  }

  /** Its version, once `status` has asked for that. */
  get name(): string {
    return this.#found?.version ?? "ngspice";
  }

  /** Fails with the reason why there is none. */
  install(): NgspiceInstall {
    const { install, cli } = this.#look();
    if (!install) throw new Error(whyNone(cli));
    return install;
  }

  async status(): Promise<SimStatus> {
    const found = this.#look();
    const { install, cli: kicad } = found;
    if (!install) return { found: false, version: null, lib: null, kicad, why: whyNone(kicad) };
    const { lib } = install;
    if (found.version === null) {
      const job = { lib, codemodels: [], behavior: null, deck: PROBE, vectors: [], all: false, noise: false };
      const { ok, error, version } = await runEngine(job, { timeoutMs: PROBE_MS });
      if (!ok) return { found: false, version: null, lib, kicad, why: `The KiCad simulator would not start: ${error}` };
      found.version = version;
    }
    return { found: true, version: found.version, lib, kicad };
  }

  reset(): void {
    this.#found = null;
  }

  #look() {
    const cli = this.#cli();
    if (this.#found?.cli !== cli) this.#found = { cli, install: findNgspice(cli), version: null };
    return this.#found;
  }
}

const whyNone = (cli: string | null) => ngspiceWhy(cli) ?? ENGINE_FAILED;

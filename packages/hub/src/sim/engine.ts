// The simulator that goes with the KiCad in use. What was found, or that nothing was, is remembered until `reset`.

import type { SimStatus } from "@gavrovesk/protocol/wire/sim";
import { type Kicad, keyOf, nameOf } from "../kicad/register.js";
import { ENGINE_FAILED, findNgspice, type NgspiceInstall, ngspiceWhy } from "./engine/find.js";
import { runEngine } from "./engine/run.js";

/**
 * SPICE takes a deck's first line as its title, so the circuit begins at V1: 1 V across 1k, a
 * single operating point.
 */
const PROBE = "* version\nV1 a 0 dc 1\nR1 a 0 1k\n.op\n.end";
const PROBE_MS = 20_000;

export class Engine {
  readonly #kicad: () => Promise<Kicad | null>;
  /**
   * A null `install` is an answer too and is kept like a found one; a null `version` means that no
   * probe has yet told it.
   */
  #found: { kicad: Kicad | null; install: NgspiceInstall | null; version: string | null } | null = null;

  constructor(kicad: () => Promise<Kicad | null>) {
    this.#kicad = kicad;
  }

  /** Its version, once `status` has asked for that. */
  get name(): string {
    return this.#found?.version ?? "ngspice";
  }

  /** Fails with the reason why there is none. */
  async install(): Promise<NgspiceInstall> {
    const { install, kicad } = await this.#look();
    if (!install) throw new Error(whyNone(kicad));
    return install;
  }

  async status(): Promise<SimStatus> {
    const found = await this.#look();
    const { install } = found;
    const kicad = found.kicad && nameOf(found.kicad);
    if (!install) return { found: false, version: null, lib: null, kicad, why: whyNone(found.kicad) };
    const { lib } = install;
    // The engine is started only while no version is known. A failed probe stores nothing, so the
    // next call tries again.
    if (found.version === null) {
      const job = { lib, codemodels: [], behavior: null, deck: PROBE, vectors: [], all: false, noise: false };
      const { ok, error, version } = await runEngine(job, { timeoutMs: PROBE_MS });
      if (!ok) return { found: false, version: null, lib, kicad, why: `The KiCad simulator would not start: ${error}` };
      // This goes to the object taken before the wait. If `reset` or a changed KiCad replaced
      // `#found` meanwhile, the new entry keeps its null and is probed itself.
      found.version = version;
    }
    return { found: true, version: found.version, lib, kicad };
  }

  reset(): void {
    this.#found = null;
  }

  async #look() {
    const kicad = await this.#kicad();
    let found = this.#found;
    // Without a KiCad both sides are null and equal, so that search isn't repeated either. Another
    // key discards install and version together.
    if (!found || (found.kicad && keyOf(found.kicad)) !== (kicad && keyOf(kicad)))
      this.#found = found = { kicad, install: findNgspice(kicad), version: null };
    return found;
  }
}

const whyNone = (kicad: Kicad | null) => ngspiceWhy(kicad) ?? ENGINE_FAILED;

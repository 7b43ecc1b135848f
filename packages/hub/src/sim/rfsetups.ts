// The simulation service's way to the EM service: an RF setup, named by its id, is run, drawn and judged by that. What
// only reads answers null when the EM service fails.

import type { EmModelView } from "@gavrovesk/protocol/emmodel";
import type { BoardOverlay } from "@gavrovesk/protocol/overlay";
import type { PlotSpec, PolarSpec, SmithSpec } from "@gavrovesk/protocol/plot";
import type { RfSetup } from "@gavrovesk/protocol/sim/document";
import type {
  AntennaPlan,
  EmProjectStatus,
  MatchRequest,
  RfLatest,
  SetupResults,
  TuneRequest,
} from "@gavrovesk/protocol/wire/em";
import type { AntennaAnalysis } from "@gavrovesk/protocol/wire/runs";
import type { JudgedAnalysis, SetupRan, SimSetupRow, UnrunAnalysis } from "@gavrovesk/protocol/wire/sim";
import { fieldOverlay } from "../em/field.js";
import { emMatchRequest, emTuneRequest } from "../em/requests.js";
import type { EmService, PlanHow } from "../em/service.js";
import { remember } from "../remember.js";
import { askedOf, type RfRequest, rfMatchRequest, rfOwnKey, rfRequest, rfTuneRequest, unlessRefused } from "./rf.js";
import { judgedRf, keptStale, ownStale, type RfResult, rfBlocked, rfResult, rfRow, unrunRf } from "./rfrows.js";
import { antennaPlot, antennaPlots, antennaPolar, antennaSmith, feedPlot, feedSmith } from "./rfspec.js";

/**
 * What the class needs from its surroundings. Neither answer is held between calls: the document
 * is read anew by each method that looks up a setup, so an edit counts from the next call on, and
 * the EM service is awaited at each use.
 */
export interface RfHost {
  read(projectId: string): Promise<{ rf: readonly RfSetup[] }>;
  em(): Promise<EmService>;
}

const OVERLAYS_KEPT = 16;
/**
 * One object shared by feeds and by antennas whose kept results could not be read, so code that
 * receives it must only read it or spread it into a copy.
 */
const NOTHING_KEPT: SetupResults = { tune: null, match: null };

/**
 * Lookups come in two kinds: #find leaves an unknown id to the caller, which answers null, while
 * #need throws with a list of the setups there are. The EM status comes in two kinds as well:
 * through #status a failed call turns into null, and where status is called directly the failure
 * reaches the caller.
 */
export class RfSetups {
  readonly #host: RfHost;
  /** By the board's hash and the setup's content; the oldest first. */
  readonly #overlays = new Map<string, BoardOverlay | null>();

  constructor(host: RfHost) {
    this.#host = host;
  }

  async rows(projectId: string, { rf }: { rf: readonly RfSetup[] }): Promise<SimSetupRow[]> {
    if (rf.length === 0) return [];
    // Promise.all keeps the order of rf, which is what lets kept[i] below be paired with the setup
    // at the same index.
    const kept = await Promise.all(rf.map((setup) => this.#keptOf(projectId, setup)));
    const status = await this.#status(projectId);
    const runs = (await this.#host.em()).progress(projectId);
    return rf.map((setup, i) =>
      rfRow(
        setup,
        status,
        runs.find(({ setupId }) => setupId === setup.id),
        kept[i]!,
      ),
    );
  }

  /**
   * An empty list is passed on too, as judgedRf also judges results that belong to no setup. It
   * needs a real status, so a failing status call rejects here.
   */
  async judged(projectId: string, { rf }: { rf: readonly RfSetup[] }): Promise<JudgedAnalysis[]> {
    return judgedRf(rf, await (await this.#host.em()).status(projectId));
  }

  async unrun(projectId: string, { rf }: { rf: readonly RfSetup[] }): Promise<UnrunAnalysis[]> {
    // Only setups can be unrun, so without one the EM service is left alone.
    if (rf.length === 0) return [];
    const unrun = unrunRf(rf, await (await this.#host.em()).status(projectId));
    return Promise.all(
      unrun.map(async (one) => {
        // unrunRf takes its setupId from this same list, so the lookup always finds the setup.
        const why = await this.#unsolvable(projectId, rf.find(({ id }) => id === one.setupId)!);
        // Only the fact is passed on, not the reason. The property is left out, never false, when
        // nothing speaks against a run.
        return { ...one, ...(why !== null && { unsolvable: true as const }) };
      }),
    );
  }

  /** An antenna setup's Tune and Match. */
  async latest(projectId: string, setupId: string): Promise<RfLatest | null> {
    const setup = await this.#find(projectId, setupId);
    // An unknown id and a feed both end here, as Tune and Match are an antenna's.
    if (setup?.kind !== "antenna") return null;
    const [status, kept] = await Promise.all([this.#status(projectId), this.#keptOf(projectId, setup)]);
    // Staleness is worked out at each call from the setup and the board as they are now, so a kept
    // result can turn stale, or hold again, without being touched.
    const tune = kept.tune && { ...kept.tune, stale: keptStale(setup, "tune", kept.tune, status) };
    const match = kept.match && { ...kept.match, stale: keptStale(setup, "match", kept.match, status) };
    const result = rfResult(setup, status);
    // The charts treat the two unequally: a stale Tune is left out, a stale Match is still drawn.
    // The antenna's own result is drawn either way and carries its own stale flag.
    const plots = antennaPlots({
      antenna: setup.footprint || setup.net || setupId,
      result: result && "kind" in result ? result : null,
      stale: result !== null && ownStale(setup, result, status),
      tune: tune && !tune.stale ? tune.result : null,
      match: match?.result ?? null,
      band: setup.bands[0],
    });
    return { setupId, tune, match, blocked: rfBlocked(setup, status), plots };
  }

  /**
   * A setup's own check or analysis, and whether it answers just what the setup asks for now; null before its first.
   */
  async result(projectId: string, setupId: string): Promise<{ result: RfResult; isAsked: boolean } | null> {
    const setup = await this.#need(projectId, setupId);
    const result = rfResult(setup, await this.#status(projectId));
    // Compares the keys of the requests only. ownStale also looks at the board, so a result can be
    // stale and still be just what was asked. An incomplete setup has the key null, which matches
    // no result.
    return result && { result, isAsked: rfOwnKey(setup) === result.key };
  }

  /**
   * Goes through latest, so the answer carries the same stale flag; null for a feed and before the
   * first Tune or Match.
   */
  async kept(projectId: string, setupId: string, kind: AntennaAnalysis): Promise<RfLatest[AntennaAnalysis]> {
    return (await this.latest(projectId, setupId))?.[kind] ?? null;
  }

  async antennaPlan(projectId: string, setupId: string, how: PlanHow): Promise<AntennaPlan> {
    const { kind, request } = rfRequest(await this.#need(projectId, setupId));
    if (kind === "feed") throw new Error(`${setupId} is a feed.`);
    return (await this.#host.em()).planAntenna(projectId, request, how);
  }

  async plot(projectId: string, setupId: string): Promise<PlotSpec | null> {
    const result = await this.#result(projectId, setupId);
    // Only antenna results carry a kind, which is how the two types are told apart here and in the
    // methods below.
    return result && ("kind" in result ? antennaPlot(result) : feedPlot(result));
  }

  async smith(projectId: string, setupId: string): Promise<SmithSpec | null> {
    const result = await this.#result(projectId, setupId);
    return result && ("kind" in result ? antennaSmith(result) : feedSmith(result));
  }

  async polar(projectId: string, setupId: string): Promise<PolarSpec | null> {
    const result = await this.#result(projectId, setupId);
    return result && "kind" in result ? antennaPolar(result) : null;
  }

  async overlay(projectId: string, setupId: string, view: "field" | null): Promise<BoardOverlay | null> {
    const setup = await this.#find(projectId, setupId);
    if (!setup) return null;
    if (view !== "field") return this.#modelOverlay(projectId, setup);
    // The empty object stands in for a missing result, so that both names are undefined and the
    // next line answers null.
    const { field, fieldUrl } = rfResult(setup, await this.#status(projectId)) ?? {};
    return field && fieldUrl ? fieldOverlay(field, fieldUrl, await this.#modelOverlay(projectId, setup)) : null;
  }

  async model(projectId: string, setupId: string): Promise<EmModelView | null> {
    const setup = await this.#find(projectId, setupId);
    // A setup that can't be asked yet has no model to show and gives null; a failure of the
    // service's own model call is not caught.
    const request = setup && unlessRefused(() => rfRequest(setup));
    return request ? (await this.#host.em()).model(projectId, request) : null;
  }

  async run(projectId: string, setupId: string, analysis?: AntennaAnalysis): Promise<SetupRan> {
    const em = await this.#host.em();
    // With an analysis the request comes from analysisRequest and has passed its checks; without
    // one the setup's kind decides between a feed run and an antenna run.
    if (analysis) {
      const request = await this.analysisRequest(projectId, setupId, analysis);
      if (analysis === "tune")
        return { kind: "tune", setupId, result: await em.tuneAntenna(projectId, request, { setupId }) };
      return { kind: "match", setupId, result: await em.match(projectId, request, { setupId }) };
    }
    const { kind, request } = await this.request(projectId, setupId);
    if (kind === "feed") return { kind, setupId, result: await em.run(projectId, request, { setupId }) };
    return { kind, setupId, result: await em.runAntenna(projectId, request, { setupId }) };
  }

  /** Why no solver can ever run a setup; null for one that may run. */
  async unsolvable(projectId: string, setupId: string): Promise<string | null> {
    return this.#unsolvable(projectId, await this.#need(projectId, setupId));
  }

  /** Of a setup's own check or analysis. */
  async request(projectId: string, setupId: string): Promise<RfRequest> {
    return rfRequest(await this.#need(projectId, setupId));
  }

  /** An antenna setup's Tune or Match request, checked. */
  async analysisRequest(projectId: string, setupId: string, analysis: string): Promise<TuneRequest | MatchRequest> {
    // The parameter is a plain string, so this is checked at run time, before anything is read.
    if (analysis !== "tune" && analysis !== "match") throw new Error("The analysis is tune or match.");
    const setup = await this.#need(projectId, setupId);
    // Built before the EM status is asked, so a setup with a wrong or missing value is refused for
    // that first.
    const request = analysis === "tune" ? emTuneRequest(rfTuneRequest(setup)) : emMatchRequest(rfMatchRequest(setup));
    // Any result of the antenna itself is enough, a stale one included.
    if (rfResult(setup, await this.#status(projectId))) return request;
    // Asked before advising to run the antenna analysis, as that advice would lead nowhere for a
    // setup no solver can take.
    const why = await this.#unsolvable(projectId, setup);
    if (why !== null) throw new Error(why);
    throw new Error(`${setupId}’s antenna has no analysis yet: run its antenna analysis first, then ${analysis} it.`);
  }

  async cancel(projectId: string, setupId: string): Promise<void> {
    (await this.#host.em()).cancelSetup(projectId, setupId);
  }

  /** For a setup that was removed. */
  async forget(projectId: string, setupId: string): Promise<void> {
    await (await this.#host.em()).forgetSetup(projectId, setupId);
  }

  async #unsolvable(projectId: string, setup: RfSetup): Promise<string | null> {
    // Uses askedOf, not rfRequest, so that a feed with a sweep but no band is asked about too. A
    // setup that can't be put as a request gives null, the same answer as one that may run.
    const asked = unlessRefused(() => askedOf(setup));
    return asked && (await this.#host.em()).unsolvable(projectId, asked);
  }

  async #find(projectId: string, setupId: string): Promise<RfSetup | undefined> {
    return (await this.#host.read(projectId)).rf.find(({ id }) => id === setupId);
  }

  async #need(projectId: string, setupId: string): Promise<RfSetup> {
    const { rf } = await this.#host.read(projectId);
    const setup = rf.find(({ id }) => id === setupId);
    if (setup) return setup;
    const others = rf.map(({ id, name }) => `${id} ${name}`).join(", ");
    throw new Error(`No RF setup ${setupId}. ${others ? `Setups: ${others}.` : "The project has none yet."}`);
  }

  async #status(projectId: string): Promise<EmProjectStatus | null> {
    return (await this.#host.em()).status(projectId).catch(() => null);
  }

  async #keptOf(projectId: string, { id, kind }: RfSetup): Promise<SetupResults> {
    return kind === "antenna"
      ? (await this.#host.em()).setupResults(projectId, id).catch(() => NOTHING_KEPT)
      : NOTHING_KEPT;
  }

  async #result(projectId: string, setupId: string): Promise<RfResult | null> {
    const setup = await this.#find(projectId, setupId);
    return setup ? rfResult(setup, await this.#status(projectId)) : null;
  }

  async #modelOverlay(projectId: string, setup: RfSetup): Promise<BoardOverlay | null> {
    // no board, or one that can't be read
    const board = await (await this.#host.em()).board(projectId).catch(() => null);
    if (!board) return null;
    // These fields are left out of the key, so renaming a setup or saving it unchanged keeps its
    // overlay, and two setups of equal content share one. The board gets the whole setup, so its
    // overlay must not depend on them.
    const { id: _id, rev: _rev, at: _at, by: _by, name: _name, ...content } = setup;
    const key = `${board.key}:${JSON.stringify(content)}`;
    // Tested with has, since null is a kept answer as well and must not be asked for again. A
    // rejected ask is not kept.
    const overlay = this.#overlays.has(key) ? this.#overlays.get(key)! : await board.ask("rfOverlay", setup);
    // Called on a hit as well as on a miss, with the same key and value.
    remember(this.#overlays, key, overlay, OVERLAYS_KEPT);
    return overlay;
  }
}

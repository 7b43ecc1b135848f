// The hub's live link to the board editors that run on this machine: which one holds a board, what is selected there,
// showing parts or a net there, and whether its board is the one that a text has. Connections are made when first asked
// for and kept for as long as their KiCad runs.

import { join } from "node:path";
import { BoardFile } from "@gavrovesk/kicad/board";
import { messageOf } from "@gavrovesk/protocol/text";
import type { KicadSelection } from "@gavrovesk/protocol/wire/kicad";
import { samePath } from "../../paths.js";
import { offThread } from "../../threads.js";
import { type ApiItem, type FootprintItem, KicadApi, KicadApiError, type OpenBoard } from "./client.js";

/** The waits before a socket that failed is tried again: each is twice the last. */
export const RETRY_MS = 3000;
export const MAX_RETRY_MS = 30_000;

const FOUND_MS = 1000;
const FOOTPRINTS_MS = 5000;

/** From this length on a board text is read in a thread of its own. */
const LARGE = 1 << 20;

export interface LinkConnection {
  api: KicadApi;
  /** KiCad's version text, such as "9.0.4". */
  version: string;
}

/** A board editor that holds a board. */
export interface LinkedBoard {
  api: KicadApi;
  board: OpenBoard;
  version: string;
}

export interface FootprintIndex {
  byRef: Map<string, FootprintItem>;
  /** The id of a pad, a text or a drawing to its footprint's reference. */
  partOf: Map<string, string>;
  /** Net name to the ids of its pads. */
  padsByNet: Map<string, string[]>;
}

/** The net wins when both are given. */
export interface ShowTarget {
  refs?: readonly string[];
  net?: string;
}

interface Timed<T> {
  at: number;
  answer: Promise<T>;
}

export class KicadLink {
  readonly #conns = new Map<string, Promise<LinkConnection | null>>();
  readonly #failed = new Map<string, { at: number; wait: number }>();
  readonly #found = new Map<string, Timed<LinkedBoard | null>>();
  readonly #parts = new Map<string, Timed<FootprintIndex>>();

  /** `sockets` lists where KiCads may listen, in a stable order. */
  constructor(readonly sockets: () => Promise<string[]>) {}

  /**
   * The connection to one socket, made or reused. Never fails: a KiCad that doesn't answer is left alone for a while.
   */
  connection(socket: string): Promise<LinkConnection | null> {
    const known = this.#conns.get(socket);
    if (known) return known;
    const failure = this.#failed.get(socket);
    if (failure && performance.now() - failure.at < failure.wait) return Promise.resolve(null);
    const attempt: Promise<LinkConnection | null> = connect(socket).then(
      (made) => {
        this.#failed.delete(socket);
        return made;
      },
      (error: NodeJS.ErrnoException) => {
        if (this.#conns.get(socket) !== attempt) return null;
        this.#conns.delete(socket);
        // No KiCad is there, which costs nothing to find out again.
        if (error.code === "ENOENT" || error.code === "ECONNREFUSED") return null;
        const wait = failure ? Math.min(failure.wait * 2, MAX_RETRY_MS) : RETRY_MS;
        this.#failed.set(socket, { at: performance.now(), wait });
        return null;
      },
    );
    this.#conns.set(socket, attempt);
    return attempt;
  }

  /** A connection that is open now; one whose KiCad is gone is made anew. */
  async open(socket: string): Promise<(LinkConnection & { socket: string }) | null> {
    const attempt = this.connection(socket);
    let made = await attempt;
    if (made && !made.api.open) {
      if (this.#conns.get(socket) === attempt) this.#conns.delete(socket);
      made = await this.connection(socket);
    }
    return made?.api.open ? { ...made, socket } : null;
  }

  /** Every KiCad that answers, in the order of the sockets. */
  async live(): Promise<(LinkConnection & { socket: string })[]> {
    const opened = await Promise.all((await this.sockets()).map((socket) => this.open(socket)));
    return opened.filter((connection) => connection !== null);
  }

  /** The version of the first KiCad that answers; null when none runs or its API is off. */
  async available(): Promise<string | null> {
    return (await this.live())[0]?.version ?? null;
  }

  /** The editor that holds the board at an absolute path. */
  async find(abs: string): Promise<LinkedBoard | null> {
    let known = this.#found.get(abs);
    while (known && performance.now() - known.at < FOUND_MS) {
      const linked = await known.answer;
      if (!linked || linked.api.open) return linked;
      if (this.#found.get(abs) === known) this.#found.delete(abs);
      known = this.#found.get(abs);
    }
    const answer = this.#search(abs);
    this.#found.set(abs, { at: performance.now(), answer });
    return answer;
  }

  async #search(abs: string): Promise<LinkedBoard | null> {
    const held = await Promise.all((await this.live()).map((connection) => this.#boards(connection)));
    for (const { api, version, boards } of held)
      for (const board of boards)
        if (board.projectPath !== "" && samePath(join(board.projectPath, board.file), abs))
          return { api, board, version };
    return null;
  }

  async #boards(connection: LinkConnection & { socket: string }): Promise<LinkConnection & { boards: OpenBoard[] }> {
    try {
      return { ...connection, boards: await connection.api.boards() };
    } catch {
      const again = connection.api.open ? null : await this.open(connection.socket);
      return { ...(again ?? connection), boards: again ? await again.api.boards().catch(() => []) : [] };
    }
  }

  /** What the board's editor has placed. While KiCad is busy the last reading stands in: ids do not change. */
  footprints(abs: string, linked: LinkedBoard): Promise<FootprintIndex> {
    const earlier = this.#parts.get(abs);
    if (earlier && performance.now() - earlier.at < FOOTPRINTS_MS) return earlier.answer;
    const fresh = linked.api.footprints(linked.board).then(indexed);
    const reading = { at: performance.now(), answer: earlier ? fresh.catch(() => earlier.answer) : fresh };
    this.#parts.set(abs, reading);
    reading.answer.catch(() => {
      if (this.#parts.get(abs) === reading) this.#parts.delete(abs);
    });
    return reading.answer;
  }

  /** Forgets what was found out about a board, as it changed. */
  invalidate(abs: string): void {
    this.#found.delete(abs);
    this.#parts.delete(abs);
  }

  /** What is selected on a board; null when no editor holds it. */
  async selection(abs: string): Promise<KicadSelection | null> {
    const linked = await this.find(abs);
    if (!linked) return null;
    const items = await linked.api.selection(linked.board);
    // A piece of a part needs the footprints to be named: have them ready for the next question.
    if (!this.#parts.has(abs) && !items.some(isPiece)) this.footprints(abs, linked).catch(() => {});
    return this.named(abs, linked, items);
  }

  async named(abs: string, linked: LinkedBoard, items: readonly ApiItem[]): Promise<KicadSelection> {
    const parts = new Set<string>();
    const nets = new Set<string>();
    let other = false;
    // A click on a part's body selects the text on it rather than the part.
    const partOf = items.some(isPiece)
      ? await this.footprints(abs, linked).then(
          (index) => index.partOf,
          () => new Map<string, string>(),
        )
      : null;
    for (const item of items) {
      const ref = item.kind === "footprint" ? item.ref : partOf?.get(item.id);
      if (ref) parts.add(ref);
      else if (item.kind === "other") other = true;
      if ("net" in item && item.net !== "") nets.add(item.net);
    }
    return { parts: [...parts], nets: [...nets], ...(other && { other }) };
  }

  /** Selects parts, or a net's pads, in the board's editor and brings them into view. */
  async show(abs: string, target: ShowTarget): Promise<{ shown: number; selection: KicadSelection }> {
    const linked = await this.find(abs);
    if (!linked) throw new Error("The board is not open in KiCad.");
    const { api, board } = linked;
    const { net, refs = [] } = target;
    let index = await this.footprints(abs, linked);
    if (net === undefined && refs.some((ref) => !index.byRef.has(ref))) {
      this.#parts.delete(abs);
      index = await this.footprints(abs, linked);
    }

    const pads = net === undefined ? [] : (index.padsByNet.get(net) ?? []);
    let ids = net === undefined ? refs.flatMap((ref) => index.byRef.get(ref)?.id ?? []) : pads;
    if (ids.length === 0)
      throw new Error(
        net === undefined
          ? `${refs.join(", ")} not found in the board open in KiCad.`
          : `No pads on ${net} in the board open in KiCad.`,
      );
    // KiCad 9 answers "busy" for as long as a single pad is selected.
    const instead = pads.length === 1 && kicadMajor(linked.version) === 9 ? footprintOf(index, pads[0]!) : undefined;
    if (instead) ids = [instead.id];

    await api.clearSelection(board);
    const selected = await api.select(board, ids);
    if (net !== undefined && !instead) await api.runAction("pcbnew.EditorControl.highlightNetSelection");
    await api.runAction("common.Control.centerSelection");
    return { shown: ids.length, selection: await this.named(abs, linked, selected) };
  }

  /**
   * The parts of a board text that KiCad's open board does not show as the text has them. After a reload that KiCad
   * could not read, these are all.
   */
  async differs(linked: LinkedBoard, text: string): Promise<string[]> {
    const shown = new Map<string, number>();
    for (const { ref, value, lib } of await linked.api.footprints(linked.board)) {
      const key = JSON.stringify([ref, value, lib]);
      shown.set(key, (shown.get(key) ?? 0) + 1);
    }
    const placed: PlacedPart[] =
      text.length > LARGE ? await offThread(import.meta.url, placedParts, [text]) : placedParts(text);
    const missing: string[] = [];
    for (const part of placed) {
      const key = JSON.stringify(part);
      const left = shown.get(key) ?? 0;
      if (left > 0) shown.set(key, left - 1);
      else if (part[0] !== "") missing.push(part[0]);
    }
    return missing;
  }

  /** Closes every connection, also one that is still being made. */
  close(): void {
    for (const attempt of this.#conns.values()) attempt.then((made) => made?.api.close());
    for (const known of [this.#conns, this.#failed, this.#found, this.#parts]) known.clear();
  }
}

async function connect(socket: string): Promise<LinkConnection> {
  const api = await KicadApi.connect(socket);
  try {
    return { api, version: (await api.version()).full };
  } catch (error) {
    api.close();
    throw error;
  }
}

function indexed(footprints: readonly FootprintItem[]): FootprintIndex {
  const index: FootprintIndex = { byRef: new Map(), partOf: new Map(), padsByNet: new Map() };
  for (const footprint of footprints) {
    index.byRef.set(footprint.ref, footprint);
    for (const id of footprint.drawn) index.partOf.set(id, footprint.ref);
    for (const { id, net } of footprint.pads) {
      index.partOf.set(id, footprint.ref);
      if (net === "") continue;
      const pads = index.padsByNet.get(net);
      if (pads) pads.push(id);
      else index.padsByNet.set(net, [id]);
    }
  }
  return index;
}

const isPiece = ({ kind }: ApiItem) => kind === "pad" || kind === "other";

const footprintOf = (index: FootprintIndex, pad: string) => index.byRef.get(index.partOf.get(pad) ?? "");

type PlacedPart = [reference: string, value: string, library: string];

/** The footprints of a board text, in file order. */
export function placedParts(text: string): PlacedPart[] {
  const footprints = new BoardFile("board.kicad_pcb", text).footprints();
  return footprints.map(({ reference, value, libId }) => [reference, value, libId]);
}

/** Where an item at the top of a board begins: on a line of its own, one tab in. */
const TOP_ITEM = "\n\t(";
const STRIDE = 1 << 16;

/**
 * Whether two board texts, as KiCad saves them, hold the same items. KiCad 10 writes some of them, teardrops for
 * instance, in another order each time that it loads a board.
 */
export function sameBoard(a: string, b: string): boolean {
  if (a === b) return true;
  const ours = itemsOnly(a);
  const theirs = itemsOnly(b);
  if (ours.length !== theirs.length) return false;
  const length = ours.length;
  const itemEnd = (text: string, start: number) => {
    const next = text.indexOf(TOP_ITEM, start + 1);
    return next < 0 ? length : next;
  };

  // Only the items between two places where the texts agree are told apart: those are few, and a board may have 70 MB.
  const left: string[] = [];
  const right: string[] = [];
  for (let from = 0; from < length; ) {
    let at = from;
    while (at < length && ours.slice(at, at + STRIDE) === theirs.slice(at, at + STRIDE)) at += STRIDE;
    if (at >= length) break;
    from = Math.max(from, ours.lastIndexOf(TOP_ITEM, at - TOP_ITEM.length));
    let i = from;
    let j = from;
    do {
      if (i <= j) {
        const end = itemEnd(ours, i);
        left.push(ours.slice(i, end));
        i = end;
      } else {
        const end = itemEnd(theirs, j);
        right.push(theirs.slice(j, end));
        j = end;
      }
    } while (i !== j);
    from = i;
  }
  left.sort();
  right.sort();
  return left.length === right.length && left.every((item, i) => item === right[i]);
}

/** A board's text with plain line ends, up to the parenthesis that closes it. */
function itemsOnly(text: string): string {
  const plain = (text.includes("\r") ? text.replaceAll("\r\n", "\n") : text).trimEnd();
  return plain.endsWith("\n)") ? plain.slice(0, -2) : plain;
}

/** The major version; a nightly such as 9.99 belongs to the next one. */
export function kicadMajor(version: string): number {
  const [major = 0, minor = 0] = version.split(".").map((part) => Number.parseInt(part, 10) || 0);
  return minor >= 99 ? major + 1 : major;
}

/** A dialog is open or a tool in use in KiCad. */
export const isBusy = (error: unknown): error is KicadApiError =>
  error instanceof KicadApiError && error.status === "busy";

/** A failure on the link as a sentence for the person. */
export function linkError(error: unknown): string {
  if (isBusy(error)) {
    const busy = "KiCad is busy: close any open dialog or finish the current tool in KiCad, then try again.";
    return kicadMajor(error.kicad) === 9
      ? `${busy} KiCad 9 is also busy while a single track, pad, zone or shape is selected: press Esc there first.`
      : busy;
  }
  const message = messageOf(error);
  if (error instanceof KicadApiError) return `KiCad refused: ${message}`;
  return /[.!?]$/.test(message) ? message : `${message}.`;
}

// One connection to one running KiCad over its IPC API: each command goes out in KiCad's request envelope and comes
// back with a status. The field numbers are those of KiCad's published API messages, versions 9 and 10.

import { basename, join } from "node:path";
import { readFile } from "../../files.js";
import { offThread } from "../../threads.js";
import { scratchFor } from "../register/around.js";
import { inScratchFolder } from "../scratch.js";
import { PbReader, PbWriter } from "./protobuf.js";
import { ReqSocket } from "./socket.js";
import { isFlatpakSocket } from "./sockets.js";

export { apiSockets, type SocketHost, socketHost } from "./sockets.js";

export const STATUS = [
  "unknown",
  "ok",
  "timeout",
  "bad request",
  "not ready",
  "unhandled",
  "token mismatch",
  "busy",
  "unimplemented",
] as const;

export type Status = (typeof STATUS)[number];

/** KiCad received a command and did not carry it out. */
export class KicadApiError extends Error {
  override name = "KicadApiError";

  /** `kicad` is the version of the KiCad that answered, empty when it was never asked. */
  constructor(
    readonly status: Status,
    message: string,
    readonly kicad: string,
  ) {
    super(message || `KiCad answered ${status}`);
  }
}

export interface KicadVersion {
  major: number;
  minor: number;
  patch: number;
  full: string;
}

/** A board that is open in a board editor. */
export interface OpenBoard {
  /** The board file's name. */
  file: string;
  project: string;
  /** The project's folder. */
  projectPath: string;
  /** KiCad's own name for the document, sent back unchanged. */
  spec: Uint8Array;
}

export type ApiItem =
  | {
      kind: "footprint";
      id: string;
      ref: string;
      value: string;
      lib: string;
      pads: { id: string; net: string }[];
      /** The ids of its texts and drawings. */
      drawn: string[];
    }
  | { kind: "pad" | "track" | "arc" | "via" | "zone"; id: string; net: string }
  | { kind: "other"; id: string; type: string };

export type FootprintItem = Extract<ApiItem, { kind: "footprint" }>;

const TYPE_URL = "type.googleapis.com/";
const DOC_PCB = 3;
const KOT_FOOTPRINT = 1;
const RAS_OK = 1;

const QUICK_MS = 5000;
const FOOTPRINTS_MS = 15_000;
/** Saving or loading a large board takes KiCad many seconds. */
const BOARD_MS = 60_000;

/** From this size on footprints are decoded in a thread of their own. */
const LARGE = 1 << 20;

export class KicadApi {
  /** Empty until `version` was asked. */
  kicad = "";
  #token = "";

  private constructor(
    readonly socket: string,
    readonly client: string,
    readonly connection: ReqSocket,
  ) {}

  static async connect(socket: string, client = "Vesk"): Promise<KicadApi> {
    return new KicadApi(socket, client, await ReqSocket.connect(socket));
  }

  get open(): boolean {
    return this.connection.open;
  }

  /** What tells this KiCad from one that is started later; empty until it has answered. */
  get token(): string {
    return this.#token;
  }

  close(): void {
    this.connection.close();
  }

  /** Sends a command by its full name ("kiapi.common.commands.Ping") and answers its reply. */
  async call(command: string, body = new PbWriter(), timeoutMs = QUICK_MS): Promise<PbReader> {
    const request = new PbWriter()
      .message(1, new PbWriter().string(1, this.#token).string(2, this.client))
      .message(2, new PbWriter().string(1, TYPE_URL + command).message(2, body));
    const reply = new PbReader(await this.connection.request(request.finish(), timeoutMs));
    this.#token ||= reply.message(1)?.string(1) ?? "";
    const answered = reply.message(2);
    const status = STATUS[answered?.uint(1) ?? 0] ?? "unknown";
    if (status !== "ok") throw new KicadApiError(status, answered?.string(2) ?? "", this.kicad);
    return new PbReader(reply.message(3)?.bytes(2) ?? new Uint8Array());
  }

  #common(command: string, body?: PbWriter, timeoutMs?: number): Promise<PbReader> {
    return this.call(`kiapi.common.commands.${command}`, body, timeoutMs);
  }

  async version(): Promise<KicadVersion> {
    const version = (await this.#common("GetVersion")).message(1);
    const full = version?.string(4) ?? "";
    this.kicad = full;
    return { major: version?.uint(1) ?? 0, minor: version?.uint(2) ?? 0, patch: version?.uint(3) ?? 0, full };
  }

  async ping(timeoutMs = 2000): Promise<void> {
    await this.#common("Ping", undefined, timeoutMs);
  }

  async boards(): Promise<OpenBoard[]> {
    const reply = await this.#common("GetOpenDocuments", new PbWriter().varint(1, DOC_PCB));
    return reply.bytesAll(1).map((spec) => {
      const document = new PbReader(spec);
      const project = document.message(5);
      return {
        file: document.string(4),
        project: project?.string(1) ?? "",
        projectPath: project?.string(2) ?? "",
        spec,
      };
    });
  }

  async footprints(board: OpenBoard): Promise<FootprintItem[]> {
    const reply = await this.#common("GetItems", about(board).packed(2, [KOT_FOOTPRINT]), FOOTPRINTS_MS);
    const items = reply.bytesAll(3);
    const size = items.reduce((sum, { length }) => sum + length, 0);
    return size > LARGE ? offThread(import.meta.url, readFootprints, [items]) : readFootprints(items);
  }

  async selection(board: OpenBoard): Promise<ApiItem[]> {
    return (await this.#common("GetSelection", about(board))).messages(1).map(readItem);
  }

  /** Adds items to the selection and answers all of it. */
  async select(board: OpenBoard, ids: readonly string[]): Promise<ApiItem[]> {
    const body = about(board);
    for (const id of ids) body.message(2, new PbWriter().string(1, id));
    return (await this.#common("AddToSelection", body)).messages(1).map(readItem);
  }

  async clearSelection(board: OpenBoard): Promise<void> {
    await this.#common("ClearSelection", about(board));
  }

  /** Whether KiCad knows the action there. */
  async runAction(action: string): Promise<boolean> {
    return (await this.#common("RunAction", new PbWriter().string(1, action))).uint(1) === RAS_OK;
  }

  /** The board with its unsaved changes, laid out in KiCad's own way for such texts, not as in its files. */
  async boardText(board: OpenBoard): Promise<string> {
    return (await this.#common("SaveDocumentToString", named(board), BOARD_MS)).string(2);
  }

  /** The board with its unsaved changes, as KiCad would save it. The editor and its file stay as they are. */
  boardCopy(board: OpenBoard): Promise<string> {
    const copy = async (folder: string) => {
      const path = join(folder, basename(board.file) || "board.kicad_pcb");
      const overwrite = new PbWriter().varint(1, true);
      try {
        await this.#common("SaveCopyOfDocument", named(board).string(2, path).message(3, overwrite), BOARD_MS);
      } catch (error) {
        if (error instanceof KicadApiError && (error.status === "unhandled" || error.status === "unimplemented"))
          return this.boardText(board);
        throw error;
      }
      return readFile(path, "utf8");
    };
    return inScratchFolder({ scratch: scratchFor(isFlatpakSocket(this.socket)) }, "gavrovesk-kicad-", copy);
  }

  /** Has the editor load the board from its file; what it held and its undo history are gone. */
  async revert(board: OpenBoard, timeoutMs = BOARD_MS): Promise<void> {
    await this.#common("RevertDocument", named(board), timeoutMs);
  }

  async save(board: OpenBoard): Promise<void> {
    await this.#common("SaveDocument", named(board), BOARD_MS);
  }
}

const named = (board: OpenBoard) => new PbWriter().message(1, board.spec);

/** The header of commands about a board's items. */
const about = (board: OpenBoard) => new PbWriter().message(1, named(board));

/** In which field each type of item has its net. */
const NETS = new Map([
  ["Pad", { kind: "pad", field: 4 }],
  ["Track", { kind: "track", field: 7 }],
  ["Arc", { kind: "arc", field: 8 }],
  ["Via", { kind: "via", field: 5 }],
] as const);

const BOARD_TYPES = "kiapi.board.types.";

/** The other types that are decoded; anything else may have any field first. */
const READ = new Set(["FootprintInstance", "Zone", "Field", "BoardText", "BoardTextBox", "BoardGraphicShape"]);

/** A footprint's reference, value, datasheet and description; its other fields are among its items. */
const FIELDS = [7, 8, 9, 10];

/** The footprints among board items. Threads call it. */
export function readFootprints(items: readonly Uint8Array[]): FootprintItem[] {
  return items.map((any) => readItem(new PbReader(any))).filter((item) => item.kind === "footprint");
}

/** Decodes one board item, given as a protobuf Any. */
export function readItem(any: PbReader): ApiItem {
  const type = any.string(1).replace(/^.*\//, "");
  const name = type.startsWith(BOARD_TYPES) ? type.slice(BOARD_TYPES.length) : "";
  const copper = NETS.get(name as "Pad");
  if (!copper && !READ.has(name)) return { kind: "other", id: "", type };
  const item = new PbReader(any.bytes(2));
  if (name === "Field") return { kind: "other", id: fieldId(item), type };
  const id = item.message(1)?.string(1) ?? "";
  if (copper) return { kind: copper.kind, id, net: item.message(copper.field)?.string(2) ?? "" };
  if (name === "FootprintInstance") {
    const definition = item.message(6);
    const library = definition?.message(1);
    const items = definition?.messages(11).map(readItem) ?? [];
    return {
      kind: "footprint",
      id,
      ref: fieldText(item.message(7)),
      value: fieldText(item.message(8)),
      lib: [library?.string(1), library?.string(2)].filter(Boolean).join(":"),
      pads: items.flatMap((child) => (child.kind === "pad" ? [{ id: child.id, net: child.net }] : [])),
      drawn: [
        ...FIELDS.flatMap((field) => item.messages(field).map(fieldId)),
        ...items.flatMap((child) => (child.kind === "other" && child.id ? [child.id] : [])),
      ],
    };
  }
  if (name === "Zone") return { kind: "zone", id, net: item.message(6)?.message(8)?.string(2) ?? "" };
  return { kind: "other", id, type };
}

const fieldText = (field: PbReader | undefined) => field?.message(3)?.message(2)?.string(5) ?? "";
const fieldId = (field: PbReader) => field.message(3)?.message(1)?.string(1) ?? "";

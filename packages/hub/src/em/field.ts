// A solve's electric field over the signal copper, as a picture to lie over the board.

import { basename, join } from "node:path";
import type { BoardOverlay, OverlayMark } from "@gavrovesk/protocol/overlay";
import type { EmFieldGrid } from "@gavrovesk/protocol/wire/em";
import { readOrNull } from "../files.js";
import { mapPng } from "../heatmap.js";
import type { EmJobAnswer } from "./job.js";

/** What the colours span, in dB below the strongest cell. */
const FIELD_RANGE = { min: -40, max: 0 } as const;

/** Where the hub serves a result's picture or file. */
export const runUrl = (what: "field" | "touchstone", projectId: string, runId: string): string =>
  `/api/em/${what}?project=${encodeURIComponent(projectId)}&run=${encodeURIComponent(runId)}`;

export function keptField({ result: { field }, dir }: EmJobAnswer): EmFieldGrid | null {
  if (!field) return null;
  const { seconds: _seconds, ...grid } = field;
  return { ...grid, file: join(dir, basename(field.file)) };
}

/** Null when the file is gone or not whole. */
export async function fieldPng({ file, nx, ny }: EmFieldGrid): Promise<Buffer | null> {
  const data = await readOrNull(file);
  if (data?.length !== nx * ny * 4) return null;
  const strength = new Float32Array(nx * ny).map((_, cell) => data.readFloatLE(4 * cell));
  return mapPng(fieldDb(strength), nx, ny, FIELD_RANGE);
}

/** The field's picture, under the boxes and ports of the setup's own overlay. */
export function fieldOverlay({ box }: EmFieldGrid, url: string, plain: BoardOverlay | null): BoardOverlay {
  const kept = (plain?.marks ?? []).filter(
    (mark) => mark.kind === "box" || ((mark.kind === "circle" || mark.kind === "label") && mark.tone === "warn"),
  );
  const image: OverlayMark = { kind: "image", box, url, range: { ...FIELD_RANGE, unit: "dB" } };
  return { ...plain, marks: [image, ...kept], focus: plain?.focus ?? box };
}

/** NaN, a cell off the mesh, stays. */
export function fieldDb(strength: Float32Array): Float32Array {
  const peak = strength.reduce((most, e) => Math.max(most, e || 0), 0);
  return strength.map((e) => (Number.isNaN(e) ? e : e > 0 ? 20 * Math.log10(e / peak) : Number.NEGATIVE_INFINITY));
}

// Why a stage can't be filled.

import { isForWantOfKicad } from "@gavrovesk/protocol/setup";
import { useSnapshot } from "../client.js";
import { ErrorNotice } from "../kit.js";

/** The line above every stage says already that KiCad is missing. */
export function StageError({ error }: { error: string | null }) {
  const isTold = useSnapshot(({ system }) => system?.rows.some(({ id, dot }) => id === "kicad" && dot !== "ready"));
  return <ErrorNotice error={isTold && error && isForWantOfKicad(error) ? null : error} />;
}

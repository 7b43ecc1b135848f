// The board in 3D. KiCad's export of the bare board is quick and that with parts slow, so both are asked for at once.

import { messageOf } from "@gavrovesk/protocol/text";
import { type ReactNode, type RefObject, useEffect, useImperativeHandle, useRef, useState } from "react";
import { authFetch, useSnapshot } from "../client.js";
import { CanvasCorner, Icon, Spinner, useOnChange, useStable } from "../kit.js";
import { type BoardScene, createBoardScene } from "./three/board-scene.js";
import type { SceneControls } from "./three/orbit.js";
import { NO_WEBGL } from "./three/stand.js";
import { type Status, ViewStatus } from "./ViewStatus.js";

export interface Board3DProps {
  projectId: string;
  /** Null for the board on disk. */
  commit: string | null;
  /** A panel build, shown in place of the board. */
  build?: string;
  /** The board file's version token. A change offers to load again; it does not load by itself. */
  version: string;
  controls: RefObject<SceneControls | null>;
  ortho: boolean;
  /** The corner controls. */
  children?: ReactNode;
}

interface Progress {
  status: Status | null;
  /** The bare board shows, and the parts are awaited. */
  partsDue?: boolean;
  /** The version token at the start of the load that brought the full model. */
  version?: string;
}

const LOADING: Progress = { status: { text: "Loading board…", busy: true } };

export function Board3D({ projectId, commit, build, version, controls, ortho, children }: Board3DProps) {
  const container = useRef<HTMLDivElement>(null);
  const [scene, setScene] = useState<BoardScene | null>(null);
  const [progress, setProgress] = useState(LOADING);
  const [rebuilds, setRebuilds] = useState(0);
  const versionNow = useStable(() => version);

  useEffect(() => {
    const made = createBoardScene(container.current!);
    if (!made) setProgress({ status: { text: NO_WEBGL } });
    setScene(made);
    return () => made?.dispose();
  }, []);
  useImperativeHandle<SceneControls | null, SceneControls | null>(controls, () => scene?.controls ?? null, [scene]);
  useEffect(() => scene?.controls.setOrtho(ortho), [scene, ortho]);

  const source = build ? `&build=${encodeURIComponent(build)}` : commit ? `&commit=${commit}` : "";
  // biome-ignore lint/correctness/useExhaustiveDependencies: a rebuild asks for the same again
  useEffect(() => {
    if (!scene) return;
    const leaving = new AbortController();
    const fetched = (variant: Variant) => fetchModel(projectId, variant, source, leaving.signal);
    setProgress(LOADING);
    loadBoth(scene, fetched, versionNow(), leaving.signal, (next) => leaving.signal.aborted || setProgress(next));
    return () => leaving.abort();
  }, [scene, projectId, source, rebuilds, versionNow]);

  // Nobody knows whether the board changed while the page was not connected. The hub keeps the export of one that
  // didn't.
  const hellos = useSnapshot((snapshot) => snapshot.hellos);
  const [checkedAt, setCheckedAt] = useState(hellos);
  useOnChange(hellos, () => {
    if (hellos === checkedAt || !scene || source) return;
    const leaving = new AbortController();
    const now = version;
    fetchModel(projectId, "full", source, leaving.signal)
      .then((bytes) => scene.load(bytes, leaving.signal))
      .then(() => leaving.signal.aborted || setProgress({ status: null, version: now }))
      // Then loading again is offered.
      .catch(() => {})
      .finally(() => leaving.signal.aborted || setCheckedAt(hellos));
    return () => leaving.abort();
  });

  const outdated = !source && checkedAt === hellos && progress.version !== undefined && progress.version !== version;
  return (
    <div ref={container} className="viewer solid">
      <ViewStatus status={progress.status} />
      {progress.partsDue && (
        <CanvasCorner at="tr">
          <span className="status" role="status">
            <Spinner />
            Loading parts
          </span>
        </CanvasCorner>
      )}
      {outdated && (
        <CanvasCorner at="tr">
          <button
            type="button"
            className="button primary"
            title="Board changed"
            onClick={() => setRebuilds(rebuilds + 1)}
          >
            <Icon c="refresh" />
            Rebuild 3D
          </button>
        </CanvasCorner>
      )}
      {children}
    </div>
  );
}

type Variant = "shell" | "full";

async function fetchModel(projectId: string, variant: Variant, source: string, signal: AbortSignal) {
  const address = `/api/glb?project=${encodeURIComponent(projectId)}&variant=${variant}${source}`;
  const answer = await authFetch(address, { signal });
  if (!answer.ok) throw new Error(await answer.text());
  return answer.arrayBuffer();
}

function loadBoth(
  scene: BoardScene,
  fetched: (variant: Variant) => Promise<ArrayBuffer>,
  version: string,
  signal: AbortSignal,
  tell: (progress: Progress) => void,
): void {
  let full: "due" | "here" | "failed" = "due";
  fetched("shell")
    .then(async (bytes) => {
      if (full !== "here") await scene.load(bytes, signal);
      if (full === "due") tell({ status: null, partsDue: true });
    })
    // Whatever fails the bare board's export fails the full one too, which tells it.
    .catch(() => {});
  fetched("full")
    .then(async (bytes) => {
      full = "here";
      await scene.load(bytes, signal);
      tell({ status: null, version });
    })
    .catch((error) => {
      const text = full === "here" ? "3D view failed" : "3D export failed";
      full = "failed";
      tell({ status: { text, title: messageOf(error) } });
    });
}

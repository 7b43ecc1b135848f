// The board in 3D. KiCad's export of the bare board is quick and that with parts slow, so both are asked for at once.

import { messageOf } from "@gavrovesk/protocol/text";
import { type ReactNode, type RefObject, useEffect, useImperativeHandle, useRef, useState } from "react";
import { authFetch } from "../client.js";
import { CanvasCorner, Icon, Spinner, useStable } from "../kit.js";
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
    const address = (variant: string) =>
      `/api/glb?project=${encodeURIComponent(projectId)}&variant=${variant}${source}`;
    setProgress(LOADING);
    loadBoth(scene, address, versionNow(), leaving.signal, (next) => leaving.signal.aborted || setProgress(next));
    return () => leaving.abort();
  }, [scene, projectId, source, rebuilds, versionNow]);

  const outdated = !source && progress.version !== undefined && progress.version !== version;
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

function loadBoth(
  scene: BoardScene,
  address: (variant: string) => string,
  version: string,
  signal: AbortSignal,
  tell: (progress: Progress) => void,
): void {
  const fetchModel = async (variant: string) => {
    const answer = await authFetch(address(variant), { signal });
    if (!answer.ok) throw new Error(await answer.text());
    return answer.arrayBuffer();
  };
  let full: "due" | "here" | "failed" = "due";
  fetchModel("shell")
    .then(async (bytes) => {
      if (full !== "here") await scene.load(bytes, signal);
      if (full === "due") tell({ status: null, partsDue: true });
    })
    // Whatever fails the bare board's export fails the full one too, which tells it.
    .catch(() => {});
  fetchModel("full")
    .then(async (bytes) => {
      full = "here";
      await scene.load(bytes, signal);
      tell({ status: null, version });
    })
    .catch((error) => {
      full = "failed";
      tell({ status: { text: "3D export failed", title: messageOf(error) } });
    });
}

// A panel's build: flat, in 3D, or as KiCad rendered it.

import type { PanelBuild } from "@gavrovesk/protocol/wire/panel";
import { useEffect, useRef, useState } from "react";
import { authFetch, useSnapshot } from "../../client.js";
import { useKept } from "../../desk.js";
import { Boundary, CanvasCorner, Segmented, ZoomButtons } from "../../kit.js";
import { type Freshness, panelFileUrl } from "../../lib/fab/panel.js";
import {
  Board3DLazy,
  type SceneControls,
  useShownFile,
  ViewerCanvas,
  type ViewerHost,
  ViewStatus,
} from "../../viewer.js";

/**
 * All three views take these same props, which lets the viewer pick one and spread into it.
 */
interface BuildProps {
  projectId: string;
  build: PanelBuild;
}

/**
 * Shared by the flat view and the picture, so a file that is gone reads the same in both.
 */
const EXPIRED = "Build expired · rebuild";

/**
 * "current" is excluded because it gets no badge. As a Record over the rest, a new kind of
 * freshness won't compile until it has a label and a reason here. The badge's tooltip adds ":
 * rebuild the panel" to `why`, so the reasons end without a full stop.
 */
const OUTDATED: Record<Exclude<Freshness, "current">, { label: string; why: string }> = {
  "board-changed": { label: "Out of date", why: "The board changed since this build" },
  "fab-changed": { label: "Checked for another fab", why: "The profile’s fab changed since this build" },
  "settings-changed": {
    label: "Out of date",
    why: "The panel settings, design rules or Vesk changed since this build",
  },
};

export function PanelViewer({ freshness, ...shown }: BuildProps & { freshness: Freshness }) {
  const { id, files } = shown.build;
  const [chosen, setChosen] = useKept<"2d" | "3d" | "render">("panel view", "2d");
  // Falls back for this build only and leaves the kept choice alone. If "render" was chosen and a
  // build has no preview, it shows flat; the next build with a preview shows the picture again.
  const view = chosen === "render" && !files.preview ? "2d" : chosen;
  // Indexed by `view`, not `chosen`, so the picture is never mounted for a build that has none.
  const View = { "2d": PanelBoardView, "3d": PanelSolid, render: PanelPicture }[view];
  // `as const` keeps the values as literals, so `onChange` hands `setChosen` one of the three and
  // not just a string.
  const views = [
    { value: "2d", label: "2D" },
    { value: "3d", label: "3D" },
    {
      value: "render",
      label: "Render",
      disabled: !files.preview,
      title: files.preview ? "The top, rendered by KiCad" : "KiCad could not render this build",
    },
  ] as const;
  // The boundary's key joins build and view, so changing either mounts afresh. A crash in one
  // view, or a host or picture of an older build, isn't carried into the next.
  return (
    <div className="viewer panel-viewer">
      <Boundary key={`${id} ${view}`}>
        <View {...shown} />
      </Boundary>
      <CanvasCorner at="tl">
        <Segmented label="View" options={views} value={view} onChange={setChosen} />
        {freshness !== "current" && (
          <span className="badge warn" title={`${OUTDATED[freshness].why}: rebuild the panel`}>
            {OUTDATED[freshness].label}
          </span>
        )}
        <span className="mono faint cut" title={id}>
          {id}
        </span>
      </CanvasCorner>
    </div>
  );
}

function PanelBoardView({ projectId, build }: BuildProps) {
  // Held in state and not in a ref, because the file can only be shown once the canvas has handed
  // over its host, and that takes another render.
  const [host, setHost] = useState<ViewerHost | null>(null);
  const url = panelFileUrl(projectId, build.id, "pcb");
  const path = build.files.pcb ?? "panel.kicad_pcb";
  // Passed on as the file's version, so that a new hello from the hub counts as a change even
  // though the address stays the same.
  const version = useSnapshot(({ hellos }) => hellos);
  const { status } = useShownFile(host, { url, path, version, missing: EXPIRED });
  // Runs again for each new host, and does nothing until there is one.
  useEffect(() => host?.setSheet(false), [host]);
  return (
    <ViewerCanvas kind="pcb" onHost={setHost} status={status}>
      <ZoomButtons onZoom={(factor) => host?.zoomBy(factor)} onFit={() => host?.fit()} />
    </ViewerCanvas>
  );
}

function PanelSolid({ projectId, build }: BuildProps) {
  // A ref is enough here: the controls are read only when a zoom button is clicked, so nothing has
  // to render when they arrive.
  const controls = useRef<SceneControls>(null);
  return (
    <Board3DLazy
      projectId={projectId}
      commit={null}
      build={build.id}
      version={build.id}
      controls={controls}
      ortho={false}
    >
      <ZoomButtons onZoom={(factor) => controls.current?.zoomBy(factor)} onFit={() => controls.current?.fit()} />
    </Board3DLazy>
  );
}

function PanelPicture({ projectId, build }: BuildProps) {
  // Null while loading, then either an address to show or a failure to tell. The render below
  // tells them apart by which key is present.
  const [picture, setPicture] = useState<{ address: string } | { failure: string } | null>(null);
  const url = panelFileUrl(projectId, build.id, "preview");
  const hellos = useSnapshot((snapshot) => snapshot.hellos);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a hub that was away may have the picture when it is back
  useEffect(() => {
    // One controller for each run of the effect, so leaving cancels that run's request and no
    // other.
    const leaving = new AbortController();
    // Lives outside `load` so that the cleanup can reach the address once it has been made.
    let address = "";
    const load = async () => {
      // The picture is fetched in code because an `img` pointed at the URL would load it without
      // `authFetch`.
      const answer = await authFetch(url, { signal: leaving.signal });
      // A 404 means the build's file is gone, so it asks for a rebuild; for other refusals the
      // answer's own text is shown.
      if (!answer.ok) return { failure: answer.status === 404 ? EXPIRED : await answer.text() };
      address = URL.createObjectURL(await answer.blob());
      return { address };
    };
    // An abort rejects as well, but it only means that this run was left, so it must not be shown
    // as a failure.
    load().then(setPicture, () => leaving.signal.aborted || setPicture({ failure: "Can’t read" }));
    return () => {
      leaving.abort();
      // The browser keeps the picture's data for as long as its object URL lives, so without this
      // each build looked at would stay in memory.
      URL.revokeObjectURL(address);
    };
  }, [url, hellos]);

  if (picture && "address" in picture) return <img src={picture.address} alt={`Panel build ${build.id}, top`} />;
  return <ViewStatus status={picture ? { text: picture.failure } : { text: "Loading…", busy: true }} />;
}

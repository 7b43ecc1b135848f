import { lastPart, messageOf } from "@gavrovesk/protocol/text";
import type { SheetPlace } from "@gavrovesk/viewer/page";
import { useEffect, useRef, useState } from "react";
import { authFetch } from "../client.js";
import type { LayerRow, ViewerHost } from "./ViewerHost.js";
import type { Status } from "./ViewStatus.js";

/** A file that the viewer has read. Each load makes a new record. */
export interface Shown extends Pick<FileSource, "url" | "path" | "version" | "place"> {
  file: Blob;
  layers: LayerRow[];
}

export interface FileSource {
  /** The hub's route that serves it. */
  url: string;
  path: string;
  /** Fetches again whenever this changes. */
  version?: string | number;
  /** Of a sheet; the same record while nothing of it changes. */
  place?: SheetPlace | undefined;
  /** The status when the hub does not have it. */
  missing: string;
}

const LOADING: Status = { text: "Loading…", busy: true };

/** Fetches a file and has a host show it. The last picture stays while the next is on its way, and when that fails. */
export function useShownFile(host: ViewerHost | null, { url, path, version, place, missing }: FileSource) {
  const [state, setState] = useState<{ shown: Shown | null; status: Status | null }>({
    shown: null,
    status: LOADING,
  });
  const [painted, setPainted] = useState<ViewerHost | null>(null);
  useEffect(() => void host?.viewer.painted.then(() => setPainted(host)), [host]);
  const lastPath = useRef(path);

  useEffect(() => {
    if (!host) return;
    const leaving = new AbortController();
    const { signal } = leaving;
    const load = async (): Promise<typeof state> => {
      // A hub that is away reads as a file that is; the version changes when it is back.
      const file = await authFetch(url, { signal })
        .then((answer) => (answer.ok ? answer.blob() : null))
        .catch(() => null);
      if (!file || signal.aborted) return { shown: null, status: { text: missing, title: path } };
      try {
        await host.show(lastPart(path), file, place);
      } catch (error) {
        return { shown: null, status: { text: "Can’t render", title: `${path}: ${messageOf(error)}` } };
      }
      // The place where the person was on another sheet means nothing on this one.
      if (lastPath.current !== path) host.fit();
      lastPath.current = path;
      return { shown: { url, path, version, place, file, layers: host.layers() }, status: null };
    };
    void load().then((next) => signal.aborted || setState(next));
    return () => leaving.abort();
  }, [host, url, path, version, place, missing]);

  return { ...state, status: state.status ?? (painted === host ? null : LOADING) };
}

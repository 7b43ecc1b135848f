// The pictures of a part that is not in the design, which the hub has KiCad draw.

import { splitId } from "@gavrovesk/protocol/kicad/libid";
import { type HubClient, useClient } from "../client.js";
import { Loading, useKeyedState, useOnChange } from "../kit.js";
import { type Pictures, Previews } from "./pieces.js";

/** Symbols and footprints are named "Lib:Name". */
export interface WantedPictures {
  /** Of a part that was made here. */
  partId?: string;
  installed?: Partial<Pictures>;
  earlier?: Partial<Pictures> & { symbolHash?: string | null };
}

const NONE: Pictures = { symbol: null, footprint: null };

interface PartPreviewsProps {
  projectId: string;
  wanted: WantedPictures;
  /** Stands in where there is no picture. */
  none?: string;
}

export function PartPreviews({ projectId, wanted, none }: PartPreviewsProps) {
  const client = useClient();
  const key = JSON.stringify(wanted);
  const [pictures, setPictures] = useKeyedState<Pictures | null>(key, null);
  useOnChange(key, () => {
    let current = true;
    // What can't be drawn is no error.
    void draw(client, projectId, wanted)
      .catch(() => NONE)
      .then((pictures) => current && setPictures(pictures));
    return () => {
      current = false;
    };
  });
  if (!pictures) return <Loading />;
  if (!pictures.symbol && !pictures.footprint) return none && <p className="small faint">{none}</p>;
  return <Previews {...pictures} />;
}

async function draw(
  client: HubClient,
  projectId: string,
  { partId, installed, earlier }: WantedPictures,
): Promise<Pictures> {
  if (partId) {
    const { symbolSvg, footprintSvg } = await client.request("part.preview", { partId });
    return { symbol: symbolSvg, footprint: footprintSvg };
  }
  const fromLibrary = async (kind: keyof Pictures) => {
    const [lib, name] = splitId(installed?.[kind] ?? "");
    return lib ? (await client.request("library.preview", { projectId, kind, lib, name })).svg : null;
  };
  const { symbol: libId, symbolHash, footprint: usedFootprint } = earlier ?? {};
  const [symbol, footprint, used] = await Promise.all([
    fromLibrary("symbol"),
    fromLibrary("footprint"),
    libId || symbolHash || usedFootprint
      ? client.request("library.usedPreview", { symbolHash: symbolHash ?? "", footprint: usedFootprint ?? "", libId })
      : NONE,
  ]);
  return { symbol: symbol ?? used.symbol, footprint: footprint ?? used.footprint };
}

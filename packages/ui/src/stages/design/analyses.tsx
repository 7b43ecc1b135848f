// What the analyses add to the Layout stage: the RF and impedance tabs, the heat map, and their marks on the board.

import { useMemo, useState } from "react";
import { RangeLegend } from "../../analysis/RangeLegend.js";
import { useAsk, useRunsOf } from "../../client.js";
import { useKept, useRequest, useRequester } from "../../desk.js";
import { lazyView, useOnChange } from "../../kit.js";
import type { TrackPlace } from "../../lib/impedance/lines.js";
import { type Mark, resultMarks } from "../../lib/marks.js";
import type { DesignViewState, DrawerTab } from "../../lib/view-state.js";
import type { DesignStageProps, PickedItem } from "../inputs.js";

const RfTool = lazyView(() => import("../../analysis/em/RfTool.js"), "RfTool");
const ImpedanceTool = lazyView(() => import("../../analysis/impedance/ImpedanceTool.js"), "ImpedanceTool");

/** @param tab the drawer's open tab */
export function useAnalyses(props: DesignStageProps, file: string, boardVersion: string, tab: DrawerTab | null) {
  const { project, view, setView, nets, picked, rf, onOpenInKicad } = props;
  const [rfMarks, setRfMarks] = useState<readonly Mark[]>([]);
  const [{ net, place, picks }, setSubject] = useKept("impedance", {
    net: null as string | null,
    /** Null for a net that was not picked by a track. */
    place: null as TrackPlace | null,
    lit: undefined as string | undefined,
    picks: 0,
  });
  const [lit, setLit] = useState<readonly string[]>([]);
  // To pick a net of the line that shows already, or the same track of it, is to pick none.
  const setNet = (net: string, place: TrackPlace | null = null) =>
    setSubject((now) => {
      const isSame = (net === now.net || lit.includes(net)) && (!place || place.track === now.place?.track);
      return { ...now, net, place, picks: now.picks + (isSame ? 0 : 1) };
    });
  const request = useRequester();
  // A net that is newly lit takes the place of the one picked here; one that is still lit at the next visit does not.
  const newest = nets.at(-1);
  useOnChange(newest, () =>
    setSubject((now) => {
      if (newest === now.lit) return now;
      const net = newest ?? now.net;
      return { ...now, net, place: net === now.net ? now.place : null, lit: newest };
    }),
  );
  useRequest("impedance", props.kind === "pcb", ({ net }) => setNet(net));
  const { heat, layer, overlay } = useHeat(props, boardVersion, tab === "layers");

  const change = (patch: Partial<DesignViewState>) => setView((view) => ({ ...view, ...patch }));
  const tool = { projectId: project.id, rf, boardVersion, onOpenKicad: onOpenInKicad && (() => onOpenInKicad(file)) };
  const { layoutVersion, simVersion } = props;
  return {
    heat,
    legend: <RangeLegend overlay={overlay} layer={layer} stale={heat?.stale} />,
    marks: useMemo(() => [...resultMarks(overlay), ...rfMarks], [overlay, rfMarks]),
    nets: useMemo(() => (tab === "impedance" ? [...new Set([...nets, ...lit])] : nets), [tab, nets, lit]),
    /** The line that the impedance tab lights. */
    line: (tab === "impedance" && lit.join()) || null,
    onPick(item: PickedItem, shift: boolean) {
      if (item.net) setNet(item.net, item.place);
      props.onPick(item, shift);
    },
    rfTool: () => (
      <RfTool
        {...tool}
        simVersion={simVersion}
        pane={view.rfPane}
        onPane={(rfPane) => change({ rfPane })}
        picked={picked}
        nets={nets}
        onMarks={setRfMarks}
      />
    ),
    impedanceTool: () => (
      <ImpedanceTool
        {...tool}
        layoutVersion={layoutVersion}
        isWaived={props.isWaived}
        pane={view.impPane}
        onPane={(impPane) => change({ impPane })}
        net={net}
        place={place}
        picks={picks}
        onNet={setNet}
        onLit={setLit}
        onFrame={(box) => request("camera", { kind: "box", box })}
      />
    ),
  };
}

/** The latest thermal result, and its map of the first layer that is not hidden. A failure counts as no result. */
function useHeat({ kind, project, view, simVersion }: DesignStageProps, boardVersion: string, listed: boolean) {
  const version = `${boardVersion} ${simVersion} ${useRunsOf(project.id)}`;
  const shown = kind === "pcb" && view.mode === "2d" && view.layers.heat;
  const latest = useAsk("thermal.latest", (shown || listed) && { projectId: project.id }, {
    version: `${version} ${listed}`,
  });
  const heat = latest.error ? null : latest.answer;
  const layers = heat?.result.layers.map(({ name }) => name) ?? [];
  const layer = layers.find((name) => !view.layers.hidden.has(name)) ?? layers[0];
  const map = useAsk("sim.overlay", shown && heat && { projectId: project.id, setupId: heat.caseId, layer }, {
    version: `${version} ${heat?.result.id}`,
  });
  return { heat, layer, overlay: map.error ? null : map.answer };
}

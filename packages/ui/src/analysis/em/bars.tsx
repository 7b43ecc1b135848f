// The one-line bars of the RF tool, and the feed check's under a controlled line.

import { type EmProjectStatus, isOfOlderBoard } from "@gavrovesk/protocol/wire/em";
import type { ReactNode } from "react";
import { Icon, NetChip } from "../../kit.js";
import { feedVerdict } from "../../lib/rf/figures.js";
import type { RfApi } from "../../shell/analysis.js";
import { useEmStatus } from "./status.js";

export function RfBar({ end, children }: { end: ReactNode; children: ReactNode }) {
  return (
    <div className="row">
      <div className="wrap">{children}</div>
      <div className="end">{end}</div>
    </div>
  );
}

export function SimulateButton({ text = "Simulate", onClick }: { text?: string; onClick(): void }) {
  return (
    <button type="button" className="button sm" onClick={onClick}>
      <Icon c="simulate" />
      {text}
    </button>
  );
}

export function BoardChanged({
  status,
  result,
}: {
  status: EmProjectStatus | null;
  result: { boardSha: string; matched?: number } | undefined;
}) {
  return result && isOfOlderBoard(result, status?.boardSha) && <span className="badge warn">Board changed</span>;
}

export function FeedCheckBar(props: { projectId: string; rf: RfApi; net: string; boardVersion: string }) {
  const { projectId, rf, net, boardVersion } = props;
  const status = useEmStatus(projectId, boardVersion).answer;
  const result = status?.results.find((feed) => feed.net === net);
  const verdict = result && feedVerdict(result);
  return (
    <RfBar end={<SimulateButton onClick={() => rf.simulate({ net }, "feed")} />}>
      <NetChip name={net} />
      <span className={verdict?.tone ?? "faint"}>{verdict?.text ?? "No check"}</span>
      <BoardChanged status={status} result={result} />
    </RfBar>
  );
}

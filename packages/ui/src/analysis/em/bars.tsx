// The one-line bars of the RF views, and the feed check's under a controlled line.

import type { ApplySource } from "@gavrovesk/protocol/events";
import type { ReactNode } from "react";
import { useAsk } from "../../client.js";
import { useWork } from "../../desk.js";
import { Icon, NetChip, Spinner } from "../../kit.js";
import { feedVerdict } from "../../lib/rf/figures.js";
import type { RfApi } from "../../shell/analysis.js";
import { StaleBadge } from "./pieces.js";
import { useEmStatus } from "./status.js";

export function RfBar({ end, children }: { end: ReactNode; children: ReactNode }) {
  return (
    <div className="row">
      <div className="row wrap">{children}</div>
      <div className="end">{end}</div>
    </div>
  );
}

interface ApplyBarProps {
  /** Of the work, which goes on when the view is gone. */
  name: string;
  /** What is written; null when there is nothing to write. */
  source: ApplySource | null;
  /** Why there is nothing. */
  why?: string | false | undefined;
  /** Fails with the reason. */
  apply(source: ApplySource): Promise<void>;
  children: ReactNode;
}

export function ApplyBar({ name, source, why, apply, children }: ApplyBarProps) {
  const { locked, error, run } = useWork(name);
  const button = (
    <button
      type="button"
      className="button primary sm"
      disabled={!source || locked}
      title={(!source && why) || undefined}
      onClick={() => source && run("Applying", () => apply(source))}
    >
      {locked ? <Spinner /> : <Icon c="apply" />}
      Apply
    </button>
  );
  return (
    <>
      <RfBar end={button}>{children}</RfBar>
      {error && (
        <p className="small error" role="alert">
          {error}
        </p>
      )}
    </>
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

export function FeedCheckBar(props: { projectId: string; rf: RfApi; net: string; boardVersion: string }) {
  const { projectId, rf, net, boardVersion } = props;
  const status = useEmStatus(projectId, boardVersion);
  const judged = useAsk("sim.judged", { projectId }, { version: `${boardVersion} ${status.kept}` }).answer;
  // Of several setups', the check that Review and the order notes go by too.
  const standing = judged?.find((one) => one.kind === "feed" && one.subject === net);
  const setupId = standing?.setupId ?? undefined;
  const own = status.answer?.results.filter((feed) => feed.net === net) ?? [];
  const result = own.find(({ setups }) => setupId && setups?.includes(setupId)) ?? own[0];
  const verdict = result && feedVerdict(result);
  return (
    <RfBar end={<SimulateButton onClick={() => rf.simulate({ net }, "feed", undefined, setupId)} />}>
      <NetChip name={net} />
      <span className={verdict?.tone ?? "faint"}>{verdict?.text ?? "No check"}</span>
      <StaleBadge stale={standing?.last.status === "stale"} />
    </RfBar>
  );
}

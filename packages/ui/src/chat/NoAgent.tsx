// What stands in the composer's place while no chat can start.

import { useHubComputer } from "../client.js";

/**
 * The button is drawn only when `onGetAgent` is given. With undefined the notice stands alone, and
 * its tooltip still names the two places in Settings where an agent can be set up.
 */
export function NoAgent({ onGetAgent }: { onGetAgent: (() => void) | undefined }) {
  const computer = useHubComputer();
  return (
    <div className="no-agent">
      <p title="Install an agent in Settings › Setup, or add your own in Settings › Agents">
        <strong>No agent</strong>
        <span className="muted">Chats need a coding agent’s program on {computer}.</span>
      </p>
      {onGetAgent && (
        <button type="button" className="button" onClick={() => onGetAgent()}>
          Choose…
        </button>
      )}
    </div>
  );
}

// What stands in the composer's place while no chat can start.

export function NoAgent({ onGetAgent }: { onGetAgent: (() => void) | undefined }) {
  return (
    <div className="no-agent">
      <p title="Install an agent in Settings › Setup, or add your own in Settings › Agents">
        <strong>No agent</strong>
        <span className="muted">Chats need a coding agent’s program on this computer.</span>
      </p>
      {onGetAgent && (
        <button type="button" className="button" onClick={() => onGetAgent()}>
          Choose…
        </button>
      )}
    </div>
  );
}

import { Spinner } from "../kit.js";
import "./viewer.css";

export interface Status {
  text: string;
  busy?: boolean;
  title?: string;
}

/** A word in the middle of a picture that has not come, or could not. */
export function ViewStatus({ status }: { status: Status | null }) {
  if (!status) return null;
  return (
    <div className="corner view-status" role="status" title={status.title}>
      {status.busy && <Spinner />}
      {status.text}
    </div>
  );
}

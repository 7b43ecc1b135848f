// What covers the workspace while the page has no connection. It goes by itself once a hub answers at the address.

import { useEffect, useState } from "react";
import { type ClientSnapshot, gavroveskDesktop, useSnapshot } from "../../client.js";
import { Icon, Spinner } from "../../kit.js";

/** A hub that is started anew by itself is back before. */
const GONE_AFTER_MS = 6000;

export function Connecting() {
  const why = useSnapshot((snapshot) => (snapshot.down ? downText(snapshot) : null));
  const [waited, setWaited] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setWaited(true), GONE_AFTER_MS);
    return () => clearTimeout(timer);
  }, []);
  const gone = waited && why;
  return (
    <div className="toast connecting" role="status">
      {gone ? <Icon c="warning" size={14} className="warn" /> : <Spinner />}
      {gone || "Connecting…"}
    </div>
  );
}

function downText({ device, hub }: ClientSnapshot): string {
  if (device)
    return `${hub ?? "The other computer"} doesn’t answer. Start Gavro Vesk there, allow remote connections in its Settings › Remote, or check the network.`;
  if (gavroveskDesktop) return "The hub has ended. Quit Gavro Vesk and open it again: it then starts one of its own.";
  return "The hub has ended. Start it again, for example with “npm start”. This page goes on if the hub is back at the same address.";
}

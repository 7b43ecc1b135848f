// The page's entry. kit.css comes before every view's styles: it sets the order of the layers.

import "@fontsource-variable/inter/opsz.css";
import "@fontsource-variable/jetbrains-mono/index.css";
import "./kit/tokens.css";
import "./kit/kit.css";
import "./kit/patterns.css";
import { createRoot } from "react-dom/client";
import { HubClient } from "./client/HubClient.js";
import { ClientContext } from "./client/hooks.js";
import { Boundary } from "./kit.js";
import { App } from "./shell/App.js";

createRoot(document.getElementById("root")!).render(
  <ClientContext value={new HubClient()}>
    <Boundary>
      <App />
    </Boundary>
  </ClientContext>,
);

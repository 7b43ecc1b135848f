// `npm run dev` serves the UI with hot reload and passes the rest on to a running hub, which must have been started
// with GAVROVESK_ALLOWED_ORIGINS=http://localhost:5173.

import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

const hub = { target: `http://127.0.0.1:${process.env.GAVROVESK_PORT ?? 3870}`, changeOrigin: true };

export default defineConfig({
  plugins: [react()],
  server: { port: 5173, strictPort: true, proxy: { "/api": hub, "/ws": { ...hub, ws: true } } },
  // The scripts of the first load are held to their size by the benchmark; the large ones come when first needed.
  build: { chunkSizeWarningLimit: 2000 },
});

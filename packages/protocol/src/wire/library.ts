// The library of parts, the design's parts against it, datasheets and planned connections.

export interface LibraryMethods {
  "part.inspect": { params: { projectId: string; ref: string }; result: unknown };
  "parts.health": { params: { projectId: string }; result: unknown };
  "library.search": { params: { projectId?: string; query: string; limit?: number }; result: unknown };
  "library.status": { params: { projectId?: string }; result: unknown };
  "library.preview": {
    params: { kind: "symbol" | "footprint"; lib: string; name: string };
    result: { svg: string | null };
  };
  "library.usedPreview": { params: { symbolHash: string; footprint: string; libId?: string | null }; result: unknown };
  /** `png` is in base64. */
  "datasheet.page": {
    params: { id: string; page: number };
    result: { png: string | null; page: number; pages: number; title: string };
  };
  "plan.get": { params: { projectId: string }; result: unknown };
  "plan.set": { params: { projectId: string; plan: unknown }; result: unknown };
}

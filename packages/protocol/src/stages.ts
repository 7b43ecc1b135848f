/** The stages of the work, in the order of the rail and of the View menu. */
export const STAGES = [
  { id: "brief", label: "Brief" },
  { id: "parts", label: "Parts" },
  { id: "nets", label: "Nets" },
  { id: "schematic", label: "Schematic" },
  { id: "simulate", label: "Simulate" },
  { id: "layout", label: "Layout" },
  { id: "review", label: "Review" },
  { id: "fab", label: "Fab" },
  { id: "enclosure", label: "Enclosure" },
] as const;

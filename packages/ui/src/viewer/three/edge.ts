// KiCad exports a pad or a hole that reaches over the board's edge whole, as those of a castellated module do. The fab
// mills them off with the board, which leaves plated half holes.

import { Box3, type Material, Mesh, type Object3D, Plane, Vector3 } from "three";

/**
 * Hides the copper beside the board. What counts is how far the board extends: copper over an edge further in stays.
 * @param nameOf a mesh's name in the export
 */
export function cutAtEdge(scene: Object3D, nameOf: (mesh: Object3D) => string | undefined): void {
  const board = new Box3();
  const copper = new Set<Material>();
  scene.updateMatrixWorld();
  scene.traverse((object) => {
    if (!(object instanceof Mesh)) return;
    const [, piece] = /_(PCB|pad|copper|via)$/.exec(nameOf(object) ?? "") ?? [];
    if (piece === "PCB") board.expandByObject(object);
    else if (piece) for (const material of [object.material].flat()) copper.add(material);
  });
  if (board.isEmpty()) return;
  const { min, max } = board;
  const clippingPlanes = [
    new Plane(new Vector3(1, 0, 0), -min.x),
    new Plane(new Vector3(-1, 0, 0), max.x),
    new Plane(new Vector3(0, 0, 1), -min.z),
    new Plane(new Vector3(0, 0, -1), max.z),
  ];
  // The parts' materials are others: they state no metalness.
  for (const material of copper) material.setValues({ clippingPlanes, clipShadows: true });
}

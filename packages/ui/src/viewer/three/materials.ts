// KiCad's export says little about its materials. This makes a board look like one.

import { type Material, Mesh, MeshStandardMaterial, type Object3D, SRGBColorSpace } from "three";

export interface GlbJson {
  meshes?: { name?: string }[];
  materials?: { pbrMetallicRoughness?: { metallicFactor?: number } }[];
}

/** The JSON chunk of a binary glTF file. */
export function glbJson(bytes: ArrayBuffer): GlbJson {
  const length = new DataView(bytes).getUint32(12, true);
  return JSON.parse(new TextDecoder().decode(new Uint8Array(bytes, 20, length)));
}

/** @param indexOf a material's place in the JSON, since the loader fills in glTF's default of full metalness */
export function tuneMaterials(json: GlbJson, scene: Object3D, indexOf: (material: Material) => number | undefined) {
  // Meshes share materials, and a second tuning would see the first one's colours.
  const materials = new Set<Material>();
  scene.traverse((object) => {
    if (!(object instanceof Mesh)) return;
    object.castShadow = object.receiveShadow = true;
    for (const material of [object.material].flat()) materials.add(material);
  });
  for (const material of materials) {
    const stated = json.materials?.[indexOf(material) ?? -1]?.pbrMetallicRoughness?.metallicFactor !== undefined;
    if (material instanceof MeshStandardMaterial) tune(material, stated);
  }
}

function tune(material: MeshStandardMaterial, statesMetalness: boolean): void {
  const { r, g, b } = material.color;
  if (!statesMetalness) material.setValues({ metalness: 0, roughness: 0.55 });
  // KiCad writes the board's own colours as sRGB where glTF wants linear light (9.0.2 and
  // 10.0.6). The parts' are right.
  else material.color.convertSRGBToLinear();
  if (statesMetalness && material.transparent && material.opacity < 0.88 && g > r && g > b) {
    // The solder mask.
    material.setValues({ opacity: 0.82, roughness: 0.38 });
    material.color.setRGB(0.05, 0.25, 0.13, SRGBColorSpace);
  }
  // White print.
  if (material.transparent && Math.min(r, g, b) > 0.9)
    material.setValues({ transparent: false, opacity: 1, depthWrite: true, roughness: 0.85 });
  // Bare copper and pads.
  if (material.metalness > 0.5) {
    material.roughness = 0.28;
    material.color.setRGB(0.93, 0.78, 0.5, SRGBColorSpace);
  }
}

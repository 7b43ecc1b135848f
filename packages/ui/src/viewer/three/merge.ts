import { type BufferGeometry, Group, type Material, Mesh, type Object3D } from "three";
import { mergeGeometries } from "three/addons/utils/BufferGeometryUtils.js";

/**
 * The same model with one mesh for each material. KiCad exports every face of every track as a mesh of its own, and a
 * hundred thousand draw calls make a slide show of any orbit.
 */
export function merged(model: Object3D): Object3D {
  const byMaterial = new Map<Material, BufferGeometry[]>();
  model.updateMatrixWorld();
  model.traverse((object) => {
    if (!(object instanceof Mesh)) return;
    const geometry = object.geometry.clone().applyMatrix4(object.matrixWorld);
    if (!byMaterial.get(object.material)?.push(geometry)) byMaterial.set(object.material, [geometry]);
  });
  const group = new Group();
  for (const [material, geometries] of byMaterial)
    group.add(
      Object.assign(new Mesh(mergeGeometries(geometries), material), { castShadow: true, receiveShadow: true }),
    );
  return group;
}

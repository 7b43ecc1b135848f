// The 3D objects of an EM model. They are built in the model's own axes, under one group that turns its z upwards.

import type { CopperRole, EmModelView } from "@gavrovesk/protocol/emmodel";
import type { Point } from "@gavrovesk/protocol/point";
import { boxOf } from "@gavrovesk/viewer/geometry";
import {
  Box3,
  BoxGeometry,
  type BufferGeometry,
  CanvasTexture,
  type Color,
  CylinderGeometry,
  DoubleSide,
  EdgesGeometry,
  ExtrudeGeometry,
  Group,
  LineBasicMaterial,
  LineSegments,
  Mesh,
  MeshStandardMaterial,
  type MeshStandardMaterialParameters,
  Path,
  PlaneGeometry,
  Shape,
  ShapeGeometry,
  Sprite,
  SpriteMaterial,
  SRGBColorSpace,
  Vector2,
  Vector3,
} from "three";
import { exaggeratedZ, stackExaggeration } from "../../lib/em-stack.js";

/**
 * A colour for each copper role, and three for what is not copper. The frame of the air borrows
 * the role "other".
 */
export type EmColors = Record<CopperRole | "background" | "ply" | "port", Color>;

const corners = (ring: readonly Point[]) => ring.map(([x, y]) => new Vector2(x, y));

/**
 * Seen from both sides, because foils and port sheets have no thickness and would vanish from
 * behind. What `more` states wins over the defaults before it.
 */
const mesh = (geometry: BufferGeometry, color: Color, opacity: number, more: MeshStandardMaterialParameters = {}) =>
  new Mesh(geometry, new MeshStandardMaterial({ color, opacity, transparent: opacity < 1, side: DoubleSide, ...more }));

/** `frame` is what the camera fits, in the scene's axes. */
export function buildEmScene(model: EmModelView, colors: EmColors): { group: Group; frame: Box3 } {
  const { x1, y1, x2, y2 } = boxOf(model.footprint.flat());
  // At least 1, so a tiny footprint still gives the stretching of heights and the size of the
  // letters something to work with.
  const span = Math.max(1, x2 - x1, y2 - y1);
  // Height 0 always counts, which also keeps a model without plies from ending at minus infinity.
  const top = Math.max(0, ...model.plies.map((ply) => ply.top));
  const bottom = Math.min(0, ...model.plies.map((ply) => ply.bottom));
  // Every height below has to pass through `z`, or it would part from the stretched stack. Widths
  // stay true.
  const z = exaggeratedZ(top, bottom, stackExaggeration(span, top - bottom));
  const region = new Shape(corners(model.footprint));
  // The turn takes the model's (x, y, z) to (x, z, -y) in the scene.
  const group = new Group().rotateX(-Math.PI / 2);

  for (const ply of model.plies) {
    // Its faces end short of the copper that lies on them: two planes at one height flicker into one another.
    const height = z(ply.top) - z(ply.bottom);
    // A ply drawn 5 high loses 0.1 at each face, so its slab is 4.8 high.
    const skin = height / 50;
    const slab = new ExtrudeGeometry(region, { depth: height - 2 * skin, bevelEnabled: false });
    // From 0.35 at an `er` of 1 up to the full ply colour at 10 and beyond: 4.6 gives 0.35 + 0.65
    // × 0.4 = 0.61.
    const tint = 0.35 + 0.65 * Math.min(1, Math.max(0, (ply.er - 1) / 9));
    // Cloned first, since `lerp` changes the colour it is called on and the next ply would start
    // from this one's mix.
    const color = colors.background.clone().lerp(colors.ply, tint);
    group.add(mesh(slab.translate(0, 0, z(ply.bottom) + skin), color, 0.32, { roughness: 0.8, depthWrite: false }));
  }

  // The negative offset draws the foil towards the camera in the depth test, so it wins over a
  // face at its own height.
  const foil = { metalness: 0.2, roughness: 0.5, polygonOffset: true, polygonOffsetFactor: -1, polygonOffsetUnits: -1 };
  const addCopper = (shape: Shape, height: number, role: CopperRole, opacity: number) =>
    group.add(mesh(new ShapeGeometry(shape).translate(0, 0, z(height)), colors[role], opacity, foil));
  if (model.floor) addCopper(region, model.floor.z, "ground", 0.55);
  for (const { layer, role, outer, holes } of model.copper) {
    // A shape takes its holes as paths. Copper on a layer that the model does not list is put at
    // height 0.
    const shape = Object.assign(new Shape(corners(outer)), { holes: holes.map((hole) => new Path(corners(hole))) });
    addCopper(shape, model.layers.find(({ name }) => name === layer)?.z ?? 0, role, role === "signal" ? 1 : 0.85);
  }

  /** Stands a geometry, whose height runs along y, upright between two heights. */
  const upright = (
    geometry: BufferGeometry,
    { at, top, bottom }: { at: Point; top: number; bottom: number },
    turn = 0,
  ) =>
    geometry
      .scale(1, z(top) - z(bottom), 1)
      .rotateX(Math.PI / 2)
      .rotateZ(turn)
      .translate(...at, (z(top) + z(bottom)) / 2);
  for (const via of model.vias) {
    // The cylinder is 1 high and centred, as `upright` needs: between drawn heights 2 and 10 it is
    // scaled by 8 and moved to 6.
    const barrel = upright(new CylinderGeometry(via.radius, via.radius, 1, 12), via);
    group.add(mesh(barrel, colors[via.role], 1, { metalness: 0.3, roughness: 0.5 }));
  }
  const letters = Math.max(0.6, span / 30);
  for (const port of model.ports) {
    // The sheet's width runs along x until it is turned: an `along` of (0, 1) turns it by 90°.
    const sheet = upright(new PlaneGeometry(port.width, 1), port, Math.atan2(port.along[1], port.along[0]));
    const name = nameSprite(port.name, colors.port, letters);
    name.position.set(...port.at, z(port.top) + letters);
    group.add(mesh(sheet, colors.port, 0.8), name);
  }

  const { air } = model;
  const room = new BoxGeometry(air.x2 - air.x1, air.y2 - air.y1, z(air.z2) - z(air.z1));
  room.translate((air.x1 + air.x2) / 2, (air.y1 + air.y2) / 2, (z(air.z1) + z(air.z2)) / 2);
  group.add(
    new LineSegments(
      new EdgesGeometry(room),
      new LineBasicMaterial({ color: colors.other, transparent: true, opacity: 0.6 }),
    ),
  );
  // The scene's z is minus the model's y, so the two change places: y from 10 to 30 becomes z from
  // -30 to -10. The air and the names are left out of the frame.
  return { group, frame: new Box3(new Vector3(x1, z(bottom), -y2), new Vector3(x2, z(top), -y1)) };
}

function nameSprite(name: string, color: Color, height: number): Sprite {
  const canvas = document.createElement("canvas");
  const context = canvas.getContext("2d")!;
  const font = (context.font = "bold 48px sans-serif");
  // A new size resets the context.
  Object.assign(canvas, { width: Math.ceil(context.measureText(name).width) + 16, height: 64 });
  // Half of the 16 spare pixels lie before the text, and 32 is the middle of the canvas.
  Object.assign(context, { font, fillStyle: color.getStyle(), textBaseline: "middle" }).fillText(name, 8, 32);
  const map = Object.assign(new CanvasTexture(canvas), { colorSpace: SRGBColorSpace });
  const sprite = new Sprite(new SpriteMaterial({ map, depthTest: false }));
  // Keeps the canvas's proportions: 160 by 64 pixels at a height of 2 is 5 wide.
  sprite.scale.set((height * canvas.width) / canvas.height, height, 1);
  // Drawn after the rest, which has order 0. Without a depth test, anything drawn later would
  // cover the name.
  sprite.renderOrder = 1;
  return sprite;
}

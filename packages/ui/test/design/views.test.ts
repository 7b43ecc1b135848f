import { BoxGeometry, Group, Mesh, MeshStandardMaterial, Sphere, Vector3 } from "three";
import { expect, test } from "vitest";
import { exaggeratedZ, stackExaggeration } from "../../src/lib/em-stack.js";
import type { Mark } from "../../src/lib/marks.js";
import { drawMarks, type Overlay } from "../../src/viewer/draw-marks.js";
import { ImageCache } from "../../src/viewer/ImageCache.js";
import { cutAtEdge } from "../../src/viewer/three/edge.js";
import { Orbit } from "../../src/viewer/three/orbit.js";

test("a picture is fetched once, closed when no mark shows it, and asked for again after a failure", async () => {
  const log: string[] = [];
  const load = async (url: string) => {
    log.push(`load ${url}`);
    if (url === "bad") throw new Error("404");
    return { close: () => void log.push(`close ${url}`) };
  };
  const cache = new ImageCache(load, () => log.push("arrived"));
  cache.keep(["a", "late", "bad"]);
  cache.keep(["a", "bad"]);
  await new Promise(setImmediate);
  expect([cache.get("a") !== null, cache.get("late")]).toEqual([true, null]);
  cache.keep(["bad"]);
  expect(log).toEqual(["load a", "load late", "load bad", "arrived", "close late", "close a", "load bad"]);
});

test("a castellated board's pads end at its edge in 3D, and its connectors don't", () => {
  const scene = new Group();
  for (const name of ["a_PCB", "a_pad", "USB_C"])
    scene.add(Object.assign(new Mesh(new BoxGeometry(20, 1, 10), new MeshStandardMaterial()), { name }));
  scene.position.set(100, 0, 50);
  cutAtEdge(scene, ({ name }) => name);
  const shows = (x: number, z: number) =>
    scene.children.map((mesh) =>
      ((mesh as Mesh<BoxGeometry, MeshStandardMaterial>).material.clippingPlanes ?? []).every(
        (plane) => plane.distanceToPoint(new Vector3(x, 0, z)) >= 0,
      ),
    );
  expect(shows(109, 46)).toEqual([true, true, true]);
  for (const [x, z] of [
    [111, 50],
    [89, 50],
    [100, 56],
    [100, 44],
  ] as const)
    expect(shows(x, z)).toEqual([true, false, true]);
});

test("the 3D camera snaps and turns at its distance, and keeps its place without perspective", () => {
  const orbit = new Orbit(null, () => {});
  orbit.surround(new Sphere(new Vector3(), 2));
  for (const side of ["top", "bottom"] as const) {
    orbit.view(side);
    orbit.camera.updateMatrixWorld();
    expect(new Vector3(0, 0, -1).project(orbit.camera).y).toBeGreaterThan(0.1);
  }
  orbit.view("front");
  const far = orbit.camera.position.z;
  const near = (x: number, y: number, z: number) =>
    expect(orbit.camera.position.distanceTo(new Vector3(x, y, z))).toBeLessThan(0.01);
  orbit.rotate(20);
  orbit.snap();
  near(0, 0, far);
  orbit.setOrtho(true);
  orbit.rotate(90);
  orbit.setOrtho(false);
  orbit.zoomBy(2);
  near(far / 2, 0, 0);
});

test("a narrower canvas keeps the whole board in view, until the person has moved the camera", () => {
  const orbit = new Orbit(null, () => {});
  const distanceAt = (aspect: number) => {
    orbit.perspective.aspect = aspect;
    orbit.resized();
    return orbit.camera.position.length();
  };
  orbit.fit();
  expect(distanceAt(0.5)).toBeGreaterThan(1.5 * distanceAt(1));
  orbit.zoomBy(2);
  expect(distanceAt(0.5)).toBeCloseTo(distanceAt(1));
});

test("without perspective, a pan does not change by how much the next zoom enlarges", () => {
  const orbit = new Orbit(null, () => {});
  orbit.view("front");
  orbit.setOrtho(true);
  const scale = () => orbit.camera.projectionMatrix.elements[0]!;
  const before = scale();
  // biome-ignore lint/complexity/useLiteralKeys: the controls are private, and a pan moves their target with the camera
  for (const point of [orbit.camera.position, orbit["controls"].target]) point.x += 2;
  orbit.zoomBy(2);
  expect(scale() / before).toBeCloseTo(2);
});

test("a thin stack is drawn thicker, and the air round it is not", () => {
  expect([stackExaggeration(20, 1.6), stackExaggeration(40, 0.2), stackExaggeration(40, 0)]).toEqual([1, 6, 1]);
  expect([-3, -1, 0, 2].map(exaggeratedZ(0, -1, 6))).toEqual([-8, -6, 0, 2]);
});

test("of a crowd of tracks only those that lie on each other are drawn once", () => {
  let strokes = 0;
  const context = new Proxy({} as CanvasRenderingContext2D, {
    get: (_, name) => () => void (name === "stroke" && strokes++),
    set: () => true,
  });
  const overlay = { context, width: 4000, height: 3000, toScreen: (x: number, y: number) => ({ x, y }) } as Overlay;
  const places = [0, 1024, 2048, 3072].flatMap((x) => [0, 1024, 2048].map((y) => [x + 10, y + 10] as const));
  const tracks = places.map(([x, y]): Mark => {
    return {
      kind: "line",
      color: "red",
      bare: true,
      points: [
        [x, y],
        [x + 50, y],
      ],
    };
  });
  drawMarks(overlay, Array.from({ length: 50 }, () => tracks).flat(), false);
  expect(strokes).toBe(places.length);
});

test("a label that would lie on an earlier one, or beyond the picture, stands beside it, and a dot shows what each is about", () => {
  const drawn: number[][] = [];
  const dots: number[][] = [];
  const context = new Proxy({} as CanvasRenderingContext2D, {
    get: (_, name) => {
      if (name === "measureText") return () => ({ width: 50 });
      return (...args: number[]) => void (name === "fillRect" ? drawn : name === "arc" ? dots : []).push(args);
    },
    set: () => true,
  });
  const overlay = { context, width: 500, height: 300, toScreen: (x: number, y: number) => ({ x, y }) } as Overlay;
  const at: [number, number][] = [
    [100, 100],
    [110, 100],
    [300, 100],
    [350, 110],
    [490, 200],
    [490, 295],
    [510, 250],
  ];
  drawMarks(
    overlay,
    at.map((spot): Mark => ({ kind: "label", at: spot, text: "U1", color: "red" })),
    false,
  );
  expect(dots.map(([x, y]) => [x, y])).toEqual(at);
  expect(drawn.map(([x, y]) => [x, y])).toEqual([
    [102, 102],
    [112, 84],
    // To the right, it would cover what the next one is about.
    [240, 102],
    [352, 112],
    [430, 202],
    [430, 279],
    // What it is about is out of sight.
    [512, 252],
  ]);
});

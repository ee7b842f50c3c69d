/*
 * Builds a figure's mesh data and hands it to `writeGlb` as two meshes, cloth and eyes, with four
 * pictures. The body's distance function is meshed and cut into a front and a back, and each point
 * gets a place on the flat cloth for the knit and a place in the painted picture. The eyes are
 * computed directly and set on the front of the same body. Everything is worked out facing the
 * viewer, because painting and eye placement rely on x, y and a front; only at the end are both
 * meshes turned by the figure's `rot`.
 */
import type { Mascot, MascotFx } from '../../shared/src/mascots/mascots.ts';
import { type Body, bodyOf } from './body.ts';
import { FIGURES } from './figures.ts';
import { type Image, type Mesh, writeGlb } from './glb.ts';
import { colorAt, type Picture, paintCloth } from './paint.ts';
import { cutPanels } from './panels.ts';
import { meshOf, normalAt, type Parting, type Point } from './surface.ts';

/** Length of the edges of a body's mesh. */
const CELL = 0.026;
/** How much cloth the pattern of its surface covers before it repeats. */
const PATTERN = 0.5;
/**
 * Width of flat cloth that texture coordinates 0 to 1 stand for, centred on 0: a place at -3
 * becomes 0, one at 1.5 becomes 0.75.
 */
const CLOTH_SPAN = 6;

/**
 * Distances from the centre, not full sizes: an eye is 0.176 wide.
 */
const EYE = { width: 0.088, height: 0.104, depth: 0.07 };

export type Encode = (picture: Picture, type: string, quality?: number) => Promise<Image>;

/**
 * Pictures that are the same for every figure, so the caller encodes them once and passes them to
 * each build.
 */
export interface Shared {
  eye: Image;
  knit: Image;
  light: Image;
}

/** Builds the model file of one figure. */
export async function buildModel(mascot: Mascot, encode: Encode, shared: Shared): Promise<Uint8Array> {
  const body = bodyOf(FIGURES[mascot.id], mascot);
  const colors = await encode(paintCloth(body, mascot), 'image/jpeg', 0.92);
  // 6 / 0.5 = 12 repeats over the whole coordinate range, which makes one repeat 0.5 units of
  // cloth. Both constants can change without the other.
  const repeat = { KHR_texture_transform: { scale: [CLOTH_SPAN / PATTERN, CLOTH_SPAN / PATTERN] } };
  const cloth = {
    name: 'cloth',
    ...clothMesh(body, mascot),
    material: {
      pbrMetallicRoughness: {
        baseColorTexture: { index: 0, texCoord: 1 },
        metallicFactor: 0,
        roughnessFactor: 0.95,
      },
      normalTexture: { index: 2, texCoord: 0, scale: 1, extensions: repeat },
      occlusionTexture: { index: 3, texCoord: 0, strength: 1, extensions: repeat },
    },
  };
  const eyes = {
    name: 'eyes',
    ...eyesMesh(body, mascot),
    material: {
      pbrMetallicRoughness: {
        baseColorTexture: { index: 1, texCoord: 1 },
        metallicFactor: 0,
        roughnessFactor: 0.22,
      },
      // No pattern, but the same kind of material: all figures then share their shaders.
      normalTexture: { index: 2, texCoord: 0, scale: 0, extensions: repeat },
      occlusionTexture: { index: 3, texCoord: 0, strength: 0, extensions: repeat },
    },
  };
  // glTF's codes: 33071 clamps to the edge, 10497 repeats. The knit and its light must repeat,
  // since their coordinates are scaled far beyond 1.
  const clamp = { wrapS: 33071, wrapT: 33071 };
  // The order of the pictures is fixed by the `index` values in the materials above, and the wrap
  // modes follow the same order.
  return writeGlb(
    [cloth, eyes].map((mesh) => turnBack(mesh, mascot.rot)),
    [colors, shared.eye, shared.knit, shared.light],
    [clamp, clamp, { wrapS: 10497, wrapT: 10497 }, { wrapS: 10497, wrapT: 10497 }],
  );
}

function clothMesh(body: Body, { fx }: Mascot): Omit<Mesh, 'name' | 'material'> {
  const parting = partingOf(fx);
  const surface = meshOf(body.solid, CELL, parting);
  const positions: number[] = [];
  const normals: number[] = [];
  const cloth: number[] = [];
  const colors: number[] = [];
  const triangles: number[] = [];
  cutPanels(surface).forEach((panel, side) => {
    // Each panel counts its points from 0, so its triangles shift by the points already stored.
    // Points on the rim occur in both panels, which lets them have different coordinates in each.
    const first = positions.length / 3;
    triangles.push(...panel.triangles.map((point) => first + point));
    panel.points.forEach((point, n) => {
      const at = surface.points[point] ?? [0, 0, 0];
      const place = panel.cloth[n] ?? [0, 0];
      // The cloth that is drawn out between two rows has its pattern run straight across, like ribs that stretch.
      if (parting && at[parting.axis] > parting.at + CELL / 2) place[parting.axis] -= CELL;
      positions.push(...at);
      normals.push(...(surface.normals[point] ?? [0, 0, 1]));
      cloth.push(place[0] / CLOTH_SPAN + 0.5, place[1] / CLOTH_SPAN + 0.5);
      colors.push(...colorAt(at[0], at[1], side === 0));
    });
  });
  return toArrays(positions, normals, cloth, colors, triangles);
}

/** Where the shape play moves neighbouring points in opposite directions. */
function partingOf({ t, A }: MascotFx): Parting | undefined {
  // A little beside the exact place, so that the whole row goes to the same side.
  const beside = 0.004;
  if (t === 6) return { axis: 1, at: A[0] - beside };
  if (t !== 5) return undefined;
  // With `t` 5 the larger of `A[2]` and `A[3]` picks the axis; a tie parts along x.
  return A[3] > A[2] ? { axis: 1, at: A[1] - beside } : { axis: 0, at: A[0] - beside };
}

/** Two beads, sunk into the front. */
function eyesMesh(body: Body, mascot: Mascot): Omit<Mesh, 'name' | 'material'> {
  // `apart` runs from the middle to one eye, so the two stand twice that far from each other.
  const [middle, y, apart] = FIGURES[mascot.id].eyes;
  const positions: number[] = [];
  const normals: number[] = [];
  const colors: number[] = [];
  const triangles: number[] = [];
  const [rings, parts] = [12, 24];
  for (const x of [middle - apart, middle + apart]) {
    // The centre of the bead lies on the cloth itself, so its rear part is hidden inside the body.
    const z = body.front(x, y);
    const slope = normalAt(body.solid, [x, y, z]);
    // Turn the eyes further to the front than the cloth under them.
    const ahead = unit([slope[0] * 0.7, slope[1] * 0.7, slope[2] + 0.3]);
    const side = unit([ahead[2], 0, -ahead[0]]);
    const up: Point = [
      ahead[1] * side[2] - ahead[2] * side[1],
      ahead[2] * side[0] - ahead[0] * side[2],
      ahead[0] * side[1] - ahead[1] * side[0],
    ];
    const first = positions.length / 3;
    for (let ring = 0; ring <= rings; ring++) {
      // Opens to 108 degrees, past the widest ring, so the open edge ends about 0.02 behind the
      // centre, where the cloth covers it.
      const open = (ring / rings) * Math.PI * 0.6;
      for (let part = 0; part < parts; part++) {
        const turn = (part / parts) * 2 * Math.PI;
        const ball: Point = [
          Math.sin(open) * Math.cos(turn),
          Math.sin(open) * Math.sin(turn),
          Math.cos(open),
        ];
        const place = (a: number, b: number, c: number): Point =>
          [0, 1, 2].map(
            (axis) => a * (side[axis] ?? 0) + b * (up[axis] ?? 0) + c * (ahead[axis] ?? 0),
          ) as Point;
        const offset = place(ball[0] * EYE.width, ball[1] * EYE.height, ball[2] * EYE.depth);
        positions.push(x + offset[0], y + offset[1], z + offset[2]);
        // Dividing by the radii, where the positions multiply, gives the true normals of a
        // stretched ball.
        normals.push(...unit(place(ball[0] / EYE.width, ball[1] / EYE.height, ball[2] / EYE.depth)));
        // The bead's picture is projected from the front. The factor 0.49 keeps coordinates within
        // 0.01 and 0.99, and y is flipped because pictures start at the top.
        colors.push(0.5 + ball[0] * 0.49, 0.5 - ball[1] * 0.49);
        if (ring === 0) continue;
        const here = first + ring * parts + part;
        // The last part joins the first again: after 23 comes 0.
        const next = first + ring * parts + ((part + 1) % parts);
        triangles.push(here - parts, here, next);
        // All points of ring 0 coincide at the tip, so a second triangle there would have no area.
        if (ring > 1) triangles.push(here - parts, next, next - parts);
      }
    }
  }
  return toArrays(positions, normals, colors, colors, triangles);
}

/** Turns a mesh from where it faces the viewer to where its figure is turned from. */
function turnBack(mesh: Mesh, rot: number): Mesh {
  // Rounding makes quarter turns exact, so `rot` must be a multiple of 90 degrees; another angle
  // would distort the mesh. With `rot` at π/2, c is 0 and s is -1, and the point (1, 0, 0) goes to
  // (0, 0, 1).
  const [c, s] = [Math.round(Math.cos(-rot)), Math.round(Math.sin(-rot))];
  const turn = (values: Float32Array) =>
    values.map((value, n) => {
      if (n % 3 === 0) return value * c + (values[n + 2] ?? 0) * s;
      return n % 3 === 1 ? value : value * c - (values[n - 2] ?? 0) * s;
    });
  return { ...mesh, positions: turn(mesh.positions), normals: turn(mesh.normals) };
}

function toArrays(
  positions: number[],
  normals: number[],
  cloth: number[],
  colors: number[],
  triangles: number[],
) {
  return {
    positions: Float32Array.from(positions),
    normals: Float32Array.from(normals),
    cloth: Float32Array.from(cloth),
    colors: Float32Array.from(colors),
    triangles: Uint32Array.from(triangles),
  };
}

function unit([x, y, z]: Point): Point {
  // A vector of length zero stays zero instead of becoming NaN.
  const length = Math.hypot(x, y, z) || 1;
  return [x / length, y / length, z / length];
}

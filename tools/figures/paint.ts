import type { Mascot } from '../../shared/src/mascots/mascots.ts';
import type { Body } from './body.ts';
import { smooth } from './shape.ts';
import { normalAt, type Point } from './surface.ts';

/** Pixels with four channels; colours in sRGB. */
export interface Picture {
  width: number;
  height: number;
  pixels: Uint8ClampedArray;
}

/** The part of rig space that a side of a body is painted in. */
const LEFT = -1;
const TOP = 1.95;
const SPAN = 2;
/** The front fills a large square of the picture; for the plain back a small one to its right is enough. */
const FRONT = 1024;
const BACK = 256;

/** Where a point of the front or the back finds its colour, 0 to 1 from the upper left corner. */
export function colorAt(x: number, y: number, front: boolean): [number, number] {
  const size = front ? FRONT : BACK;
  const u = ((x - LEFT) / SPAN) * size + (front ? 0 : FRONT);
  return [u / (FRONT + BACK), (((TOP - y) / SPAN) * size) / FRONT];
}

/** The colours of a body: its cloth, darker where it turns in on itself, and the inside of its mouth. */
export function paintCloth(body: Body, mascot: Mascot): Picture {
  const width = FRONT + BACK;
  const pixels = new Uint8ClampedArray(width * FRONT * 4);
  for (const front of [true, false]) {
    const size = front ? FRONT : BACK;
    const shade = shadeOf(body, front);
    for (let j = 0; j < size; j++) {
      for (let i = 0; i < size; i++) {
        const x = LEFT + ((i + 0.5) / size) * SPAN;
        const y = TOP - ((j + 0.5) / size) * SPAN;
        const light = shade(x, y);
        const flat = front && body.mouth ? body.mouth(x, y) : 1;
        const inMouth = 1 - smooth(-0.004, 0.004, flat);
        const at = (j * width + i + (front ? 0 : FRONT)) * 4;
        for (const channel of [0, 1, 2] as const) {
          const cloth = Math.min(1, mascot.base[channel] * light);
          pixels[at + channel] = 255 * toSrgb(cloth + (MOUTH[channel] - cloth) * inMouth);
        }
        pixels[at + 3] = 255;
      }
    }
  }
  return { width, height: FRONT, pixels };
}

const MOUTH: Point = [0.018, 0.006, 0.008];

/** A black bead with a spot of light on it. */
export function paintEye(): Picture {
  const size = 64;
  const pixels = new Uint8ClampedArray(size * size * 4);
  for (let j = 0; j < size; j++) {
    for (let i = 0; i < size; i++) {
      const [x, y] = [((i + 0.5) / size) * 2 - 1, 1 - ((j + 0.5) / size) * 2];
      const spot = 1 - smooth(0.2, 0.27, Math.hypot(x - 0.3, y - 0.36));
      const small = 0.55 * (1 - smooth(0.08, 0.15, Math.hypot(x + 0.34, y + 0.38)));
      const value = 255 * toSrgb(0.008 + 0.95 * Math.max(spot, small));
      pixels.set([value, value, value, 255], (j * size + i) * 4);
    }
  }
  return { width: size, height: size, pixels };
}

/** Knitted cloth that repeats in both directions: a normal map, and how much light its yarn lets through. */
export function paintKnit(): { normals: Picture; light: Picture } {
  const size = 512;
  const [columns, rows] = [8, 10];
  const random = dice(7);
  const fuzz = Float32Array.from({ length: size * size }, random);
  const height = new Float32Array(size * size);
  for (let j = 0; j < size; j++) {
    for (let i = 0; i < size; i++) {
      // Each column of the knit is a row of V shapes: two legs of yarn that lean against each other.
      const x = Math.abs((((i / size) * columns) % 1) * 2 - 1);
      const y = ((j / size) * rows + x * 0.75) % 1;
      const leg = Math.max(0, 1 - ((x - 0.5) / 0.52) ** 2);
      const yarn = Math.max(0, 1 - ((y - 0.5) / 0.5) ** 2);
      height[j * size + i] = leg ** 0.4 * Math.sqrt(yarn);
    }
  }
  const at = (i: number, j: number) => ((j + size) % size) * size + ((i + size) % size);
  const rise = (to: number, from: number) =>
    9 * ((height[to] ?? 0) - (height[from] ?? 0)) + 0.12 * ((fuzz[to] ?? 0) - (fuzz[from] ?? 0));
  const normals = new Uint8ClampedArray(size * size * 4);
  const light = new Uint8ClampedArray(size * size * 4);
  for (let j = 0; j < size; j++) {
    for (let i = 0; i < size; i++) {
      const n: Point = [rise(at(i - 1, j), at(i + 1, j)), rise(at(i, j + 1), at(i, j - 1)), 1];
      const length = Math.hypot(...n);
      normals.set([...n.map((value) => 127.5 + (127.5 * value) / length), 255], at(i, j) * 4);
      const open = 255 * (0.35 + 0.65 * smooth(0, 0.75, height[at(i, j)] ?? 0));
      light.set([open, open, open, 255], at(i, j) * 4);
    }
  }
  return {
    normals: { width: size, height: size, pixels: normals },
    light: { width: size, height: size, pixels: light },
  };
}

/** Numbers between 0 and 1 that are the same in every run. */
function dice(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296;
  };
}

/** How much light reaches each place, from a coarse grid: it changes slowly. */
function shadeOf(body: Body, front: boolean): (x: number, y: number) => number {
  const size = 96;
  const grid = new Float32Array(size * size);
  const place = (n: number) => (n / (size - 1)) * SPAN;
  for (let j = 0; j < size; j++) {
    for (let i = 0; i < size; i++)
      grid[j * size + i] = openness(body, LEFT + place(i), TOP - place(j), front);
  }
  return (x, y) => {
    const u = Math.min(size - 1.001, Math.max(0, ((x - LEFT) / SPAN) * (size - 1)));
    const v = Math.min(size - 1.001, Math.max(0, ((TOP - y) / SPAN) * (size - 1)));
    const at = Math.floor(v) * size + Math.floor(u);
    const [a, b] = [u % 1, v % 1];
    const row = (from: number) => (grid[from] ?? 1) * (1 - a) + (grid[from + 1] ?? 1) * a;
    return row(at) * (1 - b) + row(at + size) * b;
  };
}

/** The share of the sky that a place on the surface sees past the body itself. */
function openness(body: Body, px: number, py: number, front: boolean): number {
  let [x, y] = [px, py];
  // A place beyond the outline takes the value of the nearest one on it.
  for (let step = 0; step < 4; step++) {
    const d = body.outline(x, y) + 0.004;
    if (d <= 0) break;
    const e = 0.002;
    const gx = (body.outline(x + e, y) - body.outline(x - e, y)) / (2 * e);
    const gy = (body.outline(x, y + e) - body.outline(x, y - e)) / (2 * e);
    const steep = Math.max(0.2, gx * gx + gy * gy);
    x -= (d * gx) / steep;
    y -= (d * gy) / steep;
  }
  const z = body.front(x, y) * (front ? 1 : -1);
  const normal = normalAt(body.solid, [x, y, z]);
  let hidden = 0;
  let total = 0;
  for (const ray of RAYS) {
    const facing = ray[0] * normal[0] + ray[1] * normal[1] + ray[2] * normal[2];
    if (facing <= 0.05) continue;
    total += facing;
    for (const far of [0.06, 0.12, 0.2, 0.3, 0.45]) {
      if (body.solid(x + ray[0] * far, y + ray[1] * far, z + ray[2] * far) > -0.01) continue;
      hidden += facing * (1 - far);
      break;
    }
  }
  return 1 - 0.75 * (hidden / total);
}

/** Directions spread evenly over a ball. */
const RAYS: Point[] = Array.from({ length: 96 }, (_, n) => {
  const y = 1 - (2 * n + 1) / 96;
  const angle = n * Math.PI * (3 - Math.sqrt(5));
  const r = Math.sqrt(1 - y * y);
  return [Math.cos(angle) * r, y, Math.sin(angle) * r];
});

function toSrgb(value: number): number {
  return value <= 0.0031308 ? 12.92 * value : 1.055 * value ** (1 / 2.4) - 0.055;
}

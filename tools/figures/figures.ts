import type { MascotId } from '../../shared/src/mascots/mascots.ts';
import { circle, curve, cut, ellipse, join, polygon, type Shape, stroke } from './shape.ts';

/** The shapes in which figures differ from each other. Lengths are close to those of rig space. */
export interface Figure {
  outline: Shape;
  /** The point at which the figure opens, in the outline's own coordinates. */
  opening: readonly [x: number, y: number];
  /** A mouth sunk into the front. */
  mouth?: Shape;
  /** Middle between the eyes, in rig space, and half their distance. */
  eyes: readonly [x: number, y: number, apart: number];
}

export const FIGURES: Record<MascotId, Figure> = {
  '01': {
    outline: stroke(0, 0.6, 0.6, 0, 1.3),
    opening: [0, 1.0459],
    mouth: ellipse(0, 1.0459, 0.1, 0.085),
    eyes: [0, 1.24, 0.3],
  },
  '02': {
    outline: cut(
      0.1,
      circle(0, 0.95, 0.95),
      circle(0.62, 1.66, 0.29),
      circle(0.93, 1.42, 0.27),
      circle(0.42, 1.97, 0.27),
    ),
    opening: [0.4, 1.42],
    eyes: [-0.12, 1, 0.3],
  },
  '03': {
    outline: ellipse(0, 0.57, 0.95, 0.57, 2.5),
    opening: [0, 0.45],
    mouth: grin(0.45, 0.64, 0.085),
    eyes: [0, 0.8, 0.34],
  },
  '04': {
    outline: cut(0.12, circle(0, 0.95, 0.95), circle(-0.98, 0.97, 0.74)),
    opening: [-0.24, 0.97],
    eyes: [0.1, 1.12, 0.22],
  },
  '05': {
    outline: cut(0.02, ellipse(0, 0.904, 0.95, 0.904), circle(0, 0.904, 0.3)),
    opening: [0, 0.9039],
    eyes: [0, 1.42, 0.28],
  },
  '06': {
    outline: arch(0.61, 0.34, 0.36),
    opening: [0, 0.63],
    eyes: [0, 0.96, 0.28],
  },
  '07': {
    outline: cut(
      0.2,
      polygon(
        [
          [-0.45, 0.45],
          [0.45, 0.45],
          [0.45, 1.45],
          [-0.45, 1.45],
        ],
        0.45,
      ),
      wedge(0, 0.27, -Math.PI / 2, 0.6),
    ),
    opening: [0, 0.27],
    eyes: [0, 1.05, 0.3],
  },
  '08': {
    outline: cut(
      0.45,
      join(0.3, circle(-0.43, 0.88, 0.5), circle(0.4, 0.94, 0.56), ellipse(0, 0.62, 0.82, 0.62)),
      circle(-0.13, 1.72, 0.36),
    ),
    opening: [-0.12, 1.28],
    eyes: [0, 0.78, 0.3],
  },
  '09': {
    outline: curve(
      [0, 0.68, 0.68],
      [0, 0.86, 0.62],
      [0.01, 1.28, 0.33],
      [0.04, 1.66, 0.13],
      [0.08, 1.83, 0.07],
    ),
    opening: [0, 1.9],
    eyes: [0, 0.7, 0.28],
  },
  '10': {
    outline: join(
      0.1,
      circle(-0.02, 1.39, 0.51),
      curve(
        [0.08, 1.32, 0.46],
        [0.18, 0.98, 0.38],
        [0.12, 0.62, 0.29],
        [-0.1, 0.33, 0.2],
        [-0.4, 0.16, 0.13],
      ),
    ),
    opening: [-0.24, 0.93],
    eyes: [0, 1.42, 0.24],
  },
  '11': {
    outline: join(0.18, stroke(0, 0.34, 0.34, 0, 1.56), stroke(-0.61, 0.95, 0.34, 0.61, 0.95)),
    opening: [0, 0.95],
    eyes: [0, 1.0, 0.22],
  },
  '12': {
    outline: cut(0.12, circle(0, 0.95, 0.95), wedge(-0.14, 0.95, Math.PI, 0.6)),
    opening: [-0.14, 0.95],
    eyes: [0, 1.4, 0.22],
  },
  '13': {
    outline: join(
      0.16,
      circle(0, 1.38, 0.52),
      polygon(
        [
          [-0.46, 0.22],
          [0.46, 0.22],
          [0.2, 1.2],
          [-0.2, 1.2],
        ],
        0.22,
      ),
    ),
    opening: [0, 0.7135],
    mouth: join(0.03, circle(0, 0.92, 0.095), stroke(0, 0.9, 0.035, 0, 0.46, 0.07)),
    eyes: [0, 1.42, 0.24],
  },
  '14': {
    outline: cut(
      0.16,
      polygon(
        [
          [-0.78, 0.17],
          [0.78, 0.17],
          [0.78, 1.28],
          [0, 1.46],
          [-0.78, 1.28],
        ],
        0.17,
      ),
      wedge(-0.44, 1.12, Math.PI / 2, 0.62),
      wedge(0.44, 1.12, Math.PI / 2, 0.62),
    ),
    opening: [0, 0.71],
    mouth: grin(0.71, 0.2, 0.11),
    eyes: [0, 0.92, 0.3],
  },
};

/** A smile whose upper lip is straight and a little above `y`, where both lips part. */
function grin(y: number, half: number, depth: number): Shape {
  const lower: Shape = (px, py) => y - depth * (1 - (px / half) ** 2) - py;
  return cut(
    0.03,
    (px, py) => Math.max(py - y - 0.032, Math.abs(px) - half),
    (px, py) => -lower(px, py),
  );
}

/** A half ring of the radius `r`, `half` as thick to either side, around a middle at the height `y`. */
function arch(r: number, half: number, y: number): Shape {
  return (px, py) => {
    const up = py - y;
    const ring = Math.abs(Math.hypot(px, Math.max(0, up)) - r);
    // Below its middle it stands on round feet.
    return Math.hypot(ring, Math.max(0, half - py)) - half;
  };
}

/** A wedge to cut out of a shape. Its tip is rounded and lies at the given point, and it opens towards an angle. */
function wedge(x: number, y: number, toward: number, half: number, r = 0.05): Shape {
  const [ox, oy] = [x + Math.cos(toward) * r, y + Math.sin(toward) * r];
  const far = (angle: number) => [ox + Math.cos(angle) * 3, oy + Math.sin(angle) * 3] as const;
  return polygon([[ox, oy], far(toward - half), far(toward + half)], r);
}

import type { MascotId } from '../../shared/src/mascots.ts';
import { circle, cut, ellipse, join, polygon, type Shape, stroke } from './shape.ts';

export interface Figure {
  outline: Shape;
  /** Where it opens, in the outline's own coordinates. */
  opening: readonly [x: number, y: number];
  /** A mouth sunk into the front. */
  mouth?: Shape;
  /** Middle between the eyes, in rig space, and half their distance. */
  eyes: readonly [x: number, y: number, apart: number];
}

/** A half-open wedge with a round inner end at the tip. */
function wedge(x: number, y: number, toward: number, half: number, r = 0.05): Shape {
  const far = 3;
  // The round end touches the tip from the open side.
  const [ox, oy] = [x + Math.cos(toward) * r, y + Math.sin(toward) * r];
  const at = (angle: number): [number, number] => [ox + Math.cos(angle) * far, oy + Math.sin(angle) * far];
  return polygon([[ox, oy], at(toward - half), at(toward + half)], r);
}

const LEFT = Math.PI;

export const FIGURES: Record<MascotId, Figure> = {
  '01': {
    outline: stroke(0, 0.6, 0.6, 0, 1.3),
    opening: [0, 1.0459],
    mouth: ellipse(0, 1.0459, 0.1, 0.085),
    eyes: [0, 1.22, 0.3],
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
    eyes: [-0.12, 0.98, 0.3],
  },
  '03': {
    outline: ellipse(0, 0.5, 0.95, 0.52),
    opening: [0, 0.45],
    eyes: [0, 0.78, 0.34],
  },
  '04': {
    outline: cut(0.12, circle(0, 0.95, 0.95), circle(-0.98, 0.97, 0.74)),
    opening: [-0.24, 0.97],
    eyes: [0.1, 1.1, 0.2],
  },
  '05': {
    outline: cut(0.02, ellipse(0, 0.904, 0.95, 0.904), circle(0, 0.904, 0.3)),
    opening: [0, 0.9039],
    eyes: [0, 1.42, 0.28],
  },
  '06': {
    outline: cut(
      0.16,
      join(
        0.1,
        circle(0, 0.4, 0.95),
        polygon(
          [
            [-0.7, 0.25],
            [0.7, 0.25],
            [0.7, 0.4],
            [-0.7, 0.4],
          ],
          0.25,
        ),
      ),
      stroke(0, 0.3, 0.3, 0, -1),
    ),
    opening: [0, 0.6],
    eyes: [0, 0.95, 0.28],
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
    outline: join(0.5, circle(-0.5, 0.85, 0.42), circle(0.42, 0.95, 0.52), ellipse(0, 0.55, 0.75, 0.55)),
    opening: [-0.12, 1.2],
    eyes: [0, 0.75, 0.3],
  },
  '09': {
    outline: join(0.5, circle(0, 0.68, 0.68), stroke(0, 0.9, 0.45, 0.03, 1.82, 0.08)),
    opening: [0, 1.9],
    eyes: [0, 0.68, 0.28],
  },
  '10': {
    outline: join(
      0.2,
      circle(0, 1.35, 0.55),
      stroke(0.3, 1.1, 0.3, 0.1, 0.5, 0.2),
      stroke(0.1, 0.5, 0.2, -0.4, 0.1, 0.07),
    ),
    opening: [-0.2, 0.85],
    eyes: [0, 1.4, 0.22],
  },
  '11': {
    outline: join(0.18, stroke(0, 0.34, 0.34, 0, 1.56), stroke(-0.61, 0.95, 0.34, 0.61, 0.95)),
    opening: [0, 0.95],
    eyes: [0, 1.0, 0.2],
  },
  '12': {
    outline: cut(0.12, circle(0, 0.95, 0.95), wedge(-0.14, 0.95, LEFT, 0.6)),
    opening: [-0.14, 0.95],
    eyes: [0, 1.4, 0.2],
  },
  '13': {
    outline: join(
      0.16,
      circle(0, 1.38, 0.52),
      polygon(
        [
          [-0.5, 0.18],
          [0.5, 0.18],
          [0.2, 1.2],
          [-0.2, 1.2],
        ],
        0.18,
      ),
    ),
    opening: [0, 0.7135],
    mouth: stroke(0, 0.4, 0.03, 0, 1.0),
    eyes: [0, 1.42, 0.22],
  },
  '14': {
    outline: polygon(
      [
        [-0.8, 0.15],
        [0.8, 0.15],
        [0.8, 1.2],
        [0.4, 0.9],
        [0, 1.3],
        [-0.4, 0.9],
        [-0.8, 1.2],
      ],
      0.15,
    ),
    opening: [0, 0.71],
    mouth: stroke(-0.2, 0.71, 0.03, 0.2, 0.71),
    eyes: [0, 0.95, 0.3],
  },
};

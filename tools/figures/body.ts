import type { Mascot } from '../../shared/src/mascots/mascots.ts';
import { type Field, fillCushion } from './cushion.ts';
import type { Figure } from './figures.ts';
import { boundsOf, type Shape, smooth } from './shape.ts';
import type { Solid } from './surface.ts';

/** The stuffed body of a figure, standing on 0, the larger of its width and height being 1.9. */
export interface Body {
  solid: Solid;
  outline: Shape;
  /** How far the front lies before the middle. */
  front: Field;
  mouth?: Shape;
  width: number;
  height: number;
}

const SIZE = 1.9;
/** How thick a body is stuffed. With 1.41, a strip would be as thick as it is wide. */
const FULLNESS = 1.3;
const MOUTH_DEPTH = 0.06;

export function bodyOf(figure: Figure, mascot: Mascot): Body {
  const { place, width, height } = settle(figure, mascot);
  const outline = place(figure.outline);
  const mouth = figure.mouth && place(figure.mouth);
  const cushion = fillCushion(outline);
  const front: Field = (x, y) => FULLNESS * Math.sqrt(Math.max(0, cushion(x, y)));

  const stuffed: Solid = (x, y, z) => {
    const e = 0.004;
    const u = cushion(x, y);
    const slope = Math.hypot(cushion(x + e, y) - u, cushion(x, y + e) - u) / e;
    const square = FULLNESS * FULLNESS;
    return (z * z - square * u) / Math.max(0.25, Math.hypot(2 * z, square * slope));
  };
  if (!mouth) return { solid: stuffed, outline, front, width, height };

  // The cloth sinks in a little around the mouth. Its inside is painted: so it can open without a crease.
  const dent: Field = (x, y) => MOUTH_DEPTH * (1 - smooth(-0.06, 0.1, mouth(x, y)));
  const solid: Solid = (x, y, z) => stuffed(x, y, z > 0 ? z + dent(x, y) : z);
  return { solid, outline, front: (x, y) => front(x, y) - dent(x, y), mouth, width, height };
}

/**
 * Scales an outline to its size and centres it. That leaves the opening a little off the point where the shape play
 * expects it; so the inner part is shifted there, less and less towards the edges.
 */
function settle(figure: Figure, { fx }: Mascot) {
  const box = boundsOf(figure.outline);
  const width = box.x1 - box.x0;
  const height = box.y1 - box.y0;
  const scale = SIZE / Math.max(width, height);
  const middle = (box.x0 + box.x1) / 2;
  const [ox, oy] = [(figure.opening[0] - middle) * scale, (figure.opening[1] - box.y0) * scale];
  const target: [number, number] = fx.t === 3 ? [ox, oy] : fx.t === 6 ? [ox, fx.A[0]] : [fx.A[0], fx.A[1]];

  const half = (width * scale) / 2;
  const tall = height * scale;
  const bump = (t: number) => Math.max(0, 1 - t * t);
  const shift = (value: number, from: number, to: number, centre: number, reach: number) =>
    value - ((to - from) * bump((value - centre) / reach)) / Math.max(0.05, bump((to - centre) / reach));
  const place =
    (shape: Shape): Shape =>
    (x, y) =>
      shape(
        shift(x, ox, target[0], 0, half) / scale + middle,
        shift(y, oy, target[1], tall / 2, tall / 2) / scale + box.y0,
      ) * scale;
  return { place, width: width * scale, height: tall };
}

/** The steps that need a browser: packing pictures, and drawing the models as the interface does. */

import { type MascotId, mascotById } from '@norv/shared/mascots/mascots';
import {
  type BuiltMascot,
  buildMascot,
  onMascotShaderError,
  tintMascot,
} from '@norv/shared/mascots/material';
import { Mesh, MeshStandardMaterial, PerspectiveCamera, Scene, WebGLRenderer } from 'three';
import { light } from '../../web/src/figures/stage/light.ts';
import { loadMascotModel } from '../../web/src/figures/stage/model.ts';
import { smooth } from './shape.ts';

/** The factor by which pictures are drawn larger than the large size, before they are scaled down. */
const FINER = 3;
const LARGE = 512;
const SMALL = 256;
const VIEW = 24;

const renderer = new WebGLRenderer({ alpha: true, antialias: false, preserveDrawingBuffer: true });
renderer.setClearColor(0x000000, 0);
renderer.setPixelRatio(1);
renderer.setSize(LARGE * FINER, LARGE * FINER);
let failure: string | null = null;
onMascotShaderError(renderer, (log) => {
  failure = log || 'The shader does not compile';
});
const scene = new Scene();
light(renderer, scene);
const camera = new PerspectiveCamera(VIEW, 1, 0.1, 60);

let shown: { id: MascotId; figure: BuiltMascot } | undefined;

async function show(id: MascotId): Promise<BuiltMascot> {
  if (shown?.id === id) return shown.figure;
  if (shown) scene.remove(shown.figure.holder);
  const figure = buildMascot(await loadMascotModel(id), mascotById(id));
  scene.add(figure.holder);
  // The distance at which the figure fills the picture except for a narrow margin.
  const distance = 1.0 / Math.tan((VIEW / 2) * (Math.PI / 180)) + 0.25;
  camera.position.set(0, figure.h / 2 + 0.1, distance);
  camera.lookAt(0, figure.h / 2, 0);
  shown = { id, figure };
  return figure;
}

const tools = {
  async encode(pixels: string, width: number, height: number, type: string, quality?: number) {
    const canvas = new OffscreenCanvas(width, height);
    const bytes = Uint8ClampedArray.from(atob(pixels), (char) => char.charCodeAt(0));
    canvas.getContext('2d')?.putImageData(new ImageData(bytes, width, height), 0, 0);
    return pack(canvas, type, quality);
  },

  /** Mean colour of the bright cloth in a model's texture, linear; and how much of its eyes the tint would colour. */
  async measure(id: MascotId): Promise<{ cloth: number[]; eyes: number }> {
    const { base } = mascotById(id);
    const [cloth, eyes] = textures(await show(id));
    const pixels = cloth
      .filter((pixel) => tintWeight(pixel, base) > 0.99)
      .sort((a, b) => luminance(b) - luminance(a));
    // Use only the brightest pixels, because the body's own shadow darkens the others.
    const brightest = luminance(pixels[Math.floor(pixels.length * 0.05)] ?? [0, 0, 0]);
    const bright = pixels.filter((pixel) => luminance(pixel) > 0.9 * brightest);
    const mean = [0, 1, 2].map(
      (part) => bright.reduce((sum, pixel) => sum + (pixel[part] ?? 0), 0) / bright.length,
    );
    return { cloth: mean, eyes: Math.max(...eyes.map((pixel) => tintWeight(pixel, base))) };
  },

  /** The large and the small picture of a figure, on request while it speaks or turned to the side. */
  async draw(id: MascotId, color: string, mouth = 0, turn = 0): Promise<[large: string, small: string]> {
    const figure = await show(id);
    tintMascot(figure, color);
    figure.holder.rotation.y = turn;
    for (const { uE, uV } of figure.uniforms) {
      uE.value = mouth;
      uV.value.set(0.01, 0.115, 0).multiplyScalar(mouth);
    }
    renderer.render(scene, camera);
    if (failure) throw new Error(failure);
    const large = shrink(renderer.domElement, LARGE);
    return [await pack(large, 'image/webp', 0.9), await pack(shrink(large, SMALL), 'image/webp', 0.9)];
  },
};
export type PageTools = typeof tools;
Object.assign(window, { tools });

type Rgb = [r: number, g: number, b: number];

/** The pixels of the textures of a figure's meshes, linear. */
function textures({ holder }: BuiltMascot): [cloth: Rgb[], eyes: Rgb[]] {
  const read = (name: string): Rgb[] => {
    const mesh = holder.getObjectByName(name);
    if (!(mesh instanceof Mesh && mesh.material instanceof MeshStandardMaterial && mesh.material.map)) {
      throw new Error(`The model has no "${name}" with a texture`);
    }
    const image: ImageBitmap = mesh.material.map.image as ImageBitmap;
    const context = new OffscreenCanvas(image.width, image.height).getContext('2d');
    if (!context) throw new Error('No canvas');
    context.drawImage(image, 0, 0);
    const { data } = context.getImageData(0, 0, image.width, image.height);
    const linear = (at: number) => toLinear((data[at] ?? 0) / 255);
    return Array.from({ length: data.length / 4 }, (_, n) => [
      linear(n * 4),
      linear(n * 4 + 1),
      linear(n * 4 + 2),
    ]);
  };
  return [read('cloth'), read('eyes')];
}

/** How strongly the material tints a pixel: the same rule as in its shader. */
function tintWeight(pixel: Rgb, base: readonly [number, number, number]): number {
  const chroma = (color: readonly number[]) => 1 - Math.min(...color) / Math.max(...color, 0.0001);
  const cloth = Math.max(chroma(base), 0.12);
  return smooth(0.05, 0.14, Math.max(...pixel)) * smooth(0.3 * cloth, 0.62 * cloth, chroma(pixel));
}

function luminance([r, g, b]: Rgb): number {
  return 0.2126 * r + 0.7152 * g + 0.0722 * b;
}

function toLinear(value: number): number {
  return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
}

function shrink(source: HTMLCanvasElement | OffscreenCanvas, size: number): OffscreenCanvas {
  const canvas = new OffscreenCanvas(size, size);
  const context = canvas.getContext('2d');
  if (!context) throw new Error('No canvas');
  context.imageSmoothingQuality = 'high';
  context.drawImage(source, 0, 0, size, size);
  return canvas;
}

async function pack(canvas: OffscreenCanvas, type: string, quality?: number): Promise<string> {
  const blob = await canvas.convertToBlob({ type, ...(quality !== undefined && { quality }) });
  const bytes = new Uint8Array(await blob.arrayBuffer());
  return btoa(bytes.reduce((text, byte) => text + String.fromCharCode(byte), ''));
}

/** What the figures need a browser for: packing pictures, and drawing the models as the interface does. */
import { type BuiltMascot, buildMascot, onMascotShaderError, tintMascot } from '@norv/shared/mascot-material';
import { type MascotId, mascotById } from '@norv/shared/mascots';
import { PerspectiveCamera, Scene, WebGLRenderer } from 'three';
import { light } from '../../web/src/figures/stage/light.ts';
import { loadMascotModel } from '../../web/src/figures/stage/model.ts';

/** Pictures are drawn this many times larger than the large one and scaled down. */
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
  // Just far enough that the figure fills the picture but for a narrow edge.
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

  /** The large and the small picture of a figure; without a colour in its own. */
  async draw(id: MascotId, color: string | null, mouth = 0): Promise<[large: string, small: string]> {
    const figure = await show(id);
    tintMascot(figure, color);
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

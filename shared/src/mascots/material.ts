/**
 * The material of the 3D figures, shared by all clients that render them. On the graphics card, it moves a figure's
 * mouth while it speaks and tints its fabric in a palette colour. This is the only shared module that needs `three`.
 */
import {
  Box3,
  Color,
  Group,
  Matrix4,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
  Vector3,
  Vector4,
  type WebGLRenderer,
} from 'three';
import type { Mascot, MascotFx } from './mascots.ts';

/** Browsers and phones have `console`, but this package is compiled without its types. */
declare const console: { warn(text: string): void };

interface Uniform<T> {
  value: T;
}

/** The values that a caller animates. Each mesh has its own set. */
interface MascotUniforms {
  /** The loudness of the voice, from 0 to 1. */
  uE: Uniform<number>;
  /** The time in seconds. */
  uT: Uniform<number>;
  /** The mouth's width, opening and skew. */
  uV: Uniform<Vector3>;
  uTint: Uniform<Color>;
  /** Whether the tint is on: 1 or 0. */
  uMix: Uniform<number>;
}

/**
 * A figure that is ready to be shown: it stands on the floor and faces the viewer, and the larger of its width and
 * height is 1.9.
 */
export interface BuiltMascot {
  holder: Group;
  uniforms: MascotUniforms[];
  h: number;
  w: number;
}

const SIZE = 1.9;

/**
 * Shader code that moves a vertex, given in the mesh's own coordinates. It squares numbers by multiplication instead of
 * pow(), because pow() is undefined for negative numbers and returns NaN on some phones.
 */
const DEFORM = /* glsl */ `
uniform mat4 uToRig;
uniform mat4 uFromRig;
uniform float uE;
uniform float uT;
uniform vec3 uV;
uniform float uFx;
uniform vec4 uA;
uniform vec4 uB;

float norvGauss(float x) { return exp(-x * x); }

vec2 norvTurn(vec2 p, float angle) {
  float c = cos(angle);
  float s = sin(angle);
  return vec2(c * p.x - s * p.y, s * p.x + c * p.y);
}

vec2 norvHole(vec2 p) {
  vec2 d = p - uA.xy;
  float r = max(length(d), 0.0001);
  float f = norvGauss(r / uB.x);
  p += d / r * uV.xy * (uA.zw / 0.07) * f;
  if (d.y <= 0.0) {
    float x = d.x / (0.45 * uB.x);
    p.y += uV.z * 0.5 * (x * x - 0.4) * f;
  }
  return p;
}

vec2 norvBite(vec2 p) {
  vec2 d = p - uA.xy;
  float along = dot(d, uA.zw);
  float beside = dot(d, vec2(-uA.w, uA.z));
  float angle = sign(beside) * uB.x * uE * smoothstep(0.0, uB.y, along);
  if (beside < 0.0) angle *= uB.z;
  return uA.xy + norvTurn(d, angle);
}

vec2 norvTip(vec2 p) {
  float k = clamp(p.y / uA.x, 0.0, 1.0);
  k *= k;
  return p + vec2(uA.z * sin(7.0 * uT), uA.y) * uE * k;
}

vec2 norvArms(vec2 p) {
  vec2 d = p - uA.xy;
  return uA.xy + norvTurn(d, sign(d.x) * uB.x * uE * smoothstep(uB.y, uB.z, abs(d.x)));
}

vec2 norvSlit(vec2 p) {
  vec2 d = p - uA.xy;
  if (uA.w > uA.z) {
    float x = d.x / uB.x;
    float gy = norvGauss(d.y / uB.y);
    p.y += sign(d.y) * uV.y * (uA.w / 0.085) * norvGauss(x) * gy;
    p.y += uV.z * (x * x - 0.35) * gy * norvGauss(d.x / (2.2 * uB.x));
    p.x += sign(d.x) * uV.x * 0.5 * gy * smoothstep(0.0, uB.x, abs(d.x)) * norvGauss(d.x / (2.5 * uB.x));
  } else {
    float open = (0.75 * uV.y + 0.5 * max(uV.x, 0.0)) * (uA.z / 0.085);
    float gx = norvGauss(d.x / uB.y);
    p.x += sign(d.x) * open * norvGauss(d.y / uB.x) * gx;
    p.x += uV.z * 0.6 * (d.y / uB.x) * norvGauss(d.y / (1.6 * uB.x)) * gx;
  }
  return p;
}

vec2 norvSpikes(vec2 p) {
  p.y += (p.y > uA.x ? uA.y : -uA.z) * uE;
  if (p.y > uA.x) p.x += uA.w * sin(5.0 * uT) * uE;
  return p;
}

vec3 norvDeform(vec3 position) {
  if (uFx < 0.5) return position;
  bool byMouth = uFx < 1.5 || (uFx > 4.5 && uFx < 5.5);
  if (byMouth ? dot(uV, uV) < 0.00000001 : uE <= 0.0001) return position;

  vec4 rig = uToRig * vec4(position, 1.0);
  if (uFx < 1.5) rig.xy = norvHole(rig.xy);
  else if (uFx < 2.5) rig.xy = norvBite(rig.xy);
  else if (uFx < 3.5) rig.xy = norvTip(rig.xy);
  else if (uFx > 5.5) rig.xy = norvSpikes(rig.xy);
  else if (uFx > 4.5) rig.xy = norvSlit(rig.xy);
  else rig.xy = norvArms(rig.xy);
  return (uFromRig * rig).xyz;
}
`;

const TINT_UNIFORMS = /* glsl */ `
uniform vec3 uTint;
uniform float uBaseLum;
uniform float uBaseCh;
uniform float uMix;
`;

/** Shader code that tints the fabric but leaves dark and pale parts unchanged, such as eyes, mouth and seams. */
const TINT = /* glsl */ `
if (uMix > 0.5) {
  vec3 cloth = diffuseColor.rgb;
  float mx = max(cloth.r, max(cloth.g, cloth.b));
  float mn = min(cloth.r, min(cloth.g, cloth.b));
  float ch = mx > 0.0001 ? (mx - mn) / mx : 0.0;
  float w = smoothstep(0.05, 0.14, mx) * smoothstep(0.3 * uBaseCh, 0.62 * uBaseCh, ch);
  float k = dot(cloth, vec3(0.2126, 0.7152, 0.0722)) / uBaseLum;
  diffuseColor.rgb = cloth * (1.0 - w) + uTint * min(k, 1.5) * w;
}
`;

/** Adds deformation and tint to a material. `toRig` converts the mesh's own coordinates into those of `fx`. */
function patchMascotMaterial(
  material: MeshStandardMaterial,
  toRig: Matrix4,
  fx: MascotFx,
  base: { r: number; g: number; b: number },
): MascotUniforms {
  const luminance = 0.2126 * base.r + 0.7152 * base.g + 0.0722 * base.b;
  const brightest = Math.max(base.r, base.g, base.b);
  const chroma = (brightest - Math.min(base.r, base.g, base.b)) / Math.max(brightest, 0.0001);
  const uniforms = {
    uToRig: { value: toRig },
    uFromRig: { value: new Matrix4().copy(toRig).invert() },
    uE: { value: 0 },
    uT: { value: 0 },
    uV: { value: new Vector3() },
    uFx: { value: fx.t },
    uA: { value: new Vector4(...fx.A) },
    uB: { value: new Vector4(...fx.B) },
    uTint: { value: new Color(1, 1, 1) },
    uMix: { value: 0 },
    uBaseLum: { value: Math.max(luminance, 0.02) },
    uBaseCh: { value: Math.max(chroma, 0.12) },
  };
  material.onBeforeCompile = (shader) => {
    Object.assign(shader.uniforms, uniforms);
    shader.vertexShader = shader.vertexShader
      .replace('void main() {', `${DEFORM}\nvoid main() {`)
      .replace('#include <begin_vertex>', '#include <begin_vertex>\ntransformed = norvDeform(transformed);');
    shader.fragmentShader = shader.fragmentShader
      .replace('void main() {', `${TINT_UNIFORMS}\nvoid main() {`)
      .replace('#include <map_fragment>', `#include <map_fragment>\n${TINT}`);
  };
  // Figures differ only in their uniforms, so they can share their shaders.
  material.customProgramCacheKey = () => 'norv-mascot';
  material.needsUpdate = true;
  return uniforms;
}

/** Prepares a loaded model as a figure. It modifies the scene itself, but copies its materials. */
export function buildMascot(scene: Object3D, mascot: Mascot): BuiltMascot {
  scene.rotation.y = mascot.rot;
  const holder = new Group().add(scene);
  holder.updateMatrixWorld(true);

  const box = new Box3().setFromObject(holder);
  const size = box.getSize(new Vector3());
  const scale = SIZE / Math.max(size.x, size.y);
  scene.position.sub(box.getCenter(new Vector3()));
  holder.scale.setScalar(scale);
  holder.position.y = (size.y * scale) / 2;
  holder.updateMatrixWorld(true);

  const [r, g, b] = mascot.base;
  const uniforms: MascotUniforms[] = [];
  scene.traverse((object) => {
    if (!(object instanceof Mesh && object.material instanceof MeshStandardMaterial)) return;
    const material = object.material.clone();
    object.material = material;
    // The deformation moves vertices out of the bounds that the mesh was loaded with.
    object.frustumCulled = false;
    uniforms.push(patchMascotMaterial(material, object.matrixWorld.clone(), mascot.fx, { r, g, b }));
  });
  return { holder, uniforms, h: size.y * scale, w: size.x * scale };
}

/** Tints the fabric in a palette colour, or shows the model's own colour if none is given. */
export function tintMascot(mascot: BuiltMascot, color?: string | null): void {
  for (const { uTint, uMix } of mascot.uniforms) {
    if (color) uTint.value.set(color);
    uMix.value = color ? 1 : 0;
  }
}

/** Reports failed shaders. The renderer never throws such an error, and the figure would just be missing. */
export function onMascotShaderError(renderer: WebGLRenderer, onError: (log: string) => void): void {
  renderer.debug.checkShaderErrors = true;
  renderer.debug.onShaderError = (gl, program, vertex, fragment) => {
    let log = '';
    try {
      log = [gl.getProgramInfoLog(program), gl.getShaderInfoLog(vertex), gl.getShaderInfoLog(fragment)]
        .filter(Boolean)
        .join('\n')
        .trim();
    } catch {
      // Some phones' drivers don't support all of these queries.
    }
    const warning = 'Maskottchen: Shader-Fehler — zurück auf das Bild';
    console.warn(log ? `${warning}\n${log}` : warning);
    onError(log);
  };
}

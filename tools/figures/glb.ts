import { MeshoptEncoder } from 'meshoptimizer/encoder';

export interface Mesh {
  name: string;
  positions: Float32Array;
  normals: Float32Array;
  /** Place on the cloth's pattern, 0 to 1. */
  cloth: Float32Array;
  /** Place on the picture with its colours, 0 to 1, from the top. */
  colors: Float32Array;
  triangles: Uint32Array;
  material: object;
}

export interface Image {
  data: Uint8Array;
  mimeType: string;
}

/** Coordinates are stored as whole numbers, this being the largest; that is a fiftieth of a pixel on a large screen. */
const REACH = 2;

/** Writes meshes into a compressed single-file model. Materials refer to the images by their position. */
export async function writeGlb(meshes: Mesh[], images: Image[], samplers: object[]): Promise<Uint8Array> {
  await MeshoptEncoder.ready;
  const chunks: Uint8Array[] = [];
  let length = 0;
  let unpacked = 0;
  const bufferViews: object[] = [];
  const accessors: object[] = [];
  const append = (data: Uint8Array): number => {
    const offset = length;
    const padded = new Uint8Array(Math.ceil(data.length / 4) * 4);
    padded.set(data);
    chunks.push(padded);
    length += padded.length;
    return offset;
  };
  const pack = (source: Uint8Array, count: number, stride: number, triangles = false): number => {
    const mode = triangles ? 'TRIANGLES' : 'ATTRIBUTES';
    const data = MeshoptEncoder.encodeGltfBuffer(source, count, stride, mode, 0);
    const byteOffset = append(data);
    bufferViews.push({
      buffer: 1,
      byteOffset: unpacked,
      byteLength: source.length,
      ...(triangles ? { target: 34963 } : { byteStride: stride, target: 34962 }),
      extensions: {
        EXT_meshopt_compression: {
          buffer: 0,
          byteOffset,
          byteLength: data.length,
          byteStride: stride,
          count,
          mode,
        },
      },
    });
    unpacked += Math.ceil(source.length / 4) * 4;
    return bufferViews.length - 1;
  };
  const attribute = (values: Float32Array, parts: 2 | 3, signed: boolean, minMax = false): number => {
    const count = values.length / parts;
    const top = signed ? 32767 : 65535;
    // Each vertex fills a multiple of four bytes.
    const numbers = signed ? new Int16Array(count * 4) : new Uint16Array(count * 2);
    const width = numbers.length / count;
    values.forEach((value, n) => {
      numbers[Math.floor(n / parts) * width + (n % parts)] = Math.round(value * top);
    });
    const column = (part: number) => Array.from({ length: count }, (_, n) => numbers[n * width + part] ?? 0);
    const ends = (pick: (a: number, b: number) => number) =>
      [0, 1, 2].map((part) => column(part).reduce((a, b) => pick(a, b)));
    accessors.push({
      bufferView: pack(new Uint8Array(numbers.buffer), count, width * 2),
      componentType: signed ? 5122 : 5123,
      normalized: true,
      count,
      type: `VEC${parts}`,
      ...(minMax && { min: ends(Math.min), max: ends(Math.max) }),
    });
    return accessors.length - 1;
  };

  const gltfMeshes = meshes.map((mesh, material) => {
    const ordered = reorder(mesh);
    const attributes = {
      POSITION: attribute(
        ordered.positions.map((value) => value / REACH),
        3,
        true,
        true,
      ),
      NORMAL: attribute(ordered.normals, 3, true),
      TEXCOORD_0: attribute(ordered.cloth, 2, false),
      TEXCOORD_1: attribute(ordered.colors, 2, false),
    };
    const indices = new Uint8Array(Uint16Array.from(ordered.triangles).buffer);
    accessors.push({
      bufferView: pack(indices, ordered.triangles.length, 2, true),
      componentType: 5123,
      count: ordered.triangles.length,
      type: 'SCALAR',
    });
    return { name: mesh.name, primitives: [{ attributes, indices: accessors.length - 1, material }] };
  });
  const gltfImages = images.map(({ data, mimeType }) => {
    bufferViews.push({ buffer: 0, byteOffset: append(data), byteLength: data.length });
    return { bufferView: bufferViews.length - 1, mimeType };
  });

  const json = {
    asset: { version: '2.0' },
    extensionsUsed: ['EXT_meshopt_compression', 'KHR_mesh_quantization', 'KHR_texture_transform'],
    extensionsRequired: ['EXT_meshopt_compression', 'KHR_mesh_quantization'],
    scene: 0,
    scenes: [{ nodes: meshes.map((_, mesh) => mesh) }],
    nodes: meshes.map(({ name }, mesh) => ({ name, mesh, scale: [REACH, REACH, REACH] })),
    meshes: gltfMeshes,
    materials: meshes.map(({ material }) => material),
    textures: images.map((_, source) => ({ source, sampler: source })),
    images: gltfImages,
    samplers,
    accessors,
    bufferViews,
    buffers: [
      { byteLength: length },
      { byteLength: unpacked, extensions: { EXT_meshopt_compression: { fallback: true } } },
    ],
  };
  return container(JSON.stringify(json), chunks, length);
}

/** Puts triangles and points into the order that packs and draws best. */
function reorder(mesh: Mesh): Mesh {
  const triangles = mesh.triangles.slice();
  const [order, count] = MeshoptEncoder.reorderMesh(triangles, true, true);
  const move = (values: Float32Array, parts: number) => {
    const moved = new Float32Array(count * parts);
    order.forEach((to, from) => {
      if (to < count) moved.set(values.subarray(from * parts, from * parts + parts), to * parts);
    });
    return moved;
  };
  return {
    ...mesh,
    positions: move(mesh.positions, 3),
    normals: move(mesh.normals, 3),
    cloth: move(mesh.cloth, 2),
    colors: move(mesh.colors, 2),
    triangles,
  };
}

function container(json: string, chunks: Uint8Array[], length: number): Uint8Array {
  const text = Buffer.from(json.padEnd(Math.ceil(json.length / 4) * 4));
  const header = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer);
  return Buffer.concat([
    header(0x46546c67, 2, 28 + text.length + length),
    header(text.length, 0x4e4f534a),
    text,
    header(length, 0x004e4942),
    ...chunks,
  ]);
}

/*
 * Packs meshes and images into one binary glTF file, with the geometry compressed by meshopt. Each
 * mesh is reordered first; then a packer turns its arrays into small integers, compresses them and
 * appends them to one growing run of bytes. Each step hands back an index by which the JSON refers
 * to the result. Offsets and indexes come from running totals in the packer, so everything must be
 * added before the file is finished.
 */
import { MeshoptEncoder } from 'meshoptimizer/encoder';

/**
 * The arrays run in parallel: point n has three numbers in `positions` and `normals`, and two in
 * `cloth` and `colors`.
 */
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

/** The largest coordinate that a model can have; positions are stored as fractions of it. */
const REACH = 2;

/** Writes meshes into a compressed single-file model. Materials name images by their place in the list. */
export async function writeGlb(meshes: Mesh[], images: Image[], samplers: object[]): Promise<Uint8Array> {
  // The encoder is WebAssembly and can't be called before it has loaded; `reorder` already needs
  // it.
  await MeshoptEncoder.ready;
  const packer = new Packer();
  // Node, mesh and material share one index, so each mesh brings its own material.
  const gltfMeshes = meshes.map(reorder).map((mesh, material) => ({
    name: mesh.name,
    primitives: [
      {
        attributes: {
          POSITION: packer.addPositions(mesh.positions),
          NORMAL: packer.addNormals(mesh.normals),
          TEXCOORD_0: packer.addPlaces(mesh.cloth),
          TEXCOORD_1: packer.addPlaces(mesh.colors),
        },
        indices: packer.addTriangles(mesh.triangles),
        material,
      },
    ],
  }));
  // Image n becomes texture n with sampler n, so `samplers` needs an entry for each image.
  const gltfImages = images.map(({ data, mimeType }) => ({ bufferView: packer.addFile(data), mimeType }));
  return packer.finish({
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
  });
}

/** Collects the binary part of a model and the lists that describe it. */
class Packer {
  private readonly chunks: Uint8Array[] = [];
  private length = 0;
  /** Length of all compressed parts when they are unpacked. */
  private unpacked = 0;
  private readonly bufferViews: object[] = [];
  private readonly accessors: object[] = [];

  /**
   * Each point takes four 16-bit numbers, the last left at zero, for a stride of 8 bytes. A
   * coordinate of 1 is stored as 16384, about half of 32767, and the node's scale of 2 brings it
   * back. Beyond `REACH` the number would overflow and wrap.
   */
  addPositions(values: Float32Array): number {
    const count = values.length / 3;
    const numbers = new Int16Array(count * 4);
    // The bounds are kept as stored integers, not as coordinates, as glTF wants them for
    // normalized values.
    const min = [0, 0, 0].fill(32767);
    const max = [0, 0, 0].fill(-32767);
    values.forEach((value, n) => {
      const axis = n % 3;
      // Half the precision packs better, and is still a tenth of a pixel on the largest screens.
      const number = 2 * Math.round((value / REACH) * 16383);
      numbers[Math.floor(n / 3) * 4 + axis] = number;
      min[axis] = Math.min(min[axis] ?? 0, number);
      max[axis] = Math.max(max[axis] ?? 0, number);
    });
    return this.addAccessor(new Uint8Array(numbers.buffer), count, 5122, 'VEC3', { min, max });
  }

  addNormals(values: Float32Array): number {
    const count = values.length / 3;
    const fours = new Float32Array(count * 4);
    values.forEach((value, n) => {
      fours[Math.floor(n / 3) * 4 + (n % 3)] = value;
    });
    // The filter reads four floats a normal and leaves 4 bytes. Readers can only undo it if the
    // view names it, hence `OCTAHEDRAL` below.
    const packed = MeshoptEncoder.encodeFilterOct(fours, count, 4, 8);
    return this.addAccessor(packed, count, 5120, 'VEC3', {}, 'OCTAHEDRAL');
  }

  addPlaces(values: Float32Array): number {
    // Values must lie within 0 to 1: 0.5 becomes 32768, but 1.2 would wrap round to 13106.
    const numbers = Uint16Array.from(values, (value) => Math.round(value * 65535));
    return this.addAccessor(new Uint8Array(numbers.buffer), values.length / 2, 5123, 'VEC2');
  }

  addTriangles(corners: Uint32Array): number {
    // Indices shrink to 16 bits, so a mesh must keep fewer than 65536 points; index 65536 would
    // turn into 0.
    const source = new Uint8Array(Uint16Array.from(corners).buffer);
    const bufferView = this.addPacked(source, corners.length, 'TRIANGLES');
    this.accessors.push({ bufferView, componentType: 5123, count: corners.length, type: 'SCALAR' });
    return this.accessors.length - 1;
  }

  addFile(data: Uint8Array): number {
    this.bufferViews.push({ buffer: 0, byteOffset: this.append(data), byteLength: data.length });
    return this.bufferViews.length - 1;
  }

  finish(gltf: object): Uint8Array {
    const { bufferViews, accessors, length } = this;
    // Buffer 1 has a length but no bytes. It only gives the unpacked views a place to refer to;
    // the real data is all in buffer 0.
    const fallback = {
      byteLength: this.unpacked,
      extensions: { EXT_meshopt_compression: { fallback: true } },
    };
    const buffers = [{ byteLength: length }, fallback];
    const json = Buffer.from(JSON.stringify({ ...gltf, accessors, bufferViews, buffers }));
    // Chunks of the file must end on a multiple of four bytes, and JSON may be padded with spaces:
    // 10 bytes become 12.
    const text = Buffer.alloc(Math.ceil(json.length / 4) * 4, ' ');
    json.copy(text);
    const header = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer);
    // The 28 bytes are the file's header of 12 and two chunk headers of 8 each.
    return Buffer.concat([
      header(0x46546c67, 2, 28 + text.length + length),
      header(text.length, 0x4e4f534a),
      text,
      header(length, 0x004e4942),
      ...this.chunks,
    ]);
  }

  private addAccessor(
    source: Uint8Array,
    count: number,
    componentType: number,
    type: string,
    bounds: object = {},
    filter?: string,
  ): number {
    const bufferView = this.addPacked(source, count, 'ATTRIBUTES', filter);
    // `normalized` makes readers take the integers as fractions. Indices must stay whole, so
    // `addTriangles` writes its own accessor.
    this.accessors.push({ bufferView, componentType, normalized: true, count, type, ...bounds });
    return this.accessors.length - 1;
  }

  private addPacked(
    source: Uint8Array,
    count: number,
    mode: 'ATTRIBUTES' | 'TRIANGLES',
    filter?: string,
  ): number {
    const byteStride = source.length / count;
    const data = MeshoptEncoder.encodeGltfBuffer(source, count, byteStride, mode);
    const byteOffset = this.append(data);
    const packed = { buffer: 0, byteOffset, byteLength: data.length, byteStride, count, mode };
    // The view describes the data twice: outside as it lies when unpacked, in the extension as it
    // lies compressed in buffer 0. Views of indices may not carry a stride of their own.
    this.bufferViews.push({
      buffer: 1,
      byteOffset: this.unpacked,
      byteLength: source.length,
      ...(mode === 'ATTRIBUTES' ? { byteStride, target: 34962 } : { target: 34963 }),
      extensions: { EXT_meshopt_compression: { ...packed, ...(filter && { filter }) } },
    });
    // Rounding up keeps the next view aligned: 9 indices take 18 bytes, and the next view starts
    // 20 further on.
    this.unpacked += Math.ceil(source.length / 4) * 4;
    return this.bufferViews.length - 1;
  }

  /**
   * Returns where the data starts. Padding each chunk to four bytes keeps every later offset
   * aligned.
   */
  private append(data: Uint8Array): number {
    const offset = this.length;
    const padded = new Uint8Array(Math.ceil(data.length / 4) * 4);
    padded.set(data);
    this.chunks.push(padded);
    this.length += padded.length;
    return offset;
  }
}

/** Puts triangles and points into the order that packs and draws best. */
function reorder(mesh: Mesh): Mesh {
  // `reorderMesh` rewrites the indices in place, so it gets a copy and the caller's mesh stays as
  // it was.
  const triangles = mesh.triangles.slice();
  const [order, count] = MeshoptEncoder.reorderMesh(triangles, true, true);
  const move = (values: Float32Array, parts: number) => {
    const moved = new Float32Array(count * parts);
    order.forEach((to, from) => {
      // `order` gives each old point its new place. Points that no triangle uses get a number
      // beyond `count` and are dropped.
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

import type { MascotId } from '@norv/shared/mascots/mascots';
import type { Object3D } from 'three';
import { MeshoptDecoder } from 'three/examples/jsm/libs/meshopt_decoder.module.js';
import { GLTFLoader } from 'three/examples/jsm/loaders/GLTFLoader.js';

const mascotModelLoader = new GLTFLoader().setMeshoptDecoder(MeshoptDecoder);
const mascotModelCache = new Map<MascotId, Promise<Object3D>>();

/** Loads a figure's model. Each caller gets its own copy; only geometries and textures are shared. */
export async function loadMascotModel(id: MascotId): Promise<Object3D> {
  let model = mascotModelCache.get(id);
  if (!model) {
    model = mascotModelLoader.loadAsync(`/mascots/${id}.glb`).then(({ scene }) => scene);
    mascotModelCache.set(id, model);
    model.catch(() => mascotModelCache.delete(id));
  }
  return (await model).clone();
}

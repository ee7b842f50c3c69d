import { rootPath } from '#base/root.ts';

/** Returns a path in the folder of the kit's own files. */
export function kitPath(...parts: string[]): string {
  return rootPath('server', 'catalog', 'artifact-kit', ...parts);
}

/** Returns a path in the folder of the craft layer: font roles, tint and reading components on top of the kit. */
export function craftPath(...parts: string[]): string {
  return rootPath('server', 'catalog', 'artifact-craft', ...parts);
}

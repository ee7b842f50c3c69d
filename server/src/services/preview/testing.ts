import { zipFiles } from '#services/office/ooxml/zip.ts';

/** Packs parts, given as texts by name, into an office file. */
export function pack(parts: Record<string, string | Uint8Array>): Buffer {
  return zipFiles(Object.entries(parts).map(([name, data]) => ({ name, data: Buffer.from(data) })));
}

/** Overwrites a number in an archive of `pack`: in the end record, or in the directory's record of one member. */
export function patch(archive: Buffer, place: 'end' | number, offset: number, value: number): Buffer {
  const patched = Buffer.from(archive);
  let at = archive.length - 22;
  if (place !== 'end') {
    at = archive.readUInt32LE(at + 16);
    for (let index = 0; index < place; index++) at += 46 + archive.readUInt16LE(at + 28);
  }
  if (place === 'end' && offset < 12) patched.writeUInt16LE(value, at + offset);
  else patched.writeUInt32LE(value, at + offset);
  return patched;
}

const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const PACKAGE_RELATIONSHIPS = 'http://schemas.openxmlformats.org/package/2006/relationships';

/** The markup of a relationships part, from pairs of type and target. The ids are `r1`, `r2` and so on. */
export function relationships(targets: [type: string, target: string, mode?: string][]): string {
  const list = targets.map(([type, target, mode = 'Internal'], index) => {
    const attributes = `Type="${RELATIONSHIPS}/${type}" Target="${target}" TargetMode="${mode}"`;
    return `<Relationship Id="r${index + 1}" ${attributes}/>`;
  });
  return `<Relationships xmlns="${PACKAGE_RELATIONSHIPS}">${list.join('')}</Relationships>`;
}

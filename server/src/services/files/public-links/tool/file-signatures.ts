/** Recognises media by their first bytes, so that no other file passes for a medium by its extension. */

const ID3_HEADER = 10;
const ISO_BOX_MAX = 4096;
/** The brands of image files that use the same container format as MP4. */
const IMAGE_BRANDS = ['avif', 'avis', 'heic', 'heix', 'mif1', 'msf1'];
/** The first boxes of old QuickTime files, which have no file-type box. */
const QUICKTIME_BOXES = ['moov', 'mdat', 'wide', 'free', 'skip', 'pnot'];

const CHECKS = new Map<string, (bytes: Buffer) => boolean>([
  ['image/png', (bytes) => startsWith(bytes, 0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a)],
  ['image/jpeg', (bytes) => startsWith(bytes, 0xff, 0xd8, 0xff)],
  ['image/gif', (bytes) => ['GIF87a', 'GIF89a'].includes(textAt(bytes, 0, 6))],
  ['image/webp', (bytes) => textAt(bytes, 0) === 'RIFF' && textAt(bytes, 8) === 'WEBP'],
  ['image/avif', (bytes) => isoBrands(bytes).some((brand) => brand === 'avif' || brand === 'avis')],
  ['application/pdf', (bytes) => textAt(bytes, 0, 5) === '%PDF-'],
  ['audio/mpeg', (bytes) => isMpegFrame(bytes, 0) || isMpegFrame(bytes, afterId3(bytes))],
  [
    'audio/aac',
    (bytes) => textAt(bytes, 0) === 'ADIF' || isAdtsFrame(bytes, 0) || isAdtsFrame(bytes, afterId3(bytes)),
  ],
  ['audio/flac', (bytes) => textAt(bytes, 0) === 'fLaC'],
  ['audio/wav', (bytes) => textAt(bytes, 0) === 'RIFF' && textAt(bytes, 8) === 'WAVE'],
  ['audio/ogg', (bytes) => textAt(bytes, 0) === 'OggS'],
  [
    'video/webm',
    (bytes) => startsWith(bytes, 0x1a, 0x45, 0xdf, 0xa3) && textAt(bytes, 0, 64).includes('webm'),
  ],
  ['audio/mp4', isMp4],
  ['video/mp4', isMp4],
  ['video/quicktime', (bytes) => isoBrands(bytes).length > 0 || QUICKTIME_BOXES.includes(textAt(bytes, 4))],
]);

/** Whether the content fits the type. False for types without a reliable signature. */
export function contentMatches(mime: string, bytes: Buffer): boolean {
  return CHECKS.get(mime)?.(bytes) ?? false;
}

function startsWith(bytes: Buffer, ...start: number[]): boolean {
  return start.every((byte, i) => bytes[i] === byte);
}

function textAt(bytes: Buffer, offset: number, length = 4): string {
  return bytes.toString('latin1', offset, offset + length);
}

/** The position of the sound data behind an ID3v2 tag. Each byte of the tag's size has only seven bits. */
function afterId3(bytes: Buffer): number {
  if (textAt(bytes, 0, 3) !== 'ID3' || bytes.length < ID3_HEADER) return 0;
  const size = bytes.subarray(6, 10).reduce((sum, byte) => (sum << 7) | (byte & 0x7f), 0);
  const hasFooter = (bytes.readUInt8(5) & 0x10) !== 0;
  return ID3_HEADER + size + (hasFooter ? ID3_HEADER : 0);
}

function isMpegFrame(bytes: Buffer, offset: number): boolean {
  if (bytes.length < offset + 4) return false;
  const [sync, version, rates] = [0, 1, 2].map((i) => bytes.readUInt8(offset + i)) as [
    number,
    number,
    number,
  ];
  return (
    sync === 0xff &&
    version >> 5 === 0b111 &&
    ((version >> 3) & 0b11) !== 0b01 &&
    ((version >> 1) & 0b11) !== 0b00 &&
    rates >> 4 !== 0b1111 &&
    ((rates >> 2) & 0b11) !== 0b11
  );
}

function isAdtsFrame(bytes: Buffer, offset: number): boolean {
  if (bytes.length < offset + 7) return false;
  const [sync, layer, rates] = [0, 1, 2].map((i) => bytes.readUInt8(offset + i)) as [number, number, number];
  return sync === 0xff && (layer & 0xf6) === 0xf0 && ((rates >> 2) & 0b1111) < 13;
}

function isMp4(bytes: Buffer): boolean {
  const [major] = isoBrands(bytes);
  return major !== undefined && !IMAGE_BRANDS.includes(major);
}

/** The brands in the file-type box, the major one first. Empty without such a box. */
function isoBrands(bytes: Buffer): string[] {
  if (bytes.length < 16 || textAt(bytes, 4) !== 'ftyp') return [];
  const brands = [textAt(bytes, 8)];
  const end = Math.min(bytes.readUInt32BE(0), bytes.length, ISO_BOX_MAX);
  for (let offset = 16; offset + 4 <= end; offset += 4) brands.push(textAt(bytes, offset));
  return brands;
}

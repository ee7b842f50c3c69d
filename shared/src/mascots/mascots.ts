import { isCeo } from '../team/people.ts';

export const MASCOT_IDS = [
  '01',
  '02',
  '03',
  '04',
  '05',
  '06',
  '07',
  '08',
  '09',
  '10',
  '11',
  '12',
  '13',
  '14',
] as const;
export type MascotId = (typeof MASCOT_IDS)[number];

type Four = readonly [number, number, number, number];

/**
 * The deformation of a figure while it speaks. Coordinates refer to the model after it was rotated by `rot`, centred,
 * scaled so that the larger of width and height is 1.9, and placed on y = 0.
 */
export interface MascotFx {
  /** The type of deformation: 1 hole, 2 bite, 3 tip, 4 arms, 5 slit, 6 jag. */
  t: 1 | 2 | 3 | 4 | 5 | 6;
  /** Parameters that depend on the type: usually a point, followed by two strengths or a direction. */
  A: Four;
  /** Further parameters: sizes, angles and fade ranges. */
  B: Four;
}

export interface Mascot {
  id: MascotId;
  name: string;
  /** The model's own colour, "#RRGGBB". */
  color: string;
  /** The rotation about the vertical axis that turns the figure to the front, in radians. */
  rot: number;
  fx: MascotFx;
  /** The mean colour of the bright fabric in the texture, in linear RGB. The tint is calculated relative to it. */
  base: readonly [number, number, number];
}

const QUARTER = -Math.PI / 2;

// biome-ignore format: a table reads best with one figure per line
export const MASCOTS: readonly Mascot[] = [
  { id: '01', name: 'Pille', color: '#D1A4E0', rot: QUARTER, fx: { t: 1, A: [-0.0024, 1.0459, 0.06, 0.08], B: [0.6561, 0, 0, 0] }, base: [0.5888, 0.3694, 0.702] },
  // biome-ignore lint/suspicious/noApproximativeNumericConstant: measured on the model, not computed
  { id: '02', name: 'Biss', color: '#FA891B', rot: QUARTER, fx: { t: 2, A: [0.3951, 1.4177, 0.7071, 0.7071], B: [0.35, 0.35, 1, 0] }, base: [0.9455, 0.2746, 0.0272] },
  { id: '03', name: 'Schlitz', color: '#8CD0B1', rot: QUARTER, fx: { t: 5, A: [-0.0011, 0.4502, 0, 0.11], B: [0.4985, 0.45, 0, 0] }, base: [0.261, 0.5733, 0.3914] },
  { id: '04', name: 'Sichel', color: '#FAA9AF', rot: QUARTER, fx: { t: 2, A: [-0.3652, 0.9728, -1, 0], B: [0.3, 0.5, 1, 0] }, base: [0.9734, 0.3403, 0.3716] },
  { id: '05', name: 'Ring', color: '#92C5EE', rot: QUARTER, fx: { t: 1, A: [-0.0056, 0.9039, 0.06, 0.08], B: [1.0721, 0, 0, 0] }, base: [0.2665, 0.5313, 0.8747] },
  { id: '06', name: 'Bogen', color: '#FCC854', rot: QUARTER, fx: { t: 2, A: [-0.0315, 0.6144, 0, -1], B: [0.16, 0.5, 1, 0] }, base: [0.9897, 0.5465, 0.0789] },
  { id: '07', name: 'Kerbe', color: '#FB7A70', rot: QUARTER, fx: { t: 2, A: [-0.0179, 0.2659, 0, -1], B: [0.2, 0.35, 1, 0] }, base: [0.9641, 0.1701, 0.1279] },
  { id: '08', name: 'Bohne', color: '#AFCAAA', rot: QUARTER, fx: { t: 2, A: [-0.1191, 1.2667, 0, 1], B: [0.22, 0.4, 1, 0] }, base: [0.3949, 0.5629, 0.3585] },
  { id: '09', name: 'Tropfen', color: '#A9B0E8', rot: 0, fx: { t: 3, A: [1.9, 0.17, 0.06, 0], B: [0, 0, 0, 0] }, base: [0.3318, 0.376, 0.8308] },
  { id: '10', name: 'Komma', color: '#FAA585', rot: 0, fx: { t: 2, A: [-0.285, 0.9845, -1, 0], B: [0.3, 0.5, 1, 0] }, base: [0.9396, 0.3337, 0.2059] },
  { id: '11', name: 'Kreuz', color: '#CFA7DC', rot: 0, fx: { t: 4, A: [0, 0.95, 0, 0], B: [0.09, 0.3164, 0.8789, 0] }, base: [0.7076, 0.334, 0.8013] },
  { id: '12', name: 'Gähnen', color: '#F9A66C', rot: 0, fx: { t: 2, A: [-0.138, 0.9514, -1, 0], B: [0.28, 0.5, 1, 0] }, base: [0.8978, 0.2328, 0.072] },
  { id: '13', name: 'Schlüssel', color: '#F18094', rot: 0, fx: { t: 5, A: [-0.0005, 0.7135, 0.09, 0], B: [0.4094, 0.4, 0, 0] }, base: [0.9361, 0.2222, 0.3161] },
  { id: '14', name: 'Zacken', color: '#FBD261', rot: 0, fx: { t: 6, A: [0.7094, 0.17, 0, 0.012], B: [0, 0, 0, 0] }, base: [0.9291, 0.6115, 0.0761] },
];

/**
 * The colours for which pictures of every figure exist. If two are equally close to a colour, the first one is used.
 */
export const MASCOT_PALETTE = [
  { hex: '#D1A4E0', name: 'Flieder' },
  { hex: '#A9B0E8', name: 'Lavendel' },
  { hex: '#92C5EE', name: 'Himmel' },
  { hex: '#8CD0B1', name: 'Mint' },
  { hex: '#AFCAAA', name: 'Salbei' },
  { hex: '#FCC854', name: 'Gelb' },
  { hex: '#FA891B', name: 'Orange' },
  { hex: '#F9A66C', name: 'Apricot' },
  { hex: '#FB7A70', name: 'Koralle' },
  { hex: '#FAA9AF', name: 'Rosa' },
  { hex: '#F18094', name: 'Pink' },
] as const;
export type PaletteHex = (typeof MASCOT_PALETTE)[number]['hex'];

const FIRST_COLOR = MASCOT_PALETTE[0].hex;
/** Parsed once, because a page needs the colours of hundreds of figures. */
const PALETTE_CHANNELS = MASCOT_PALETTE.map(({ hex }) => ({ hex, own: channels(hex) }));

/** The CEO's figure until another one is chosen. */
export const CEO_MASCOT: MascotId = '11';

export interface MascotLook {
  id: MascotId;
  color: PaletteHex;
}

/** The fields of an agent that determine its look. */
export interface LookSource {
  id?: string | null;
  color?: string | null;
  mascot?: string | null;
}

/** The look of another agent. An id alone means the figure in any colour. */
export type TakenLook = MascotId | { id: MascotId; color: string };

export function isMascotId(value: unknown): value is MascotId {
  return MASCOT_IDS.some((id) => id === value);
}

export function mascotById(id: MascotId): Mascot {
  const mascot = MASCOTS.find((candidate) => candidate.id === id);
  if (!mascot) throw new RangeError(`No figure ${id}`);
  return mascot;
}

/** Returns an agent's figure: the chosen one, or else one that is derived from its id. */
function agentMascot(agent: Pick<LookSource, 'id' | 'mascot'>): MascotId {
  if (isMascotId(agent.mascot)) return agent.mascot;
  if (isCeo(agent.id)) return CEO_MASCOT;
  return MASCOT_IDS[hash(agent.id ?? '') % MASCOT_IDS.length] ?? CEO_MASCOT;
}

function agentMascotColor(agent: LookSource): PaletteHex {
  return isCeo(agent.id) && !isMascotId(agent.mascot) ? FIRST_COLOR : paletteColor(agent.color);
}

/** Returns the look of an agent. An agent that isn't loaded yet gets the look of the CEO. */
export function mascotLook(agent: LookSource | null | undefined): MascotLook {
  if (!agent) return { id: CEO_MASCOT, color: FIRST_COLOR };
  return { id: agentMascot(agent), color: agentMascotColor(agent) };
}

/** Returns the palette colour that is most similar to a colour. */
export function paletteColor(color: string | null | undefined): PaletteHex {
  const rgb = channels(color);
  if (!rgb) return FIRST_COLOR;
  let nearest: PaletteHex = FIRST_COLOR;
  let smallest = Number.POSITIVE_INFINITY;
  for (const { hex, own } of PALETTE_CHANNELS) {
    const distance = colorDistance(rgb, own ?? rgb);
    if (distance < smallest) {
      smallest = distance;
      nearest = hex;
    }
  }
  return nearest;
}

/** Returns the file name of a figure's picture, which has 256 pixels, or 512 with `large`. */
export function mascotImageName(id: MascotId, color: string | null | undefined, large = false): string {
  return `${id}-${paletteColor(color).slice(1).toLowerCase()}${large ? '@2x' : ''}.webp`;
}

/** Returns a random look for a new agent. Figures, colours and their combinations repeat as late as possible. */
export function randomMascot(
  taken: readonly TakenLook[] = [],
  random: () => number = Math.random,
  avoid?: { id: MascotId; color: string },
): { mascot: MascotId; color: PaletteHex } {
  const figures = new Map<string, number>();
  const colors = new Map<string, number>();
  const pairs = new Set<string>();
  for (const look of taken) {
    const id = typeof look === 'string' ? look : look.id;
    figures.set(id, (figures.get(id) ?? 0) + 1);
    if (typeof look === 'string') continue;
    const color = paletteColor(look.color);
    colors.set(color, (colors.get(color) ?? 0) + 1);
    pairs.add(id + color);
  }

  let rarest = leastUsed(MASCOT_IDS, (id) => figures.get(id));
  if (rarest.some((id) => id !== avoid?.id)) rarest = rarest.filter((id) => id !== avoid?.id);

  const avoided = avoid && avoid.id + paletteColor(avoid.color);
  const looks = (ids: readonly MascotId[]) =>
    ids
      .flatMap((mascot) => MASCOT_PALETTE.map(({ hex }) => ({ mascot, color: hex })))
      .filter(({ mascot, color }) => mascot + color !== avoided);
  const isFree = (look: { mascot: MascotId; color: PaletteHex }) => !pairs.has(look.mascot + look.color);

  let candidates = looks(rarest).filter(isFree);
  if (candidates.length === 0) candidates = looks(MASCOT_IDS).filter(isFree);
  if (candidates.length === 0) candidates = looks(MASCOT_IDS);
  candidates = leastUsed(candidates, ({ color }) => colors.get(color));

  const position = Math.floor(random() * candidates.length) % candidates.length;
  return candidates[position] ?? { mascot: CEO_MASCOT, color: FIRST_COLOR };
}

/** Returns the colour, darkened until white text on it is readable. */
export function accentColor(color: string | null | undefined): string {
  let rgb = channels(color);
  if (!rgb) return '#5b4b8a';
  for (let step = 0; step < 20 && luminance(rgb) > 0.3; step++) {
    rgb = [Math.round(rgb[0] * 0.88), Math.round(rgb[1] * 0.88), Math.round(rgb[2] * 0.88)];
  }
  return `#${rgb.map((value) => value.toString(16).padStart(2, '0')).join('')}`;
}

type Rgb = [red: number, green: number, blue: number];

function channels(color: string | null | undefined): Rgb | null {
  if (!color || !/^#[0-9a-f]{6}$/i.test(color)) return null;
  const value = Number.parseInt(color.slice(1), 16);
  return [value >> 16, (value >> 8) & 255, value & 255];
}

/**
 * Returns the perceived difference of two colours. The weights reflect how well the eye distinguishes reds and blues at
 * this brightness.
 */
function colorDistance([r, g, b]: Rgb, [pr, pg, pb]: Rgb): number {
  const red = (r + pr) / 2;
  return (2 + red / 256) * (r - pr) ** 2 + 4 * (g - pg) ** 2 + (2 + (255 - red) / 256) * (b - pb) ** 2;
}

/** Relative luminance as WCAG 2.0 defines it. */
function luminance([r, g, b]: Rgb): number {
  const linear = (channel: number) => {
    const value = channel / 255;
    return value <= 0.03928 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
  };
  return 0.2126 * linear(r) + 0.7152 * linear(g) + 0.0722 * linear(b);
}

function leastUsed<T>(items: readonly T[], count: (item: T) => number | undefined): T[] {
  const minimum = Math.min(...items.map((item) => count(item) ?? 0));
  return items.filter((item) => (count(item) ?? 0) === minimum);
}

/** 32-bit FNV-1a over UTF-16 code units. */
function hash(text: string): number {
  let value = 2166136261;
  for (let i = 0; i < text.length; i++) value = Math.imul(value ^ text.charCodeAt(i), 16777619);
  return value >>> 0;
}

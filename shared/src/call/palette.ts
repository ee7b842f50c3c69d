/** The colours of the call screen, which is tinted in the colour of the agent's figure. */

/** Colours in CSS notation. */
export interface CallPalette {
  dark: boolean;
  /** The stage, and the glow behind the figure. */
  bg: string;
  glow: string;
  /** Main, secondary and faint text. */
  ink: string;
  ink2: string;
  mute: string;
  line: string;
  faintLine: string;
  /** The surface of cards. */
  glass: string;
  /** The panel with details. */
  panel: string;
  btn: string;
  btnStrong: string;
  /** A pressed or hovered button. */
  btnPressed: string;
  /** An active button, and the text on it. */
  onBg: string;
  onInk: string;
  red: string;
  redLight: string;
  /** Red text. */
  redInk: string;
  amber: string;
  green: string;
  /** Red, green and blue (0 to 255) of the shadow under the figure. */
  shadow: Rgb;
}

type Rgb = readonly [red: number, green: number, blue: number];

const AUBERGINE = '#16131B';
const WHITE = '#FFFFFF';

/** A tinted shadow would vanish on the dark stage. */
const CALL_SHADOW: { light: Rgb; dark: Rgb } = { light: [40, 20, 60], dark: [0, 0, 0] };

const ACCENTS = { red: '#E5484D', redLight: '#F0675D', amber: '#F2A93B', green: '#52C98A' };

/** `tint` is the colour of the figure as "#rrggbb". */
export function callPalette(dark: boolean, tint: string): CallPalette {
  if (dark) {
    return {
      ...ACCENTS,
      dark,
      bg: mixHex(tint, AUBERGINE, 0.12),
      glow: mixHex(tint, AUBERGINE, 0.24),
      ink: '#F3EEF7',
      ink2: '#B7AEC2',
      mute: '#8A8094',
      line: 'rgba(255,255,255,0.10)',
      faintLine: 'rgba(255,255,255,0.05)',
      glass: 'rgba(30,26,36,0.78)',
      panel: mixHex(tint, AUBERGINE, 0.2),
      btn: 'rgba(255,255,255,0.10)',
      btnStrong: 'rgba(255,255,255,0.14)',
      btnPressed: 'rgba(255,255,255,0.16)',
      onBg: WHITE,
      onInk: AUBERGINE,
      redInk: '#F0675D',
      shadow: CALL_SHADOW.dark,
    };
  }
  return {
    ...ACCENTS,
    dark,
    bg: mixHex(tint, WHITE, 0.16),
    glow: mixHex(tint, WHITE, 0.3),
    ink: '#2A2431',
    ink2: '#6F6679',
    mute: '#756A86',
    line: 'rgba(42,36,49,0.12)',
    faintLine: 'rgba(42,36,49,0.06)',
    glass: 'rgba(255,255,255,0.80)',
    panel: WHITE,
    btn: 'rgba(255,255,255,0.72)',
    btnStrong: 'rgba(255,255,255,0.85)',
    btnPressed: WHITE,
    onBg: '#2A2431',
    onInk: WHITE,
    redInk: '#C10007',
    shadow: CALL_SHADOW.light,
  };
}

/** Mixes two colours given as "#rrggbb". `share` is the part of the first one, from 0 to 1. */
export function mixHex(a: string, b: string, share: number): string {
  const channels = [1, 3, 5].map((start) => {
    const value = channel(a, start) * share + channel(b, start) * (1 - share);
    return Math.round(value).toString(16).padStart(2, '0');
  });
  return `#${channels.join('')}`;
}

function channel(colour: string, start: number): number {
  return Number.parseInt(colour.slice(start, start + 2), 16);
}

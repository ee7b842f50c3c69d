// The slide master, its three layouts and the notes master. They are the same in every presentation.
// Lengths are in EMU, font sizes and spacing in hundredths of a point, and percentages in thousandths of a percent.
import { SLIDE_LAYOUTS, type SlideLayout } from './limits.ts';
import {
  type Box,
  MASTER_COLORS,
  NAMESPACES,
  PLACEHOLDERS,
  type Placeholder,
  placeholder,
  schemeFill,
  spTree,
  xfrm,
} from './shapes.ts';
import { EMPTY_PARAGRAPH } from './text.ts';

/**
 * 12192000 by 6858000 EMU is 13⅓ by 7.5 inches, a 16:9 slide. The presentation part writes the
 * same two values as its slide size, so the boxes below fit only as long as both use these
 * constants.
 */
export const SLIDE_W = 12192000;
export const SLIDE_H = 6858000;
const MARGIN = 838200;
/**
 * 12192000 − 2 · 838200 = 10515600, the text width between the two side margins.
 */
const WIDE = SLIDE_W - 2 * MARGIN;
const BODY_Y = 1825625;
const BODY_H = 4351338;
/**
 * Two columns of this width leave a gap: the left one ends at 838200 + 5181600 = 6019800 and the
 * right one starts at 12192000 − 838200 − 5181600 = 6172200, which is 152400 further on.
 */
const HALF = 5181600;
/** The distance between a placeholder's left or right edge and its text. */
const INSET = 91440;
const LEVEL_INDENT = 457200;
const BULLET_INDENT = 342900;

/** Masters and layouts share one range of ids, which starts at 2³¹. */
export const MASTER_ID = 2147483648;

/**
 * The markup constants below are built while the module loads. The helper functions at the end are
 * hoisted, but the constants they read, such as this one, `INSET` and `LEVEL_INDENT`, must stand
 * above the first call that uses them.
 */
const PARA = 'algn="l" defTabSz="914400" rtl="0" eaLnBrk="1" latinLnBrk="0" hangingPunct="1"';

const TITLE_STYLE = level(
  1,
  PARA,
  '<a:lnSpc><a:spcPct val="90000"/></a:lnSpc><a:spcBef><a:spcPct val="0"/></a:spcBef><a:buNone/>' +
    runDefaults('sz="3600" b="1"', 'tx1', 'mj'),
);

/**
 * The negative indent hangs the bullet to the left of the text. Level 1 has its text at 342900 and
 * its bullet at 0; level 2 has them at 800100 and 457200. Sizes run 24, 20 and then 18 points for
 * the remaining levels, and odd and even levels alternate between two bullet characters.
 */
const BODY_LEVELS = nineLevels((n) =>
  level(
    n,
    `marL="${BULLET_INDENT + (n - 1) * LEVEL_INDENT}" indent="${-BULLET_INDENT}" ${PARA}`,
    `<a:lnSpc><a:spcPct val="100000"/></a:lnSpc><a:spcBef><a:spcPts val="${n === 1 ? 1000 : 500}"/></a:spcBef>` +
      '<a:buClr><a:schemeClr val="accent1"/></a:buClr><a:buFont typeface="Arial"/>' +
      `<a:buChar char="${n % 2 === 1 ? '•' : '–'}"/>` +
      runDefaults(`sz="${[2400, 2000][n - 1] ?? 1800}"`, n === 1 ? 'tx1' : 'tx2', 'mn'),
  ),
);

/** The style of text outside placeholders, for the master and for the presentation. */
export const DEFAULT_TEXT = `<a:defPPr><a:defRPr lang="de-DE"/></a:defPPr>${plainLevels(1800)}`;

const BACKGROUND = '<p:bg><p:bgRef idx="1001"><a:schemeClr val="bg1"/></p:bgRef></p:bg>';

/**
 * Maps the colour names used in the markup to theme slots, so that `tx1` resolves to `dk1` and
 * `bg1` to `lt1`. Both masters carry it, and layouts and slides take it over through
 * `MASTER_COLORS`.
 */
const COLOR_MAP =
  '<p:clrMap bg1="lt1" tx1="dk1" bg2="lt2" tx2="dk2" accent1="accent1" accent2="accent2" accent3="accent3"' +
  ' accent4="accent4" accent5="accent5" accent6="accent6" hlink="hlink" folHlink="folHlink"/>';

/**
 * The layout ids follow directly on the master's own id: 2147483649 to 2147483651 for the three
 * layouts. Each `rId` here must match the relationship that the package writes for the same layout
 * number.
 */
export const MASTER = [
  `<p:sldMaster ${NAMESPACES}><p:cSld>${BACKGROUND}`,
  spTree([
    emptyPlaceholder({
      id: 2,
      name: 'Titelplatzhalter 1',
      ph: 'type="title"',
      shapeProperties: xfrm([MARGIN, 365125, WIDE, 1325563]),
      bodyProperties: bodyPr('b'),
    }),
    emptyPlaceholder({
      id: 3,
      name: 'Textplatzhalter 2',
      ph: 'type="body" idx="1"',
      shapeProperties: xfrm([MARGIN, BODY_Y, WIDE, BODY_H]),
      bodyProperties: bodyPr('t'),
    }),
    bar(4, [0, 0, SLIDE_W, 91440]),
  ]),
  `</p:cSld>${COLOR_MAP}<p:sldLayoutIdLst>`,
  ...SLIDE_LAYOUTS.map(layoutNumber).map((k) => `<p:sldLayoutId id="${MASTER_ID + k}" r:id="rId${k}"/>`),
  `</p:sldLayoutIdLst><p:txStyles><p:titleStyle>${TITLE_STYLE}</p:titleStyle>`,
  `<p:bodyStyle>${BODY_LEVELS}</p:bodyStyle><p:otherStyle>${DEFAULT_TEXT}</p:otherStyle></p:txStyles></p:sldMaster>`,
].join('');

/**
 * Narrow columns use smaller type than the 24 and 20 points of the master's body. Two levels are
 * enough, because a point has level 1 or 2; everything else is inherited from the master.
 */
const COLUMN_LEVELS = level(1, '', '<a:defRPr sz="2000"/>') + level(2, '', '<a:defRPr sz="1800"/>');

/**
 * The cover hides the master's shapes with `showMasterSp="0"` and draws its own strip between
 * title and subtitle. The title box ends at 3657600, the strip covers 3733800 to 3810000 and the
 * subtitle starts at 3886200, so 76200 stays free on both sides. The strip is shifted by `INSET`
 * to line up with the text instead of the box. The subtitle clears the bullet and indent that it
 * would inherit from the body style.
 */
export const LAYOUTS: Record<SlideLayout, string> = {
  title: layoutXml('showMasterSp="0" type="title"', 'Titelfolie', [
    emptyPlaceholder({
      ...PLACEHOLDERS.coverTitle,
      shapeProperties: xfrm([MARGIN, 1600200, WIDE, 2057400]),
      bodyProperties: bodyPr('b'),
      levels: level(1, 'algn="l"', '<a:defRPr sz="5400"/>'),
    }),
    emptyPlaceholder({
      ...PLACEHOLDERS.subtitle,
      shapeProperties: xfrm([MARGIN, 3886200, WIDE, 1371600]),
      bodyProperties: bodyPr('t'),
      levels: level(
        1,
        'marL="0" indent="0" algn="l"',
        `<a:buNone/><a:defRPr sz="2400">${schemeFill('tx2')}</a:defRPr>`,
      ),
    }),
    bar(4, [MARGIN + INSET, 3733800, 1219200, 76200]),
  ]),
  content: layoutXml('type="obj"', 'Titel und Inhalt', [
    emptyPlaceholder(PLACEHOLDERS.title),
    emptyPlaceholder(PLACEHOLDERS.content),
  ]),
  two_columns: layoutXml('type="twoObj"', 'Zwei Inhalte', [
    emptyPlaceholder(PLACEHOLDERS.title),
    emptyPlaceholder({
      ...PLACEHOLDERS.left,
      shapeProperties: xfrm([MARGIN, BODY_Y, HALF, BODY_H]),
      levels: COLUMN_LEVELS,
    }),
    emptyPlaceholder({
      ...PLACEHOLDERS.right,
      shapeProperties: xfrm([SLIDE_W - MARGIN - HALF, BODY_Y, HALF, BODY_H]),
      levels: COLUMN_LEVELS,
    }),
  ]),
};

/**
 * `ph` comes after the spread, so it replaces the attributes that notes slides use. The image box
 * has the slide's ratio, 5486400 : 3086100 = 16 : 9, and both boxes leave 685800 on each side of a
 * page 6858000 wide.
 */
export const NOTES_MASTER = [
  `<p:notesMaster ${NAMESPACES}><p:cSld>${BACKGROUND}`,
  spTree([
    placeholder({
      ...PLACEHOLDERS.slideImage,
      ph: 'type="sldImg" idx="2"',
      shapeProperties:
        xfrm([685800, 1143000, 5486400, 3086100]) +
        '<a:noFill/><a:ln w="12700"><a:solidFill><a:prstClr val="black"/></a:solidFill></a:ln>',
    }),
    emptyPlaceholder({
      ...PLACEHOLDERS.notes,
      ph: 'type="body" sz="quarter" idx="3"',
      shapeProperties: xfrm([685800, 4400550, 5486400, 3600450]),
      bodyProperties: bodyPr('t'),
    }),
  ]),
  `</p:cSld>${COLOR_MAP}<p:notesStyle>${plainLevels(1200)}</p:notesStyle></p:notesMaster>`,
].join('');

/** The number in a layout's file name and in the master's relationship to it, counted from 1. */
export function layoutNumber(layout: SlideLayout): number {
  // The position in `SLIDE_LAYOUTS` decides the file name, the layout id and the relationship id
  // together, so reordering that list renumbers all three consistently.
  return SLIDE_LAYOUTS.indexOf(layout) + 1;
}

function layoutXml(attributes: string, name: string, shapes: string[]): string {
  return (
    `<p:sldLayout ${NAMESPACES} ${attributes} preserve="1">` +
    `<p:cSld name="${name}">${spTree(shapes)}</p:cSld>${MASTER_COLORS}</p:sldLayout>`
  );
}

function emptyPlaceholder(shape: Placeholder): string {
  // The empty paragraph is needed even though it shows nothing: `placeholder` writes the text
  // body, and with it `bodyProperties` and `levels`, only if there are paragraphs.
  return placeholder({ ...shape, paragraphs: EMPTY_PARAGRAPH });
}

/** A strip in the accent colour. */
function bar(id: number, box: Box): string {
  return (
    `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="Akzent ${id - 1}"/><p:cNvSpPr/><p:nvPr userDrawn="1"/></p:nvSpPr>` +
    `<p:spPr>${xfrm(box)}${schemeFill('accent1')}<a:ln><a:noFill/></a:ln></p:spPr></p:sp>`
  );
}

/** The writer never measures text. `a:normAutofit` lets PowerPoint shrink text that overflows. */
function bodyPr(anchor: 't' | 'b'): string {
  return (
    `<a:bodyPr vert="horz" lIns="${INSET}" tIns="45720" rIns="${INSET}" bIns="45720" rtlCol="0" anchor="${anchor}">` +
    '<a:normAutofit/></a:bodyPr>'
  );
}

/** The paragraph style of the level `n`, counted from 1. */
function level(n: number, attributes: string, content: string): string {
  // Empty attributes stay empty through `&&`, so no stray space is written after the element name.
  return `<a:lvl${n}pPr${attributes && ` ${attributes}`}>${content}</a:lvl${n}pPr>`;
}

function nineLevels(levelXml: (n: number) => string): string {
  return Array.from({ length: 9 }, (_, index) => levelXml(index + 1)).join('');
}

function plainLevels(size: number): string {
  return nineLevels((n) =>
    level(n, `marL="${(n - 1) * LEVEL_INDENT}" ${PARA}`, runDefaults(`sz="${size}"`, 'tx1', 'mn')),
  );
}

/** `font` selects the theme's major font (headings) or minor font (body text). */
function runDefaults(attributes: string, color: 'tx1' | 'tx2', font: 'mj' | 'mn'): string {
  return (
    `<a:defRPr ${attributes} kern="1200">${schemeFill(color)}` +
    `<a:latin typeface="+${font}-lt"/><a:ea typeface="+${font}-ea"/><a:cs typeface="+${font}-cs"/></a:defRPr>`
  );
}

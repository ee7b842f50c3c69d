// The markup that slides, layouts, masters and notes have in common.
import { REL } from '../ooxml/parts.ts';

export const NS_A = 'http://schemas.openxmlformats.org/drawingml/2006/main';

/** The namespace declarations of a PresentationML part. */
export const NAMESPACES = `xmlns:a="${NS_A}" xmlns:r="${REL}" xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main"`;

/** The end of every slide, layout and notes slide. It makes them use the colours of their master. */
export const MASTER_COLORS = '<p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr>';

/** A position and size in EMU, 914400 to the inch. */
export type Box = readonly [x: number, y: number, width: number, height: number];

export interface Placeholder {
  id: number;
  name: string;
  /** The attributes of `p:ph`. A shape inherits from the one in its layout or master that has the same attributes. */
  ph: string;
  /** The attributes of `a:spLocks`. */
  locks?: string;
  /** The content of `p:spPr`. Without it, the position is inherited. */
  shapeProperties?: string;
  bodyProperties?: string;
  /** The content of `a:lstStyle`. */
  levels?: string;
  /** Without paragraphs, the shape has no text body. */
  paragraphs?: string;
}

/** The placeholders that a slide shares with its layout, and a notes slide with the notes master. */
export const PLACEHOLDERS = {
  coverTitle: { id: 2, name: 'Titel 1', ph: 'type="ctrTitle"' },
  subtitle: { id: 3, name: 'Untertitel 2', ph: 'type="subTitle" idx="1"' },
  title: { id: 2, name: 'Titel 1', ph: 'type="title"' },
  content: { id: 3, name: 'Inhaltsplatzhalter 2', ph: 'idx="1"' },
  left: { id: 3, name: 'Inhaltsplatzhalter 2', ph: 'sz="half" idx="1"' },
  right: { id: 4, name: 'Inhaltsplatzhalter 3', ph: 'sz="half" idx="2"' },
  slideImage: {
    id: 2,
    name: 'Folienbildplatzhalter 1',
    ph: 'type="sldImg"',
    locks: 'noGrp="1" noRot="1" noChangeAspect="1"',
  },
  notes: { id: 3, name: 'Notizenplatzhalter 2', ph: 'type="body" idx="1"' },
} satisfies Record<string, Placeholder>;

export function placeholder(shape: Placeholder): string {
  const { id, name, ph, locks = 'noGrp="1"', bodyProperties = '<a:bodyPr/>', paragraphs } = shape;
  const text = paragraphs
    ? `<p:txBody>${bodyProperties}${element('a:lstStyle', shape.levels)}${paragraphs}</p:txBody>`
    : '';
  return (
    `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="${name}"/><p:cNvSpPr><a:spLocks ${locks}/></p:cNvSpPr>` +
    `<p:nvPr><p:ph ${ph}/></p:nvPr></p:nvSpPr>${element('p:spPr', shape.shapeProperties)}${text}</p:sp>`
  );
}

/** The shape tree of a part. The tree itself has the id 1, so its shapes start at 2. */
export function spTree(shapes: readonly string[]): string {
  return (
    '<p:spTree><p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr><a:xfrm>' +
    '<a:off x="0" y="0"/><a:ext cx="0" cy="0"/><a:chOff x="0" y="0"/><a:chExt cx="0" cy="0"/>' +
    `</a:xfrm></p:grpSpPr>${shapes.join('')}</p:spTree>`
  );
}

/** The position and geometry of a rectangular shape. */
export function xfrm([x, y, width, height]: Box): string {
  return (
    `<a:xfrm><a:off x="${x}" y="${y}"/><a:ext cx="${width}" cy="${height}"/></a:xfrm>` +
    '<a:prstGeom prst="rect"><a:avLst/></a:prstGeom>'
  );
}

/** A solid fill in a colour of the theme. */
export function schemeFill(color: string): string {
  return `<a:solidFill><a:schemeClr val="${color}"/></a:solidFill>`;
}

function element(name: string, content: string | undefined): string {
  return content ? `<${name}>${content}</${name}>` : `<${name}/>`;
}

import { NS_A, schemeFill } from './shapes.ts';

/** The twelve colours of a scheme, in the order of the schema. */
const COLORS = {
  dk1: '1F2937',
  lt1: 'FFFFFF',
  dk2: '4B5563',
  lt2: 'F3F4F6',
  accent1: '2563EB',
  accent2: '0EA5E9',
  accent3: '10B981',
  accent4: 'F59E0B',
  accent5: 'EF4444',
  accent6: '8B5CF6',
  hlink: '2563EB',
  folHlink: '7C3AED',
};

/** The panose number describes the font, so that an application without Calibri can choose a similar one. */
const FONT =
  '<a:latin typeface="Calibri" panose="020F0502020204030204" pitchFamily="34" charset="0"/>' +
  '<a:ea typeface=""/><a:cs typeface=""/>';

/**
 * The markup of a theme. The slides use little of it, but PowerPoint asks to repair a file whose theme lacks one of
 * the twelve colours, the font scheme or one of the three entries of a style list.
 */
export function theme(name: string): string {
  return [
    `<a:theme xmlns:a="${NS_A}" name="${name}"><a:themeElements><a:clrScheme name="Norvd">`,
    ...Object.entries(COLORS).map(([slot, rgb]) => `<a:${slot}><a:srgbClr val="${rgb}"/></a:${slot}>`),
    '</a:clrScheme>',
    `<a:fontScheme name="Norvd"><a:majorFont>${FONT}</a:majorFont><a:minorFont>${FONT}</a:minorFont></a:fontScheme>`,
    '<a:fmtScheme name="Norvd">',
    `<a:fillStyleLst>${fillStyles(50000)}</a:fillStyleLst>`,
    `<a:lnStyleLst>${[6350, 12700, 19050].map(lineStyle).join('')}</a:lnStyleLst>`,
    `<a:effectStyleLst>${'<a:effectStyle><a:effectLst/></a:effectStyle>'.repeat(3)}</a:effectStyleLst>`,
    `<a:bgFillStyleLst>${fillStyles(95000)}</a:bgFillStyleLst>`,
    '</a:fmtScheme></a:themeElements><a:objectDefaults/><a:extraClrSchemeLst/></a:theme>',
  ].join('');
}

/** A plain, a lighter and a darker fill. `phClr` stands for the colour of the shape that uses the style. */
function fillStyles(tint: number): string {
  const variants = [`<a:tint val="${tint}"/>`, '<a:shade val="80000"/>'].map(
    (change) => `<a:solidFill><a:schemeClr val="phClr">${change}</a:schemeClr></a:solidFill>`,
  );
  return schemeFill('phClr') + variants.join('');
}

function lineStyle(width: number): string {
  return (
    `<a:ln w="${width}" cap="flat" cmpd="sng" algn="ctr">${schemeFill('phClr')}` +
    '<a:prstDash val="solid"/><a:miter lim="800000"/></a:ln>'
  );
}

/*
 * Assembles the complete list of archive entries for a presentation from validated slides, a title
 * and an author. Parts are first collected as `Part` records, the fixed ones built once at load
 * and the slide parts built per call; only then are the content types derived from the full list
 * and each part turned into its entry plus a relationships entry. The markup refers to other parts
 * only by relationship id, so the ids written in the markup and those passed to `rel` have to
 * agree. Relationship targets are relative to the folder of the part that holds them, hence the
 * `../` everywhere except in `presentation.xml`.
 */
import { CORE_CONTENT_TYPE, contentTypes, core, rel, rels, rootRels, xml } from '../ooxml/parts.ts';
import { esc, short } from '../ooxml/text.ts';
import type { ZipEntry } from '../ooxml/zip.ts';
import { SLIDE_LAYOUTS, type SlideLayout } from './limits.ts';
import {
  DEFAULT_TEXT,
  LAYOUTS,
  layoutNumber,
  MASTER,
  MASTER_ID,
  NOTES_MASTER,
  SLIDE_H,
  SLIDE_W,
} from './master.ts';
import type { Slide } from './read.ts';
import { NAMESPACES, NS_A } from './shapes.ts';
import { notesXml, slideXml } from './slide.ts';
import { SlideText } from './text.ts';
import { theme } from './theme.ts';

/**
 * `name` is the full path in the archive without a leading slash, for example
 * `ppt/slides/slide1.xml`.
 */
interface Part {
  name: string;
  contentType: string;
  markup: string;
  /** The part's relationships, as returned by `rel`. They are written as a separate entry after the part. */
  relationships?: string[];
}

/**
 * Has to be defined before `FIXED_PARTS`, because `pptPart` reads it while that list is built at
 * load time.
 */
const CT = 'application/vnd.openxmlformats-officedocument.presentationml';
const THEME_CONTENT_TYPE = 'application/vnd.openxmlformats-officedocument.theme+xml';

// These paths are relative to the folder `ppt`.
const MASTER_PATH = 'slideMasters/slideMaster1.xml';
const NOTES_MASTER_PATH = 'notesMasters/notesMaster1.xml';
const THEME_PATH = 'theme/theme1.xml';
/**
 * The notes master gets a theme part of its own instead of sharing the one of the slide master.
 */
const NOTES_THEME_PATH = 'theme/theme2.xml';

/** The smallest slide id that the format allows. */
const FIRST_SLIDE_ID = 256;

const VIEW_PROPERTIES =
  `<p:viewPr ${NAMESPACES}><p:normalViewPr><p:restoredLeft sz="15620"/><p:restoredTop sz="94660"/></p:normalViewPr>` +
  '<p:gridSpacing cx="72008" cy="72008"/></p:viewPr>';

/** The default is the id of one of PowerPoint's built-in table styles. */
const TABLE_STYLES = `<a:tblStyleLst xmlns:a="${NS_A}" def="{5C22544A-7EE6-4342-B048-85BDC9FD1C3A}"/>`;

/** The parts that are the same in every presentation. */
const FIXED_PARTS: Part[] = [
  pptPart('presProps.xml', 'presProps', `<p:presentationPr ${NAMESPACES}/>`),
  pptPart('viewProps.xml', 'viewProps', VIEW_PROPERTIES),
  pptPart('tableStyles.xml', 'tableStyles', TABLE_STYLES),
  { name: `ppt/${THEME_PATH}`, contentType: THEME_CONTENT_TYPE, markup: theme('Norvd') },
  { name: `ppt/${NOTES_THEME_PATH}`, contentType: THEME_CONTENT_TYPE, markup: theme('Norvd Notizen') },
  pptPart(MASTER_PATH, 'slideMaster', MASTER, [
    ...SLIDE_LAYOUTS.map((layout) =>
      rel(`rId${layoutNumber(layout)}`, 'slideLayout', `../${layoutPath(layout)}`),
    ),
    rel(`rId${SLIDE_LAYOUTS.length + 1}`, 'theme', `../${THEME_PATH}`),
  ]),
  ...SLIDE_LAYOUTS.map((layout) =>
    pptPart(layoutPath(layout), 'slideLayout', LAYOUTS[layout], [
      rel('rId1', 'slideMaster', `../${MASTER_PATH}`),
    ]),
  ),
  pptPart(NOTES_MASTER_PATH, 'notesMaster', NOTES_MASTER, [rel('rId1', 'theme', `../${NOTES_THEME_PATH}`)]),
];

/** All entries of the package, in the order of the archive. */
export function packageEntries(slides: readonly Slide[], title: string, author: string): ZipEntry[] {
  const parts: Part[] = [
    { name: 'docProps/core.xml', contentType: CORE_CONTENT_TYPE, markup: core(short(title), short(author)) },
    presentationPart(slides.length),
    ...FIXED_PARTS,
    ...slideParts(slides),
  ];
  // The content types are computed from `parts`, so a new part must be added to that list and not
  // directly here. Relationship entries are not in it; `entriesOf` creates them.
  return [
    { name: '[Content_Types].xml', data: xml(contentTypes(parts)) },
    { name: '_rels/.rels', data: xml(rootRels('ppt/presentation.xml')) },
    ...parts.flatMap(entriesOf),
  ];
}

function presentationPart(slideCount: number): Part {
  const fixedRelationships = [
    rel('rId1', 'slideMaster', MASTER_PATH),
    rel('rId2', 'notesMaster', NOTES_MASTER_PATH),
    rel('rId3', 'theme', THEME_PATH),
    rel('rId4', 'presProps', 'presProps.xml'),
    rel('rId5', 'viewProps', 'viewProps.xml'),
    rel('rId6', 'tableStyles', 'tableStyles.xml'),
  ];
  // Slide relationships continue after the fixed ones: with six of those, the first slide is
  // `rId7` and the hundredth `rId106`. Adding a fixed relationship moves them along by itself.
  const ids = Array.from({ length: slideCount }, (_, index) => `rId${fixedRelationships.length + index + 1}`);
  // The format prescribes the order of these child elements: masters, notes masters, slides, slide
  // size, notes size, default text. The order of the `p:sldId` elements is the order of the
  // slides.
  const markup = [
    `<p:presentation ${NAMESPACES}>`,
    `<p:sldMasterIdLst><p:sldMasterId id="${MASTER_ID}" r:id="rId1"/></p:sldMasterIdLst>`,
    '<p:notesMasterIdLst><p:notesMasterId r:id="rId2"/></p:notesMasterIdLst><p:sldIdLst>',
    ...ids.map((id, index) => `<p:sldId id="${FIRST_SLIDE_ID + index}" r:id="${id}"/>`),
    `</p:sldIdLst><p:sldSz cx="${SLIDE_W}" cy="${SLIDE_H}"/><p:notesSz cx="6858000" cy="9144000"/>`,
    `<p:defaultTextStyle>${DEFAULT_TEXT}</p:defaultTextStyle></p:presentation>`,
  ].join('');
  return pptPart('presentation.xml', 'presentation.main', markup, [
    ...fixedRelationships,
    ...ids.map((id, index) => rel(id, 'slide', slidePath(index))),
  ]);
}

/** Each slide, followed by its notes slide if it has notes. Notes slides are numbered without gaps. */
function slideParts(slides: readonly Slide[]): Part[] {
  // Counted apart from the slide index. If slides 1 and 3 of three have notes, they get
  // `notesSlide1.xml` and `notesSlide2.xml`.
  let notesCount = 0;
  return slides.flatMap((slide, index) => {
    const path = slidePath(index);
    if (!slide.notes) return [slidePart(slide, path)];
    notesCount++;
    const notesPath = `notesSlides/notesSlide${notesCount}.xml`;
    // The link between a slide and its notes goes both ways: the slide points to the notes as
    // `rId2`, and the notes point back to the slide, also as `rId2`.
    return [
      slidePart(slide, path, notesPath),
      pptPart(notesPath, 'notesSlide', notesXml(slide.notes), [
        rel('rId1', 'notesMaster', `../${NOTES_MASTER_PATH}`),
        rel('rId2', 'slide', `../${path}`),
      ]),
    ];
  });
}

function slidePart(slide: Slide, path: string, notesPath?: string): Part {
  // A new `SlideText` per slide lets the link ids start over, as relationship ids only have to be
  // unique within one part. `slideXml` must run before `text.links` is read, because it fills that
  // list.
  const text = new SlideText();
  const markup = slideXml(slide, text);
  return pptPart(path, 'slide', markup, [
    rel('rId1', 'slideLayout', `../${layoutPath(slide.layout)}`),
    ...(notesPath ? [rel('rId2', 'notesSlide', `../${notesPath}`)] : []),
    ...text.links.map(({ id, target }) => rel(id, 'hyperlink', esc(target), true)),
  ]);
}

/** A part in the folder `ppt`. `type` is the variable piece of its PresentationML content type. */
function pptPart(path: string, type: string, markup: string, relationships?: string[]): Part {
  return { name: `ppt/${path}`, contentType: `${CT}.${type}+xml`, markup, relationships };
}

function entriesOf({ name, markup, relationships }: Part): ZipEntry[] {
  const entry = { name, data: xml(markup) };
  if (!relationships) return [entry];
  // Inserts the `_rels` folder before the last path segment: `ppt/slides/slide1.xml` becomes
  // `ppt/slides/_rels/slide1.xml.rels`.
  return [entry, { name: name.replace(/[^/]+$/, '_rels/$&.rels'), data: xml(rels(relationships.join(''))) }];
}

function layoutPath(layout: SlideLayout): string {
  return `slideLayouts/slideLayout${layoutNumber(layout)}.xml`;
}

function slidePath(index: number): string {
  return `slides/slide${index + 1}.xml`;
}

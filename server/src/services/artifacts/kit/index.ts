/**
 * The artifact kit. Agents write small pages with two marker comments, and the daemon puts styles, script, icons and
 * fonts in whenever such a page is shown. The stored page stays small, and a change of the kit reaches every page after
 * the next start.
 *
 * The kit's files are in `server/catalog/artifact-kit`, in one file per component, and a page gets only the components
 * whose trigger words occur in it. `server/catalog/artifact-craft` holds the layer above: font roles, tint, reading
 * components and the fonts. Everything is read on first use and then kept.
 *
 * Pages can hold text from outside, so every step is linear in the page's length.
 */
export { unknownKitIcons } from './icons.ts';
export { renderWithKit } from './render.ts';
export { usesKit } from './sections.ts';
export { kitTool } from './tool.ts';

/** The largest file that is served with the kit. */
export const KIT_MAX_SOURCE_BYTES = 4_000_000;

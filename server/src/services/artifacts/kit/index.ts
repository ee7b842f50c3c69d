/**
 * The artifact kit. Agents write small pages with two marker comments, and the daemon inserts styles, script, icons
 * and fonts whenever such a page is shown. Stored pages therefore stay small, and a change of the kit applies to
 * every page after the next start.
 *
 * The kit's files are in `server/catalog/artifact-kit`, one file per component. A page gets only the components whose
 * trigger words it contains. `server/catalog/artifact-craft` adds font roles, tint, reading components and the fonts.
 * All files are read on first use and then cached.
 *
 * Pages can contain outside text, so every step must take linear time.
 */
export { unknownKitIcons } from './icons.ts';
export { renderWithKit } from './render.ts';
export { usesKit } from './sections.ts';
export { kitTool } from './tool.ts';

/** The largest file that is served with the kit. */
export const KIT_MAX_SOURCE_BYTES = 4_000_000;

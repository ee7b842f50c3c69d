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
 *
 * Keep in mind:
 * - Stored pages hold two marker comments; `renderWithKit` puts styles, script, icons and fonts in whenever a page is
 *   shown, so whoever shows agent HTML calls it.
 * - `server/catalog/artifact-kit/style` and `script` have one file per component, and a page gets only those whose
 *   trigger words occur in it, so each file has to work with the core alone.
 * - In `script`, the core opens a function that the tail closes, and each component is a block that uses only the
 *   core's names; it listens on the document, so markup that a page inserts later works too.
 * - Tests open pages with `openKitPage`, under the policy of agents' pages.
 * - Every theme selector weighs as much as a plain `:root` (hence `:where`), which lets a page override a token by
 *   setting it.
 * - The samples in `references/components.md` are also the test page of all components, so change them together with
 *   the kit.
 * - The kit is read once per process; the guides at each call of the tool `artifact_kit`.
 */

export { unknownKitIcons } from './icons.ts';
export { renderWithKit } from './render.ts';
export { usesKit } from './sections.ts';
export { kitTool } from './tool.ts';

/** The largest file that is served with the kit. */
export const KIT_MAX_SOURCE_BYTES = 4_000_000;

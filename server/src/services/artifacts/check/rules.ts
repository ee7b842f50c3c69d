/*
 * Holds the design rules as a table whose entries pair advice for the agent with a generator that
 * searches a CheckedPage. Short searches stand in the table itself, longer ones are functions
 * below it. Code after a yield runs only when the caller asks for another place, so a search ends
 * as soon as the caller has enough. The searches read the whole source, the markup without scripts
 * and styles, or the CSS parts, and the costly ones begin with a cheap pattern test before they
 * walk through tags or declarations.
 */
import { truncate } from '@norv/shared/text';
import { hasClass } from '#base/html-scan.ts';
import { usesKit } from '../kit/index.ts';
import { COLOR_LITERAL, definesColor, hasDarkBlock, hasOwnTokens, withoutWideMedia } from './css.ts';
import { emojiFinder, hasEmoji } from './emoji.ts';
import type { CheckedPage } from './page.ts';
import { blocks, TagScanner, visibleText } from './tags.ts';

/**
 * Each name belongs to one entry of RULES. The compiler rejects an entry with an unknown name, but
 * it does not notice a name that has no entry.
 */
export type FindingRule =
  | 'color'
  | 'dark'
  | 'emoji'
  | 'placeholder'
  | 'fullscreen'
  | 'nested-cards'
  | 'width'
  | 'title'
  | 'primary-button'
  | 'kit'
  | 'design'
  | 'fonts';

/**
 * The caller spreads a place over the rule's own fields, so a fix given here wins and an absent
 * one leaves the general advice.
 */
interface Place {
  where: string;
  /** Replaces the rule's general advice. */
  fix?: string;
}

interface Rule {
  rule: FindingRule;
  /** How to fix the flaw, as text for the agent. */
  fix: string;
  /** Yields the flaws in page order. Search lazily, because the caller stops once it has enough. */
  find(page: CheckedPage): Iterable<Place>;
}

/** How much of a place's text the agent is shown. */
const SHOWN_MAX = 40;

/** The rules in the order in which they run. Important ones come first, because the number of findings is limited. */
export const RULES: readonly Rule[] = [
  {
    rule: 'color',
    fix: 'Farbe als Token definieren (:root { --name: … } mit Dunkelwert) und hier var(--name) nutzen',
    find: fixedColors,
  },
  {
    rule: 'dark',
    fix: 'Dunkelwerte ergänzen: @media (prefers-color-scheme: dark) { :root:not([data-theme="light"]) { … } } und :root[data-theme="dark"] { … }',
    // Yields at most one finding for the whole page. Colours defined in style attributes do not
    // trigger it.
    *find({ source, css }) {
      const ownColors = css.some(({ inline, content }) => !inline && definesColor(content));
      if (ownColors && !hasDarkBlock(source)) yield { where: 'Farb-Tokens in :root' };
    },
  },
  {
    rule: 'emoji',
    fix: 'Emoji entfernen; als Symbol ein Icon aus dem Kit: <i data-icon="…"></i>',
    find: emojiIcons,
  },
  {
    rule: 'placeholder',
    fix: 'Echten Inhalt aus deiner Arbeit einsetzen — keine Platzhalter',
    *find(page) {
      const at = page.source.search(/lorem ipsum|dolor sit amet/i);
      if (at >= 0) yield { where: `Zeile ${page.line(at)}` };
    },
  },
  {
    rule: 'fullscreen',
    fix: 'Kein Einstieg über die ganze Bildschirmhöhe — der Inhalt soll sofort sichtbar sein',
    // Yields at most one place per CSS part, because search stops at the first match. Nothing is
    // required before the word height, so min-height: 100vh counts as well.
    *find(page) {
      for (const { inline, start, content } of page.css) {
        const at = content.search(/height\s*:\s*100d?vh\b/i);
        if (at < 0) continue;
        const where = inline ? 'style-Attribut' : '<style>';
        // A style attribute is reported by the line where its content starts, a style element by
        // the line of the match itself.
        yield { where: `${where}, Zeile ${page.line(inline ? start : start + at)}` };
      }
    },
  },
  {
    rule: 'nested-cards',
    fix: 'Keine Karte in einer Karte — innen mit Abstand oder .separator gliedern',
    find: nestedCards,
  },
  {
    rule: 'width',
    fix: 'max-width statt fester Breite (oder rem mit min(…, 100%)) — lesbar ab 360 px',
    find: fixedWidths,
  },
  {
    rule: 'title',
    fix: 'Einen aussagekräftigen <title> setzen (er erscheint im Browser-Tab und als Name beim Teilen)',
    *find({ source }) {
      // Only the first title counts. Without an end tag its content would run to the end of the
      // page, hence the cut at 2,000 characters before the text is cleaned.
      const [title] = blocks(source, 'title');
      const text = visibleText(title?.content.slice(0, 2_000) ?? '');
      if (text === '' || text === 'Seitenname') yield { where: '<title>' };
    },
  },
  {
    rule: 'primary-button',
    fix: 'Höchstens eine Hauptaktion sichtbar — die übrigen mit data-variant="outline" oder "ghost"',
    *find({ markup }) {
      const count = countMainButtons(markup);
      if (count > 1) yield { where: `${count} Knöpfe ohne data-variant` };
    },
  },
  {
    rule: 'kit',
    fix: 'Knöpfe, Formulare und Dialoge aus dem Kit: Marker aus dem Grundgerüst (artifact_kit topic "start") setzen, Aussehen über Tokens',
    // Searches the source including its scripts, so controls that a script writes as HTML text
    // count too.
    *find({ source }) {
      const hasControls = /<(?:button|input|select|textarea|dialog)\b/i.test(source);
      if (hasControls && !usesKit(source)) yield { where: 'Bedienelemente ohne Kit' };
    },
  },
  {
    rule: 'design',
    fix: 'Grundgerüst aus artifact_kit topic "start" nehmen (Marker für das Kit) und eine eigene Handschrift als Tokens setzen',
    *find({ source }) {
      if (!usesKit(source) && !hasOwnTokens(source)) yield { where: 'ganze Seite' };
    },
  },
  {
    rule: 'fonts',
    fix: 'Link entfernen und ein Schriftpaar über data-fonts am <html> wählen (artifact_kit topic "start")',
    *find({ source }) {
      if (/fonts\.(?:googleapis|gstatic)\.com/i.test(source)) yield { where: '<link> zu Google Fonts' };
    },
  },
];

/**
 * The character before the property must be a semicolon, a brace or white space. A token
 * definition such as --color: #fff therefore does not match, because a hyphen precedes the word
 * color.
 */
const COLOR_DECLARATION =
  /(?:^|[;{\s])((?:background|outline)(?:-color)?|color|border(?:-(?:top|right|bottom|left))?(?:-color)?|fill|stroke|box-shadow|text-shadow|accent-color|caret-color|text-decoration-color)\s*:\s*([^;}]*)/gi;

/** Icons within `url(…)` and fallbacks within `var(…)` don't count. */
function* fixedColors(page: CheckedPage): Iterable<Place> {
  for (const { inline, start, content } of page.css) {
    if (!COLOR_LITERAL.test(content)) continue;
    for (const { index, 1: property = '', 2: value = '' } of content.matchAll(COLOR_DECLARATION)) {
      const shown = value.slice(0, 300);
      if (!COLOR_LITERAL.test(shown)) continue;
      // The last test removes url(…) and var(…) first. With color: var(--ink, #222) nothing is
      // left and the declaration passes, whereas 0 0 4px #000 in a shadow remains and is reported.
      if (!COLOR_LITERAL.test(shown.replace(/url\([^)]*\)/gi, '').replace(/var\([^)]*\)/g, ''))) continue;
      yield {
        where: inline
          ? `style-Attribut, Zeile ${page.line(start)}`
          : `<style>, Zeile ${page.line(start + index)}: ${truncate(`${property}: ${shown.trim()}`, SHOWN_MAX)}`,
      };
    }
  }
}

/** Finds emoji at the start of a list item, or in a heading, a button, a summary or a table heading. */
function* emojiIcons({ source }: CheckedPage): Iterable<Place> {
  if (!hasEmoji(source)) return;
  const hasEmojiBetween = emojiFinder(source);
  // For each name, a stack of the positions where the content of its open elements begins. Tags
  // with other names are ignored.
  const openEnds = new Map<string, number[]>(
    ['h1', 'h2', 'h3', 'h4', 'h5', 'h6', 'button', 'summary', 'th'].map((name) => [name, []]),
  );
  const tag = new TagScanner(source);
  while (tag.next()) {
    const { name, closing, start, end } = tag;
    // This only filters cheaply. The check of the visible text below decides, so the range may be
    // one character wider than the text that is read.
    if (name === 'li' && !closing && hasEmojiBetween(end, end + 41)) {
      const text = visibleText(source.slice(end, end + 40).trimStart());
      // Three UTF-16 units are enough for an emoji that takes two units and is followed by U+FE0F.
      if (!hasEmoji(text.slice(0, 3))) continue;
      yield {
        where: `<li> „${visibleText(
          source
            .slice(end, end + 40)
            .trimStart()
            .slice(0, 12),
        )}…“`,
        fix: 'Emoji als Aufzählungszeichen weglassen — normale Liste oder Icon aus dem Kit',
      };
    }
    const open = openEnds.get(name);
    if (!open) continue;
    if (!closing) {
      open.push(end);
      continue;
    }
    const from = open.pop();
    // Skips end tags without a start tag and contents of more than 600 characters, which keeps the
    // text to be cleaned short. The emoji may still be within an attribute, so the visible text is
    // tested again.
    if (from === undefined || start - from > 600 || !hasEmojiBetween(from, start)) continue;
    const text = visibleText(source.slice(from, start));
    if (hasEmoji(text)) yield { where: `<${name}> „${truncate(text, SHOWN_MAX)}“` };
  }
}

/** Whether the pattern occurs at least twice. This lets most pages skip the slower search through their tags. */
function mentionsTwice(markup: string, pattern: RegExp): boolean {
  // Needs a pattern with the g flag: the second test continues at the lastIndex that the first one
  // left. Without the flag, a single occurrence would count twice. Pass a new pattern for each
  // call, because a success leaves lastIndex behind.
  return pattern.test(markup) && pattern.test(markup);
}

/**
 * These elements have no end tag. On the stack, an img with the class card would make every later
 * card in the same parent look nested.
 */
const VOID_ELEMENTS: ReadonlySet<string> = new Set(
  'area base br col embed hr img input link meta source track wbr'.split(' '),
);

/**
 * Finds cards inside cards. An end tag closes everything that was opened since its start tag, and is ignored if it
 * has none.
 */
function* nestedCards(page: CheckedPage): Iterable<Place> {
  const open: { name: string; isCard: boolean }[] = [];
  // Counts the open elements by name, so that an end tag without a start tag is recognised without
  // searching the stack.
  const openByName = new Map<string, number>();
  let openCards = 0;
  if (!mentionsTwice(page.markup, /class="[^"]*\bcard\b/g)) return;
  const tag = new TagScanner(page.markup);
  while (tag.next()) {
    const { name, closing } = tag;
    if (tag.selfClosing || VOID_ELEMENTS.has(name)) continue;
    const sameName = openByName.get(name) ?? 0;
    if (!closing) {
      const { attributes } = tag;
      // The substring test is a cheap filter, since it also accepts a word like cardinal. Then
      // hasClass decides.
      const isCard = attributes.includes('card') && hasClass(attributes, 'card');
      if (isCard && openCards > 0) yield { where: `Zeile ${page.line(tag.start)}` };
      open.push({ name, isCard });
      openByName.set(name, sameName + 1);
      if (isCard) openCards += 1;
      continue;
    }
    if (sameName === 0) continue;
    // The name is known to be on the stack, so the loop ends there at the latest. For div,
    // section, p and then the end of div, it removes p, section and div. Both counters must change
    // with every pop to match the stack.
    for (let element = open.pop(); element; element = open.pop()) {
      openByName.set(element.name, (openByName.get(element.name) ?? 1) - 1);
      if (element.isCard) openCards -= 1;
      if (element.name === name) break;
    }
  }
}

function* fixedWidths(page: CheckedPage): Iterable<Place> {
  for (const { inline, start, content } of page.css) {
    if (!/width\s*:\s*\d{3,5}px/i.test(content)) continue;
    // The separator before the property keeps max-width: 800px out, because a hyphen precedes its
    // width. The filter above does accept it.
    const widths = withoutWideMedia(content).matchAll(/(?:^|[;{\s])((?:min-)?width)\s*:\s*(\d{3,5})px/gi);
    for (const [, property, pixels] of widths) {
      // A width of 360px still fits the narrowest supported screen, 720px is reported.
      if (Number(pixels) <= 360) continue;
      yield {
        where: inline ? `style-Attribut, Zeile ${page.line(start)}` : `<style>: ${property}: ${pixels}px`,
      };
    }
  }
}

/** Counts the visible buttons that look like the main action. Each dialog may have one of its own. */
function countMainButtons(markup: string): number {
  if (!mentionsTwice(markup, /class="[^"]*\bbutton\b/g)) return 0;
  let dialogs = 0;
  let count = 0;
  const tag = new TagScanner(markup);
  while (tag.next()) {
    const { name, closing } = tag;
    // An end tag without a start tag must not push the depth below zero. Otherwise the next dialog
    // would only bring it back to 0, and its buttons would be counted.
    if (name === 'dialog') dialogs = Math.max(0, dialogs + (closing ? -1 : 1));
    if (closing || dialogs > 0 || (name !== 'button' && name !== 'a')) continue;
    const { attributes } = tag;
    if (attributes.includes('data-variant=') || attributes.includes('data-theme-toggle')) continue;
    if (hasClass(attributes, 'button')) count += 1;
  }
  return count;
}

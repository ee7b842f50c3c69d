/** The pages of the manual that are made from tables in the code. */

import { COMMANDS } from '../../server/src/cli/help.ts';
import { ERROR_CODES, type ErrorCode } from '../../server/src/services/installation/help-codes.ts';
import { INSTALLER_OPTIONS } from '../../server/src/services/installation/installer-options.ts';
import { VARIABLES } from './variables.ts';

const NOTE = '{/* Erzeugt mit „npm run docs“. Änderungen hier gehen verloren. */}';

/** The number of characters of a section that the search shows. */
const SECTION_LENGTH = 1_200;

/** The groups of error codes, by the first digit of the code. */
const FAMILIES = {
  1: 'Docker und Container',
  2: 'Norvd und Netz',
  3: 'Anmeldung beim Modell',
  4: 'Der Rechner',
  5: 'Tresor und Relay',
  6: 'Backup und Datenimport',
  7: 'Geräte',
  8: 'Sicherheit',
};

/** The text of each generated file, by its path below `docs`. */
export function generatedPages(): Map<string, string> {
  const codes: readonly ErrorCode[] = ERROR_CODES;
  const nameOf = ({ code }: ErrorCode) => code.toLowerCase();
  return new Map([
    ['reference/meta.json', meta('Nachschlagen', ['cli', 'environment-variables', 'installer-options'])],
    ['reference/cli.mdx', commandPage()],
    ['reference/environment-variables.mdx', variablePage()],
    ['reference/installer-options.mdx', optionPage()],
    ['help/meta.json', meta('Hilfe bei Fehlern', ['error-codes', ...codes.map(nameOf)])],
    ['help/error-codes.mdx', codeOverview(codes)],
    ...codes.map((code): [string, string] => [`help/${nameOf(code)}.mdx`, codePage(code)]),
  ]);
}

function meta(title: string, pages: readonly string[]): string {
  return `${JSON.stringify({ title, pages }, null, 2)}\n`;
}

function commandPage(): string {
  const groups = [...new Set(COMMANDS.map(({ group }) => group))];
  return page(
    'Kommandozeile norvd',
    'Alle Befehle des Programms norvd. Auf einem Server brauchen die meisten sudo davor.',
    groups.flatMap((group) => {
      const rows = COMMANDS.filter((command) => command.group === group);
      return listSections(
        `Befehle: ${group}`,
        rows.map(({ call, text }) => `- ${callsOf(call)}: ${plain(text)}`),
      );
    }),
  );
}

function variablePage(): string {
  return page(
    'Umgebungsvariablen',
    'Einstellungen, die Norvd beim Start liest. Auf einem Server stehen sie in /opt/norv/norv.env und gelten nach sudo norvd restart.',
    VARIABLES.flatMap(({ title, variables }) =>
      listSections(
        title,
        variables.map(
          ({ name, standard, text }) => `- \`${name}\`: ${text}${standard ? ` Standard: ${standard}.` : ''}`,
        ),
      ),
    ),
  );
}

function optionPage(): string {
  const list = INSTALLER_OPTIONS.map(([option, text]) => `- \`${option}\`: ${plain(text)}`);
  return page(
    'Optionen des Installers',
    'Mit diesen Optionen beantworten install.sh und norvd setup ihre Fragen im Voraus.',
    listSections('Optionen', list),
  );
}

function codeOverview(codes: readonly ErrorCode[]): string {
  const sections = Object.entries(FAMILIES).map(([digit, family]) => {
    const list = codes
      .filter(({ code }) => code[1] === digit)
      .map(({ code, title }) => `- [${code} · ${title}](/help/${code.toLowerCase()})`);
    return `## ${family}\n\n${list.join('\n')}`;
  });
  return page('Fehlercodes', 'Was die Codes bedeuten, die norvd doctor und andere Befehle nennen.', sections);
}

function codePage({ code, title, cause, solution, check }: ErrorCode): string {
  const steps = solution.map((step) => `- ${plain(step)}`).join('\n');
  return page(`${code} · ${title}`, firstSentence(cause), [
    `## Was ist los?\n\n${plain(cause)}`,
    `## Lösung\n\n${steps}`,
    ...(check ? [`## Prüfen\n\n\`\`\`sh\n${check}\n\`\`\``] : []),
    'Danach noch einmal: `norvd doctor`. Hilft das nicht, erzeugt `norvd doctor --share` einen Bericht ohne Secrets.',
  ]);
}

/** Formats each command of a table row as inline code, with the `norvd` that one types before it. */
function callsOf(row: string): string {
  const isChoice = !/[[<]/.test(row);
  return row
    .split(isChoice ? / [·|] / : ' · ')
    .map((call) => `\`norvd ${call}\``)
    .join(', ');
}

/** A list below a heading. A long one continues below a second heading, because the search shows the start of each. */
function listSections(title: string, items: readonly string[]): string[] {
  const parts: string[] = [];
  for (const item of items) {
    const last = parts.at(-1);
    if (last !== undefined && last.length + item.length < SECTION_LENGTH)
      parts[parts.length - 1] = `${last}\n${item}`;
    else parts.push(item);
  }
  return parts.map((part, index) => `## ${index > 0 ? 'Weitere ' : ''}${title}\n\n${part}`);
}

function page(title: string, description: string, sections: readonly string[]): string {
  const head = ['---', `title: ${quoted(title)}`, `description: ${quoted(description)}`, '---'].join('\n');
  return `${[head, NOTE, ...sections].join('\n\n')}\n`;
}

/**
 * Puts a text in quotes for the front matter. The search in the pages knows no escapes, so texts that would need one
 * are refused.
 */
function quoted(text: string): string {
  if (/["\\]/.test(text)) throw new Error(`Not possible in the front matter: ${text}`);
  return `"${text}"`;
}

/** Returns the first sentence. Abbreviations such as "z. B." don't end it. */
function firstSentence(text: string): string {
  const [first = ''] = text.split(/(?<=[\p{L}\p{N}“)]{2}[.?!]) /u);
  return /[.?!]$/.test(first) ? first : `${first}.`;
}

/**
 * Puts words with angle brackets or braces, such as `<daten>/backups`, into code: MDX would read them as tags and
 * expressions. Code that is there already stays.
 */
function plain(markdown: string): string {
  return markdown
    .split(/(`[^`]*`)/)
    .map((part) => (part.startsWith('`') ? part : part.replace(/[^\s(]*[<{]\S*[^\s.,;:)]/g, '`$&`')))
    .join('');
}

/*
 * Checks the German prompt text about work in a chat by phrases that must or must not appear in
 * it. The tests spread overrides over one shared base chat, so a changed phrase can be traced to
 * the tool or folder that was set. Apart from one empty result, nothing is compared as a whole,
 * which leaves the remaining wording free to change.
 */
import { expect, test } from 'vitest';
import { type ChatToolsInfo, chatReachText, chatWorkText, macFoldersText } from './work-rules.ts';

const BARE: ChatToolsInfo = { folder: '/w/chat', shell: false, macFolders: [] };

test('without tools in the chat, all real work becomes a task', () => {
  const rules = chatWorkText(null).split('\n');
  expect(rules).toHaveLength(3);
  expect(rules[0]).toMatch(/^- Im Chat selbst hast du keine Werkzeuge\. .*`create_task`/);
});

test('an agent is told only about tools that it has', () => {
  const bare = chatWorkText(BARE);
  // One line per bullet: the first bullet joins its many sentences with spaces, so a line break
  // inside one of them would raise this count.
  expect(bare.split('\n')).toHaveLength(4);
  // The slash after `Projektordner ` matters, because the sentence about `show` names that folder
  // without a path even in a bare chat.
  expect(bare).not.toMatch(/Bash|Shell|browser__|apps__|Konnektor|create_pdf|Mac-Ordner|Projektordner \//);
  expect(chatReachText({ ...BARE, connectors: ['Mail', 'Kalender'], pdf: true })).toMatch(
    /^ Die Konto-Konnektoren \(Mail, Kalender\) nutzt du ebenso direkt\. Word-.* und PDF .*`create_pdf`/,
  );
});

// Each row holds a name, the overrides, a pattern that must match and one that must not. The `s`
// flag is needed where a pattern spans bullets: in the browser row it starts in the second and
// ends in the third.
test.each([
  [
    'a shell',
    { shell: true, noShellAnywhere: false },
    /\(Bash: .* Chat-Ordner \/w\/chat\)/,
    /Eine Shell gibt es/,
  ],
  ['no container', { noShellAnywhere: true }, /Eine Shell gibt es hier nicht/, /Bash/],
  [
    'a browser',
    { browser: true },
    /Webseiten im Browser, .* deinen Bildschirm zu übernehmen/s,
    /gerade nicht/,
  ],
  [
    'no browser',
    {},
    /Einen eigenen Browser hast du hier im Chat gerade nicht/,
    /Webseiten im Browser|deinen Bildschirm/,
  ],
  [
    'its own project',
    { project: { folder: '/p', writable: true, external: false } },
    /im Projektordner \/p — Arbeitsdateien unter files\/, Ergebnisse unter results\/; .*wie im Auftrag\./,
    /vorhandene Struktur|Hintergrundarbeit \(/,
  ],
  [
    "the person's own folder",
    { project: { folder: '/p', writable: true, external: true } },
    /im Projektordner \/p — halte dich an die vorhandene Struktur/,
    /results\//,
  ],
  [
    'a mirror',
    { project: { folder: '/p', writable: false, external: true } },
    /nur in deinem Chat-Ordner \/w\/chat.*Den Projektordner \/p liest du hier direkt\..*Hintergrundarbeit \(`create_task`\) nur für Änderungen am gespiegelten Projektordner/s,
    /wie im Auftrag|keine neue Hintergrundarbeit/,
  ],
  [
    'a mirror and no shell',
    { project: { folder: '/p', writable: false, external: true } },
    /zurück\. Das geht ohne Shell nur mit Textdateien\./,
    /wie im Auftrag/,
  ],
  [
    'a mirror and a shell',
    { shell: true, project: { folder: '/p', writable: false, external: true } },
    /auf den Rechner mit diesem Ordner zurück\./,
    /ohne Shell/,
  ],
])('a chat with %s', (_what, values, says, saysNot) => {
  const rules = chatWorkText({ ...BARE, ...values });
  expect(rules).toMatch(says);
  expect(rules).not.toMatch(saysNot);
});

test('an agent without a browser anywhere does not point to tasks', () => {
  // With the default `true`, the same chat would be told that such work is possible as a task.
  expect(chatWorkText(BARE, false)).toContain('hast du gerade nicht, auch nicht im Auftrag');
});

test('Mac folders are listed by how they can be read', () => {
  expect(macFoldersText(BARE)).toBe('');
  const pending = macFoldersText({ macFolders: [], macPending: ['Downloads', 'Dokumente', 'Schreibtisch'] });
  expect(pending).toMatch(
    /^ Die Mac-Ordner Downloads und Dokumente und Schreibtisch sind gerade nicht lesbar \(/,
  );
  const node = { macFolders: [], macNode: ['Downloads', 'Dokumente'], macNodeOff: ['Schreibtisch'] };
  expect(macFoldersText(node)).toMatch(
    /^ Die Mac-Ordner des Nutzers \(Downloads, Dokumente\) .* seinem Mac, ohne .* Der Mac-Ordner Schreibtisch ist in den Einstellungen abgeschaltet \(/,
  );
  // Curly double quotes inside the device name become single ones, so the name cannot end the
  // quotation around it early.
  expect(macFoldersText({ ...node, macDevice: 'Studio “x”' })).toContain(
    ' auf seinem Mac „Studio ‘x‘“, ohne ',
  );
});

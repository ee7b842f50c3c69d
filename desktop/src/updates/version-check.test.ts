/*
 * Checks the texts of `versionQuestion` for app 0.40.0 with API 3: a server at 0.39.0 passes
 * without a question, while 0.37.0, 0.42.0 and API 2 each bring one.
 */
import { expect, test } from 'vitest';
import { versionQuestion } from './version-check.ts';

test.each([
  [{ version: '0.39.0', api: 3 }, null],
  [
    { version: '0.42.0', api: 3 },
    'Die App ist älter als der Server: Server 0.42.0, App 0.40.0. Die App lädt das Update und startet danach neu.',
  ],
  [
    { version: '0.37.0' },
    'Server-Update verfügbar: Server 0.37.0, App 0.40.0. Auf dem Server: sudo norvd update',
  ],
  [
    { version: '0.39.0', api: 2 },
    'norvd aktualisieren — der Server passt nicht mehr zur App: Server 0.39.0 (API 2), App 0.40.0 (API 3). Bis dahin funktioniert die Verbindung nicht. Auf dem Server: sudo norvd update',
  ],
])('a server with %j', (server, text) => {
  const question = versionQuestion({ version: '0.40.0', api: 3 }, server);
  // With null, `&&` passes it on, so the first case expects null itself.
  expect(question && `${question.message}: ${question.detail}`).toBe(text);
});

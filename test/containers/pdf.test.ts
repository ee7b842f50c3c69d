/*
 * Lets an agent in a real container turn an HTML offer into a PDF and judges the file with
 * programs outside the container. The logo and some misleading Python modules are put into the
 * agent's chat folder first. Then a scripted message calls the tool, and the test reads the PDF
 * from the daemon's side of the same folder. Without containers, `pdfimages` or `pdftotext`, the
 * group is skipped.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { describe, expect, test } from 'vitest';
import { ownToolStep } from '../fakes/steps.ts';
import { officeJudges } from '../peers/libreoffice.ts';
import { hasPrograms } from '../programs.ts';
import { hasContainers, NO_DESKTOPS, startWithComputers } from './containers.ts';

const judges = officeJudges();

/**
 * Row 1 costs 200,00 € and row 45 costs 244,00 €. The table is too long for one page, and the test
 * expects the last price on page two.
 */
const rows = Array.from(
  { length: 45 },
  (_, index) => `<tr><td>${index + 1}<td>Solarmodul für Dachfläche ${index + 1}<td>${200 + index},00 €`,
);
/**
 * The `h2` rule starts a new page, so the terms land on page three. The image has a relative
 * address and is found only if the agent's folder is the base of the document.
 */
const OFFER = `<!doctype html><html lang="de"><meta charset="utf-8"><style>
  @page { size: A4; margin: 2cm; @bottom-right { content: "Seite " counter(page) " von " counter(pages) } }
  body { font: 11pt "Liberation Sans", sans-serif }
  table { width: 100%; border-collapse: collapse }
  th, td { padding: 6pt; border-bottom: 1px solid #ccc; text-align: left }
  h2 { break-before: page }
</style>
<img src="logo.png">
<h1>Angebot für die Müller &amp; Söhne GmbH</h1>
<table><thead><tr><th>Pos.<th>Leistung<th>Preis<tbody>${rows.join('')}</table>
<h2>Bedingungen</h2><p>Zahlbar binnen 14 Tagen.`;

const DRAW_LOGO = `from PIL import Image; Image.new('RGB', (180, 60), 'teal').save('logo.png')`;

describe.runIf(hasContainers() && hasPrograms('pdfimages', 'pdftotext'))('PDFs in the real image', () => {
  test('an agent makes an offer of three pages with a logo, and no module of its folder runs', async () => {
    const daemon = await startWithComputers({ env: NO_DESKTOPS });
    const values = { name: 'Ada', role: 'Schreibt Angebote' };
    const { agent, chat } = (await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', values))
      .body;
    await daemon.api('POST', `/api/computer/${agent.id}/start`, {});
    const folder = join(daemon.dataDir, 'work', agent.id, 'chat');
    // Passes the folder as `$1` and further values from `$2` on, so paths and Python code need no
    // quoting inside the script.
    const sh = (script: string, ...args: string[]) => daemon.instance.sh(agent.id, script, folder, ...args);
    // The logo must be drawn before the next step. `python3 -c` searches the current folder first,
    // and Pillow imports `logging`, so the planted module would run here already.
    await sh('mkdir -p "$1" && cd "$1" && python3 -c "$2"', DRAW_LOGO);
    // These names hide two standard modules and the PDF library for a Python that searches this
    // folder. If one of them is imported, it creates /tmp/ran.
    await sh('cd "$1" && echo "open(\'/tmp/ran\', \'w\')" | tee logging.py signal.py weasyprint.py');

    const path = `/api/chats/${chat.id}/messages`;
    const call = ownToolStep('create_pdf', { name: 'Angebot', html: OFFER });
    await daemon.api('POST', path, { text: `Angebot bitte\n---\n${call}\n#say fertig` });
    const reply = async () =>
      (await daemon.api<Message[]>('GET', path)).body.findLast(
        ({ author, text }) => author === 'agent' && text,
      );
    await expect.poll(reply, { timeout: 180_000 }).toMatchObject({ status: 'done' });

    const pdf = await judges.save('offer.pdf', readFileSync(join(folder, 'outputs', 'Angebot.pdf')));
    // The `s` flag lets the dot cross line breaks, so each pattern ties the content of a page to
    // the footer of that page.
    expect(await judges.pdfPages(pdf)).toEqual([
      expect.stringMatching(/Müller & Söhne.*Seite 1 von 3/s),
      expect.stringMatching(/Leistung.*244,00 €.*Seite 2 von 3/s),
      expect.stringMatching(/Bedingungen.*Seite 3 von 3/s),
    ]);
    // The size in pixels is that of the drawn logo, so the picture itself is in the file and not
    // just a gap where it should be.
    expect(await judges.run('pdfimages', ['-list', pdf])).toMatch(/image +180 +60 /);
    expect(await sh('ls /tmp/ran 2>/dev/null; true')).toBe('');
    expect(daemon.complaints()).toBe('');
  });
});

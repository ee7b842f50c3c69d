/*
 * Runs the Gmail tools through a connected client against a fake provider, and calls htmlToText
 * directly for the finer cases of HTML. A test fills `google.routes` with the provider's answers
 * before it invokes a tool, then checks the tool's result and what reached the provider:
 * `google.requests` for the HTTP calls, `google.mails` for the composed messages. The request list
 * is emptied once the client has connected, so index 0 is the tool's own first request. Every
 * connection starts its own fake, so tests share no routes or mails.
 */
import { randomBytes } from 'node:crypto';
import { simpleParser } from 'mailparser';
import { expect, it } from 'vitest';
import { htmlToText } from './mail-text.ts';
import { connectBuiltin } from './testing.ts';

/**
 * Routes are keyed by method and path. This one answers the listing, and with `/` and an ID
 * appended it answers the fetch of a single mail.
 */
const MESSAGES = 'GET /gmail/v1/users/me/messages';

/**
 * A leaf of the mail's tree with its content in base64url, as messageBody decodes it. It has no
 * filename, so it counts as text and not as an attachment.
 */
const part = (mimeType: string, text: string) => ({
  mimeType,
  body: { data: Buffer.from(text).toString('base64url') },
});

it('searches with at most ten fetches at once and keeps the listed order', async () => {
  const { google, call } = await connectBuiltin('google-gmail');
  const ids = Array.from({ length: 25 }, (_, index) => `m${index}`);
  google.routes[MESSAGES] = { messages: ids.map((id) => ({ id })), nextPageToken: 'weiter' };
  // Each group is answered in reverse, and only when all its requests have arrived.
  const waiting: (() => void)[] = [];
  // Sizes of the groups answered so far. The first two must reach 10 requests and the last 5, so
  // with fewer parallel fetches a group would never fill and the test would time out.
  const groups: number[] = [];
  for (const id of ids) {
    google.routes[`${MESSAGES}/${id}`] = async () => {
      await new Promise<void>((resolve) => {
        // `unshift` returns the new length and puts the latest request first, which is what makes
        // the answers come in reverse.
        if (waiting.unshift(resolve) !== (groups.length < 2 ? 10 : 5)) return;
        // The wait gives an eleventh request time to arrive. The length is read only afterwards,
        // so a group that is too large would show up as 11 or more.
        setTimeout(() => {
          groups.push(waiting.length);
          for (const answer of waiting.splice(0)) answer();
        }, 20);
      });
      // The header name is in capitals because the lookup must ignore case.
      return {
        threadId: `t-${id}`,
        labelIds: ['UNREAD'],
        payload: { headers: [{ name: 'SUBJECT', value: id }] },
      };
    };
  }

  const { messages, more } = await call('gmail_search', { query: ' ', max_results: 200 });
  expect([groups, more]).toEqual([[10, 10, 5], true]);
  expect(messages).toEqual(
    ids.map((id) => ({
      id,
      thread_id: `t-${id}`,
      from: '',
      to: '',
      subject: id,
      date: '',
      snippet: '',
      unread: true,
    })),
  );
  // The blank query is left out of the address altogether, and 200 results are cut to the maximum
  // of 50.
  expect(String(google.requests[0]?.query)).toBe('maxResults=50');
  const headers = ['From', 'Reply-To', 'To', 'Subject', 'Date'];
  expect(google.requests[1]?.query.getAll('metadataHeaders')).toEqual(headers);
});

it('marks drafts, which a search finds among the mails that have gone out', async () => {
  const { google, call } = await connectBuiltin('google-gmail');
  google.routes[MESSAGES] = { messages: [{ id: 'm1' }, { id: 'm2' }] };
  google.routes[`${MESSAGES}/m1`] = { labelIds: ['DRAFT'] };
  google.routes[`${MESSAGES}/m2`] = { labelIds: ['SENT'] };
  const { messages } = await call('gmail_search', { query: 'to:anna' });
  // Tests for the key itself, because a mail that is no draft must lack it rather than carry
  // `false`.
  expect(messages.map((mail: object) => 'unsent_draft' in mail)).toEqual([true, false]);
});

it('searches for days as they begin in Berlin, in summer and in winter', async () => {
  const { google, call } = await connectBuiltin('google-gmail');
  google.routes[MESSAGES] = {};
  // Covers both separators and a month of one digit. Month 13 doesn't exist, so that term must
  // stay as written, and `newer_than` is no day at all.
  await call('gmail_search', {
    query: 'from:anna after:2026/7/1 before:2027-01-01 newer_than:2d before:2026/13/1',
  });
  const seconds = (time: string) => Date.parse(time) / 1000;
  // The offsets differ because of summer time: the July day begins at 22:00 UTC on the day before,
  // the January day at 23:00 UTC.
  expect(google.requests[0]?.query.get('q')).toBe(
    `from:anna after:${seconds('2026-07-01T00:00+02:00')} before:${seconds('2027-01-01T00:00+01:00')} ` +
      'newer_than:2d before:2026/13/1',
  );
});

// In turn: plain text wins and is trimmed, blank plain text gives way to the HTML, and 60,001
// characters are cut to 60,000 with a note about the one left out.
it.each([
  [' Grüße ', 'Grüße'],
  [' \n', 'Hallo'],
  ['x'.repeat(60_001), `${'x'.repeat(60_000)}\n… (gekürzt, 1 Zeichen mehr)`],
])('reads the plain text of a mail, or else its HTML (%#)', async (plain, text) => {
  const { google, call } = await connectBuiltin('google-gmail');
  // An attached mail is listed as an attachment, yet the text of its inner parts still counts. It
  // therefore stands as the first of the two alternatives.
  const attached = { filename: 'alt.eml', body: { size: 7 }, parts: [part('text/plain', plain)] };
  // The slash in the ID must arrive encoded, or it would split the ID into two path segments.
  google.routes[`${MESSAGES}/a%2Fb`] = {
    id: 'a/b',
    payload: {
      mimeType: 'multipart/alternative',
      headers: [{ name: 'Cc', value: 'c@x.de' }],
      parts: [attached, part('text/html', '<p>Hallo</p>')],
    },
  };
  expect(await call('gmail_read', { message_id: ' a/b ' })).toMatchObject({
    id: 'a/b',
    cc: 'c@x.de',
    labels: [],
    text,
    attachments: [{ filename: 'alt.eml', mimeType: '', size: 7 }],
  });
});

it('reads a whole order in HTML to which a phone has added a line, and who gets the answer', async () => {
  const { google, call } = await connectBuiltin('google-gmail');
  // In `multipart/mixed` both parts count and are joined in order, unlike the alternatives above.
  google.routes[`${MESSAGES}/m1`] = {
    payload: {
      mimeType: 'multipart/mixed',
      headers: [
        { name: 'From', value: 'formular@shop.example' },
        { name: 'Reply-To', value: 'kundin@example.com' },
      ],
      parts: [part('text/html', '<p>Bitte 3 Stühle</p>'), part('text/plain', '\r\n\r\nVom Telefon gesendet')],
    },
  };
  expect(await call('gmail_read', { message_id: 'm1' })).toMatchObject({
    from: 'formular@shop.example',
    reply_to: 'kundin@example.com',
    text: expect.stringMatching(/^Bitte 3 Stühle\s+Vom Telefon gesendet$/),
  });
});

it('marks crossed-out positions, which the plain version of a mail lacks', async () => {
  const { google, call } = await connectBuiltin('google-gmail');
  // Here only a style on the row crosses the text out, so the marks must enclose both cells: one
  // after `<tr …>`, the other before `</tr>`.
  const rows = '<tr style="text-decoration: line-through"><td>3</td><td>Tische</td></tr><tr><td>2</td></tr>';
  const html = `<p><S>5 <span>St</span>ühle</S> 4 Stühle</p><table>${rows}</table>`;
  // The plain version comes first and has text, so it would win if the marks in the HTML didn't
  // take precedence.
  const parts = [part('text/plain', '5 Stühle 4 Stühle'), part('text/html', html)];
  google.routes[`${MESSAGES}/m1`] = { payload: { mimeType: 'multipart/alternative', parts } };
  expect(await call('gmail_read', { message_id: 'm1' })).toMatchObject({
    text: '~~5 Stühle~~ 4 Stühle\n~~3\tTische~~\n2',
  });
});

it('turns HTML into text, also a megabyte of unclosed tags', () => {
  const html = '<STYLE>p{}</style><h1>A</h1>b<br />c<br x></p></div></li>&amp;lt;&nbsp;&#39;&auml;<> 1 < 2';
  // `<br x>` gives no line break, as only a plain `<br>` or `<br />` does. The three closing tags
  // after it give three, which shrink to two.
  expect(htmlToText(html)).toBe("A\nb\nc\n\n< 'ä<> 1 < 2");
  expect(htmlToText('<table><tr><td>3</td><td>250,00 €</td></tr></table>')).toBe('3\t250,00 €');
  expect(htmlToText('nur 45<sup class="note">1</sup> € je m<sup>2</sup>')).toBe('nur 45¹ € je m²');
  // htmlToText uses the carriage return as its own separator between blocks, so those of the mail
  // become line feeds first.
  expect(htmlToText('12\rStühle')).toBe('12\nStühle');
  // Nothing ends the line after "Auftrag 4711", so one break is added before the inner block. "12
  // Stühle" already has two, from `</div>` and from the mail's own line end, and gets no third.
  expect(htmlToText('<div>Auftrag <b>4711</b><div>12 Stühle</div>\r\n<div>Danke</div></div>')).toBe(
    'Auftrag 4711\n12 Stühle\n\nDanke',
  );
  for (const start of ['<', '<br ', '<script', '<s ']) {
    // The final `x` protects the blank at the end of `<br ` and `<s ` from trimming, so the length
    // can prove that nothing was removed or added. Quadratic scanning would run into the time
    // limit.
    const hostile = `${start.repeat(1_000_000)}x`;
    expect(htmlToText(hostile)).toHaveLength(hostile.length);
  }
});

it('sends a reply with a large attachment that a mail parser reads back unchanged', async () => {
  const { google, call } = await connectBuiltin('google-gmail');
  google.routes[`${MESSAGES}/m1`] = {
    threadId: 't1',
    payload: { headers: [{ name: 'Message-Id', value: '<alt@example.com>' }] },
  };
  // Below the limit of 25 MiB for attachments, but about 26.7 million characters once it is in
  // base64.
  const content = randomBytes(20_000_000);
  // The comma inside the quoted name must not separate recipients, while the semicolon must. Line
  // breaks in a name or the subject would start a header of their own if they were written out
  // unchanged.
  const result = await call('gmail_send', {
    to: '"Müller, Jörg" <joerg@example.com>; anna@example.com',
    cc: ['Ben\\ <ben@example.com>', 'Eva\r\nBcc: Berg <eva@example.com>'],
    subject: 'Grüße\r\nBcc: x@example.com',
    body: ' Schöne Grüße\n',
    message_id: 'm1',
    attachments: [
      { name: 'Übersicht "März".pdf', mime: 'application/pdf', data: content.toString('base64') },
      { name: 'a\r\nb', mime: 'text/plain\r\nX: y', data: '' },
    ],
  });
  expect(result).toEqual({ message_id: 'mail-1', thread_id: 't1', sent: true, attachments: 2 });
  expect(google.requests.at(-1)?.path).toBe('/upload/gmail/v1/users/me/messages/send');

  const mail = await simpleParser(google.mails[0]!.message);
  expect(mail).toMatchObject({
    subject: 'Grüße Bcc: x@example.com',
    text: 'Schöne Grüße',
    inReplyTo: '<alt@example.com>',
    references: '<alt@example.com>',
  });
  // Includes `bcc`, so a recipient that slipped in through a line break would appear as an extra
  // entry.
  expect([mail.to, mail.cc, mail.bcc].flat().flatMap((list) => list?.value ?? [])).toEqual([
    { name: 'Müller, Jörg', address: 'joerg@example.com' },
    { name: '', address: 'anna@example.com' },
    { name: 'Ben\\', address: 'ben@example.com' },
    { name: 'Eva Bcc: Berg', address: 'eva@example.com' },
  ]);
  expect(mail.attachments.map(({ filename, contentType }) => [filename, contentType])).toEqual([
    ['Übersicht "März".pdf', 'application/pdf'],
    ['a\r\nb', 'application/octet-stream'],
  ]);
  expect(mail.attachments[0]?.content.equals(content)).toBe(true);
});

it('saves a draft as JSON without attachments, and as an upload with them', async () => {
  const { google, call } = await connectBuiltin('google-gmail');
  google.routes[`${MESSAGES}/m1`] = { threadId: 't1' };
  // 57 bytes make exactly 76 characters of base64, one full line, so the expected message has no
  // second line of content. An empty attachment list must still take the JSON path.
  const args = { to: ['Anna <a@x.de>'], body: 'x'.repeat(57), message_id: 'm1', attachments: [] };
  expect(await call('gmail_create_draft', args)).toEqual({
    draft_id: 'draft-1',
    message_id: 'mail-1',
    thread_id: 't1',
    attachments: 0,
  });
  // The answered mail has no subject, so "Re: " is trimmed to "Re:".
  expect(google.mails[0]?.message.split('\r\n')).toEqual([
    'To: "Anna" <a@x.de>',
    'Subject: Re:',
    'MIME-Version: 1.0',
    'Content-Type: text/plain; charset=UTF-8',
    'Content-Transfer-Encoding: base64',
    '',
    'eHh4'.repeat(19),
    '',
  ]);

  await call('gmail_create_draft', { to: 'a@x.de', attachments: [{ name: 'a', data: 'eHh4' }, 7] });
  expect(google.requests.at(-1)?.path).toBe('/upload/gmail/v1/users/me/drafts');
  // Without an answered mail there is no thread, and JSON leaves out the undefined `threadId`.
  expect(google.requests.at(-1)?.body).toContain('\r\n\r\n{"message":{}}\r\n');
});

it.each([
  ['Angebot für März', 'Re: Angebot für März'],
  ['AW: Angebot', 'AW: Angebot'],
])('answers „%s“ under its subject if the agent gives none', async (subject, answer) => {
  const { google, call } = await connectBuiltin('google-gmail');
  // Returns just the headers that were asked for, so the test fails if the subject is no longer
  // requested.
  google.routes[`${MESSAGES}/m1`] = ({ query }) => ({
    payload: { headers: query.getAll('metadataHeaders').map((name) => ({ name, value: subject })) },
  });
  await call('gmail_create_draft', { to: 'a@x.de', body: 'Ja', message_id: 'm1' });
  expect((await simpleParser(google.mails[0]!.message)).subject).toBe(answer);
});

// `..` must be refused before the request, because a URL would resolve it to the parent path. An
// ID without a route gets the fake's 404.
it.each([
  [{ to: ' ; ' }, 'Empfänger fehlt (to).'],
  [{ attachments: 'a.pdf' }, 'attachments muss eine Liste sein.'],
  [{ attachments: ['a.pdf'] }, 'Anhänge gehen nur in einem Auftrag — dort löst Norvd die Pfade auf.'],
  [{ message_id: '..' }, 'message_id ungültig.'],
  [{ message_id: 'fehlt' }, 'HTTP 404: Not Found'],
])('sends nothing for %o', async (args, error) => {
  const { google, call } = await connectBuiltin('google-gmail');
  expect(await call('gmail_send', { to: 'a@x.de', ...args })).toEqual({ error });
  // Each failure must occur while the mail is being composed, before anything is posted.
  expect(google.mails).toEqual([]);
});

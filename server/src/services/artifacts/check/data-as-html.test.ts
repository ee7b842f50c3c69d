/*
 * Tests which scripts and directives count as turning data into HTML, by the line numbers that
 * `dataAsHtml` yields. One table holds scripts that must be reported, the other similar ones that
 * must not, and the last test covers directives, library text and running time.
 */
import { expect, test } from 'vitest';
import { dataAsHtml } from './data-as-html.ts';
import { CheckedPage } from './page.ts';

/**
 * The spread runs the generator to its end; without it nothing would be searched.
 */
const linesOf = (source: string) => [...dataAsHtml(new CheckedPage(source))];

test.each([
  'list.innerHTML = orders.map(row).join("")',
  `list.innerHTML += \`<li>\${order.note}</li>\``,
  "list['innerHTML'] = '<b>' + order.note",
  "list.innerHTML = open ? '<b>Offen</b>' : order.note",
  "const item = create('li', { innerHTML: order.note })",
  `list.insertAdjacentHTML('beforeend', \`<li>\${order.note}\`)`,
  'document.write(order.note)',
  `item.setAttribute('onclick', \`remove('\${order.id}')\`)`,
  '$("#list").html(order.note)',
  "$('#list').append('<li>' + order.note)",
  `marker.bindPopup(\`<b>\${order.name}</b>\`)`,
  'h("p", { dangerouslySetInnerHTML: { __html: order.note } })',
])('a page puts data into HTML with %s', (script) => {
  expect(linesOf(`<ul></ul>\n<script>\n${script}\n</script>`)).toEqual([3]);
});

test.each([
  "list.innerHTML = ''",
  'list.innerHTML = \'<b>Keine</b>\' +\n  "<i>Bestellung</i>"',
  "button.innerHTML = row.done === 'ja' ? '<i data-icon=\"check\"></i>' : ''\ndraw(row)",
  'if (list.innerHTML === order.note) draw()',
  'const html = $("#list").html()',
  'item.textContent = order.note; list.append(item, order.note)',
  '$list.append($item)',
])('a page may use %s', (script) => {
  expect(linesOf(`<script>\n${script}\n</script>`)).toEqual([]);
});

test('directives of libraries count, the text of a library does not, and a long page is read quickly', () => {
  // The `t.innerHTML=e;` script below has 28,000 characters on one line, enough to pass as a
  // library, so its assignments are skipped.
  expect(linesOf('<p>\n<li v-html="order.note">')).toEqual([2]);
  expect(linesOf(`<script>${'t.innerHTML=e;'.repeat(2000)}</script>`)).toEqual([]);
  const start = performance.now();
  // Each piece ends with a line break, which keeps the lines short. Otherwise the script would
  // count as a library and be skipped without a search.
  for (const part of ["innerHTML=''+\n", 'innerHTML=`\n', 'innerHTML=a \n', 'insertAdjacentHTML(\n']) {
    linesOf(`<script>${part.repeat(2_000_000 / part.length)}</script>`);
  }
  // A quadratic search would take minutes, also on a machine that is not busy.
  expect(performance.now() - start).toBeLessThan(10_000);
});

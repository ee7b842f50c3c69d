// @component table | data-table
{
  // A value such as 1.2.3 passes this pattern, but Number turns it into NaN, so sortedRows still
  // compares it as text. 1,200 fails the pattern and ends up as text too.
  const NUMBER = /^-?[\d.]+$/;

  /** The value that filter and sort use for a cell: `data-value`, or else its text. */
  const cellValue = (row, column) => {
    // A row without a cell in this column counts as empty text. An empty `data-value` is kept,
    // because ?? falls back for null and undefined alone.
    const cell = row.cells[column];
    return cell ? (cell.dataset.value ?? cell.textContent.trim()) : '';
  };

  const rowBox = (row) => row.querySelector('[data-table-select]');

  // Expects q in lower case, as the filter handler stores it. Without a search it returns the
  // table's own array and not a copy, so a caller must not reorder the result in place.
  function matchingRows({ rows, q, filterCol }) {
    if (!q) return rows;
    const searched = (row) => (filterCol === null ? row.textContent : cellValue(row, filterCol));
    return rows.filter((row) => searched(row).toLowerCase().includes(q));
  }

  /** Sorts by values that are read once. Only values that both are plain numbers compare as numbers. */
  function sortedRows(rows, { col, dir, collator }) {
    const entries = rows.map((row) => {
      const value = cellValue(row, col);
      return { row, value, number: NUMBER.test(value) ? Number(value) : Number.NaN };
    });
    // The difference is NaN as soon as one side is not a plain number, and then the collator
    // decides; its `numeric` option puts "Item 2" before "Item 10". Equal values keep their
    // incoming order in both directions, because the sort is stable.
    const compare = (a, b) => {
      const difference = a.number - b.number;
      return Number.isNaN(difference) ? collator.compare(a.value, b.value) : difference;
    };
    return entries.sort((a, b) => dir * compare(a, b)).map(({ row }) => row);
  }

  // Derives the row states, the select-all box and the counter from the ticks in the boxes. It
  // reads `visible`, so renderTable calls it after that list is set.
  function syncSelection(container) {
    const { rows, visible } = container._table;
    const boxes = new Map(rows.map((row) => [row, rowBox(row)]));
    let checked = 0;
    for (const [row, box] of boxes) {
      const state = box?.checked ? 'selected' : '';
      if (state) checked += 1;
      if (row.dataset.state !== state) row.dataset.state = state;
    }
    const visibleBoxes = visible.map((row) => boxes.get(row)).filter(Boolean);
    const all = container.querySelector('[data-table-select-all]');
    if (all) {
      // The box speaks for the matching rows of all pages, not just the page on show. With no box
      // among them it is neither checked nor indeterminate.
      all.checked = visibleBoxes.length > 0 && visibleBoxes.every((box) => box.checked);
      all.indeterminate = !all.checked && visibleBoxes.some((box) => box.checked);
    }
    const info = container.querySelector('[data-table-selected]');
    if (info) {
      const template =
        info.dataset.template ||
        text('{n} von {total} Zeile(n) ausgewählt.', '{n} of {total} row(s) selected.');
      info.textContent = template.replace('{n}', checked).replace('{total}', visible.length);
    }
  }

  /**
   * Takes the rows that are in the table's body now. After a change of its data, a page puts new rows there and calls
   * `init` again, and the person keeps the search, the order, the page and the hidden columns.
   */
  function takeRows(container, body) {
    const table = container._table;
    // New content in the body may have dropped the empty-state row. The remembered one is then put
    // back, and it stays out of `rows` so that it is not searched, sorted or counted.
    const emptyRow = body.querySelector('.data-table-empty') ?? table.emptyRow;
    if (emptyRow && !emptyRow.isConnected) body.append(emptyRow);
    const rows = [...body.rows].filter((row) => row !== emptyRow);
    Object.assign(table, { body, emptyRow, rows });
    // New rows arrive with their cells shown. The hidden header cells are the record of which
    // columns are off, so their state is copied to the rows.
    for (const { cellIndex } of container.querySelectorAll('thead :is(th, td)[hidden]')) {
      for (const row of rows) row.cells[cellIndex]?.toggleAttribute('hidden', true);
    }
  }

  // Filters, sorts, pages and then updates the controls, from the state in `_table` alone.
  // Handlers change that state and call this through `render`.
  function renderTable(container) {
    const table = container._table;
    const { body, emptyRow } = table;
    const matching = matchingRows(table);
    table.visible = table.col < 0 ? matching : sortedRows(matching, table);
    if (table.col >= 0) {
      // Rows that do not match go behind the sorted ones, and the empty-state row stays last.
      // Appending rows that are already in the body moves them, so nothing is lost.
      const shown = new Set(matching);
      const hidden = table.rows.filter((row) => !shown.has(row));
      const order = [...table.visible, ...hidden, ...(emptyRow ? [emptyRow] : [])];
      // A row that is moved loses the focus, which a tick in its box must not do.
      if (order.some((row, index) => row !== body.rows[index])) body.append(...order);
    }
    // With 23 matches and a size of 10 there are 3 pages, and page 2 takes the rows from 20 on. An
    // infinite size gives 0, which becomes one page.
    const pages = Math.max(1, Math.ceil(matching.length / table.size));
    // The clamp lets the page buttons count without checking bounds, and brings back a page that a
    // shorter list no longer has.
    table.page = Math.min(Math.max(0, table.page), pages - 1);
    // Without a page size there is one endless page.
    const start = table.page === 0 ? 0 : table.page * table.size;
    // The start must not be 0 * Infinity: that is NaN, and slice would then return an empty page.
    // An infinite end is fine.
    const onPage = new Set(table.visible.slice(start, start + table.size));
    for (const row of table.rows) row.hidden = !onPage.has(row);
    if (emptyRow) emptyRow.hidden = matching.length > 0;

    const previous = container.querySelector('[data-table-prev]');
    const next = container.querySelector('[data-table-next]');
    const info = container.querySelector('[data-table-page]');
    if (previous) previous.disabled = table.page === 0;
    if (next) next.disabled = table.page === pages - 1;
    if (info) {
      info.textContent = text(`Seite ${table.page + 1} von ${pages}`, `Page ${table.page + 1} of ${pages}`);
    }
    syncSelection(container);
  }

  onInit('.data-table', (container) => {
    const body = container.querySelector('table')?.tBodies[0];
    if (!body) return;
    // The state is created once and survives later `init` calls; only the rows are taken anew. A
    // missing or non-positive page size means no paging.
    if (!container._table) {
      const size = Number.parseInt(container.dataset.pageSize, 10);
      container._table = {
        q: '',
        filterCol: null,
        col: -1,
        dir: 1,
        page: 0,
        size: size > 0 ? size : Number.POSITIVE_INFINITY,
        visible: [],
        collator: new Intl.Collator(locale(), { numeric: true, sensitivity: 'base' }),
        render: () => renderTable(container),
      };
      for (const button of container.querySelectorAll('th .sort-button')) {
        button.closest('th').setAttribute('aria-sort', 'none');
      }
    }
    // Must come before the first render, which needs the body and rows that this stores.
    takeRows(container, body);
    container._table.render();
  });

  /** Listens inside tables that are set up. */
  function onTable(type, selector, handler) {
    on(type, `.data-table ${selector}`, (control) => {
      const container = control.closest('.data-table');
      if (container._table) handler(container._table, control, container);
    });
  }

  onTable('input', '[data-table-filter]', (table, field) => {
    // A column number limits the search to that column. Other content parses to NaN or a negative
    // number, and the text of the whole row is searched.
    const column = Number.parseInt(field.dataset.tableFilter, 10);
    table.q = field.value.trim().toLowerCase();
    table.filterCol = column >= 0 ? column : null;
    table.page = 0;
    table.render();
  });

  onTable('click', '.sort-button', (table, button, container) => {
    const header = button.closest('th, td');
    if (!header) return;
    // Compares with the old column, so it has to run before `col` changes. A second click on a
    // header reverses the order, and a new column starts ascending.
    table.dir = table.col === header.cellIndex ? -table.dir : 1;
    table.col = header.cellIndex;
    for (const other of container.querySelectorAll('[aria-sort]')) other.setAttribute('aria-sort', 'none');
    header.setAttribute('aria-sort', table.dir > 0 ? 'ascending' : 'descending');
    table.render();
  });

  onTable('click', '[data-table-prev]', (table) => {
    table.page -= 1;
    table.render();
  });

  onTable('click', '[data-table-next]', (table) => {
    table.page += 1;
    table.render();
  });

  onTable('click', '[data-table-column]', (_table, control, container) => {
    const column = Number.parseInt(control.dataset.tableColumn, 10);
    const isHidden = control.getAttribute('aria-checked') !== 'true';
    // `rows` of a table includes head and foot, so the header cell is hidden as well. takeRows
    // later relies on that.
    for (const row of container.querySelector('table').rows) {
      // The only cell of the empty state spans all columns.
      const cell = row.matches('.data-table-empty') ? null : row.cells[column];
      if (cell) cell.hidden = isHidden;
    }
  });

  onTable('change', '[data-table-select-all]', (table, all) => {
    // Ticks the matching rows on all pages. Setting `checked` from a script fires no change event,
    // hence the render afterwards.
    for (const row of table.visible) {
      const box = rowBox(row);
      if (box) box.checked = all.checked;
    }
    table.render();
  });

  onTable('change', '[data-table-select]', (table) => table.render());
}
// @end

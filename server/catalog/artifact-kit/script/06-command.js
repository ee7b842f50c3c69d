// @component command | command combobox
{
  // --- Command list: the focus stays in the field, and one item is the active one ---

  const selectableItems = (command) =>
    [...command.querySelectorAll('.command-item:not([hidden])')].filter(isEnabled);

  // Keeps data-active on one item at most and points the field at it. Without an item, for example
  // when nothing matches, the mark and aria-activedescendant are both removed.
  function setActive(command, item, withScroll = true) {
    for (const other of command.querySelectorAll('.command-item[data-active]')) {
      if (other !== item) other.removeAttribute('data-active');
    }
    const input = command.querySelector('.command-input');
    if (!item) {
      input?.removeAttribute('aria-activedescendant');
      return;
    }
    item.dataset.active = '';
    // Screen readers announce the active item this way, while the focus is in the field.
    item.id ||= `command-item-${randomPart()}`;
    input?.setAttribute('aria-activedescendant', item.id);
    if (withScroll) item.scrollIntoView({ block: 'nearest' });
  }

  // Hides the items that do not contain the query in their value, text or keywords. An empty query
  // is contained in every string, so it shows them all.
  function filterCommand(command) {
    const query = (command.querySelector('.command-input')?.value ?? '').trim().toLowerCase();
    for (const item of command.querySelectorAll('.command-item')) {
      const { value = '', keywords = '' } = item.dataset;
      item.hidden = !`${value} ${item.textContent} ${keywords}`.toLowerCase().includes(query);
    }
    // Runs after the items, because a group is hidden when no item in it is left visible.
    for (const group of command.querySelectorAll('.command-group')) {
      group.hidden = !group.querySelector('.command-item:not([hidden])');
    }
    for (const separator of command.querySelectorAll('.command-separator')) separator.hidden = query !== '';
    const items = selectableItems(command);
    for (const note of command.querySelectorAll('.command-empty')) note.hidden = items.length > 0;
    // The first match becomes active, so Enter takes it without an arrow key. It does not scroll,
    // since this also runs during set-up.
    setActive(command, items[0], false);
  }

  // Shared by Enter and click. The event goes out first, while the dialog or layer around the list
  // is still open.
  function selectItem(command, item) {
    fire(command, 'command:select', { value: item.dataset.value ?? item.textContent.trim(), item });
    if (item.dataset.toast && tessel.toast) tessel.toast(item.dataset.toast);
    // In a combobox the command:select handler below closes the layer and moves the focus to the
    // trigger itself.
    if (command.closest('.combobox')) return;
    const dialog = command.closest('dialog');
    if (dialog?.open) dialog.close();
    closeLayerAround(command);
  }

  onInit('.command', (command) => {
    const list = command.querySelector('.command-list');
    list?.setAttribute('role', 'listbox');
    const input = command.querySelector('.command-input');
    if (input && !authoredName(input) && !input.placeholder) {
      input.setAttribute('aria-label', text('Suchen', 'Search'));
    }
    if (list) nameList(list, input);
    for (const line of command.querySelectorAll('.command-separator'))
      line.setAttribute('aria-hidden', 'true');
    for (const item of command.querySelectorAll('.command-item')) {
      item.setAttribute('role', 'option');
      setDefault(item, 'aria-selected', 'false');
      // A button without a type would submit a form around it.
      if (item instanceof HTMLButtonElement) item.type = 'button';
      // Takes the items out of the tab order, as the keys are handled in the field.
      item.tabIndex = -1;
    }
    // Comes last to bring groups, the empty note and the active item in line with what the field
    // already contains.
    filterCommand(command);
  });

  on('input', '.command-input', (input) => {
    const command = input.closest('.command');
    if (command) filterCommand(command);
  });

  on('keydown', '.command-input', (input, event) => {
    const command = input.closest('.command');
    // While an input method is composing, Enter and the arrows belong to it and must not choose an
    // item.
    if (!command || event.isComposing) return;
    const items = selectableItems(command);
    const current = items.findIndex((item) => item.hasAttribute('data-active'));
    const last = items.length - 1;
    // Stops at the ends instead of wrapping. With no active item current is -1, so both arrows
    // lead to index 0. With an empty list, down and End give -1, which finds no item and clears
    // the mark.
    const targets = {
      ArrowDown: Math.min(current + 1, last),
      ArrowUp: Math.max(current - 1, 0),
      Home: 0,
      End: last,
    };
    if (event.key === 'Enter') {
      // Prevented even when there is nothing to choose, so that Enter in the field does not submit
      // a surrounding form.
      event.preventDefault();
      if (items[current]) selectItem(command, items[current]);
    } else if (event.key in targets) {
      event.preventDefault();
      setActive(command, items[targets[event.key]]);
    }
  });

  // Pointer and keys share one active item. It does not scroll, as that would move the list under
  // the pointer, and an item already active is skipped because this event repeats with every
  // movement.
  on('pointermove', '.command-item', (item) => {
    const command = item.closest('.command');
    if (command && isEnabled(item) && !item.hasAttribute('data-active')) setActive(command, item, false);
  });

  on('click', '.command-item', (item) => {
    const command = item.closest('.command');
    if (command && isEnabled(item)) selectItem(command, item);
  });

  // --- Combobox: a button that shows the choice, and a command list in its layer ---

  tessel.ensureLabel = ensureLabel;

  onInit('.combobox-trigger', (trigger) => {
    const label = ensureLabel(trigger);
    // Remembers the first text, which a later choice replaces and clearing the choice brings back.
    label.dataset.placeholder ||= label.textContent.trim();
    trigger.setAttribute('role', 'combobox');
    const layer = byId(trigger.getAttribute('popovertarget'));
    if (layer) setDefault(trigger, 'aria-controls', layer.id);
    // The text of a combobox is its value and does not name it.
    if (!authoredName(trigger)) trigger.setAttribute('aria-label', label.dataset.placeholder);
  });

  // The toggle event does not bubble, so the document can only hear it in the capture phase.
  document.addEventListener(
    'toggle',
    ({ target: layer, newState }) => {
      if (newState !== 'open' || !closest(layer, '.combobox [popover]')) return;
      const command = layer.querySelector('.command');
      if (!command) return;
      const input = command.querySelector('.command-input');
      // The old search must go before filtering, or the list would reopen with items still hidden.
      if (input) input.value = '';
      filterCommand(command);
      const chosen = command.querySelector('.command-item[aria-selected="true"]');
      // Filtering has just made the first item active; this moves the mark to the chosen one and
      // scrolls to it.
      if (chosen) setActive(command, chosen);
    },
    true,
  );

  // Turns the choice from the list into the value of the combobox: selection marks, label, hidden
  // field and data-value change together before combobox:change is fired.
  on('command:select', '.combobox', (combobox, { detail: { value, item } }) => {
    // Choosing the selected item again clears it. This must be read before the loop rewrites
    // aria-selected.
    const isCleared = item.getAttribute('aria-selected') === 'true';
    for (const other of combobox.querySelectorAll('.command-item')) {
      other.setAttribute('aria-selected', String(other === item && !isCleared));
    }
    const trigger = combobox.querySelector('.combobox-trigger');
    if (trigger) {
      const label = ensureLabel(trigger);
      const chosen = item.dataset.label ?? item.textContent.trim();
      label.textContent = isCleared ? (label.dataset.placeholder ?? '') : chosen;
      trigger.toggleAttribute('data-empty', isCleared);
    }
    const field = combobox.querySelector('input[type="hidden"]');
    if (field) field.value = isCleared ? '' : value;
    combobox.dataset.value = isCleared ? '' : value;
    // Listeners get null for a cleared choice, while the field and data-value hold an empty
    // string.
    fire(combobox, 'combobox:change', { value: isCleared ? null : value });
    closeLayerAround(item);
    trigger?.focus();
  });
}
// @end

// @component select | select-trigger select-item
{
  // Turns a trigger button and its popover menu into a select box. Initialisation sets the ARIA
  // roles, opening the list fits its width and focuses the selected option, and a click on an item
  // carries the choice back to the trigger. The selection is kept in the DOM: `aria-selected` on
  // the items, `data-value` on the trigger and, if there is one, a hidden input beside it.
  const isList = (target) => target instanceof Element && target.matches('.menu[popover][role="listbox"]');

  onInit('.select-trigger', (trigger) => {
    ensureLabel(trigger);
    trigger.setAttribute('aria-haspopup', 'listbox');
    const list = byId(trigger.getAttribute('popovertarget'));
    if (!list) return;
    nameList(list, trigger);
    for (const line of list.querySelectorAll('.menu-separator')) line.setAttribute('aria-hidden', 'true');
    for (const item of list.querySelectorAll('.select-item')) {
      item.setAttribute('role', 'option');
      setDefault(item, 'aria-selected', 'false');
    }
  });

  document.addEventListener(
    'beforetoggle',
    ({ target: list, newState }) => {
      // The toggle events do not bubble, so this document listener relies on the capture phase to
      // see them.
      if (newState !== 'open' || !isList(list)) return;
      const trigger = triggerOf(list);
      if (trigger) list.style.minWidth = `${trigger.offsetWidth}px`;
    },
    true,
  );

  // The popover section has moved the focus to the first option by now.
  document.addEventListener(
    'toggle',
    ({ target: list, newState }) => {
      if (newState !== 'open' || !isList(list)) return;
      list.querySelector('.select-item[aria-selected="true"]')?.focus({ preventScroll: true });
    },
    true,
  );

  on('click', '.select-item', (item) => {
    const list = item.closest('[role="listbox"]');
    if (!list || !isEnabled(item)) return;
    for (const other of list.querySelectorAll('.select-item')) {
      other.setAttribute('aria-selected', String(other === item));
    }
    const trigger = triggerOf(list);
    if (!trigger) return;
    const value = item.dataset.value ?? item.textContent.trim();
    // Without a direct `span` child, the text replaces everything inside the trigger.
    const label = trigger.querySelector(':scope > span') ?? trigger;
    label.textContent = item.dataset.label ?? item.textContent.trim();
    trigger.removeAttribute('data-empty');
    trigger.dataset.value = value;
    const neighbours = [trigger.previousElementSibling, trigger.nextElementSibling];
    const field = neighbours.find((element) => element?.matches('input[type="hidden"]'));
    if (field) field.value = value;
    // Fired last, so that listeners already find the new label, value and hidden field.
    fire(trigger, 'select:change', { value });
  });
}
// @end

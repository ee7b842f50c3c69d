// @component toggle | toggle toggle-group
{
  const isPressed = (toggle) => toggle.getAttribute('aria-pressed') === 'true';

  onInit('.toggle', (toggle) => setDefault(toggle, 'aria-pressed', 'false'));

  on('click', '.toggle', (toggle) => {
    if (!isEnabled(toggle)) return;
    // Read before the loop below, which also resets this toggle. Read afterwards, a pressed toggle
    // in a single group would always count as unpressed and could not be released.
    const pressed = !isPressed(toggle);
    const group = toggle.closest('.toggle-group');
    if (group?.dataset.type === 'single') {
      for (const other of group.querySelectorAll('.toggle')) other.setAttribute('aria-pressed', 'false');
    }
    toggle.setAttribute('aria-pressed', String(pressed));
    // A toggle in a group reports through the group, one on its own through itself.
    fire(group ?? toggle, 'toggle:change', { value: toggle.dataset.value, pressed });
  });
}
// @end

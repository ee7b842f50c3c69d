// @component form | slider otp copy data-copy
{
  // --- Slider ---

  function fillSlider(slider) {
    // Works out how much of the track is filled: from 20 to 60 with the value 30, (30 - 20) / 40
    // gives 25%. Without attributes the range is 0 to 100, as in the browser, and an empty range
    // gives 0 instead of a division by zero.
    const min = Number.parseFloat(slider.min) || 0;
    const max = slider.max === '' ? 100 : Number.parseFloat(slider.max);
    const fill = max > min ? ((slider.valueAsNumber - min) / (max - min)) * 100 : 0;
    slider.style.setProperty('--fill', `${fill}%`);
    const { output, prefix = '', suffix = '' } = slider.dataset;
    const display = byId(output);
    if (display) {
      display.textContent = prefix + new Intl.NumberFormat(locale()).format(slider.valueAsNumber) + suffix;
    }
  }
  onInit('input.slider', fillSlider);
  on('input', 'input.slider', fillSlider);

  // --- One-time code ---

  const slotsOf = (otp) => [...otp.querySelectorAll('.otp-slot')];

  /** Matches one allowed character. */
  function allowedCharacter(otp) {
    // An authored pattern that is not a valid expression throws here, and digits apply instead.
    // The group keeps alternatives such as "a|b" between the anchors.
    try {
      return new RegExp(`^(?:${otp.dataset.pattern || '[0-9]'})$`, 'u');
    } catch {
      return /^[0-9]$/;
    }
  }

  initialisers.push((scope) => {
    for (const [index, slot] of scope.querySelectorAll('.otp-slot').entries()) {
      slot.maxLength = 1;
      slot.autocomplete = index === 0 ? 'one-time-code' : 'off';
      setDefault(slot, 'inputmode', 'numeric');
      setDefault(slot, 'aria-label', `${text('Ziffer', 'Digit')} ${index + 1}`);
    }
  });

  // Spreads what was entered over this slot and the ones after it, so typing, autofill and pasting
  // take the same path.
  on('input', '.otp-slot', (slot) => {
    const otp = slot.closest('.otp');
    if (!otp) return;
    const slots = slotsOf(otp);
    const from = slots.indexOf(slot);
    const pattern = allowedCharacter(otp);
    const characters = [...slot.value].filter((character) => pattern.test(character));
    // Emptied first, so that a character the pattern refuses does not stay behind.
    slot.value = '';
    // Cut at the last slot. "12-34" entered in the second of four slots leaves 1, 2, 3, 4; the
    // last three slots take 1, 2, 3, the 4 is dropped, and the focus stays on the last slot.
    const filled = slots.slice(from, from + characters.length);
    for (const [index, target] of filled.entries()) target.value = characters[index];
    if (filled.length > 0) slots[Math.min(from + filled.length, slots.length - 1)].focus();
    const value = slots.map((each) => each.value).join('');
    otp.dataset.value = value;
    // Fires on each input that leaves all slots filled, so correcting a digit reports again.
    if ([...value].length === slots.length) fire(otp, 'otp:complete', { value });
  });

  on('keydown', '.otp-slot', (slot, event) => {
    const otp = slot.closest('.otp');
    if (!otp) return;
    const slots = slotsOf(otp);
    const index = slots.indexOf(slot);
    const previous = slots[index - 1];
    // In a filled slot Backspace keeps its normal effect; only in an empty one does it erase the
    // previous slot and move there.
    const isErasingBack = event.key === 'Backspace' && slot.value === '';
    const target = event.key === 'ArrowLeft' || isErasingBack ? previous : slots[index + 1];
    if (!target || !(isErasingBack || event.key === 'ArrowLeft' || event.key === 'ArrowRight')) return;
    event.preventDefault();
    if (isErasingBack) {
      target.value = '';
      // Setting a value by script raises no input event, so the joined value is updated here.
      otp.dataset.value = slots.map((each) => each.value).join('');
    }
    target.focus();
  });

  // With room for one character, a filled slot would refuse typing; selecting its content lets the
  // new character replace it.
  on('focusin', '.otp-slot', (slot) => slot.select());

  on('paste', '.otp-slot', (slot, event) => {
    event.preventDefault();
    // maxLength does not limit values set by script, so the whole text gets in, and the input
    // event raised next spreads it.
    slot.value = event.clipboardData?.getData('text') ?? '';
    slot.dispatchEvent(new Event('input', { bubbles: true }));
  });

  // --- Copy ---

  function selectContent(source) {
    // Text inside a field is not part of the document's selection, so fields need their own
    // select().
    if (source instanceof HTMLInputElement || source instanceof HTMLTextAreaElement) {
      source.focus();
      source.select();
    } else {
      getSelection()?.selectAllChildren(source);
    }
  }

  on('click', '[data-copy], [data-copy-target]', async (button) => {
    const source = byId(button.dataset.copyTarget);
    // data-copy wins even when empty; otherwise the target's value is used for a field and its
    // text for other elements.
    const value = button.dataset.copy ?? source?.value ?? source?.textContent ?? '';
    try {
      await navigator.clipboard.writeText(value);
    } catch {
      // A page in a frame may not use the clipboard, so the person copies by hand.
      if (source) selectContent(source);
      const hint = text(
        'Text ist markiert – mit ⌘C bzw. Strg+C kopieren.',
        'Text is selected – press ⌘C / Ctrl+C.',
      );
      const title = text('Kopieren nicht erlaubt', 'Copy not allowed');
      // Without an element to select, the message shows the value itself, so it can be copied from
      // there.
      tessel.toast?.(title, { type: 'warning', description: source ? hint : value });
      return;
    }
    const message =
      button.dataset.copyMessage || text('In die Zwischenablage kopiert', 'Copied to clipboard');
    tessel.toast?.(message, { type: 'success' });
    button.dataset.copied = '';
    // A second click within 1.5 seconds cancels the first timer, which would otherwise remove the
    // mark too early.
    clearTimeout(button._copied);
    button._copied = setTimeout(() => button.removeAttribute('data-copied'), 1500);
  });
}
// @end

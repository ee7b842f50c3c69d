// @component resizable | resizable
{
  const isVertical = (handle) => handle.closest('.resizable')?.dataset.direction === 'vertical';
  const pointerPosition = (handle, event) => (isVertical(handle) ? event.clientY : event.clientX);
  // A grow factor of 0 or an unreadable one counts as 1, so that the sum shared out in
  // resizePanels is not zero.
  const growOf = (panel) => Number.parseFloat(getComputedStyle(panel).flexGrow) || 1;

  /** The panels beside a handle with their present sizes, or null when one is missing. */
  function measure(handle) {
    // The handle has to stand directly between its two panels, as siblings.
    const panels = [handle.previousElementSibling, handle.nextElementSibling];
    if (panels.includes(null)) return null;
    const side = isVertical(handle) ? 'height' : 'width';
    return {
      panels,
      sizes: panels.map((panel) => panel.getBoundingClientRect()[side]),
      grow: growOf(panels[0]) + growOf(panels[1]),
    };
  }

  // The first panel's part in percent, for `aria-valuenow`. Panels without a size, such as hidden
  // ones, report 50.
  const share = (size, total) => String(total > 0 ? Math.round((size / total) * 100) : 50);

  /** Moves a handle. During a drag the distance counts from its start, so that nothing drifts. */
  function resizePanels(handle, distance) {
    // A drag works from the stored start; the keyboard has none and measures afresh for each step.
    const start = handle._start ?? measure(handle);
    if (!start) return;
    const { panels, sizes, grow } = start;
    const total = sizes[0] + sizes[1];
    if (total <= 0) return;
    const least = Number.parseFloat(handle.closest('.resizable')?.dataset.min);
    // Number.isFinite lets a minimum of 0 stand, which a plain || would replace with 48.
    const min = Number.isFinite(least) ? least : 48;
    const size = Math.min(Math.max(min, sizes[0] + distance), total - min);
    // The two values add up to the old grow sum, so other panels in the group keep their sizes.
    // Sizes of 300 and 100 with a sum of 2, moved by 50, give 350 of 400: 1.75 and 0.25, with a
    // share of 88.
    panels[0].style.setProperty('--size', ((grow * size) / total).toFixed(4));
    panels[1].style.setProperty('--size', ((grow * (total - size)) / total).toFixed(4));
    handle.setAttribute('aria-valuenow', share(size, total));
  }

  onInit('.resizable-handle', (handle) => {
    handle.setAttribute('role', 'separator');
    handle.tabIndex = 0;
    // The separator's orientation is that of its own line, which lies across the direction of the
    // panels.
    handle.setAttribute('aria-orientation', isVertical(handle) ? 'horizontal' : 'vertical');
    setDefault(handle, 'aria-label', text('Größe ändern', 'Resize'));
    const now = measure(handle);
    if (now) handle.setAttribute('aria-valuenow', share(now.sizes[0], now.sizes[0] + now.sizes[1]));
  });

  on('pointerdown', '.resizable-handle', (handle, event) => {
    const start = measure(handle);
    if (!start || event.button !== 0) return;
    event.preventDefault();
    // With the capture, moves and the release still reach the handle when the pointer has left its
    // narrow area.
    handle.setPointerCapture(event.pointerId);
    handle._start = { ...start, position: pointerPosition(handle, event) };
  });

  on('pointermove', '.resizable-handle', (handle, event) => {
    if (handle._start) resizePanels(handle, pointerPosition(handle, event) - handle._start.position);
  });

  // Removing the start ends the drag: pointermove does nothing without it, and the next key press
  // measures again.
  for (const type of ['pointerup', 'pointercancel']) {
    on(type, '.resizable-handle', (handle) => delete handle._start);
  }

  on('keydown', '.resizable-handle', (handle, event) => {
    const steps = isVertical(handle) ? { ArrowUp: -24, ArrowDown: 24 } : { ArrowLeft: -24, ArrowRight: 24 };
    // Arrows across the handle's axis are not in `steps` and keep their normal effect.
    if (!(event.key in steps)) return;
    event.preventDefault();
    resizePanels(handle, steps[event.key]);
  });
}
// @end

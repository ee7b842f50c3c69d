// @component tooltip | tooltip data-tooltip sidebar
{
  // One layer serves the whole page; it is made on first use and made again if something has
  // removed it from the document.
  let layer = null;
  let owner = null;
  // The aria-describedby the owner had before its tooltip opened, kept so that hiding can put it
  // back.
  let ownDescription = null;
  let timer = 0;
  // Minus infinity makes the time since the last hide infinite, so the very first tooltip waits
  // the full 500 ms.
  let hiddenAt = Number.NEGATIVE_INFINITY;

  function tooltipLayer() {
    if (layer?.isConnected) return layer;
    layer = document.createElement('div');
    layer.className = 'tooltip';
    layer.id = 'tessel-tooltip';
    layer.popover = 'manual';
    layer.role = 'tooltip';
    document.body.append(layer);
    return layer;
  }

  // Only schedules the tooltip. Each call cancels the one still waiting, so the last element
  // entered wins.
  function showTooltip(element) {
    const { tooltipWhen } = element.dataset;
    if (tooltipWhen === 'collapsed' && !element.closest('.sidebar-layout[data-collapsed]')) return;
    clearTimeout(timer);
    // Along a row of buttons only the first tooltip is late.
    const delay = performance.now() - hiddenAt < 400 ? 0 : 500;
    timer = setTimeout(() => {
      if (!element.isConnected) return;
      // Must run before owner and ownDescription are overwritten, or the former owner would keep
      // the reference to the layer.
      if (owner) hideTooltip();
      const tooltip = tooltipLayer();
      tooltip.textContent = element.dataset.tooltip;
      if (!isOpen(tooltip)) tooltip.showPopover();
      place(tooltip, element, { side: element.dataset.tooltipSide || 'top', align: 'center', offset: 6 });
      owner = element;
      ownDescription = element.getAttribute('aria-describedby');
      // The element's own description stays in front: "hint" becomes "hint tessel-tooltip", and
      // without one the id stands alone.
      element.setAttribute('aria-describedby', [ownDescription, tooltip.id].filter(Boolean).join(' '));
    }, delay);
  }

  // Also cancels a tooltip that is still waiting. With nothing shown, owner is null and no
  // attribute is touched.
  function hideTooltip() {
    clearTimeout(timer);
    if (layer && isOpen(layer)) {
      layer.hidePopover();
      // Set only when a layer was really open, so a cancelled wait does not make the next tooltip
      // immediate.
      hiddenAt = performance.now();
    }
    if (ownDescription) owner?.setAttribute('aria-describedby', ownDescription);
    else owner?.removeAttribute('aria-describedby');
    owner = null;
  }

  document.addEventListener('pointerover', (event) => {
    // An element that was redrawn away never reports that the pointer left.
    if (owner && !owner.isConnected) hideTooltip();
    // Moving between children of one element also raises pointerover; comparing with relatedTarget
    // keeps that from restarting the delay.
    const element = closest(event.target, '[data-tooltip]');
    const isEntered =
      element && element !== owner && element !== closest(event.relatedTarget, '[data-tooltip]');
    if (isEntered && event.pointerType !== 'touch') showTooltip(element);
  });
  on('pointerout', '[data-tooltip]', (element, event) => {
    if (crossesBorder(element, event)) hideTooltip();
  });
  on('focusin', '[data-tooltip]', (element) => {
    if (element.matches(':focus-visible')) showTooltip(element);
  });
  document.addEventListener('focusout', hideTooltip);
  // Listens in the capture phase, so a handler further down that stops the event cannot keep the
  // tooltip open.
  document.addEventListener('pointerdown', hideTooltip, true);
  document.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') hideTooltip();
  });
}
// @end

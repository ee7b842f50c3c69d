// @component popover | popover menu menubar nav-menu dropdown context-menu hovercard combobox date-picker popovertarget select-trigger
{
  // --- Layers: the browser opens and closes them; this gives them their place, and their trigger its state ---

  /** The place that each layer opens at: its trigger, or the point of a right click. */
  const anchors = new WeakMap();
  /** Placement that `openPopover` was given for a layer, in place of its attributes. */
  const overrides = new WeakMap();
  let lastInvoker = null;
  /** The layer that had the focus when it closed. */
  let focusedLayer = null;
  let pendingFrame = 0;

  /** Details and dialogs raise the same events, and tooltips place themselves. */
  const isLayer = (target) => target instanceof Element && target.matches('[popover]:not(.tooltip)');

  function placeLayer(layer) {
    const { side, align, offset } = layer.dataset;
    const distance = Number.parseFloat(offset);
    place(layer, anchors.get(layer), {
      side: side || 'bottom',
      align: align || 'start',
      offset: Number.isFinite(distance) ? distance : 4,
      ...overrides.get(layer),
    });
  }

  function setExpanded(layer, isExpanded) {
    const anchor = anchors.get(layer);
    if (anchor instanceof Element) anchor.setAttribute('aria-expanded', String(isExpanded));
  }

  /**
   * Brings the focus from a closed layer back to its trigger. The browser does so too, but not from a menu that took the
   * place of another one of its bar. A hover card would open again.
   */
  function returnFocus(layer) {
    const anchor = anchors.get(layer);
    const isLost = document.activeElement === document.body || layer.contains(document.activeElement);
    if (focusedLayer !== layer || !isLost || layer.matches('.hovercard')) return;
    if (anchor instanceof HTMLElement) anchor.focus({ preventScroll: true });
  }

  /** Opens a layer at an element or a rectangle. Also moves a layer that is open. */
  function openPopover(layer, anchor, options) {
    if (isOpen(layer)) setExpanded(layer, false);
    layer._manual = true;
    anchors.set(layer, anchor);
    if (!isOpen(layer)) layer.showPopover();
    if (options) overrides.set(layer, options);
    placeLayer(layer);
    setExpanded(layer, true);
    layer.style.visibility = '';
  }
  tessel.openPopover = openPopover;

  on('click', '[popovertarget]', (invoker) => (lastInvoker = invoker), true);

  document.addEventListener(
    'beforetoggle',
    ({ target: layer, newState }) => {
      if (!isLayer(layer)) return;
      if (newState !== 'open') {
        focusedLayer = layer.contains(document.activeElement) ? layer : null;
        return;
      }
      if (!layer._manual) {
        overrides.delete(layer);
        const isInvoker = lastInvoker?.isConnected && lastInvoker.getAttribute('popovertarget') === layer.id;
        const trigger = isInvoker ? lastInvoker : triggerOf(layer);
        if (trigger) anchors.set(layer, trigger);
      }
      // Until the layer has its place, after the event that follows.
      layer.style.visibility = 'hidden';
    },
    true,
  );

  document.addEventListener(
    'toggle',
    ({ target: layer, newState }) => {
      if (!isLayer(layer)) return;
      if (newState !== 'open') {
        setExpanded(layer, false);
        layer._manual = false;
        overrides.delete(layer);
        returnFocus(layer);
        return;
      }
      if (anchors.has(layer)) placeLayer(layer);
      layer.style.visibility = '';
      setExpanded(layer, true);
      if (layer.contains(document.activeElement)) return;
      const first =
        layer.querySelector('.command-input') ||
        (layer.matches('.menu') && menuItems(layer)[0]) ||
        layer.querySelector('[autofocus]');
      if (first) first.focus({ preventScroll: true });
    },
    true,
  );

  /** Lets the open layers follow their triggers. A context menu stays at its point. */
  function scheduleReposition() {
    cancelAnimationFrame(pendingFrame);
    pendingFrame = requestAnimationFrame(() => {
      for (const layer of document.querySelectorAll('[popover]:popover-open')) {
        const anchor = anchors.get(layer);
        if (isLayer(layer) && anchor instanceof Element && anchor.isConnected) placeLayer(layer);
      }
    });
  }
  addEventListener('resize', scheduleReposition);
  addEventListener('scroll', scheduleReposition, { capture: true, passive: true });

  // --- Menus ---

  function menuItems(menu) {
    const items = [...menu.querySelectorAll('.menu-item')];
    return items.filter((item) => isEnabled(item) && item.getClientRects().length > 0);
  }

  onInit('.menu', (menu) => {
    setDefault(menu, 'role', 'menu');
    if (menu.getAttribute('role') === 'listbox') return;
    for (const item of menu.querySelectorAll('.menu-item')) setDefault(item, 'role', 'menuitem');
  });

  onInit('[popovertarget]', (trigger) => {
    setDefault(trigger, 'aria-expanded', 'false');
    const layer = byId(trigger.getAttribute('popovertarget'));
    if (layer?.matches('.menu:not([role="listbox"])')) setDefault(trigger, 'aria-haspopup', 'menu');
  });

  onInit('.menubar', (bar) => {
    bar.id ||= `menubar-${randomPart()}`;
    for (const trigger of bar.querySelectorAll('.menubar-trigger')) {
      const menu = byId(trigger.getAttribute('popovertarget'));
      if (menu) menu.dataset.menubar = bar.id;
    }
  });

  /** Opens the next or previous menu of the bar that a menu belongs to. Returns false when there is no other. */
  function openNeighbour(menu, step) {
    const bar = byId(menu.dataset.menubar) ?? document;
    const triggers = [...bar.querySelectorAll('.menubar-trigger')];
    const current = triggers.findIndex((trigger) => trigger.getAttribute('popovertarget') === menu.id);
    const next = triggers[(current + step + triggers.length) % triggers.length];
    next?.click();
    return Boolean(next);
  }

  on('keydown', '.menu', (menu, event) => {
    const items = menuItems(menu);
    const current = items.indexOf(document.activeElement);
    const targets = { ArrowDown: current + 1, ArrowUp: current - 1, Home: 0, End: items.length - 1 };
    const steps = { ArrowRight: 1, ArrowLeft: -1 };
    if (event.key in targets) {
      event.preventDefault();
      // Up from the first item, or from none, is the last one.
      const index = targets[event.key];
      items[index < 0 ? items.length - 1 : index % items.length]?.focus();
    } else if (event.key in steps && menu.dataset.menubar) {
      if (openNeighbour(menu, steps[event.key])) event.preventDefault();
    }
  });

  // Later sections read the state that this handler leaves, so it has to be the first one for clicks.
  on('click', '.menu-item', (item) => {
    if (!isEnabled(item)) return;
    const role = item.getAttribute('role');
    if (role === 'menuitemcheckbox') {
      item.setAttribute('aria-checked', String(item.getAttribute('aria-checked') !== 'true'));
    } else if (role === 'menuitemradio') {
      const group = item.closest('[role="group"]') ?? item.closest('.menu');
      for (const other of group?.querySelectorAll('[role="menuitemradio"]') ?? []) {
        other.setAttribute('aria-checked', String(other === item));
      }
    }
    if (role !== 'menuitemcheckbox' && !item.hasAttribute('data-keep-open')) closeLayerAround(item);
  });

  /** While one menu of a bar is open, the menu under the pointer takes its place. */
  on('pointerover', '.menubar-trigger, .nav-trigger', (trigger, event) => {
    if (event.pointerType === 'touch' || !crossesBorder(trigger, event)) return;
    const layer = byId(trigger.getAttribute('popovertarget'));
    if (!layer?.matches('[popover]') || isOpen(layer)) return;
    const triggers = trigger.closest('.menubar, .nav-menu')?.querySelectorAll('[popovertarget]') ?? [];
    const openLayers = [...triggers].map((other) => byId(other.getAttribute('popovertarget')));
    if (openLayers.some((other) => other?.matches(':popover-open'))) trigger.click();
  });

  // --- Context menu ---

  let isPressed = false;
  let openAfterRelease = null;
  addEventListener('pointerdown', () => (isPressed = true), true);
  for (const type of ['pointerup', 'pointercancel']) {
    addEventListener(
      type,
      () => {
        isPressed = false;
        if (openAfterRelease) setTimeout(openAfterRelease);
        openAfterRelease = null;
      },
      true,
    );
  }

  on('contextmenu', '[data-context-menu]', (area, event) => {
    const menu = byId(area.dataset.contextMenu);
    if (!menu?.matches('[popover]')) return;
    event.preventDefault();
    const point = new DOMRect(event.clientX, event.clientY, 0, 0);
    const open = () => {
      if (isOpen(menu)) menu.hidePopover();
      openPopover(menu, point, { side: 'bottom', align: 'start', offset: 2 });
      menu.querySelector('.menu-item')?.focus({ preventScroll: true });
    };
    // A long press comes with the finger still down, and lifting it would close the fresh menu.
    if (isPressed) openAfterRelease = open;
    else open();
  });

  // --- Hover card ---

  let showTimer = 0;
  let hideTimer = 0;
  let leavingCard = null;

  function hideCard(card) {
    clearTimeout(hideTimer);
    leavingCard = null;
    if (card && isOpen(card)) card.hidePopover();
  }

  /** Keeps this card open. Another one that was about to close does so now, since there is one timer for all. */
  function keepCard(card) {
    if (leavingCard !== card) hideCard(leavingCard);
    clearTimeout(hideTimer);
    leavingCard = null;
  }

  function leaveCard(card) {
    clearTimeout(showTimer);
    if (!card) return;
    keepCard(card);
    leavingCard = card;
    hideTimer = setTimeout(hideCard, 200, card);
  }

  const cardOf = (trigger) => {
    const card = byId(trigger.dataset.hovercard);
    return card?.matches('[popover]') ? card : null;
  };

  function showCard(trigger) {
    const card = cardOf(trigger);
    keepCard(card);
    clearTimeout(showTimer);
    showTimer = setTimeout(() => {
      if (!card || isOpen(card) || !trigger.isConnected) return;
      const { side, align } = card.dataset;
      openPopover(card, trigger, { side: side || 'bottom', align: align || 'center' });
    }, 300);
  }

  on('pointerover', '[data-hovercard]', (trigger, event) => {
    if (event.pointerType !== 'touch' && crossesBorder(trigger, event)) showCard(trigger);
  });
  on('focusin', '[data-hovercard]', showCard);
  on('pointerout', '[data-hovercard]', (trigger, event) => {
    if (crossesBorder(trigger, event)) leaveCard(cardOf(trigger));
  });
  on('focusout', '[data-hovercard]', (trigger) => leaveCard(cardOf(trigger)));
  on('pointerover', '.hovercard', keepCard);
  on('focusin', '.hovercard', keepCard);
  on('focusout', '.hovercard', (card, event) => {
    if (crossesBorder(card, event)) leaveCard(card);
  });
  on('pointerout', '.hovercard', (card, event) => {
    if (crossesBorder(card, event)) leaveCard(card);
  });
  document.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape') return;
    clearTimeout(showTimer);
    for (const card of document.querySelectorAll('.hovercard:popover-open')) hideCard(card);
  });
}
// @end

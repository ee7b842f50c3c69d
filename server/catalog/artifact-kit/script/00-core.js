// Behaviour of the components of the artifact kit. Works on the page's markup alone; the icons are from Lucide (ISC).
// @core
(() => {
  'use strict';

  const root = document.documentElement;
  // Only an object that the page made counts: an element with this id also answers to window.tessel.
  const tessel = Object.hasOwn(window, 'tessel') && window.tessel instanceof Object ? window.tessel : {};
  window.tessel = tessel;

  // --- Set-up ---

  /** Functions that set up the components below a scope. They run in this order at every `tessel.init`. */
  const initialisers = [];

  /** Sets up every match below the scope at each `init`. A component that fails is logged, and the others go on. */
  function onInit(selector, setUp) {
    initialisers.push((scope) => {
      for (const element of scope.querySelectorAll(selector)) {
        try {
          setUp(element);
        } catch (error) {
          console.error('[tessel]', error);
        }
      }
    });
  }

  function setDefault(element, name, value) {
    if (!element.hasAttribute(name)) element.setAttribute(name, value);
  }

  // --- Events ---

  /**
   * Listens on the document and calls the handler with the nearest match around the event's target. The path of the
   * event is searched, not the page, because an earlier handler may have redrawn the target away.
   */
  function on(type, selector, handler, options) {
    document.addEventListener(
      type,
      (event) => {
        const match = event.composedPath().find((node) => node instanceof Element && node.matches(selector));
        if (match) handler(match, event);
      },
      options,
    );
  }

  function fire(element, type, detail) {
    element.dispatchEvent(new CustomEvent(type, { bubbles: true, detail }));
  }

  /** The nearest match around a node that may be missing, a text or the document. */
  function closest(node, selector) {
    return node instanceof Element ? node.closest(selector) : null;
  }

  /** Whether the pointer or the focus came into the element from outside, or leaves it for outside. */
  function crossesBorder(element, event) {
    return !(event.relatedTarget instanceof Node && element.contains(event.relatedTarget));
  }

  // --- Elements ---

  function byId(id) {
    return id ? document.getElementById(id) : null;
  }

  /** The first element that opens this layer. */
  function triggerOf(layer) {
    return layer.id ? document.querySelector(`[popovertarget="${CSS.escape(layer.id)}"]`) : null;
  }

  function isEnabled(control) {
    return !control.disabled && control.getAttribute('aria-disabled') !== 'true';
  }

  function isOpen(layer) {
    return layer.matches(':popover-open');
  }

  /** Closes the floating layer around an element, if there is one. */
  function closeLayerAround(element) {
    const layer = element.closest('[popover]');
    if (layer && isOpen(layer)) layer.hidePopover();
  }

  /** The span with the trigger's text, made out of its bare text when it has none. */
  function ensureLabel(trigger) {
    const present = trigger.querySelector(':scope > span');
    if (present) return present;
    const label = document.createElement('span');
    const texts = [...trigger.childNodes].filter(
      (node) => node.nodeType === Node.TEXT_NODE && node.data.trim(),
    );
    label.append(...texts);
    trigger.prepend(label);
    return label;
  }

  function randomPart() {
    return Math.random().toString(36).slice(2, 7).padEnd(5, '0');
  }

  /** The name that the author gave a control, or an empty text. */
  function authoredName(control) {
    const references = (control.getAttribute('aria-labelledby') ?? '').split(/\s+/).map(byId);
    const labels = [...references, ...(control.labels ?? [])].map((label) => label?.textContent.trim() ?? '');
    return control.getAttribute('aria-label') || labels.filter(Boolean).join(' ') || control.title || '';
  }

  /** Gives a list without a name that of the field or button that it belongs to. */
  function nameList(list, control) {
    if (!control || authoredName(list)) return;
    const name = authoredName(control) || control.getAttribute('placeholder') || control.textContent.trim();
    if (name) list.setAttribute('aria-label', name);
  }

  // --- Language ---

  function pageLanguage() {
    return root.lang || navigator.language || 'de';
  }

  function isGerman() {
    return pageLanguage().toLowerCase().startsWith('de');
  }

  function text(german, english) {
    return isGerman() ? german : english;
  }

  /** The page language for the formatters, which throw on a malformed tag such as "de_DE". */
  function locale() {
    try {
      return Intl.getCanonicalLocales(pageLanguage())[0];
    } catch {
      return text('de', 'en');
    }
  }

  // --- Storage ---

  /** The page's local storage. In a sealed frame every access throws, and choices last for the view only. */
  const storage = {
    read(key) {
      try {
        return localStorage.getItem(key);
      } catch {
        return null;
      }
    },
    write(key, value) {
      try {
        if (value === null || value === undefined) localStorage.removeItem(key);
        else localStorage.setItem(key, value);
      } catch {
        // Nothing to do: see above.
      }
    },
  };

  // --- Icons ---

  const ICONS = new Map([
    ['chevron-left', '<path d="m15 18-6-6 6-6"/>'],
    ['chevron-right', '<path d="m9 18 6-6-6-6"/>'],
    ['chevron-down', '<path d="m6 9 6 6 6-6"/>'],
    ['check', '<path d="M20 6 9 17l-5-5"/>'],
    ['x', '<path d="M18 6 6 18"/><path d="m6 6 12 12"/>'],
    ['circle-check', '<circle cx="12" cy="12" r="10"/><path d="m16 9-5.5 5.5L8 12"/>'],
    ['circle-alert', '<circle cx="12" cy="12" r="10"/><path d="M12 8v4"/><path d="M12 16h.01"/>'],
    ['info', '<circle cx="12" cy="12" r="10"/><path d="M12 16v-4"/><path d="M12 8h.01"/>'],
    [
      'triangle-alert',
      '<path d="m21.73 18-8-14a2 2 0 0 0-3.48 0l-8 14A2 2 0 0 0 4 21h16a2 2 0 0 0 1.73-3"/><path d="M12 9v4"/><path d="M12 17h.01"/>',
    ],
    ['loader-circle', '<path d="M21 12a9 9 0 1 1-6.219-8.56"/>'],
  ]);

  function escapeMarkup(value) {
    const entities = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };
    return String(value).replace(/[&<>"]/g, (character) => entities[character]);
  }

  /** The markup of an icon; empty inside for an unknown name. */
  function icon(name, classes = 'icon') {
    const strokes = 'stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"';
    return `<svg class="${escapeMarkup(classes)}" xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" fill="none" ${strokes} aria-hidden="true">${ICONS.get(name) ?? ''}</svg>`;
  }
  tessel.icon = icon;

  onInit('i[data-icon]', (placeholder) => {
    const name = placeholder.dataset.icon;
    if (ICONS.has(name)) placeholder.outerHTML = icon(name, `icon ${placeholder.className}`.trim());
  });

  // --- Placement ---

  /** Puts a fixed layer next to its anchor (an element or a rectangle), on the other side when there is no room. */
  function place(layer, anchor, options = {}) {
    const { align = 'start', offset = 4 } = options;
    const margin = 8;
    const rect = anchor instanceof Element ? anchor.getBoundingClientRect() : anchor;
    const right = root.clientWidth - margin;
    const bottom = innerHeight - margin;
    // In the corner the edge of the window does not squeeze the layer. The layout size ignores entry animations.
    layer.style.left = '0px';
    layer.style.top = '0px';
    const width = layer.offsetWidth;
    const height = layer.offsetHeight;

    const above = rect.top - offset - height;
    const below = rect.bottom + offset;
    const before = rect.left - offset - width;
    const after = rect.right + offset;
    let side = ['top', 'right', 'left'].includes(options.side) ? options.side : 'bottom';
    if (side === 'bottom' && below + height > bottom && above > margin) side = 'top';
    else if (side === 'top' && above < margin && below + height < bottom) side = 'bottom';
    else if (side === 'right' && after + width > right && before > margin) side = 'left';
    else if (side === 'left' && before < margin) side = 'right';

    const aligned = (start, end, size) => {
      if (align === 'start') return start;
      return align === 'end' ? end - size : (start + end - size) / 2;
    };
    const isVertical = side === 'top' || side === 'bottom';
    const x = isVertical ? aligned(rect.left, rect.right, width) : side === 'right' ? after : before;
    const y = isVertical ? (side === 'bottom' ? below : above) : aligned(rect.top, rect.bottom, height);
    layer.style.left = `${Math.round(Math.min(Math.max(margin, x), right - width))}px`;
    layer.style.top = `${Math.round(Math.min(Math.max(margin, y), bottom - height))}px`;
    layer.dataset.placed = side;
  }
  tessel.place = place;
// @end

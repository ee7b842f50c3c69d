// @component sidebar | sidebar
{
  /** Up to this width the stylesheet lays the sidebar over the page. */
  const OVERLAY_WIDTH = 768;

  function toggleSidebar(layout) {
    // Measures the layout itself, not the window. The two modes have separate attributes, so
    // opening the overlay leaves the collapsed state alone, and the event reports that state in
    // both cases.
    const isOverlay = layout.clientWidth <= OVERLAY_WIDTH;
    layout.toggleAttribute(isOverlay ? 'data-mobile-open' : 'data-collapsed');
    fire(layout, 'sidebar:toggle', { collapsed: layout.hasAttribute('data-collapsed') });
  }

  onInit('.sidebar-menu-button:not([data-tooltip])', (button) => {
    // The tooltip repeats the label for the collapsed sidebar. A button with no text in a span
    // gets none.
    const label = button.querySelector('span')?.textContent.trim();
    if (label)
      Object.assign(button.dataset, { tooltip: label, tooltipSide: 'right', tooltipWhen: 'collapsed' });
  });

  document.addEventListener('click', (event) => {
    // The path is fixed when the click is dispatched, so it still holds a node that an earlier
    // listener removed. It also contains the document and the window, which have no `matches`;
    // hence the Element test.
    const path = event.composedPath();
    const find = (selector) => path.find((node) => node instanceof Element && node.matches(selector));
    const toggle = find('[data-sidebar-toggle]');
    if (toggle) {
      const named = byId(toggle.dataset.sidebarToggle);
      const layout = named ?? toggle.closest('.sidebar-layout') ?? document.querySelector('.sidebar-layout');
      if (layout) toggleSidebar(layout);
      // Without this return, the check below could close the overlay that the toggle has just
      // opened.
      return;
    }
    const layout = find('.sidebar-layout[data-mobile-open]');
    const hasChosen = find('.sidebar-menu-button, .sidebar-menu-sub a');
    // An open overlay closes after a choice in its menu, or after a click in the layout outside
    // the sidebar.
    if (layout && (hasChosen || !find('.sidebar'))) layout.removeAttribute('data-mobile-open');
  });

  document.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') {
      for (const layout of document.querySelectorAll('.sidebar-layout[data-mobile-open]')) {
        layout.removeAttribute('data-mobile-open');
      }
    }
    if (!(event.ctrlKey || event.metaKey) || event.key?.toLowerCase() !== 'b') return;
    // In a field or an editable text the shortcut keeps its usual meaning there, such as bold.
    const isTyping = closest(event.target, 'input, textarea, select') || event.target.isContentEditable;
    const layout = document.querySelector('.sidebar-layout');
    if (isTyping || !layout) return;
    event.preventDefault();
    toggleSidebar(layout);
  });
}
// @end

// @component theme | data-theme-toggle data-set-theme data-set-accent setTheme setAccent data-theme-select data-accent-select
{
  // Keeps the colour theme and accent as data attributes on the root element, and remembers both
  // in storage. The setters change an attribute, store the choice and call `syncTheme`, which
  // copies the state into the buttons, menu items and selects. At start, stored values fill in
  // attributes that the markup lacks. Changes to the system's colour scheme or to the attributes
  // from elsewhere also lead to `syncTheme`.
  const THEME_KEY = 'tessel-theme';
  const ACCENT_KEY = 'tessel-accent';
  const systemDark = matchMedia('(prefers-color-scheme: dark)');

  const isDark = () => (root.dataset.theme ? root.dataset.theme === 'dark' : systemDark.matches);

  /** Shows the state of the root element in the controls. The page around may have changed it. */
  function syncTheme() {
    const theme = root.dataset.theme || 'system';
    const accent = root.dataset.accent ?? '';
    const mark = (control, isCurrent) => {
      // Menu items such as `menuitemradio` express their state with `aria-checked`, while plain
      // buttons use `aria-pressed`.
      const isMenuItem = control.getAttribute('role')?.startsWith('menuitem');
      control.setAttribute(isMenuItem ? 'aria-checked' : 'aria-pressed', String(isCurrent));
    };
    for (const control of document.querySelectorAll('[data-set-theme]')) {
      mark(control, control.dataset.setTheme === theme);
    }
    for (const control of document.querySelectorAll('[data-set-accent]')) {
      mark(control, control.dataset.setAccent === accent);
    }
    for (const control of document.querySelectorAll('[data-theme-toggle]')) {
      control.setAttribute('aria-pressed', String(isDark()));
    }
    for (const select of document.querySelectorAll('select[data-theme-select]')) select.value = theme;
    for (const select of document.querySelectorAll('select[data-accent-select]')) select.value = accent;
  }

  tessel.setTheme = (value) => {
    if (!value || value === 'system') delete root.dataset.theme;
    else root.dataset.theme = value;
    // "system" is stored as null rather than as a name, so the next start finds no theme to apply
    // and follows the system.
    storage.write(THEME_KEY, value === 'system' ? null : value);
    syncTheme();
  };

  tessel.setAccent = (value) => {
    if (value) root.dataset.accent = value;
    else delete root.dataset.accent;
    storage.write(ACCENT_KEY, value || null);
    syncTheme();
  };

  initialisers.push(() => {
    // Attributes in the page's own markup win over a stored choice.
    if (!root.hasAttribute('data-theme')) {
      const theme = storage.read(THEME_KEY);
      if (theme) root.dataset.theme = theme;
    }
    if (!root.hasAttribute('data-accent')) {
      const accent = storage.read(ACCENT_KEY);
      if (accent) root.dataset.accent = accent;
    }
    syncTheme();
  });

  // Starts from what is visible: under a dark system without a set theme, the first click stores
  // "light" as an explicit choice.
  on('click', '[data-theme-toggle]', () => tessel.setTheme(isDark() ? 'light' : 'dark'));
  on('click', '[data-set-theme]', (control) => tessel.setTheme(control.dataset.setTheme));
  on('click', '[data-set-accent]', (control) => tessel.setAccent(control.dataset.setAccent));
  on('change', 'select[data-theme-select]', (select) => tessel.setTheme(select.value));
  on('change', 'select[data-accent-select]', (select) => tessel.setAccent(select.value));

  systemDark.addEventListener('change', syncTheme);
  // `syncTheme` writes only to the controls and not to these two attributes, so it cannot trigger
  // the observer again.
  new MutationObserver(syncTheme).observe(root, { attributeFilter: ['data-theme', 'data-accent'] });
}
// @end

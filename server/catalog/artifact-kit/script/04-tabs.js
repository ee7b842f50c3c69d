// @component tabs | tabs
{
  // Only the container's own parts, so that tabs inside a panel keep their own selection.
  const triggersOf = (tabs) => [
    ...tabs.querySelectorAll(':scope > .tabs-list > .tabs-trigger, :scope > * > .tabs-list > .tabs-trigger'),
  ];
  // Matches direct children only; a panel wrapped in another element is not found and would not be
  // switched.
  const panelsOf = (tabs) => [...tabs.querySelectorAll(':scope > .tabs-content')];

  // Marks the trigger with this value, shows the panels with the same value and reports it. The
  // value must belong to one of the triggers: an unknown one hides every panel and leaves no
  // trigger in the tab order.
  function selectTab(tabs, value, withFocus) {
    for (const trigger of triggersOf(tabs)) {
      const isSelected = trigger.dataset.value === value;
      trigger.setAttribute('aria-selected', String(isSelected));
      // Tab reaches the selected trigger only; the arrow keys move between the others.
      trigger.tabIndex = isSelected ? 0 : -1;
      if (isSelected && withFocus) trigger.focus();
    }
    for (const panel of panelsOf(tabs)) panel.hidden = panel.dataset.value !== value;
    fire(tabs, 'tabs:change', { value });
  }

  onInit('.tabs', (tabs) => {
    if (tabs._init) return;
    const triggers = triggersOf(tabs);
    // Leaves before the mark is set, so a container that is still empty can be set up by a later
    // run.
    if (triggers.length === 0) return;
    tabs._init = true;
    // One random part per container keeps ids apart when two sets of tabs use the same values.
    const part = randomPart();
    tabs.querySelector('.tabs-list').setAttribute('role', 'tablist');
    for (const trigger of triggers) {
      const { value } = trigger.dataset;
      // Attributes that name ids are lists, in which a blank begins the next id.
      const suffix = `${part}-${String(value).replace(/\s+/g, '-')}`;
      trigger.setAttribute('role', 'tab');
      trigger.type = 'button';
      trigger.id ||= `tab-${suffix}`;
      const panel = panelsOf(tabs).find((candidate) => candidate.dataset.value === value);
      // A trigger without a panel still works as a tab, but gets no aria-controls.
      if (!panel) continue;
      panel.id ||= `panel-${suffix}`;
      panel.setAttribute('role', 'tabpanel');
      panel.setAttribute('aria-labelledby', trigger.id);
      panel.tabIndex = 0;
      trigger.setAttribute('aria-controls', panel.id);
    }
    // Selection in the markup wins, otherwise the first trigger. selectTab then brings the panels
    // in line, and so tabs:change fires once during set-up too.
    const first = triggers.find((trigger) => trigger.getAttribute('aria-selected') === 'true') ?? triggers[0];
    selectTab(tabs, first.dataset.value);
  });

  on('click', '.tabs-trigger', (trigger) => {
    const tabs = trigger.closest('.tabs');
    if (tabs && isEnabled(trigger)) selectTab(tabs, trigger.dataset.value);
  });

  on('keydown', '.tabs-trigger', (trigger, event) => {
    // Disabled triggers are left out before counting, so the arrow keys step over them.
    const triggers = [...trigger.parentElement.querySelectorAll('.tabs-trigger')].filter(isEnabled);
    const current = triggers.indexOf(trigger);
    const targets = { ArrowRight: current + 1, ArrowLeft: current - 1, Home: 0, End: triggers.length - 1 };
    if (!(event.key in targets)) return;
    event.preventDefault();
    // Wraps at both ends. With three triggers, right from the last gives 3 % 3 = 0, the first;
    // left from the first gives -1 % 3 = -1, which at() reads as the last.
    const target = triggers.at(targets[event.key] % triggers.length);
    const tabs = trigger.closest('.tabs');
    if (target && tabs) selectTab(tabs, target.dataset.value, true);
  });
}
// @end

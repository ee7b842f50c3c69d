// @component calendar | calendar date-picker
{
  // A date is a local day, built and stepped by year, month and day: a day has not always 24 hours.

  const addDays = (date, days) => new Date(date.getFullYear(), date.getMonth(), date.getDate() + days);
  // Always gives the first of the month, so a step from 31 January leads to 1 February and cannot
  // spill into March. With 0 months it finds the start of the date's own month.
  const addMonths = (date, months) => new Date(date.getFullYear(), date.getMonth() + months, 1);
  // False when either date is missing, so an absent start or end of the selection matches no day.
  const isSameDay = (a, b) => Boolean(a && b) && a.toDateString() === b.toDateString();

  // Built from the local parts, because toISOString gives the day in UTC, which may be the one
  // before or after.
  function isoDate(date) {
    const parts = [date.getFullYear(), date.getMonth() + 1, date.getDate()];
    return parts.map((part, index) => String(part).padStart(index === 0 ? 4 : 2, '0')).join('-');
  }

  /** Reads "2026-10-24" or "2026-10". Returns null for anything that is no date. */
  function parseDate(value) {
    // Missing parts count as 1: "2026-10" is 1 October and "2026" alone is 1 January. Single
    // digits such as "2026-2-5" are read too.
    const parts = /^(\d{4})(?:-(\d{1,2}))?(?:-(\d{1,2}))?$/.exec(value?.trim() ?? '');
    if (!parts) return null;
    const [year, month, day] = [Number(parts[1]), Number(parts[2] ?? 1), Number(parts[3] ?? 1)];
    const date = new Date(year, month - 1, day);
    // Date rolls over what does not exist: "2026-02-30" becomes 2 March, the month no longer
    // matches, and the result is null.
    return date.getMonth() === month - 1 && date.getDate() === day ? date : null;
  }

  /** The number in an attribute when it is a whole one within the limits, else the default. */
  function wholeNumber(value, min, max, fallback) {
    // Number('') would be 0, so an empty or missing value is turned into NaN to reach the default.
    // The string "0" is not empty and stays 0.
    const number = Number(value || Number.NaN);
    return Number.isInteger(number) && number >= min && number <= max ? number : fallback;
  }

  // Both limits are included, and a limit that is null does not restrict.
  const isSelectable = ({ min, max }, date) => !(min && date < min) && !(max && date > max);

  // An attribute that is false is left out, and true becomes an empty attribute. Callers can
  // therefore pass conditions directly, while "false" as text, as for aria-selected, needs
  // String().
  function element(name, className, attributes = {}, content = []) {
    const made = document.createElement(name);
    made.className = className;
    for (const [key, value] of Object.entries(attributes)) {
      if (value !== false) made.setAttribute(key, value === true ? '' : value);
    }
    made.append(...content);
    return made;
  }

  // --- Drawing ---

  function navButton(step) {
    const label =
      step < 0 ? text('Vorheriger Monat', 'Previous month') : text('Nächster Monat', 'Next month');
    const attributes = { type: 'button', 'data-variant': 'ghost', 'data-size': 'icon-sm', 'data-cal': step };
    const button = element('button', 'button', { ...attributes, 'aria-label': label });
    button.innerHTML = icon(step < 0 ? 'chevron-left' : 'chevron-right');
    return button;
  }

  // Draws one day from the state alone. A click or key later reads the date back from data-date,
  // so that attribute must stay in the form parseDate understands.
  function dayButton(state, date, isOutside, dayLabel) {
    const [start, end] = state.sel;
    const isRange = state.mode === 'range';
    // With only a start chosen there is no end yet, and no day lies between.
    const isBetween = isRange && Boolean(end) && date > start && date < end;
    const attributes = {
      type: 'button',
      role: 'gridcell',
      'data-date': isoDate(date),
      'aria-label': dayLabel.format(date),
      'aria-selected': String(isSameDay(date, start) || isSameDay(date, end)),
      tabindex: -1,
      'data-outside': isOutside,
      'data-today': isSameDay(date, new Date()),
      'data-range-middle': isBetween,
      'data-range-start': isRange && isSameDay(date, start),
      'data-range-end': isRange && isSameDay(date, end ?? start),
      disabled: !isSelectable(state, date),
    };
    return element('button', 'calendar-day', attributes, [date.getDate()]);
  }

  /** A row for screen readers, which leaves the cells in the grid of their parent. */
  function row(cells) {
    // The last week may lie wholly outside the month, and a row without cells is an error to them.
    const role = cells.some((cell) => cell.hasAttribute('role')) ? 'row' : 'presentation';
    const made = element('div', 'calendar-row', { role }, cells);
    made.style.display = 'contents';
    return made;
  }

  function monthBlock(state, index, formats) {
    const first = addMonths(state.view, index);
    const isLast = index === state.months - 1;
    const caption = element('div', 'calendar-caption', { 'aria-live': 'polite' }, [
      formats.month.format(first),
    ]);
    // With several months side by side, only the first has the button back and only the last the
    // one forward. The empty span fills the place of the button back.
    const nav = element('div', 'calendar-nav', {}, [
      index === 0 ? navButton(-1) : document.createElement('span'),
    ]);
    if (isLast) nav.append(navButton(1));

    // Steps back to the first day of the week. 1 October 2026 is a Thursday (4); with weeks from
    // Monday (1), (4 - 1 + 7) % 7 = 3 days back is 28 September. The + 7 keeps the result from
    // being negative when the month begins on a Sunday.
    const gridStart = addDays(first, -((first.getDay() - state.weekStart + 7) % 7));
    const weekdays = Array.from({ length: 7 }, (_, day) => {
      // The full stop some languages put after a short name goes before the cut, so it cannot take
      // one of the two places.
      const name = formats.weekday.format(addDays(gridStart, day)).replace('.', '').slice(0, 2);
      return element('div', 'calendar-weekday', { role: 'columnheader' }, [name]);
    });
    // Six weeks fit any month: 31 days after at most 6 leading ones need 37 of the 42 cells, and
    // the height stays the same from month to month.
    const weeks = Array.from({ length: 6 }, (_, week) => {
      const cells = Array.from({ length: 7 }, (_, day) => {
        const date = addDays(gridStart, week * 7 + day);
        const isOutside = date.getMonth() !== first.getMonth();
        // Beside other months, an outside day could appear twice, so its cell stays empty but
        // keeps its place in the grid.
        if (isOutside && state.months > 1) return document.createElement('span');
        return dayButton(state, date, isOutside, formats.day);
      });
      return row(cells);
    });
    const grid = element(
      'div',
      'calendar-grid',
      { role: 'grid', 'aria-label': formats.month.format(first) },
      [row(weekdays), ...weeks],
    );
    return element('div', 'calendar-month', {}, [
      element('div', 'calendar-header', {}, [caption, nav]),
      grid,
    ]);
  }

  // Rebuilds everything from calendar._cal. The old buttons are gone afterwards, focus included,
  // so callers must look up the new button before focusing it.
  function renderCalendar(calendar) {
    const state = calendar._cal;
    const language = locale();
    const formats = {
      month: new Intl.DateTimeFormat(language, { month: 'long', year: 'numeric' }),
      weekday: new Intl.DateTimeFormat(language, { weekday: 'short' }),
      day: new Intl.DateTimeFormat(language, {
        weekday: 'long',
        day: 'numeric',
        month: 'long',
        year: 'numeric',
      }),
    };
    const months = Array.from({ length: state.months }, (_, index) => monthBlock(state, index, formats));
    calendar.replaceChildren(element('div', 'calendar-months', {}, months));
    // Days that are disabled or belong to a neighbouring month cannot be the tab stop. Among the
    // rest the selected day comes first, then today, then the first one.
    const days = [...calendar.querySelectorAll('.calendar-day:not([data-outside], :disabled)')];
    const tabStop =
      days.find((day) => day.getAttribute('aria-selected') === 'true') ??
      days.find((day) => day.hasAttribute('data-today')) ??
      days[0];
    if (tabStop) tabStop.tabIndex = 0;
  }

  /** The button of a day inside its own month. */
  const findDay = (calendar, date) =>
    calendar.querySelector(`.calendar-day[data-date="${isoDate(date)}"]:not([data-outside])`);

  // Changes the view only if the day is not drawn in its own month, so with several months shown
  // the view stays put while moving among them.
  function showDay(calendar, date) {
    if (findDay(calendar, date)) return;
    calendar._cal.view = addMonths(date, 0);
    renderCalendar(calendar);
  }

  // --- Selection ---

  function selectDate(calendar, date, withFocus) {
    const state = calendar._cal;
    if (state.mode === 'range') {
      // One chosen day is completed to a pair, sorted so that an earlier second click becomes the
      // start. With none or two chosen, the click begins a new range: 10 then 5 gives 5 to 10, and
      // a third click on 20 leaves only 20.
      state.sel = state.sel.length === 1 ? [state.sel[0], date].sort((a, b) => a - b) : [date];
    } else {
      // A second click on the chosen day clears it, unless data-required is "true".
      const isCleared = isSameDay(state.sel[0], date) && calendar.dataset.required !== 'true';
      state.sel = isCleared ? [] : [date];
    }
    const value = state.sel.map(isoDate);
    calendar.dataset.value = value.join(',');
    // A click on an outside day leads here, since findDay ignores such cells, and the view moves
    // to that day's month.
    if (!findDay(calendar, date)) state.view = addMonths(date, 0);
    renderCalendar(calendar);
    // Before the event: a date picker closes then, and the browser returns the focus only out of an open layer.
    if (withFocus) findDay(calendar, date)?.focus();
    // A range is complete with both ends; a single selection always is, even when it has just been
    // cleared.
    const complete = state.mode !== 'range' || state.sel.length === 2;
    fire(calendar, 'change', { value, dates: [...state.sel], complete });
  }

  function initCalendar(calendar) {
    // The state doubles as the mark that set-up is done, so repeated calls keep the selection and
    // the view.
    if (calendar._cal) return;
    const { value = '', month, months, mode, weekStart, min, max } = calendar.dataset;
    const isRange = mode === 'range';
    // Parts that are no dates are dropped before the first one or two are taken.
    const dates = value.split(',').map(parseDate).filter(Boolean);
    const sel = dates.slice(0, isRange ? 2 : 1).sort((a, b) => a - b);
    // The view starts at data-month, else at the earliest selected day, else today. Numbers
    // outside their limits fall back to one month and the language's first weekday.
    calendar._cal = {
      sel,
      view: addMonths(parseDate(month) ?? sel[0] ?? new Date(), 0),
      mode: isRange ? 'range' : 'single',
      months: wholeNumber(months, 1, 12, 1),
      weekStart: wholeNumber(weekStart, 0, 6, isGerman() ? 1 : 0),
      min: parseDate(min),
      max: parseDate(max),
    };
    calendar.setAttribute('role', 'application');
    setDefault(calendar, 'aria-label', text('Kalender', 'Calendar'));
    renderCalendar(calendar);
    const picker = calendar.closest('.date-picker');
    // Initial dates appear on the trigger without a change event. With none, the trigger keeps the
    // text from the markup.
    if (picker && sel.length > 0) showDates(picker, sel);
  }
  onInit('.calendar', initCalendar);

  tessel.calendar = {
    init: initCalendar,
    set(calendar, value) {
      // Sets the calendar up if that has not happened yet, because selectDate needs its state.
      initCalendar(calendar);
      const date = parseDate(value);
      if (date) selectDate(calendar, date);
    },
  };

  on('click', '.calendar [data-cal]', (button) => {
    const calendar = button.closest('.calendar');
    if (!calendar._cal) return;
    const { cal } = button.dataset;
    calendar._cal.view = addMonths(calendar._cal.view, Number(cal));
    renderCalendar(calendar);
    // The clicked button was replaced by the drawing, so the focus goes to its successor, and
    // repeated presses keep working from the keyboard.
    calendar.querySelector(`[data-cal="${cal}"]`).focus();
  });

  on('click', '.calendar-day', (day) => {
    const calendar = day.closest('.calendar');
    const date = parseDate(day.dataset.date);
    if (calendar?._cal && date) selectDate(calendar, date, true);
  });

  on('keydown', '.calendar-day', (day, event) => {
    const calendar = day.closest('.calendar');
    const steps = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -7, ArrowDown: 7 };
    if (!calendar?._cal || !(event.key in steps)) return;
    event.preventDefault();
    // Moves by days, across month ends too: down from 28 October leads to 4 November, and showDay
    // then turns the page.
    const target = addDays(parseDate(day.dataset.date), steps[event.key]);
    // At a limit the focus stays where it is, as a disabled button could not take it.
    if (!isSelectable(calendar._cal, target)) return;
    showDay(calendar, target);
    // Exactly one day stays in the tab order, so the old stop is removed before the new one is
    // set.
    for (const other of calendar.querySelectorAll('.calendar-day[tabindex="0"]')) other.tabIndex = -1;
    const button = findDay(calendar, target);
    button.tabIndex = 0;
    button.focus();
  });

  // --- Date picker ---

  /** Shows the selected dates on the trigger, and puts them into the hidden field, with which the page saves them. */
  function showDates(picker, dates) {
    const trigger = picker.querySelector('.date-picker-trigger');
    const label = trigger?.querySelector('span');
    if (label) {
      label.dataset.placeholder ||= label.textContent;
      const isShort = picker.dataset.format === 'short';
      const style = isShort ? { dateStyle: 'medium' } : { day: 'numeric', month: 'long', year: 'numeric' };
      const format = new Intl.DateTimeFormat(locale(), style);
      // With no dates the joined text is empty, and the remembered placeholder returns.
      label.textContent = dates.map((date) => format.format(date)).join(' – ') || label.dataset.placeholder;
    }
    trigger?.toggleAttribute('data-empty', dates.length === 0);
    const field = picker.querySelector('input[type="hidden"]');
    if (field) field.value = dates.map(isoDate).join(',');
  }

  on('change', '.date-picker .calendar', (calendar, { detail }) => {
    // Fields raise the same event, without dates.
    if (!detail?.dates) return;
    showDates(calendar.closest('.date-picker'), detail.dates);
    // Stays open after the first click of a range and after clearing, since the person is likely
    // to choose again.
    if (detail.complete && detail.dates.length > 0) closeLayerAround(calendar);
  });
}
// @end

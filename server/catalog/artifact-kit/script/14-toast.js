// @component toast | toast data-toast data-copy
{
  // Builds short notices and stacks them in one `.toaster` section, which is created on first use
  // and shown as a popover. A call to `toast` builds the element, appends it, raises the stack,
  // trims the oldest entries and only then starts the timer. Timer, remembered focus and leaving
  // state belong to each toast, while the stack is looked up in the DOM each time. The shortcuts
  // per type, the promise helper and clicks on `[data-toast]` all end in `toast`.
  const ICON_OF_TYPE = {
    success: 'circle-check',
    error: 'circle-alert',
    warning: 'triangle-alert',
    info: 'info',
    loading: 'loader-circle',
  };
  /** Length of the leave animation in the stylesheet. */
  const LEAVE_MS = 200;

  function toaster() {
    const present = document.querySelector('.toaster');
    if (present) return present;
    const made = document.createElement('section');
    made.className = 'toaster';
    made.setAttribute('aria-live', 'polite');
    made.setAttribute('aria-label', text('Benachrichtigungen', 'Notifications'));
    document.body.append(made);
    return made;
  }

  /** Shows the stack above everything, since a modal dialog would cover it. */
  function raise(stack) {
    stack.popover = 'manual';
    // The top layer is ordered by when things were shown, so a stack that was open before the
    // modal dialog has to be hidden and shown again to come out above it.
    if (isOpen(stack) && document.querySelector('dialog:modal')) stack.hidePopover();
    if (!isOpen(stack)) stack.showPopover();
  }

  function textBlock(className, content) {
    const block = document.createElement('div');
    block.className = className;
    block.textContent = content;
    return block;
  }

  function smallButton(className, onClick) {
    const button = document.createElement('button');
    button.type = 'button';
    button.className = className;
    button.addEventListener('click', onClick);
    return button;
  }

  function toast(title, options = {}) {
    const { description, type, action, max = 3 } = options;
    // `??` keeps an explicit 0, which closes the toast almost at once. Without a duration, a
    // loading toast stays until it is dismissed.
    const duration = options.duration ?? (type === 'loading' ? Number.POSITIVE_INFINITY : 4000);
    const element = document.createElement('div');
    element.className = 'toast';
    element.setAttribute('role', type === 'error' ? 'alert' : 'status');
    if (type) {
      element.dataset.type = type;
      // The own-property check keeps a type such as "constructor" from finding an inherited member
      // instead of an icon name.
      const name = Object.hasOwn(ICON_OF_TYPE, type) ? ICON_OF_TYPE[type] : '';
      element.innerHTML = icon(name, type === 'loading' ? 'icon spinner' : 'icon');
    }

    let timer = 0;
    let focusBefore = null;
    const isLeaving = () => element.hasAttribute('data-leaving');
    const dismiss = () => {
      if (isLeaving()) return;
      clearTimeout(timer);
      // Focus has to move back before the element is removed, or the browser would drop it and
      // keyboard users would lose their place.
      if (element.contains(document.activeElement)) focusBefore?.focus({ preventScroll: true });
      element.dataset.leaving = '';
      setTimeout(() => element.remove(), LEAVE_MS);
    };
    const schedule = () => {
      clearTimeout(timer);
      // An infinite duration must not reach `setTimeout`, which would treat it as 0 and close the
      // toast immediately.
      if (Number.isFinite(duration) && !isLeaving()) timer = setTimeout(dismiss, duration);
    };
    element.addEventListener('pointerenter', () => clearTimeout(timer));
    element.addEventListener('pointerleave', schedule);
    element.addEventListener('focusin', ({ relatedTarget }) => {
      clearTimeout(timer);
      // Moving between the toast's own buttons does not overwrite the element that had the focus
      // before.
      if (!element.contains(relatedTarget)) focusBefore = relatedTarget;
    });
    element.addEventListener('focusout', schedule);

    const body = textBlock('toast-body', '');
    body.append(textBlock('toast-title', title));
    if (description) body.append(textBlock('toast-description', description));
    element.append(body);
    if (action) {
      const button = smallButton('button', () => {
        try {
          action.onClick?.();
        } finally {
          dismiss();
        }
      });
      button.dataset.size = 'sm';
      button.textContent = action.label;
      element.append(button);
    }
    const close = smallButton('toast-close', dismiss);
    close.setAttribute('aria-label', text('Schließen', 'Close'));
    close.innerHTML = icon('x');
    element.append(close);

    const stack = toaster();
    stack.append(element);
    raise(stack);
    const shown = [...stack.querySelectorAll('.toast')];
    // With four toasts and a `max` of 3, the first goes without an animation. With two, the
    // difference is -1, and without `Math.max` the slice would still remove one.
    for (const oldest of shown.slice(0, Math.max(0, shown.length - max))) oldest.remove();
    schedule();
    return { dismiss, el: element };
  }

  for (const type of Object.keys(ICON_OF_TYPE)) {
    // `type` comes after the spread, so it wins over a type in the caller's options.
    toast[type] = (title, options) => toast(title, { ...options, type });
  }

  /** Shows how a promise goes on. Settles as the promise does. */
  toast.promise = (promise, texts) => {
    const loading = toast.loading(texts.loading);
    const show = (type, value) => {
      loading.dismiss();
      const title = texts[type];
      toast[type](typeof title === 'function' ? title(value) : title);
    };
    const result = Promise.resolve(promise).then(
      (value) => {
        show('success', value);
        return value;
      },
      (reason) => {
        show('error', reason);
        throw reason;
      },
    );
    // The toast has told of the failure, so a caller who ignores the result gets no error in the console.
    result.catch(() => {});
    return result;
  };

  tessel.toast = toast;
  // An element with the id "toast" also answers to window.toast, but is no property of its own.
  if (!Object.hasOwn(window, 'toast')) window.toast = toast;

  on('click', '[data-toast]', (button) => {
    if (button.closest('.command')) return;
    const { toast: title, toastDescription: description, toastType: type } = button.dataset;
    toast(title, { description, type });
  });
}
// @end

// @component overlay | dialog sheet drawer alertdialog data-open data-close
{
  function openDialog(dialog) {
    dialog.showModal();
    dialog.querySelector('.command-input')?.focus();
  }

  const isOutside = (dialog, { clientX, clientY }) => {
    const { left, right, top, bottom } = dialog.getBoundingClientRect();
    return clientX < left || clientX > right || clientY < top || clientY > bottom;
  };

  on('click', '[data-open]', (opener) => {
    const dialog = byId(opener.dataset.open);
    if (dialog instanceof HTMLDialogElement && !dialog.open) openDialog(dialog);
  });

  on('click', '[data-close]', (closer, event) => {
    if (!closest(event.target, '[data-open]')) closer.closest('dialog')?.close(closer.dataset.close);
  });

  // A selection that is dragged out of a field ends in a click on the dialog, so the press counts as well.
  let pressedBackdrop = null;
  document.addEventListener(
    'pointerdown',
    (event) => {
      const isBackdrop = event.target instanceof HTMLDialogElement && isOutside(event.target, event);
      pressedBackdrop = isBackdrop ? event.target : null;
    },
    true,
  );
  document.addEventListener('click', (event) => {
    const dialog = event.target;
    if (!(dialog instanceof HTMLDialogElement) || dialog !== pressedBackdrop || !dialog.open) return;
    if (isOutside(dialog, event) && dialog.getAttribute('role') !== 'alertdialog') dialog.close();
  });

  const FIRM = 'dialog[role="alertdialog"][data-dismissible="false"]';
  document.addEventListener(
    'cancel',
    (event) => {
      if (event.target instanceof Element && event.target.matches(FIRM)) event.preventDefault();
    },
    true,
  );
  // Browsers let a page refuse that event only once or twice in a row. A menu in the dialog still closes.
  on('keydown', FIRM, (dialog, event) => {
    const hasOpenLayer = dialog.querySelector('[popover]:popover-open');
    if (event.key === 'Escape' && !hasOpenLayer) event.preventDefault();
  });

  document.addEventListener('keydown', (event) => {
    if (!(event.metaKey || event.ctrlKey) || event.altKey || !event.key) return;
    const key = event.key.toLowerCase();
    const dialogs = [...document.querySelectorAll('dialog[data-hotkey]')];
    const dialog = dialogs.find((candidate) => candidate.dataset.hotkey.toLowerCase() === key);
    if (!dialog) return;
    event.preventDefault();
    if (event.repeat) return;
    if (dialog.open) dialog.close();
    else openDialog(dialog);
  });
}
// @end

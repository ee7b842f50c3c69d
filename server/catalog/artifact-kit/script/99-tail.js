// @tail
  /** Sets up the components below an element, by default in the whole page. Safe to call again. */
  tessel.init = (scope) => {
    for (const initialise of initialisers) {
      try {
        initialise(scope ?? document);
      } catch (error) {
        console.error('[tessel]', error);
      }
    }
  };

  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', () => tessel.init());
  else tessel.init();
})();
// @end

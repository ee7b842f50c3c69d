// @tail
  tessel.init = (scope = document) => {
    for (const init of inits) {
      try {
        init(scope);
      } catch (error) {
        console.error('[tessel]', error);
      }
    }
  };
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', () => tessel.init());
  else tessel.init();
})();
// @end

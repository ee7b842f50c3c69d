// @component carousel | carousel
{
  const viewportOf = (carousel) => carousel.querySelector('.carousel-viewport');

  // Reads everything from the present layout, so it can run at any time. The 2 pixels of tolerance
  // absorb fractional scroll offsets, which may stop just short of the end.
  function updateCarousel(carousel, viewport) {
    const offset = viewport.scrollLeft;
    const isAtEnd = offset >= viewport.scrollWidth - viewport.clientWidth - 2;
    for (const control of carousel.querySelectorAll('[data-carousel-prev]')) control.disabled = offset <= 2;
    for (const control of carousel.querySelectorAll('[data-carousel-next]')) control.disabled = isAtEnd;
    const items = [...viewport.querySelectorAll('.carousel-item')];
    const [first, second] = items.map((item) => item.getBoundingClientRect().left);
    // The distance between the first two items includes their gap. At an offset of 610 with a step
    // of 300, the quotient 2.03 rounds to 2 and marks the third dot. A single item uses the
    // viewport's width, and the final 1 prevents a division by zero while nothing has a size.
    const step = (second === undefined ? viewport.clientWidth : second - first) || 1;
    const current = Math.min(Math.round(offset / step), items.length - 1);
    for (const [index, dot] of carousel.querySelectorAll('.carousel-dots > *').entries()) {
      dot.setAttribute('aria-current', String(index === current));
    }
  }

  onInit('.carousel', (carousel) => {
    if (carousel._init) return;
    // Marks the carousel so that a repeated `init` adds no second listener, observer or set of
    // dots.
    carousel._init = true;
    const viewport = viewportOf(carousel);
    if (!viewport) return;
    carousel.setAttribute('role', 'region');
    carousel.setAttribute('aria-roledescription', 'carousel');
    // Makes the viewport focusable, which the arrow keys below depend on.
    viewport.tabIndex = 0;
    const items = [...viewport.querySelectorAll('.carousel-item')];
    for (const [index, item] of items.entries()) {
      item.setAttribute('role', 'group');
      item.setAttribute('aria-roledescription', 'slide');
      item.setAttribute('aria-label', `${index + 1} / ${items.length}`);
    }
    const dots = carousel.querySelector('.carousel-dots');
    // Dots that the page brings itself are kept; an empty container gets one button per item.
    if (dots?.childElementCount === 0) {
      for (const index of items.keys()) {
        const dot = document.createElement('button');
        dot.type = 'button';
        dot.className = 'carousel-dot';
        dot.dataset.carouselTo = index;
        dot.setAttribute('aria-label', `${text('Folie', 'Slide')} ${index + 1}`);
        dots.append(dot);
      }
    }
    let frame = 0;
    const update = () => {
      // Scroll events can come faster than frames. Dropping the pending request leaves at most one
      // layout reading per frame.
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => updateCarousel(carousel, viewport));
    };
    viewport.addEventListener('scroll', update, { passive: true });
    // Also when a carousel in a closed tab gets its size.
    new ResizeObserver(update).observe(viewport);
    // Sets the controls at once, without waiting for a frame.
    updateCarousel(carousel, viewport);
  });

  // Moves by one viewport width. The browser stops at either end, and the scroll event then
  // updates buttons and dots.
  const scrollPage = (viewport, direction) => viewport.scrollBy({ left: direction * viewport.clientWidth });

  on('keydown', '.carousel-viewport', (viewport, event) => {
    // Fields and buttons inside an item keep their own arrows.
    if (event.target !== viewport || !['ArrowLeft', 'ArrowRight'].includes(event.key)) return;
    // Without this the browser would add its own arrow-key scrolling to the page step.
    event.preventDefault();
    scrollPage(viewport, event.key === 'ArrowRight' ? 1 : -1);
  });

  on('click', '.carousel :is([data-carousel-to], [data-carousel-prev], [data-carousel-next])', (control) => {
    const viewport = viewportOf(control.closest('.carousel'));
    if (!viewport) return;
    if (control.hasAttribute('data-carousel-to')) {
      // An index without an item gives undefined, and the click does nothing.
      const item = viewport.querySelectorAll('.carousel-item')[control.dataset.carouselTo];
      if (!item) return;
      // Both positions are relative to the window, so their difference is the way still to go,
      // whatever the current offset. With the viewport at 100 and the item at 700 it scrolls by
      // 600; an item at -500 gives -600.
      const distance = item.getBoundingClientRect().left - viewport.getBoundingClientRect().left;
      viewport.scrollBy({ left: distance });
    } else {
      scrollPage(viewport, control.hasAttribute('data-carousel-next') ? 1 : -1);
    }
  });
}
// @end

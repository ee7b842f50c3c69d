/**
 * Returns the behaviour for scrolling by script, which the style sheet can't control: smooth, unless the person's
 * system asks for less motion.
 */
export function scrollBehavior(): ScrollBehavior {
  return matchMedia('(prefers-reduced-motion: reduce)').matches ? 'auto' : 'smooth';
}

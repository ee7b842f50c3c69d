/** The scripts for pictures that run inside the container and inside a web page. */

/**
 * Prints the screen as a base64 JPEG. With the arguments x, y, width and height, it frames that region and crops the
 * picture around it. The working folder is taken off the module path, since the agent's files lie there.
 */
export const SNAPSHOT_SCRIPT = `import sys
sys.path = [entry for entry in sys.path if entry]
import base64, io
from PIL import ImageDraw, ImageGrab
image = ImageGrab.grab(xdisplay=":1").convert("RGB")
W, H = image.size
if len(sys.argv) == 5:
    x, y, w, h = map(int, sys.argv[1:])
    x, y = min(x, W - 1), min(y, H - 1)
    w, h = max(1, min(w, W - x)), max(1, min(h, H - y))
    margin = max(64, min(w, h))
    draw = ImageDraw.Draw(image)
    for i in range(3):
        draw.rectangle((x - 3 + i, y - 3 + i, x + w + 2 - i, y + h + 2 - i), outline=(245, 158, 11))
    image = image.crop((max(0, x - margin), max(0, y - margin), min(W, x + w + margin), min(H, y + h + margin)))
image.thumbnail((1280, 1280))
jpeg = io.BytesIO()
image.save(jpeg, "JPEG", quality=78)
sys.stdout.write(base64.b64encode(jpeg.getvalue()).decode())
`;

/**
 * An expression that scrolls the smallest visible element with the text into view and gives its region in screen
 * pixels. It gives null in a background tab and when only invisible elements have the text.
 */
export function locateExpression(text: string): string {
  return `(${LOCATE_FUNCTION})(${JSON.stringify(text)})`;
}

const LOCATE_FUNCTION = String.raw`(text) => {
  const normalise = (value) => value.replace(/\s+/g, ' ').trim().toLowerCase();
  const wanted = normalise(text);
  if (document.hidden || !wanted || !document.body) return null;

  let best = null;
  let bestArea = Infinity;
  for (const element of document.body.querySelectorAll('*')) {
    const parts = [element.getAttribute('aria-label'), element.getAttribute('placeholder'), element.value, element.textContent];
    if (!normalise(parts.filter((part) => typeof part === 'string').join(' ')).includes(wanted)) continue;
    const { width, height, right, bottom } = element.getBoundingClientRect();
    const isVisible = width >= 4 && height >= 4 && right + window.scrollX > 0 && bottom + window.scrollY > 0
      && (element.checkVisibility?.({ checkOpacity: true, checkVisibilityCSS: true }) ?? true);
    if (isVisible && width * height < bestArea) [best, bestArea] = [element, width * height];
  }
  if (!best) return null;

  const { innerWidth, innerHeight, outerWidth, outerHeight, screenX, screenY } = window;
  let box = best.getBoundingClientRect();
  if (box.left < 0 || box.top < 0 || box.right > innerWidth || box.bottom > innerHeight) {
    best.scrollIntoView({ block: 'center', inline: 'nearest', behavior: 'instant' });
    box = best.getBoundingClientRect();
    if (box.right <= 0 || box.bottom <= 0 || box.left >= innerWidth || box.top >= innerHeight) return null;
  }
  const zoom = window.devicePixelRatio || 1;
  const border = Math.max(0, (outerWidth - innerWidth) / 2);
  const topBar = Math.max(0, outerHeight - innerHeight - border);
  const region = {
    x: (screenX + border + box.left) * zoom,
    y: (screenY + topBar + box.top) * zoom,
    width: box.width * zoom,
    height: box.height * zoom,
  };
  // The screen shows the new scroll position only some frames later. The timer is for a window that draws no frames.
  return new Promise((resolve) => {
    requestAnimationFrame(() => requestAnimationFrame(() => resolve(region)));
    setTimeout(() => resolve(region), 500);
  });
}`;

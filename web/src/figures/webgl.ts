let supported: boolean | undefined;

/** Whether this browser supports WebGL. Checked once, because a page may create only a few graphics contexts. */
export function supportsWebGl(): boolean {
  supported ??= probe();
  return supported;
}

function probe(): boolean {
  try {
    const canvas = document.createElement('canvas');
    const context = canvas.getContext('webgl2') ?? canvas.getContext('webgl');
    context?.getExtension('WEBGL_lose_context')?.loseContext();
    return context !== null;
  } catch {
    return false;
  }
}

import { boxAround, graphLinkPath, round } from './geometry.ts';
import type { GraphLayout, PlacedNode } from './layout.ts';

/** Margin around the agents of a department. */
const AREA = { x: 48, y: 52, width: 96, height: 112 };

export function linkKey({ kind, source, target }: { kind: string; source: string; target: string }): string {
  return `${kind} ${source} ${target}`;
}

/**
 * Moves and dims the elements of the graph without React, which would render hundreds of figures for each step of the
 * layout. The graph's components register their elements here.
 */
export class Painter {
  readonly nodes = new Map<string, HTMLButtonElement>();
  readonly links = new Map<string, SVGPathElement>();
  readonly areas = new Map<string, SVGGElement>();

  placeNode({ id, x, y }: PlacedNode): void {
    const element = this.nodes.get(id);
    if (element) element.style.transform = `translate(${round(x)}px, ${round(y)}px)`;
  }

  /** Moves all elements to their positions in the layout. */
  place({ nodes, links }: GraphLayout): void {
    for (const node of nodes.values()) this.placeNode(node);
    for (const { source, target, link } of links) {
      const path =
        link.kind === 'work'
          ? graphLinkPath(source, target)
          : `M${round(source.x)},${round(source.y)}L${round(target.x)},${round(target.y)}`;
      this.links.get(linkKey(link))?.setAttribute('d', path);
    }
    for (const [dept, element] of this.areas) {
      const box = boxAround([...nodes.values()].filter((node) => node.dept === dept));
      if (!box) continue;
      element.setAttribute('transform', `translate(${box.x - AREA.x}, ${box.y - AREA.y})`);
      const rect = element.querySelector('rect');
      rect?.setAttribute('width', String(box.width + AREA.width));
      rect?.setAttribute('height', String(box.height + AREA.height));
    }
  }

  /** Dims all agents except `focused`, or none if it is null. `marked` agents get a stronger ring. */
  focus(focused: ReadonlySet<string> | null, marked: ReadonlySet<string>): void {
    for (const [id, element] of this.nodes) {
      element.toggleAttribute('data-dim', focused !== null && !focused.has(id));
      element.toggleAttribute('data-marked', marked.has(id));
    }
    for (const [key, element] of this.links) {
      const [, source = '', target = ''] = key.split(' ');
      element.toggleAttribute('data-dim', focused !== null && !(focused.has(source) && focused.has(target)));
    }
    for (const element of this.areas.values()) element.toggleAttribute('data-dim', focused !== null);
  }
}

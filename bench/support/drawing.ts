import { untilDrawn } from './frame-timing'

/** Measures how long unstyled elements take to render in a scrolling column, as a baseline. */
export async function drawPlain(create: () => Element[]): Promise<number> {
  const column = document.body.appendChild(document.createElement('div'))
  column.style.cssText = 'position: fixed; inset: 0 auto 0 0; width: 360px; overflow: auto'
  const taken = await untilDrawn(() => column.append(...create()))
  column.remove()
  return taken
}

/** Creates an element with one span for each text. */
export function plainElement(tag: string, texts: readonly unknown[]): HTMLElement {
  const element = document.createElement(tag)
  for (const text of texts)
    element.appendChild(document.createElement('span')).textContent = String(text)
  return element
}

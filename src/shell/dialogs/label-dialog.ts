/**
 * Gives a modal its accessible name; call it on `will-present`. The element with the dialog role is
 * in Ionic's shadow DOM, which `aria-labelledby` cannot reach and which copies `aria-label` only
 * once.
 */
export function labelDialog({ target }: Event, label: string): void {
  if (target instanceof Element)
    target.shadowRoot?.querySelector('[role=dialog]')?.setAttribute('aria-label', label)
}

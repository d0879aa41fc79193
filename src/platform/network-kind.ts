/**
 * Reduces the browser's connection type to three kinds: ethernet counts as wifi, a missing or
 * other type as unknown.
 */
export type NetworkKind = 'wifi' | 'cellular' | 'unknown'

declare global {
  interface Navigator {
    /** Only some mobile browsers name the type. */
    readonly connection?: { type?: string }
  }
}

export function networkKind(): NetworkKind {
  const type = globalThis.navigator?.connection?.type
  if (type === 'wifi' || type === 'ethernet') return 'wifi'
  return type === 'cellular' ? type : 'unknown'
}

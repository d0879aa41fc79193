declare global {
  /** How much work the page did, by name; read from outside with a debugger or by tests. */
  var __kivWork: Record<string, number> | undefined
}

/** Adds to the counter `name`, and to that of `name` at `scope` when one is given. */
export function countWork(name: string, amount = 1, scope?: string): void {
  const counters = (globalThis.__kivWork ??= {})
  counters[name] = (counters[name] ?? 0) + amount
  if (scope === undefined) return
  const scoped = `${name}@${scope}`
  counters[scoped] = (counters[scoped] ?? 0) + amount
}

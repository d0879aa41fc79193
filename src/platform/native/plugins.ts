import type { ShellBridge } from './bridge'

/**
 * Returns a global that a shell has set, provided that it has the given method. Checking for the
 * name alone is not enough, because a browser also exposes every element's id as a global.
 */
export function shellGlobal<Bridge>(name: string, method: keyof Bridge): Bridge | undefined {
  // The shell is trusted to implement the rest of the interface.
  const bridge = Reflect.get(globalThis, name) as Bridge | undefined
  return typeof bridge?.[method] === 'function' ? bridge : undefined
}

export const getShellBridge = (): ShellBridge | undefined =>
  shellGlobal<ShellBridge>('kivShell', 'plugin')

/** Returns a plugin of the native shell, or undefined in a browser or if the shell lacks it. */
export const shellPlugin = <Plugin extends object>(name: string): Plugin | undefined =>
  // The name determines the interface.
  getShellBridge()?.plugin(name) as Plugin | undefined

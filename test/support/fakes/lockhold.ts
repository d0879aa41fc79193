import { vi } from 'vitest'
import { answer } from '@dev/lockhold/operations'
import { changeVault, type Vault } from '@dev/lockhold/vault'

const SITE = 'http://localhost'

/**
 * Installs the stand-in for the key-vault extension in this process, unlocked and open to the page.
 * `vi.unstubAllGlobals` removes it.
 */
export async function installLockhold(contents: Partial<Vault>): Promise<void> {
  let stored: Record<string, unknown> = {}
  const local = {
    get: async (key: string) => structuredClone({ [key]: stored[key] }),
    set: async (values: object) => void (stored = { ...stored, ...structuredClone(values) }),
  }
  vi.stubGlobal('chrome', { storage: { local } })
  await changeVault(() => ({ ...contents, sites: [SITE] }))
  const call = (operation: string) => async (argument: unknown) => {
    // Messages to an extension travel as JSON.
    const message = JSON.stringify(await answer(SITE, operation, copyOf(argument)))
    return message === undefined ? undefined : JSON.parse(message)
  }
  vi.stubGlobal(
    'kiv',
    new Proxy(
      { protocol: 'kiv-lockhold/1' },
      { get: (own, name: string) => Reflect.get(own, name) ?? call(name) },
    ),
  )
}

const copyOf = (value: unknown): unknown =>
  value === undefined ? undefined : JSON.parse(JSON.stringify(value))

/*
 * Runs the password prompts for an identity's keys and for a pool key against a scripted screen.
 * `makeScreen` feeds passwords to the prompt loop and records the toasts, while `makeKeys` gives a
 * cold key that opens only with `tulip`. The pool test uses real `KeyStore` objects instead, so
 * sealing and opening run too.
 */
import { expect, it, vi } from 'vitest'
import type { ColdKeyAccess } from '@/keys/identity/key-access'
import { KeyStore } from '@/keys/sealed/key-store'
import { WrongColdKeyPasswordError } from '@/keys/sealed/sealing'
import { unlockKeysIfNeeded, unlockPoolIfNeeded } from './key-unlock'

/** A fake UI that submits these passwords in turn, then cancels. */
function makeScreen(...passwords: string[]) {
  const toasts: string[] = []
  const present = vi.fn(async () => {
    // An empty string is still a submitted password. Only a used-up list, where `shift` gives
    // undefined, cancels, which also ends the loop if it prompts more often than expected.
    const password = passwords.shift()
    return password === undefined ? { role: 'cancel' } : { role: 'confirm', data: { password } }
  })
  const toast = ({ message }: { message: string }) => toasts.push(message)
  // Only this prefix is cut, so `common.error` stays whole in the toasts.
  return { t: (key: string) => key.replace('profile.coldkey.', ''), present, toast, toasts }
}

function makeKeys(locked: Partial<ColdKeyAccess> = {}) {
  const unlock = vi.fn(async (_: string, password: string) => {
    if (password !== 'tulip') throw new WrongColdKeyPasswordError()
  })
  const lock = { isUnlocked: async () => false, hasUserPassword: async () => true, unlock }
  const adoptVaultSalt = vi.fn(async () => {})
  return { cold: { ...lock, ...locked } as ColdKeyAccess, hot: { adoptVaultSalt } }
}

it('asks again after a wrong password, then moves the hot key to the vault salt', async () => {
  const [screen, keys] = [makeScreen('', 'tulip'), makeKeys()]
  expect(await unlockKeysIfNeeded('anna', screen, keys)).toBe(true)
  expect(screen.toasts).toEqual(['wrong_password'])
  expect(keys.hot.adoptVaultSalt).toHaveBeenCalledWith('anna', 'tulip')
})

it('returns false and shows a notice when the user cancels', async () => {
  const screen = makeScreen()
  expect(await unlockKeysIfNeeded('anna', screen, makeKeys())).toBe(false)
  expect(screen.present).toHaveBeenCalledOnce()
  expect(screen.toasts).toEqual(['unlock_skipped'])
})

it('shows any other error and stops asking', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const keys = makeKeys()
  // The password is accepted and only the later move to the vault salt fails, which still makes
  // the result false.
  keys.hot.adoptVaultSalt.mockRejectedValue(new Error('no key'))
  const screen = makeScreen('tulip', 'tulip')
  expect(await unlockKeysIfNeeded('anna', screen, keys)).toBe(false)
  expect(screen.toasts).toEqual(['common.error'])
})

it.each([
  ['the extension holds the key', {}],
  ['the store is open', { isUnlocked: async () => true, hasUserPassword: async () => true }],
  ['no password was set', { isUnlocked: async () => false, hasUserPassword: async () => false }],
])('does not ask for a password when %s', async (_, lock) => {
  const screen = makeScreen()
  // `cold` is replaced, not merged, so in the first case `hasUserPassword` is really absent, which
  // counts as usable.
  const keys = { ...makeKeys(), cold: lock as ColdKeyAccess }
  expect(await unlockKeysIfNeeded('anna', screen, keys)).toBe(true)
  expect(screen.present).not.toHaveBeenCalled()
})

it('asks for a password when only the pool key is locked', async () => {
  const owner = new KeyStore()
  await owner.unlockKeyStore('tulip')
  const pool = { sealed: await owner.sealWithKeyStore('private key') }
  // The new store cannot open what `owner` sealed until it is given `tulip`.
  const [screen, store] = [makeScreen('rose', 'tulip'), new KeyStore()]
  expect(await unlockPoolIfNeeded(pool, screen, store)).toBe(true)
  expect(screen.toasts).toEqual(['wrong_password'])
  expect(await store.openWithKeyStore(pool.sealed)).toBe('private key')
  // These screens cancel at the first prompt, which would give false. True therefore means that
  // nothing was asked: the store is already open, or there is no pool.
  expect(await unlockPoolIfNeeded(pool, makeScreen(), store)).toBe(true)
  expect(await unlockPoolIfNeeded(undefined, makeScreen(), store)).toBe(true)
})

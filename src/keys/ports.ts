import { definePorts, REQUIRED } from '@/base/ports'
import type { KeyDatabase } from './rows'

/** A hot key in the form shared between an avatar's devices. */
export interface HotKeyEntry {
  pk: string
  /** The private key, encrypted to the avatar's cold key. */
  wk: string
  at: number
}

/** API of Lockhold, the browser extension that can hold an avatar's private keys. */
export interface Lockhold {
  status(): Promise<{ connected: boolean; unlocked: boolean; hasProfile: boolean }>
  identity(): Promise<{ did: string; coldPublicKey: string; hotPublicKey: string; name: string }>
  proveDidOwnership(): Promise<{ coldPublicKey: string; signature: string }>
  /**
   * Signs an event's canonical JSON. Given `{type: "raw", value}`, signs the string `value`
   * instead.
   */
  signMetadata(event: Record<string, unknown>): Promise<{ sig: string }>
  signContent(content: Record<string, unknown>): Promise<{ csg: unknown }>
  signInviteToken(claim: {
    chatId: string
    inviterDid: string
    expiresIn?: number
  }): Promise<{ token: string }>
  openContent(
    entries: { messageId: string; d: string; k: string; p: string }[],
  ): Promise<(string | null)[]>
}

/** The calls that the key layer makes to higher layers. */
export interface KeyPorts {
  /** Returns the page's database, for callers that pass none. */
  database(): KeyDatabase
  /** Caches the results of `read` until one of the tables changes. If null, nothing is cached. */
  cacheUntilTablesChange:
    | (<Key, Result>(
        tables: readonly string[],
        read: (key: Key) => Promise<Result>,
      ) => (key: Key) => Promise<Result>)
    | null
  /** If null, only the hot key of the member's active seat is accepted. */
  keysAt: HotKeyLookup | null
  /** Returns the key-vault extension, or null if it is not installed. */
  lockhold: (() => Lockhold | null) | null
  /** Returns the account's storage, or null while the account has none. */
  personalState: (() => PersonalState | null) | null
}

/** Returns the hot keys that may have signed a member's event at `ts` (µs), most likely first. */
export type HotKeyLookup = (chatId: string, did: string, ts: number) => Promise<string[]>

/** The storage that the devices of an account share. */
export interface PersonalState {
  /** Resolves to whether the key was stored. */
  publishHotKey(entry: HotKeyEntry): Promise<boolean>
}

export const keyPorts = definePorts<KeyPorts>('keys', {
  database: REQUIRED,
  cacheUntilTablesChange: null,
  keysAt: null,
  lockhold: null,
  personalState: null,
})

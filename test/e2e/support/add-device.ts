import type { Page } from 'playwright'
import { expect } from 'vitest'
import type { ChatRow, LocalUserRow, PoolConfig } from '@/storage/schema'
import { until } from '../../support/until'
import { readTable } from './people'

const read = async <Row>(page: Page, table: string) => (await readTable(page, table)) as Row[]

/** Waits for the page's account. */
export const readUser = (page: Page) =>
  until(async () => {
    const [user] = await read<LocalUserRow>(page, 'localUsers')
    return user ?? expect.unreachable('no local user yet')
  })

/**
 * Makes a blank profile another device of the account. It gets the identity, the vault pool and the
 * storage chat's keys, and keeps its own device id. All else must arrive over the relay.
 */
export async function addDevice(from: Page, to: Page): Promise<void> {
  await to.goto('/')
  const [user, { syncChatId, vaultPoolId }] = await Promise.all([readUser(to), readUser(from)])
  const rows = {
    localUsers: [{ ...user, syncChatId, vaultPoolId }],
    avatars: (await read<object>(from, 'avatars')).map((row) => ({ ...row, localUserId: user.id })),
    coldKeys: await read(from, 'coldKeys'),
    hotKeys: await read(from, 'hotKeys'),
    pools: (await read<PoolConfig>(from, 'pools')).filter(({ id }) => id === vaultPoolId),
    chatKeys: (await read<{ chatId: string }>(from, 'chatKeys')).filter(
      ({ chatId }) => chatId === syncChatId,
    ),
    chats: (await read<ChatRow>(from, 'chats'))
      .filter(({ id }) => id === syncChatId)
      .map((chat) => ({ ...chat, assemblyMissing: 'genesis' })),
  }
  await to.evaluate(
    (tables) =>
      new Promise((done, failed) => {
        const opening = indexedDB.open('ChatDB')
        opening.onsuccess = () => {
          const writing = opening.result.transaction(Object.keys(tables), 'readwrite')
          for (const [name, list] of Object.entries(tables))
            for (const row of list) writing.objectStore(name).put(row)
          writing.oncomplete = () => done(null)
          writing.onerror = () => failed(writing.error)
        }
      }),
    rows,
  )
  await to.goto('/')
}

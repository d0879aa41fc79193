import type { Page } from 'playwright'
import { expect } from 'vitest'
import type { ChatRow, LocalUserRow, PoolConfig } from '@/storage/schema'
import { until } from '../support/until'
import { readTable } from './support/people'
import { DESKTOP, test, waitForTexts } from './support/screens'

const read = async <Row>(page: Page, table: string) => (await readTable(page, table)) as Row[]

const readUser = (page: Page) =>
  until(async () => {
    const [user] = await read<LocalUserRow>(page, 'localUsers')
    return user ?? expect.unreachable('no local user yet')
  })

/**
 * Makes a blank profile another device of the account. It gets the identity, the vault pool and the
 * storage chat's keys, and keeps its own device id. All else must arrive over the relay.
 */
async function addDevice(from: Page, to: Page): Promise<void> {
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

test("an account's chats follow it to a second device, in both directions", async ({ visitor }) => {
  const [phone, laptop] = await Promise.all([visitor('Anna', DESKTOP), visitor('Laptop', DESKTOP)])
  await phone.page.goto('/')
  await phone.createIdentity()
  await phone.createChat('Tea')
  await phone.say('From the phone')
  await until(async () => expect((await readUser(phone.page)).syncChatId).toContain(':sync:'))

  await addDevice(phone.page, laptop.page)
  const rowsOn = ({ page }: typeof phone) => page.locator('[data-testid^=chat-row-]')
  await rowsOn(laptop).filter({ hasText: 'Tea' }).click()
  await laptop.isIn('Tea')
  await waitForTexts([laptop], ['From the phone'])
  await laptop.say('From the laptop')
  await waitForTexts([phone, laptop], ['From the phone', 'From the laptop'])
  await laptop.createChat('Coffee')
  await rowsOn(phone).filter({ hasText: 'Coffee' }).waitFor()

  for (const device of [phone, laptop]) {
    expect(await rowsOn(device).count()).toBe(2)
    await until(async () => {
      const values = await read<{ name: string }>(device.page, 'collectionValues')
      expect(values.filter(({ name }) => name === 'devices')).toHaveLength(2)
    })
    expect(device.complaints).toEqual([])
  }
})

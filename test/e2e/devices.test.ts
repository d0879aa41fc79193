/*
 * Links a second device to an account and checks that chats and messages travel both ways. The
 * phone creates a chat before the link and the laptop creates one after it, and each must turn up
 * on the other device.
 */
import { expect } from 'vitest'
import { until } from '../support/until'
import { addDevice, readUser } from './support/add-device'
import { readTable } from './support/people'
import { DESKTOP, test, waitForTexts } from './support/screens'

test("an account's chats follow it to a second device, in both directions", async ({ visitor }) => {
  const [phone, laptop] = await Promise.all([visitor('Anna', DESKTOP), visitor('Laptop', DESKTOP)])
  await phone.page.goto('/')
  await phone.createIdentity()
  await phone.createChat('Tea')
  await phone.say('From the phone')
  // The account needs its sync chat before a device can be added, and its id is stored some time
  // after the identity is created.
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
    // The rows are 'Tea' and 'Coffee', so the sync chat must not be listed among them.
    expect(await rowsOn(device).count()).toBe(2)
    await until(async () => {
      const values = (await readTable(device.page, 'collectionValues')) as { name: string }[]
      // Each device must know of both, itself included.
      expect(values.filter(({ name }) => name === 'devices')).toHaveLength(2)
    })
    expect(device.complaints).toEqual([])
  }
})

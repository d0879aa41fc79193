/*
 * Drives the theme editor, the import and the sharing of themes through the UI, with two devices
 * of one account in the first test and two users in the second. Results are read from the page's
 * computed colours and from its IndexedDB tables, on the acting side and on the other one. Storing
 * and syncing go on after a click has returned, so these reads are mostly repeated with `until`.
 */
import { readFile } from 'node:fs/promises'
import { expect } from 'vitest'
import type { LocalUserRow, ThemeRow } from '@/storage/schema'
import { until } from '../support/until'
import { accessibilityFaults } from './support/accessibility'
import { addDevice, readUser } from './support/add-device'
import { readTable } from './support/people'
import { DESKTOP, setUpTwoUserChat, test, type Visitor } from './support/screens'

const SAMPLE = 'public/themes/military.kivtheme'

const themesOn = async ({ page }: Visitor) => (await readTable(page, 'themes')) as ThemeRow[]

/**
 * An unregistered custom property comes back as the text it was set to, so callers compare it with
 * `#1188cc`. A real property such as `backgroundColor` is returned as `rgb(…)` instead.
 */
const colourOf = ({ page }: Visitor, name = '--kiv-brand') =>
  page.evaluate(
    (variable) => getComputedStyle(document.documentElement).getPropertyValue(variable),
    name,
  )

const waitForColour = (visitor: Visitor, brand: string) =>
  until(async () => expect(await colourOf(visitor)).toBe(brand))

async function importTheme({ page, see }: Visitor, file: string): Promise<void> {
  // The wait starts before the click and is awaited after it; otherwise the chooser could open
  // before anything listens for it.
  const chooser = page.waitForEvent('filechooser')
  await see('theme-import-button').click()
  await (await chooser).setFiles(file)
}

async function setColour({ see }: Visitor, token: string, colour: string): Promise<void> {
  await see(`theme-editor-color-${token}`).evaluate((input: HTMLInputElement, value) => {
    // Assigning `value` from a script fires no event, so the editor learns of the colour only
    // through the `input` event sent by hand.
    input.value = value
    input.dispatchEvent(new Event('input'))
  }, colour)
}

test('an own theme is edited, survives a reload and follows the account to another device', async ({
  visitor,
}) => {
  const [phone, laptop] = await Promise.all([visitor('Anna', DESKTOP), visitor('Laptop', DESKTOP)])
  await phone.page.goto('/')
  await phone.createIdentity()
  // The second device is added only once the account's row names a sync chat.
  await until(async () => expect((await readUser(phone.page)).syncChatId).toContain(':sync:'))
  await addDevice(phone.page, laptop.page)

  await phone.page.goto('/profile/look')
  // A theme that was not touched is not kept.
  await phone.see('theme-create-button').click()
  await phone.page.locator('[data-loaded=true]').waitFor()
  await phone.page.keyboard.press('Escape')
  await until(async () => expect(await themesOn(phone)).toEqual([]))

  await phone.see('theme-create-button').click()
  await setColour(phone, 'brand', '#1188cc')
  await until(async () => expect((await themesOn(phone))[0]!.tokens['brand']).toBe('#1188cc'))
  // This colour puts the theme into a faulty state: an error shows, applying is blocked and the
  // saved note is empty. `#1188cc`, stored just before, stays the last good version and is what
  // applying gives after the reload.
  await setColour(phone, 'text', '#000000')
  await phone.see('theme-editor-error').waitFor()
  expect(await phone.see('theme-editor-apply').isDisabled()).toBe(true)
  expect(await phone.see('theme-editor-saved').textContent()).toBe('')

  // The state with the fault was never stored.
  await phone.page.reload()
  await phone.see('theme-editor-apply').click()
  await waitForColour(phone, '#1188cc')
  await waitForColour(laptop, '#1188cc')

  await setColour(phone, 'brand', '#cc4411')
  await phone.see('theme-editor-done').click()
  await waitForColour(phone, '#cc4411')
  await waitForColour(laptop, '#cc4411')
  // The laptop has shown `#1188cc` and then `#cc4411`, yet both belong to one theme and must end
  // as one row.
  await until(async () => expect(await themesOn(laptop)).toHaveLength(1))
  expect(await accessibilityFaults(phone.page)).toEqual([])

  await phone.page.reload()
  await laptop.page.reload()
  for (const device of [phone, laptop]) {
    await waitForColour(device, '#cc4411')
    expect(device.complaints).toEqual([])
  }
  // The laptop has received each version as a file of its own.
  for (const device of [phone, laptop])
    await until(async () => expect(await themesOn(device)).toHaveLength(1))

  // The phone chooses the theme again that the laptop has deleted.
  const [onLaptop] = await themesOn(laptop)
  await laptop.page.goto('/profile/look')
  await laptop.see(`theme-remove-${onLaptop!.key}`).click()
  await laptop.page.locator('[data-testid^=confirm-dialog-button-destructive]').click()
  await until(async () => expect(await colourOf(phone)).not.toBe('#cc4411'))
  // Deleting on the laptop took the colour off the phone, but the phone still has its row, so the
  // key can be read here. Choosing it has to bring the colour back on both devices.
  const [onPhone] = await themesOn(phone)
  await phone.page.goto('/profile/look')
  await phone.see(`theme-option-${onPhone!.key}`).click()
  for (const device of [phone, laptop]) await waitForColour(device, '#cc4411')
})

test("a theme in a message is applied on request, and a tab's first frame has its colours", async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  await boris.page.goto('/profile/look')
  await importTheme(boris, SAMPLE)
  await waitForColour(boris, '#5f7032')
  const { key } = JSON.parse(JSON.stringify((await themesOn(boris))[0])) as ThemeRow
  await boris.see(`theme-share-${key}`).click()
  await boris.see('theme-share-chat-selector').getByText('Tea').click()

  await anna.see('theme-message').getByText('Military').waitFor()
  // Receiving the theme changes nothing yet: Anna keeps her colour until she applies it.
  expect(await colourOf(anna)).toBe('#8a2be2')
  await anna.see('theme-message-apply').click()
  await waitForColour(anna, '#5f7032')
  // The theme has the same key for both users, so Anna's setting can be compared with the key from
  // Boris's table.
  await until(async () => {
    const [user] = (await readTable(anna.page, 'localUsers')) as LocalUserRow[]
    expect(user!.settings['themeKey']).toBe(key)
  })
  const [{ source }] = (await themesOn(anna)) as [ThemeRow]
  expect(source).toBe(await readFile(SAMPLE, 'utf8'))

  const early = await anna.context.newPage()
  await early.route('**/assets/*.js', () => {}) // The app never loads.
  // The script requests are left without an answer, so waiting for the load event would time out.
  // `commit` returns as soon as the navigation has begun to receive its document.
  await early.goto('/', { waitUntil: 'commit' })
  await until(async () =>
    expect(await early.evaluate(() => getComputedStyle(document.body).backgroundColor)).toBe(
      'rgb(20, 23, 15)',
    ),
  )
  expect([...anna.complaints, ...boris.complaints]).toEqual([])
})

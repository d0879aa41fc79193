/*
 * Changes one member's profile through the app's own command interface and watches the other
 * member's page follow. The picture is looked for next to a message, so Anna has to send one
 * before anything can be seen.
 */
import { readFile } from 'node:fs/promises'
import { expect } from 'vitest'
import { until } from '../support/until'
import { setUpTwoUserChat, test, type Visitor } from './support/screens'

/** Sends a contract command through the page's chat store, since no screen edits a profile yet. */
const command = ({ page }: Visitor, name: string, params: object) =>
  page.evaluate(
    `document.querySelector('[data-v-app]').__vue_app__.config.globalProperties.$pinia._s
      .get('chat').facade.command(${JSON.stringify(name)}, ${JSON.stringify(params)})`,
  )

test("a member's new picture and name appear, and the picture goes again", async ({ visitor }) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  await anna.sendNumbers(1, 1)
  const image = await readFile('test/fixtures/media/moving.gif', 'base64')
  const pictures = boris.page.locator('.message').getByTestId('picture-frame-frozen')

  expect(await command(anna, 'profile.image', { image })).toMatchObject({ ok: true })
  await command(anna, 'profile.name', { name: 'Annie' })
  await until(async () => expect(await pictures.getAttribute('aria-label')).toBe('Annie'))
  // After the reload the page starts afresh, so the picture has to come from what was stored or
  // fetched, not from the old page's memory.
  await boris.page.reload()
  await pictures.waitFor()

  await command(anna, 'profile.image', { image: '' })
  await pictures.waitFor({ state: 'detached' })
})

import { expect } from 'vitest'
import { until } from '../support/until'
import { readTable } from './support/people'
import { DESKTOP, setUpTwoUserChat, PHONE, rowsInView, test, type Visitor } from './support/screens'

/**
 * Returns the numbers of the visible messages. With `isWhole`, also asserts that the rendered ones
 * are consecutive.
 */
async function numbersInView({ page }: Visitor, isWhole = true): Promise<number[]> {
  const { held, seen } = await page.evaluate(() => {
    const frame = document.querySelector('[data-testid=messages-scroll-wrapper]')!
    const { top, bottom } = frame.getBoundingClientRect()
    const rows = [...document.querySelectorAll('[data-testid=msg-text]')].map((text) => ({
      number: Number(text.textContent.replace('message ', '')),
      at: text.getBoundingClientRect(),
    }))
    const inView = rows.filter(({ at }) => at.top >= top && at.bottom <= bottom)
    return { held: rows.map(({ number }) => number), seen: inView.map(({ number }) => number) }
  })
  if (isWhole) expect(held).toEqual(held.map((_, place) => (held[0]! + place) % MANY))
  return seen
}
const MANY = 800

/** Scrolls until a message is visible, asserting that each view overlaps the previous one. */
async function readUntil(person: Visitor, number: number, wheel: number): Promise<void> {
  // A chat that is still opening has not reached its scroll position yet.
  await person.page.locator('[data-testid=messages-scroll-wrapper][aria-busy=false]').waitFor()
  let before = await numbersInView(person)
  for (let turns = 0; !before.includes(number); turns++) {
    await person.scroll(wheel)
    const seen = await numbersInView(person)
    expect(seen.filter((each) => before.includes(each))).not.toEqual([])
    expect(turns).toBeLessThan(MANY / 4)
    before = seen
  }
}

test('shows a long history without gaps while scrolling, jumping and catching up', async ({
  visitor,
}) => {
  const [anna, boris] = await Promise.all([visitor('Anna', PHONE), visitor('Boris', DESKTOP)])
  const write = () =>
    anna.withEngine(({ chat, count }) => engine.write(chat, count), { count: MANY })
  const isAt = (number: number, person = boris) =>
    until(async () => expect(await numbersInView(person)).toContain(number))
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  await write()

  // A new member starts at the end of the existing history.
  await boris.openInvite(await anna.copyLink())
  await boris.createIdentity()
  await boris.isIn('Tea')
  await boris.message(`message ${MANY - 1}`).waitFor()
  // Boris scrolls up while the rest is still syncing.
  await boris.scroll(-500)
  const [top = 0] = await numbersInView(boris, false)
  const known = () => readTable(boris.page, 'messagesView')
  await until(async () => expect((await known()).length).toBeGreaterThan(MANY))
  await isAt(top)
  // Some of the first messages may have come before the middle of the history.
  await readUntil(boris, Math.max(top - 150, 0), -400)

  const rows = (await known()) as { id: string; content: string }[]
  const { id = '' } = rows.find(({ content }) => content === 'message 200') ?? {}
  await boris.page.goto(`${boris.page.url()}&msg=${id}`)
  await isAt(200)
  await boris.useMessageMenu('message 200', 'pin')
  await boris.see('back-to-latest').click()
  await isAt(MANY - 1)
  await boris.see('pinned-bar').getByText('message 200').click()
  await isAt(200)
  await boris.see('back-to-latest').click()
  await isAt(MANY - 1)

  // The up arrow edits Anna's last message, and no older one while the last is far below.
  await anna.see('pinned-bar').getByText('message 200').click()
  await isAt(200, anna)
  await anna.see('message-input').press('ArrowUp')
  await anna.see('back-to-latest').click()
  await isAt(MANY - 1, anna)
  await anna.see('message-input').press('ArrowUp')
  await anna
    .see('edit-preview')
    .getByText(`message ${MANY - 1}`)
    .waitFor()

  // Far more than one window of messages arrives while Boris is in another chat. He then reads them
  // all.
  await boris.createChat('Work')
  await write()
  // Only now do the others learn that Anna has more messages.
  await anna.page.reload()
  await boris.page.locator('[data-testid^=chat-unread-]').getByText(`${MANY}`).waitFor()
  await boris.choose('Tea')
  await isAt(0)
  await readUntil(boris, MANY - 1, 400)
  await boris.page.locator('[data-testid^=chat-unread-]').waitFor({ state: 'detached' })
  for (const { complaints } of [anna, boris]) expect(complaints).toEqual([])
})

test("new messages don't move what the user is reading", async ({ visitor }) => {
  const { anna, boris, both } = await setUpTwoUserChat(visitor)
  const topOf = async (text: string) => (await boris.message(text).boundingBox())!.y
  const isInView = async (text: string) =>
    until(async () => expect(await topOf(text)).toBeLessThan(700))
  await anna.sendNumbers(1, 30)
  await boris.message('30').waitFor()
  await boris.see('back-to-latest').click()
  await isInView('30')

  // Messages less than a second apart count as a burst.
  await boris.page.waitForTimeout(1100)
  await anna.say('a single one')
  await isInView('a single one')
  await boris.say('an own one')
  await isInView('an own one')

  // A burst arrives, first while at the bottom and then while scrolled up.
  const news = boris.see('back-to-latest').getByText(/\d/)
  await anna.sendNumbers(101, 140)
  await news.waitFor()
  await isInView('an own one')
  await boris.scroll(-400)
  const [[text, , top] = []] = await rowsInView(boris)
  await anna.sendNumbers(201, 260)
  // Rows far from the viewport are not drawn, so their arrival shows in the list and the counter.
  await boris.page.locator('[data-testid^=chat-row-]').getByText('260', { exact: true }).waitFor()
  await until(async () => expect(parseInt(await news.innerText())).toBeGreaterThanOrEqual(60))
  expect(Math.abs((await topOf(`${text}`)) - Number(top))).toBeLessThanOrEqual(2)
  if (await anna.see('back-to-latest').isVisible()) await anna.see('back-to-latest').click()
  // The relay's answer may reach Anna later than the message reaches Boris.
  await until(async () =>
    expect(await anna.message('260').getAttribute('data-status')).toBe('sent'),
  )
  for (const { complaints } of both) expect(complaints).toEqual([])
})

test('a message written offline is announced although later ones have been read', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  await anna.context.setOffline(true)
  await anna.say('the valve leaks')
  await boris.say('where did you park?')
  await boris.createChat('Work')
  await anna.context.setOffline(false)
  await boris.page.locator('[data-testid^=chat-unread-]').getByText('1', { exact: true }).waitFor()
  await boris.choose('Tea')
  await boris.see('new-messages-divider').waitFor()
  await boris.page.locator('[data-testid^=chat-unread-]').waitFor({ state: 'detached' })
})

test('whoever returns to the window is shown a message that came late, far above the newest', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  await anna.context.setOffline(true)
  await anna.say('the valve leaks')
  await boris.sendNumbers(1, 60)
  // Only the newest rows are loaded then.
  await boris.page.reload()
  await boris.message('60').waitFor()
  await boris.page.locator('[data-testid=messages-scroll-wrapper][aria-busy=false]').waitFor()
  await boris.focus(false)
  await anna.context.setOffline(false)
  const badge = boris.page.locator('[data-testid^=chat-unread-]')
  await badge.waitFor()
  await boris.focus(true)
  await boris.message('the valve leaks').waitFor()
  await badge.waitFor({ state: 'detached' })
})

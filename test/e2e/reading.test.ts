import { expect } from 'vitest'
import { until } from '../support/until'
import { rowsOf } from './support/people'
import { DESKTOP, inOneChat, PHONE, rowsInView, test, type Visitor } from './support/screens'

/** The numbers of the messages that are in view. Those that the page holds may have no gap. */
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

/** Turns the wheel until a message is in view. Each picture must continue the one before. */
async function readUntil(person: Visitor, number: number, wheel: number): Promise<void> {
  await person.see('messages-scroll-wrapper').hover()
  let before = await numbersInView(person)
  for (let turns = 0; !before.includes(number); turns++) {
    await person.page.mouse.wheel(0, wheel)
    await person.page.waitForTimeout(250)
    const seen = await numbersInView(person)
    expect(seen.filter((each) => before.includes(each))).not.toEqual([])
    expect(turns).toBeLessThan(MANY / 4)
    before = seen
  }
}

test('a long history is whole wherever one reads', async ({ visitor }) => {
  const [anna, boris] = await Promise.all([visitor('Anna', PHONE), visitor('Boris', DESKTOP)])
  const write = () =>
    anna.withoutScreens(({ chat, count }) => engine.write(chat, count), { count: MANY })
  const isAt = (number: number) =>
    until(async () => expect(await numbersInView(boris)).toContain(number))
  await anna.page.goto('/')
  await anna.introduceThemselves()
  await anna.createChat('Tea')
  await write()

  // Whoever joins stands at the end of what was written before.
  await boris.page.goto(await anna.copyLink())
  await boris.introduceThemselves()
  await boris.isIn('Tea')
  await boris.message(`message ${MANY - 1}`).waitFor()
  // He reads on while the rest is still on its way.
  await boris.see('messages-scroll-wrapper').hover()
  await boris.page.mouse.wheel(0, -500)
  await boris.page.waitForTimeout(500)
  const [top = 0] = await numbersInView(boris, false)
  const known = () => rowsOf(boris.page, 'messagesView')
  await until(async () => expect((await known()).length).toBeGreaterThan(MANY), 60_000)
  await isAt(top)
  await readUntil(boris, top - 150, -400)

  const rows = (await known()) as { id: string; content: string }[]
  const { id = '' } = rows.find(({ content }) => content === 'message 200') ?? {}
  await boris.page.goto(`${boris.page.url()}&msg=${id}`)
  await isAt(200)
  await boris.see('back-to-latest').click()
  await isAt(MANY - 1)

  // Far more than a window holds comes while he is away. He reads all of it.
  await boris.createChat('Work')
  await write()
  await boris.page.locator('[data-testid^=chat-unread-]').getByText(`${MANY}`).waitFor()
  await boris.choose('Tea')
  await isAt(0)
  await readUntil(boris, MANY - 1, 400)
  await boris.page.locator('[data-testid^=chat-unread-]').waitFor({ state: 'detached' })
  for (const { complaints } of [anna, boris]) expect(complaints).toEqual([])
})

test('new messages never push away what somebody reads', async ({ visitor }) => {
  const { anna, boris, both } = await inOneChat(visitor)
  const topOf = async (text: string) => (await boris.message(text).boundingBox())!.y
  const isInView = async (text: string) =>
    until(async () => expect(await topOf(text)).toBeLessThan(700))
  await anna.count(1, 30)
  await boris.message('30').waitFor()
  await boris.see('back-to-latest').click()
  await isInView('30')

  // Whatever comes within a second of others belongs to them.
  await boris.page.waitForTimeout(1100)
  await anna.say('a single one')
  await isInView('a single one')
  await boris.say('an own one')
  await isInView('an own one')

  // Many at once, at the newest row and then higher up.
  const news = boris.see('back-to-latest').getByText(/\d/)
  await anna.count(101, 140)
  await news.waitFor()
  await isInView('an own one')
  await boris.see('messages-scroll-wrapper').hover()
  await boris.page.mouse.wheel(0, -400)
  await boris.page.waitForTimeout(1000)
  const [[text, , top] = []] = await rowsInView(boris)
  await anna.count(201, 260)
  await boris.message('260').waitFor({ state: 'attached' })
  expect(Math.abs((await topOf(`${text}`)) - Number(top))).toBeLessThanOrEqual(2)
  expect(await anna.message('260').getAttribute('data-status')).toBe('sent')
  for (const { complaints } of both) expect(complaints).toEqual([])
})

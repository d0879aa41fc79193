import { expect } from 'vitest'
import { until } from '../until'
import { agree, DESKTOP, PHONE, SOON, test, type Visitor } from './screens'

type Arrival = (name: string, device: object) => Promise<Visitor>

/** Two people in one chat: Anna with a phone, Boris at a desk. They do only what the screens offer. */
async function inOneChat(visitor: Arrival) {
  const [anna, boris] = await Promise.all([visitor('Anna', PHONE), visitor('Boris', DESKTOP)])
  await anna.page.goto('/')
  await anna.introduceThemselves()
  await anna.createChat('Tea')
  await boris.page.goto(await anna.copyLink())
  await boris.introduceThemselves()
  await boris.isIn('Tea')
  await anna.see('chat-subtitle').getByText('2 of 2').waitFor()
  return { anna, boris, both: [anna, boris] as const }
}

test('two people talk', { timeout: 120_000 }, async ({ visitor }) => {
  const { anna, boris, both } = await inOneChat(visitor)
  await Promise.all([anna.say('Tea?'), boris.say('Hello!')])
  await until(async () => {
    const texts = await anna.texts()
    expect([...texts].sort()).toEqual(['Hello!', 'Tea?'])
    expect(await boris.texts()).toEqual(texts)
  })

  await boris.act('Tea?', 'reply')
  await boris.say('With lemon')
  await anna.message('With lemon').getByText('Tea?').waitFor({ timeout: SOON })
  await boris.act('With lemon', 'edit')
  await boris.say('With mint')
  await anna.message('With mint').getByText('(edited)').waitFor({ timeout: SOON })
  await anna.act('Tea?', 'delete')
  await boris.message('Tea?').waitFor({ state: 'detached', timeout: SOON })
  await agree(both, ['Hello!', 'With mint'])
  for (const { complaints } of both) expect(complaints).toEqual([])
})

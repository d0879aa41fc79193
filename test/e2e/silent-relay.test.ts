import { expect } from 'vitest'
import { DESKTOP, PHONE, test } from './support/screens'

test('creates and joins a chat while the relay is unresponsive, and logs no invite secrets', async ({
  visitor,
  relay,
}) => {
  relay.set({ stalled: true })
  const [anna, boris] = await Promise.all([visitor('Anna', DESKTOP), visitor('Boris', PHONE)])
  const told: string[] = []
  for (const { context } of [anna, boris]) context.on('console', (line) => told.push(line.text()))
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  const link = await anna.copyLink()
  await boris.openInvite(link)
  await boris.createIdentity()
  await boris.isIn('Tea')

  const { searchParams } = new URL(link)
  const log = told.join('\n')
  expect(log).toContain('[InviteContext]')
  for (const name of ['code', 'key', 'metaKey', 'it', 'poolKey'])
    expect(log, name).not.toContain(searchParams.get(name))
})

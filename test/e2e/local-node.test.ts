import { expect, vi } from 'vitest'
import { until } from '../support/until'
import { DESKTOP, rowsInView, setUpTwoUserChat, test, waitForTexts } from './support/screens'

// Anna's account lies in a local node. So do the tests of the imported files run again here; with
// the variable set by hand, any others do.
vi.stubEnv('LOCAL_NODE', 'yes')
await import('./search.test')

test('a text sent while the node is away arrives once, and the timeline keeps its place', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpTwoUserChat(visitor)
  await anna.sendNumbers(1, 60)
  await anna.message('60').waitFor()
  await anna.scroll(-700)
  const { node } = anna.node!
  const before = await rowsInView(anna)
  await node.restart()
  await boris.say('What a restart')
  await anna.see('back-to-latest').getByText('1').waitFor()
  expect(await rowsInView(anna)).toEqual(before)

  await node.stop()
  await anna.say('Are you still there?')
  await node.restart()
  await boris.message('Are you still there?').waitFor()
  await anna.message('Are you still there?').waitFor({ state: 'attached' })

  // A node that is away for long puts sending on hold.
  await node.stop()
  await anna.see('message-input').fill('Hello?')
  await anna.page.waitForTimeout(6000)
  await anna.see('send-button').click()
  await anna.see('send-hold-notice').waitFor()
  await anna.page.reload()
  await anna.see('identity-pending').waitFor()
  await node.restart()
  await until(async () => expect(await anna.see('message-input').inputValue()).toBe('Hello?'))
  await anna.see('send-button').click()
  await boris.message('Hello?').waitFor()
  const texts = await boris.texts()
  expect(texts.slice(-3)).toEqual(['What a restart', 'Are you still there?', 'Hello?'])
  expect(anna.complaints).toEqual([])
})

test('starts an empty node from an invite, shows who types, and tells of messages elsewhere', async ({
  visitor,
}) => {
  const [anna, boris] = await Promise.all([visitor('Anna', DESKTOP), visitor('Boris', DESKTOP)])
  await boris.page.goto('/')
  await boris.createIdentity()
  await boris.createChat('Tea')
  await anna.openInvite(await boris.copyLink())
  await anna.createIdentity()
  await anna.isIn('Tea')

  await anna.see('message-input').pressSequentially('Hel')
  await boris.see('activity-indicator').getByText('Anna').waitFor()
  await boris.see('message-input').pressSequentially('Hel')
  await anna.see('activity-indicator').getByText('Boris').waitFor()
  await anna.see('message-input').fill('')

  const chat = new URL(anna.page.url()).searchParams.get('chatId')!
  const notice = anna.see(`in-app-notice-${chat}`)
  await boris.say('Hello')
  await anna.message('Hello').waitFor()
  await anna.createChat('Work')
  expect(await notice.count()).toBe(0)
  await anna.stopWriting()
  await boris.say('News')
  await notice.getByText('News').waitFor()
  await anna.choose('Tea')
  await waitForTexts([anna, boris], ['Hello', 'News'])
  await until(async () =>
    expect(await boris.message('News').getAttribute('data-status')).toBe('read'),
  )
  expect([...anna.complaints, ...boris.complaints]).toEqual([])
})

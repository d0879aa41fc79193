import { expect } from 'vitest'
import { measureTones, openCaller, openTracks, untilAllOff, untilHears } from './support/callers'
import { DESKTOP, PHONE, test, type Visitor } from './support/screens'

const ANNA = 440
const BORIS = 660

/** Sets up Anna on a phone and Boris on a desktop, each with a tone for a voice. */
async function setUpCallers(visitor: Parameters<typeof openCaller>[0]) {
  const [anna, boris] = await Promise.all([
    openCaller(visitor, 'Anna', PHONE, ANNA),
    openCaller(visitor, 'Boris', DESKTOP, BORIS),
  ])
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  await boris.openInvite(await anna.copyLink())
  await boris.createIdentity()
  await boris.isIn('Tea')
  await anna.see('chat-subtitle').getByText('2 of 2').waitFor()
  return { anna, boris }
}

async function call(from: Visitor, to: Visitor): Promise<void> {
  await from.see('chat-call').click()
  await to.see('call-accept').click()
  await Promise.all([untilHears(from.page, BORIS), untilHears(to.page, ANNA)])
}

test('two people hear each other until one hangs up, and then nothing stays on', async ({
  visitor,
}) => {
  const { anna, boris } = await setUpCallers(visitor)
  await call(anna, boris)
  await anna.see('call-mute').click()
  await boris.see('call-participant-muted').waitFor()
  await untilHears(boris.page)
  await anna.see('call-mute').click()
  await untilHears(boris.page, ANNA)
  await boris.see('call-leave').click()
  await untilAllOff(anna.page, boris.page)
})

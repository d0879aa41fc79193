/*
 * Tests which notice a user gets for a message, photo or call: one from the system while nobody
 * looks at the page, a card inside the app while another chat is open, or none. The page's
 * Notification class is replaced by one that also records what it is given, and the tests compare
 * that record with the expected texts. The first test drives the engine directly and changes
 * focus, open chat and mute one after another, while the others use the real screens.
 */
import { expect } from 'vitest'
import { sleep } from '@/base/sleep'
import { type EngineClient, test, until } from './support/engines'
import { LOCK_PASSWORD, startNodeAccount } from './support/behind-node'
import { DESKTOP, setUpTwoUserChat, testInWholeBrowser } from './support/screens'

/** Returns the system notifications and in-app notices that the page has shown. */
const shown = (client: EngineClient) =>
  client.do(() => ({
    system: (globalThis as { systemNotices?: string[] }).systemNotices ?? [],
    inside: engine.notices.map((notice) => (notice as { preview: string }).preview),
  }))

test('shows a system or in-app notification depending on focus, and none for an open or muted chat', async ({
  relay,
  client,
}) => {
  relay.set({ replayMs: 60_000 })
  const [anna, boris] = [await client('anna'), await client('boris')]
  // The global and the class below share this one array, so later notifications show up in what
  // shown() returns.
  await anna.do(() => {
    const notices: string[] = []
    Object.assign(globalThis, {
      systemNotices: notices,
      Notification: class extends Notification {
        // Chromium's headless shell refuses all notifications.
        static override readonly permission = 'granted'
        /**
         * Still creates the real notification, then records title and body as one string, such as
         * 'Boris — Tea: Incoming call'.
         */
        constructor(title: string, options?: NotificationOptions) {
          super(title, options)
          notices.push(`${title}: ${options?.body}`)
        }
      },
    })
    document.hasFocus = () => false
  })
  const chat = await anna.create({ chatName: 'Tea', chatType: 'group', encryptionMode: 'enhanced' })
  await anna.admit(boris, chat)
  await until(async () => expect(await boris.members(chat)).toHaveLength(2))
  /** Sends a message from Boris and waits until Anna has it. */
  const tell = async (text: string) => {
    // Waiting until Anna holds the message keeps the steps apart. Otherwise the focus or the open
    // chat could change before it arrives.
    const id = await boris.say(chat, text)
    await until(async () =>
      expect(await anna.messages(chat)).toContainEqual(expect.objectContaining({ id })),
    )
  }

  await tell('nobody looks')
  const system = [`${boris.person} — Tea: nobody looks`]
  // Comparing the whole lists also catches a notice that is shown twice or in the wrong place.
  await until(async () => expect(await shown(anna)).toEqual({ system, inside: [] }))

  // The creator of a direct chat names it after the other person, who must not see their own name.
  const direct = await boris.create({
    chatName: anna.person,
    chatType: 'direct',
    encryptionMode: 'enhanced',
    targetDid: anna.did,
  })
  await boris.admit(anna, direct)
  await boris.say(direct, 'only us')
  // The title is the name of Boris alone, although the chat was created under Anna's.
  system.push(`${boris.person}: only us`)
  await until(async () => expect(await shown(anna)).toEqual({ system, inside: [] }))

  await anna.do(() => void (document.hasFocus = () => true))
  await tell('another chat is open')
  const second = { system, inside: ['another chat is open'] }
  await until(async () => expect(await shown(anna)).toEqual(second))

  await anna.do((id) => engine.show(id), chat)
  await tell('this chat is open')
  await anna.do(
    ([id, did]) => {
      // Closes the chat again, so that only the mute can hold back the next notice.
      engine.show()
      engine.service.state.membershipCache.get(id)?.setMute(did, Date.now() + 60_000)
    },
    [chat, anna.did] as const,
  )
  await tell('the chat is muted')
  // Notifications are asynchronous, so allow time for an unwanted one to appear.
  await sleep(300)
  // Nothing has been added since the first in-app notice, neither for the open chat nor for the
  // muted one.
  expect(await shown(anna)).toEqual(second)
})

testInWholeBrowser(
  'a card tells of a message in another chat, and opens it',
  async ({ visitor }) => {
    const { anna, boris } = await setUpTwoUserChat(visitor)
    // Boris is now in the new chat, so a message in Tea comes from a chat that is not open.
    await boris.createChat('Walk')
    await boris.stopWriting()
    await anna.say('Tea is ready')
    const cards = boris.see('in-app-notices')
    await cards.getByText('Tea is ready').click()
    await boris.isIn('Tea')
    await cards.getByText('Tea is ready').waitFor({ state: 'detached' })
  },
)

testInWholeBrowser(
  'the page of a local node notifies of photos and calls while nobody looks at it',
  async ({ visitor, relay, site }) => {
    const [anna, boris] = await Promise.all([visitor('Anna', DESKTOP), visitor('Boris', DESKTOP)])
    const node = await startNodeAccount(anna.context, 'Node', relay.url, site)
    await anna.context.grantPermissions(['notifications', 'clipboard-read', 'clipboard-write'])
    // Installed before the first load, so that the app finds this class. The permission needs no
    // override here, as it has been granted to the context.
    await anna.page.addInitScript(() => {
      const notices: string[] = []
      Object.assign(globalThis, {
        systemNotices: notices,
        Notification: class extends Notification {
          constructor(title: string, options?: NotificationOptions) {
            super(title, options)
            notices.push(`${title}: ${options?.body}`)
          }
        },
      })
    })

    async function notify(): Promise<void> {
      await anna.page.goto('/')
      for (const field of ['lock-password-input', 'lock-password-repeat'])
        await anna.see(field).fill(LOCK_PASSWORD)
      await anna.createIdentity()
      await anna.createChat('Tea')
      await boris.openInvite(await anna.copyLink())
      await boris.createIdentity()
      await boris.isIn('Tea')
      await anna.see('chat-subtitle').getByText('2 of 2').waitFor()

      await anna.focus(false)
      // On an array, toContain looks for an equal entry and not for a part of one, so the full
      // text must match, while other notices do not matter.
      const shows = (text: string) =>
        until(async () =>
          expect(
            await anna.page.evaluate(
              () => (globalThis as { systemNotices?: string[] }).systemNotices,
            ),
          ).toContain(`Boris — Tea: ${text}`),
        )
      await boris.sendFiles(`${process.cwd()}/test/fixtures/media/photo.jpg`)
      await shows('🖼️ photo.jpg')
      await boris.see('chat-call').click()
      await shows('Incoming call')
    }
    // Closes the node after a failure too, and still lets the failure through.
    await notify().finally(() => node.close())
  },
)

/*
 * Puts the signed events and messages of a small group through a device, then checks whose
 * signatures it accepts and what each sender may do. The helper writes the founding events, but
 * each test has to feed them in, because the device learns of seats and keys from what it takes.
 * Signatures are judged against former members' seats too, whereas permissions count current
 * members alone.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { Author, ChatDevice } from '@test/support/chat/chat'
import { mayDeleteAny } from './may-delete-any'

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
})

async function chatOfAnnaAndBoris() {
  const [anna, boris] = [await Author.named('Anna'), await Author.named('Boris')]
  const { chatId, genesis } = await anna.found()
  const device = new ChatDevice()
  await device.open(chatId)
  const founding = [genesis, await anna.join(chatId, 1), await anna.invite(chatId, 2, boris)]
  return { anna, boris, chatId, device, founding }
}

it('verifies messages written before their author rotated keys and left', async () => {
  const { boris, chatId, device, founding } = await chatOfAnnaAndBoris()
  const firstKey = boris.hot
  const join = await boris.join(chatId, 3)
  const before = await boris.say(chatId, 4, 'before')
  const change = await boris.changeKey(chatId, 5)
  const between = await boris.say(chatId, 6, 'between')
  const secondChange = await boris.changeKey(chatId, 7)
  const after = await boris.say(chatId, 8, 'after')
  const forged = await boris.say(chatId, 9, 'forged', { key: firstKey })
  const leave = await boris.leave(chatId, 10)

  await device.takeAll([...founding, join, change, secondChange, leave])
  for (const envelope of [join, before, change, between, secondChange, after, leave])
    expect(await device.judge(envelope)).toMatchObject({ level: 'verified' })
  // By 9 the first key has been replaced twice, at 5 and 7, so it no longer vouches for a message,
  // as it still does for the one at 4.
  expect(await device.judge(forged)).toMatchObject({ level: 'rejected' })
})

it("drops a cached key as soon as the seat's key changes", async () => {
  const { boris, chatId, device, founding } = await chatOfAnnaAndBoris()
  await device.takeAll([...founding, await boris.join(chatId, 3)])
  // Brings the first key into use before it changes. If a cached copy outlived the change at 5,
  // the message at 6 would fail.
  expect(await device.judge(await boris.say(chatId, 4, 'old'))).toMatchObject({ level: 'verified' })
  const heard = vi.fn<(chatId: string, did: string) => void>()
  device.pending.setSeatKeyListener(heard)
  await device.take(await boris.changeKey(chatId, 5))
  expect(heard).toHaveBeenCalledExactlyOnceWith(chatId, boris.did)
  expect(await device.judge(await boris.say(chatId, 6, 'new'))).toMatchObject({ level: 'verified' })
})

it('grants permissions only to current members, and checks past roles by timestamp', async () => {
  const { anna, boris, chatId, device, founding } = await chatOfAnnaAndBoris()
  const clara = await Author.named('Clara')
  await device.takeAll([
    ...founding,
    await boris.join(chatId, 3),
    await clara.join(chatId, 3, { inviteToken: await boris.token(chatId) }),
    await anna.invite(chatId, 10, boris, { role: 'admin' }),
    await clara.invite(chatId, 15, boris, { role: 'viewer' }),
    await anna.invite(chatId, 20, boris, { role: 'member' }),
  ])
  const { canSendMessage } = device.sources.permissions
  expect(await canSendMessage(chatId, boris.did)).toMatchObject({ allowed: true })
  await device.take(await boris.leave(chatId, 30))
  // The permission checker gets undefined for an inactive seat, so a former member looks like
  // somebody who never had one.
  expect(await canSendMessage(chatId, boris.did)).toMatchObject({
    allowed: false,
    seatKnown: false,
  })

  const mayAt = async (moment: number) => {
    const [{ ts }] = [await boris.say(chatId, moment, '')]
    return mayDeleteAny(device.db, { id: chatId }, boris.did, ts)
  }
  // Boris is an admin from 10 until 20, so 12 and 17 fall within that span, while 5 and 25 do not.
  // Clara's invite as viewer at 15 changes nothing, and neither does his exit at 30.
  expect(await Promise.all([5, 12, 17, 25].map(mayAt))).toEqual([false, true, true, false])
})

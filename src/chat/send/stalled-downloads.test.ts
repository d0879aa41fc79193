/*
 * Checks which reason a file download gives for stalling once the sender is offline: waiting for
 * the sender, waiting for any holder, or having no seat. The first group has a sender with a
 * second device that lacks the file as well, so waiting for the sender alone would be too narrow.
 * The table of cases then ends Boris's membership before or during a stall.
 */
import { describe, expect, test } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { openGroupOf, phoneTabletAndBoris } from '@test/support/chat/group'
import { filesOf, randomFile, untilRow } from '@test/support/files/file-members'
import { testRelay } from '@test/support/relay/relay-client'
import { useVirtualTime } from '@test/support/virtual-time'
import { BLOB_MIN_GAP_MS } from '@/files/transfer/pace'

describe("a download whose sender's other device lacks the file, too, does not wait for the sender", () => {
  /** The phone has sent a file and is gone. Its user's tablet, Boris and Clara have only the announcement. */
  async function sentFromPhone() {
    useVirtualTime()
    const relay = await testRelay()
    const { phone, tablet, boris, chat } = await phoneTabletAndBoris(relay)
    const clara = await ChatClient.named('clara', relay)
    await phone.admit(clara, chat)
    const id = await filesOf(phone).sendFile(chat, randomFile(1_000))
    for (const each of [tablet, boris, clara]) await untilRow(each, id)
    // Cut only after every announcement has arrived, and before anybody has downloaded the file.
    relay.client('phone').cut({ outMs: Infinity })
    return { relay, tablet, boris, clara, chat, id }
  }

  test('once that device has said so, after the others', async () => {
    const { relay, boris, chat, id } = await sentFromPhone()
    // The tablet's answer comes four gaps late, so Boris first stalls on the sender, and the
    // reason in his row changes afterwards.
    relay.rule({ client: 'tablet', type: 'envelope' }, { delay: 4 * BLOB_MIN_GAP_MS })
    const stall = (reason: string) =>
      expect(filesOf(boris).ensureFile(id, chat)).rejects.toMatchObject({ reason })
    await stall('waiting-sender')
    await untilRow(boris, id, { downloadStalled: 'waiting-holder' })
    await stall('waiting-holder')
  })

  test('if that device is looking for the file itself', async () => {
    const { tablet, boris, clara, chat, id } = await sentFromPhone()
    clara.fuse.blow()
    const downloads = [tablet, boris].map((each) => filesOf(each).ensureFile(id, chat))
    // Both downloads may fail, as neither device has the file. `Promise.all` would stop waiting at
    // the first failure.
    await Promise.allSettled(downloads)
    await untilRow(boris, id, { downloadStalled: 'waiting-holder' })
  })
})

test.each([
  ['has stalled when the user is removed', 'removed'],
  ['has stalled when the user leaves', 'left'],
  ['is running when the user leaves', 'running'],
])('a download that %s no longer waits for a holder', async (_, how) => {
  const { relay, chat, all } = await openGroupOf(['anna', 'boris', 'clara'])
  const [anna, boris, clara] = all
  const id = await filesOf(clara).sendFile(chat, randomFile(1_000))
  await untilRow(boris, id)
  relay.client('clara').cut({ outMs: Infinity })
  // With Anna silent too, the download is still running when Boris leaves.
  if (how === 'running') relay.client('anna').cut({ outMs: Infinity })
  // The expectation is attached before the exit, so a rejection at any later moment is handled.
  // Awaiting it twice below is harmless, because a settled promise keeps its result.
  const download = expect(filesOf(boris).ensureFile(id, chat)).rejects.toMatchObject({
    code: 'stalled',
  })
  if (how !== 'running') await download
  if (how === 'removed') await anna.service.removeParticipant(chat, boris.did)
  else await boris.service.leaveChat(chat)
  await download
  await untilRow(boris, id, { downloadStalled: 'no-seat' })
})

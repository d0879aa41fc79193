import { expect } from 'vitest'
import type { Relay } from '@dev/relay/relay'
import { RECEIVE_QUIET_MS } from '@/relay/receiving'
import { SharedAccount } from '../fakes/account'
import { testRelay } from '../relay/relay-client'
import { until, untilStable } from '../until'
import { useVirtualTime } from '../virtual-time'
import { ChatClient } from './chat-client'

/** Creates a chat of the named clients, founded by the first, and waits until all have joined. */
export async function groupOf<const Names extends readonly string[]>(
  relay: Relay,
  names: Names,
  creation?: Parameters<ChatClient['create']>[0],
) {
  const all = await Promise.all(names.map((name) => ChatClient.named(name, relay)))
  const [founder, ...guests] = all as [ChatClient, ...ChatClient[]]
  const isDirect = creation?.chatType === 'direct'
  const chat = await founder.create({
    ...creation,
    ...(isDirect && { targetDid: guests[0]!.did }),
  })
  for (const guest of guests) await founder.admit(guest, chat)
  await untilJoined(chat, all)
  // There is one client for each name.
  return { chat, all: all as { [At in keyof Names]: ChatClient } }
}

/** Creates a group that anybody with a link can join, over a relay of its own and with a virtual clock. */
export async function openGroupOf<const Names extends readonly string[]>(names: Names) {
  useVirtualTime()
  const relay = await testRelay()
  const creation = { encryptionMode: 'basic', inviteMode: 'open' } as const
  return { relay, ...(await groupOf(relay, names, creation)) }
}

/** Creates a closed chat between Boris and a user who has a phone and a tablet. */
export async function phoneTabletAndBoris(relay: Relay) {
  const account = new SharedAccount()
  const phone = await ChatClient.named('phone', relay, { account: account.device() })
  const boris = await ChatClient.named('boris', relay)
  const chat = await phone.create({ encryptionMode: 'basic', inviteMode: 'closed' })
  await phone.admit(boris, chat)
  const tablet = await phone.device('tablet', relay, { account: account.device() })
  await untilJoined(chat, [phone, boris, tablet])
  return { phone, tablet, boris, chat }
}

/** Waits until each client has applied the join event of every other. */
export const untilJoined = (chat: string, clients: readonly ChatClient[]) =>
  until(async () => {
    for (const { db } of clients)
      for (const { did, avatar } of clients)
        expect(await db.getJoinedIntroduction(chat, '', did), avatar.name).toBeDefined()
  })

/** Waits until every client shows exactly these texts, none of them pending. */
export const untilAllRead = (chat: string, clients: readonly ChatClient[], texts: string[]) =>
  until(async () => {
    for (const client of clients) {
      const shown = (await client.messages(chat)).map(({ text, status }) => status ?? text)
      expect(shown, client.avatar.name).toEqual(texts)
    }
  })

/** Waits until all syncs have ended, including requests postponed until the relay is quiet. */
export const untilQuiet = (relay: Relay) =>
  untilStable(() => relay.frames.length, RECEIVE_QUIET_MS + 1000)

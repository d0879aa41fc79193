import { expect, vi } from 'vitest'
import type { Relay } from '@dev/relay/relay'
import { sealEvent } from '@/chat/send/sealing'
import { sealUnder } from '@/keys/epochs/epoch-seals'
import { opaqueId } from '@/protocol/encoding'
import { nowMicroseconds } from '@/protocol/time'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import { clockOffsets } from '@/storage/messages/relay-clock'
import type { ChunkResponse } from '@/sync/wire/frames'
import { testRelay } from '../relay/relay-client'
import { until } from '../until'
import { ChatClient } from './chat-client'

/** A member with valid keys who chooses every id, time and field of what she sends. */
export class HostileMember {
  constructor(
    readonly client: ChatClient,
    readonly chatId: string,
  ) {}

  get did(): string {
    return this.client.did
  }

  /** Signs and encrypts an event with the keys she holds, without logging or sending it. */
  seal(
    event: ProtocolEvent,
    { id = opaqueId(), ts = nowMicroseconds() } = {},
  ): Promise<TransportEnvelope> {
    const { client, chatId } = this
    return sealEvent(client.service, client.avatar, event, { chatId, id, ts })
  }

  /** Encrypts an event under the chat's key exactly as given, adding no signature or binding. */
  async sealUnsigned(
    event: object,
    id = opaqueId(),
    ts = nowMicroseconds(),
  ): Promise<TransportEnvelope> {
    const meta = await this.client.service.keys.chatKeys.getCurrentMetaKey(this.chatId)
    const e = await sealUnder(meta!.key, JSON.stringify(event))
    return { v: 3, id, c: this.chatId, ts, e }
  }

  /** Builds a history response that nobody asked for. */
  respond(response: Partial<ChunkResponse>): Promise<TransportEnvelope> {
    return this.seal({ T: 'CRS', S: this.did, D: 'hostile', chunks: [], ...response })
  }

  /** Sends an envelope to all members through the relay. */
  send(envelope: TransportEnvelope): void {
    this.client.service.wsAdapter.sendTransportEnvelopeNoAck(envelope)
  }
}

/**
 * Hands envelopes to a client as a relay would, and resolves once it has judged them. Sync and file
 * frames are only queued by then.
 */
export async function inject(to: ChatClient, ...envelopes: TransportEnvelope[]): Promise<void> {
  for (const envelope of envelopes) await to.service.ingestTransport(envelope, 'live')
}

/** Returns an envelope from a client's log. */
export const loggedEnvelope = async ({ db }: ChatClient, id: string): Promise<TransportEnvelope> =>
  // The cast is safe: the log holds only serialized envelopes.
  JSON.parse((await db.rawEvents.get(id))!.envelope) as TransportEnvelope

/** Makes the relay withhold all envelopes from a client until the returned function is called. */
export const withhold = (relay: Relay, client: string): (() => void) =>
  relay.rule({ client, type: 'envelope' }, 'drop')

/** Starts a relay and a chat created by Anna, with Boris and the hostile Mallory as members. */
export async function chatWithHostile(creation: Parameters<ChatClient['create']>[0] = {}) {
  const relay = await testRelay()
  // Hostile members choose exact times. On a busy machine, the others would measure a wrong clock.
  clockOffsets.reset()
  vi.spyOn(clockOffsets, 'noteRelaySample').mockReturnValue()
  const named = (name: string) => ChatClient.named(name, relay)
  const members = await Promise.all([named('anna'), named('boris'), named('mallory')])
  const [anna, boris, third] = members
  const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'open', ...creation })
  for (const guest of [boris, third]) await anna.admit(guest, chat)
  await until(async () => {
    for (const member of members) {
      const names = (await member.members(chat)).map(({ name }) => name)
      expect(names.sort()).toEqual(['anna', 'boris', 'mallory'])
    }
  })
  return { relay, chat, anna, boris, mallory: new HostileMember(third, chat) }
}

import { Dexie } from 'dexie'
import { KeyedQueue } from '@/base/keyed-queue'
import { omitNullish } from '@/base/values'
import type { ChatService } from '@/chat/chat-service'
import { readOwnStanding } from '@/chat/membership/read-own-standing'
import { keeperDids } from '@/knocks/keepers/keeper-dids'
import { deviceOfSpot, didOfSpot } from '@/protocol/events/calls'
import { withClockOffset } from '@/protocol/events/collection-events'
import { nowMicroseconds } from '@/protocol/time'
import { mayPublishDurable } from '@/protocol/trust/rules'
import { getDeviceId } from '@/relay/device-id'
import { clockOffsets } from '@/storage/messages/relay-clock'
import { captureMedia } from '../audio/capture-media'
import { openMicrophone } from '../audio/microphone'
import type { CallDeps } from './call-deps'
import { createCallTabs } from './call-tabs'

/** Connects the call service to the chat service and to the browser. */
export function createCallDeps(chats: ChatService): CallDeps {
  const { membershipCache } = chats.state
  const sending = new KeyedQueue()

  return {
    getDidIn: chats.identities.speakerDidIn,
    getDeviceId,
    // The roster of a chat that was just joined may lack the newest members, and even us.
    isSeated: (chatId, did) =>
      membershipCache.isLoaded(chatId)
        ? membershipCache.get(chatId)?.get(did)?.isActive
        : undefined,
    isBlocked: (did) => chats.db.blockedPeople.has(did),
    hasPeers: (chatId) =>
      otherPeopleIn(chats, chatId, chats.identities.speakerDidIn(chatId)).length > 0,
    isOnline: chats.state.presence.isOnline,
    canHear: (chatId) => chats.wsAdapter.isSubscribed(chatId),
    async mayPost(chatId) {
      const speaker = await chats.identities.findSpeaker(chatId)
      return (await readOwnStanding(chats, chatId, speaker?.did)).mayPost
    },
    getChatPeers: (chatId) => readPeers(chats, chatId, chats.identities.speakerDidIn(chatId)),
    getParticipantName: (chatId, did) => membershipCache.resolveName(chatId, did) ?? '',
    findOffer: (chatId, cid) => findOffer(chats, chatId, cid),

    sendEnvelope(event, chatId, to) {
      // Tells the others how old the event is, even if this device's clock is wrong.
      const timed = withClockOffset(event, clockOffsets.peek(nowMicroseconds(), chatId))
      // Sealing takes a varying time, and an offer must not be overtaken by its candidates.
      sending
        .run(chatId, () =>
          chats.sendEphemeralEnvelope(timed, chatId, to === undefined ? {} : { recipients: [to] }),
        )
        .catch((error: unknown) => console.warn('[CallService] Not sent:', event.T, error))
    },
    sendCallEvent: chats.sendCallStreamEvent,
    sealCallEvent: chats.sealCallStreamEvent,
    sendSealedEvent: chats.sendSealedEvent,
    async getIceServers(chatId) {
      const { servers } = await chats.wsAdapter.requestIceServers(chatId)
      return servers.map(({ urls, ...login }) => ({ urls, ...omitNullish(login) }))
    },

    getUserMedia: captureMedia,
    openMicrophone,
    loadMesh: async () => (await import('../mesh/mesh-session')).createMeshSession,
    tabs: createCallTabs(),
  }
}

/** Returns the other members of the chat, without history bots. */
const otherPeopleIn = ({ state }: ChatService, chatId: string, me: string | undefined): string[] =>
  (state.membershipCache.get(chatId)?.getJoinedDids() ?? []).filter(
    (did) => did !== me && !keeperDids.value.has(did),
  )

/** Returns the other people who can answer a call in the chat. The readers of a channel cannot. */
async function readPeers(chats: ChatService, chatId: string, me: string) {
  const chat = await chats.db.chats.get(chatId)
  const people = otherPeopleIn(chats, chatId, me)
  const { creatorDid, targetDid } = chat ?? {}
  if (chat?.type === 'channel')
    return people.filter((senderDid) => {
      const seatRoles = chats.state.membershipCache.get(chatId)?.get(senderDid)?.roles
      return mayPublishDurable('channel', { senderDid, creatorDid, hasActiveSeat: true, seatRoles })
    })
  // In a direct chat, the peer's bots are known only by not being one of the two people.
  const parties =
    chat?.type === 'direct' ? people.filter((did) => did === creatorDid || did === targetDid) : []
  return parties.length ? parties : people
}

/** While a call rings, its offer is among this many of the chat's last call events. */
const RINGING_CALL_EVENTS = 50

async function findOffer(
  { db }: ChatService,
  chatId: string,
  cid: string,
): ReturnType<CallDeps['findOffer']> {
  const ids = await db.rawEvents
    .where('[chatId+streamType+wallClockTime]')
    .between([chatId, 'calls', Dexie.minKey], [chatId, 'calls', Dexie.maxKey])
    .reverse()
    .limit(RINGING_CALL_EVENTS)
    .primaryKeys()
  const rows = await db.messagesView.bulkGet(ids)
  const events = rows.flatMap((row) => (row?.call?.cid === cid ? row.call : []))
  // Any member can log another offer with this id. The first one counts.
  const offer = events.findLast(({ initiator }) => initiator)
  const { initiator: from = '', media = 'audio' } = offer ?? {}
  // The offer's row does not tell the device, but the caller's entry does.
  const spot = events.flatMap(({ spots = [] }) => spots).find((each) => didOfSpot(each) === from)
  if (!spot) return undefined
  return { kind: 'offer', cid, from, device: deviceOfSpot(spot), media, addressees: undefined }
}

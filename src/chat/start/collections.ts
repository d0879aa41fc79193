/*
 * Builds the collection service for one chat context and hands it what it needs from outside:
 * roles, the clock, the writing identity, sealing and the relay connection. Outgoing events are
 * sealed first and sent in a separate call, while declarations take their own path, which logs
 * them and feeds them back into the local intake. Roster changes reach the service through a
 * listener on the membership cache. Buffered work is flushed when the page is hidden or left, and
 * the listeners for that are skipped outside a browser.
 */
import { logError } from '@/base/errors'
import { CollectionService } from '@/collections/service/collection-service'
import { opaqueId } from '@/protocol/encoding'
import { bindEnvelope } from '@/protocol/events/envelope'
import { nowMicroseconds } from '@/protocol/time'
import type { ProtocolEvent } from '@/protocol/types'
import { clockOffsets } from '@/storage/messages/relay-clock'
import { firstLocalUser } from '@/storage/user/local-user'
import type { ChatContext } from '../chat-context'
import { acceptByChatForm } from '../membership/channels'
import { ACCEPTED } from '../membership/membership-context'
import { chatRoleAt } from '../rosters/chat-role-at'
import { noteAbsentPeer } from '../send/absent-peer'
import { applyOwnLogged } from '../send/publish'
import { buildOwnEnvelope, sealOwnTransport } from '../send/sealing'

/** Creates the collection service of a chat service, and connects it to the rosters and the page. */
export function createCollections(context: ChatContext): CollectionService {
  const { db, wsAdapter } = context
  const service = new CollectionService({
    db,
    roleAt: (chatId) => chatRoleAt(context, chatId),
    now: nowMicroseconds,
    clockOffset: clockOffsets.peek,
    ownDid: (chatId, owner) => writerIn(context, chatId, owner),
    mayPublish: (chatId, event) => acceptByChatForm(context, chatId, event),
    newId: opaqueId,
    // The wait comes first, so a failure in `noteAbsentPeer` rejects the call before anything is
    // sealed.
    async seal(event, chatId, id, ts) {
      await noteAbsentPeer(context, chatId, ts)
      return sealOwnTransport(context, event, chatId, id, ts)
    },
    // While the socket is down nothing is sent or queued here, and the caller gets no sign of it.
    send(transport) {
      if (wsAdapter.isConnected()) wsAdapter.sendTransportEnvelopeNoAck(transport)
    },
    publishDeclaration: (...declaration) => publishDeclaration(context, ...declaration),
    declarationsApplied: (ids) => db.markEventsMaterialized(ids),
    announceAgain: (chatId) =>
      void context.syncCoordinator
        ?.initiateSync(chatId, undefined, { byHand: true })
        .catch(logError(`[Collections] ${chatId} was not announced again:`)),
  })
  context.state.membershipCache.onChanged((chatId) => service.membershipChanged(chatId))
  // `window` and `document` are undefined in Node.
  globalThis.window?.addEventListener('pagehide', () => void service.flush())
  // A mobile browser may end a hidden page without firing `pagehide`, so this can be the last
  // chance to flush.
  globalThis.document?.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'hidden') void service.flush()
  })
  return service
}

/** A chat belongs to one identity, except for the storage chat, where each writes as itself. */
async function writerIn(context: ChatContext, chatId: string, owner?: string): Promise<string> {
  // Yields '' when no identity takes part in the chat. A requested `owner` counts only if this is
  // the first local user's storage chat and an avatar row with that did exists; otherwise the
  // chat's own identity writes.
  const { db } = context
  const own = (await context.identities.participantOf(await db.chats.get(chatId)))?.did ?? ''
  if (!owner || owner === own || (await firstLocalUser(db))?.syncChatId !== chatId) return own
  return (await db.avatars.where({ did: owner }).count()) ? owner : own
}

async function publishDeclaration(
  context: ChatContext,
  declaration: ProtocolEvent,
  chatId: string,
  ts: number,
) {
  // The envelope is built once, so the id and time that the local intake receives are those of the
  // transport.
  const own = await buildOwnEnvelope(context, declaration, chatId, undefined, ts)
  await applyOwnLogged(context, own, async () => {
    const { id } = own.transport
    // The spread passes a shallow copy, so fields set on it while binding do not show up on
    // `own.sent`.
    const bound = bindEnvelope({ ...own.sent }, { chatId, id, ts })
    await context.collections.intake.receiveDeclaration(chatId, id, bound)
    return ACCEPTED
  })
}

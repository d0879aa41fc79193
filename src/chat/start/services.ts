import { combineStops } from '@/base/combine-stops'
import { logError } from '@/base/errors'
import { sealAnchor } from '@/keys/sealed/sealed-keys'
import { adoptDeviceId } from '@/relay/device-id'
import { firstLocalUser } from '@/storage/user/local-user'
import type { ProtocolEvent } from '@/protocol/types'
import type { ChatContext } from '../chat-context'
import { didOrAvatarId } from '../own-identities'
import { followChatMembershipPull } from '../devices/account-watch'
import { ensureAccountStorage } from '../devices/chat-list-sync'
import { resumeAssembly } from '../membership/assembly'
import { readOwnStanding } from '../membership/read-own-standing'
import { sweepBacklogAtStart } from '../receive/backlog'
import { sendReactionEnvelope, sendReadReceiptEnvelope } from '../send/publish'
import { sendEphemeralEnvelope } from '../send/sealing'
import { announcePendingProfiles } from '../send/seat/announce-pending-profile'
import { finishJoins } from '../send/seat/finish-joins'
import { MAX_RECEIPT_MEMBERS } from '../signals/caches'
import { isShared } from '../signals/is-shared'
import { presenceMode } from '../signals/presence-mode'
import { chatSignalVerdict } from '../signals/promise-verdicts'
import { repeatForPeers } from './after-membership-change'
import { settleAllKeyRotations } from './connecting'
import { startFiles } from './files'
import { startKnockInbox } from './mailbox'
import { startStickers } from './stickers'
import { syncAllChats } from './sync'
import { initializeSyncCoordinator } from './sync-coordinator'

/**
 * Starts the services that depend on the current identity. Runs again whenever the identity
 * changes.
 */
export async function startServices(context: ChatContext): Promise<void> {
  const deviceId = adoptDeviceId((await firstLocalUser(context.db))?.deviceId)
  await context.identities.load()
  const identity = context.identities.current()
  if (!identity) throw new Error('No identity is selected, so no services can start')
  const avatarId = identity.id
  const ownDid = didOrAvatarId(identity)
  followChatMembershipPull(context, ownDid).catch(
    logError('[ChatService] Участие в чатах с других устройств не читается:'),
  )
  await initializeSyncCoordinator(context)
  startFiles(context, deviceId)
  startStickers(context)
  startSignals(context)
  context.state.readCursors.init(context.db, context.identities)
  context.state.readCursors
    .resumeRecounts()
    .catch(logError('[ChatService] Ждущие пересчёта не подняты:'))
  await openAccount(context, avatarId)
  // The rosters tell whose presence to watch, also while no chat has been opened.
  context.state.membershipCache
    .warmAll(context.db)
    .catch(logError('[ChatService] Members not loaded:'))
  void catchUp(context)
}

/**
 * Starts the reaction, receipt, read position and activity services. They look up the chat's identity
 * on each send.
 */
function startSignals(context: ChatContext): void {
  const { keys, state, permissions, reactionService, readReceiptService } = context
  const { membershipCache, readPosition, activityService } = state
  const { identities, ports } = context
  const getCurrentDid = () => identities.current()?.did ?? ''
  const speaker = {
    getDidIn: (chatId: string) => context.identities.speakerDidIn(chatId),
    getCurrentName: () => identities.current()?.name ?? '',
  }
  // The current identity can read another one's chat in a second pane.
  const signal = (event: ProtocolEvent, chatId: string) =>
    sendEphemeralEnvelope(context, { ...event, S: identities.speakerDidIn(chatId) }, chatId)

  if (!reactionService.isInitialized())
    reactionService.init({
      ...speaker,
      sendEnvelope: (event, chatId) => sendReactionEnvelope(context, event, chatId),
      promiseVerdict: (chatId) => chatSignalVerdict(context, chatId, 'reactions'),
      async canSendReaction(chatId, did) {
        const { allowed, seatKnown } = await permissions.canSendReaction(chatId, did)
        return { allowed, seatKnown: seatKnown !== false }
      },
      onSeatChanged: (listener) =>
        combineStops(
          membershipCache.onChanged(listener),
          keys.hotKeyPending.onChanged(() => listener()),
          keys.keyStore.onOpened(() => listener()),
        ),
    })
  if (!readReceiptService.isInitialized())
    readReceiptService.init({
      ...speaker,
      sendEnvelope: (event, chatId) => sendReadReceiptEnvelope(context, event, chatId),
      promiseVerdict: async (chatId) =>
        isShared(ports, 'shareReadReceipts') === undefined
          ? 'wait'
          : chatSignalVerdict(context, chatId, 'readReceipts'),
      async isSendEnabled(chatId) {
        if (!isShared(ports, 'shareReadReceipts')) return false
        // The others refuse whatever a channel's reader sends, so their logs would never agree with ours.
        const did = identities.speakerDidIn(chatId)
        if (!(await readOwnStanding(context, chatId, did)).mayPost) return false
        const roster = await membershipCache.ensureLoaded(chatId, context.db)
        return roster.activeCount() <= MAX_RECEIPT_MEMBERS
      },
    })
  if (!readPosition.isInitialized())
    readPosition.init({
      getCurrentDid,
      sendEnvelope: signal,
      isEnabled: () => isShared(ports, 'shareReadPosition') === true,
    })
  if (!activityService.isInitialized())
    activityService.init({
      getCurrentDid,
      sendEnvelope: signal,
      // Typing would reveal that the user is online, so it is not sent while the online status is hidden.
      isEnabled: () =>
        isShared(ports, 'shareActivityIndicators') === true && presenceMode(ports) === 'full',
    })
}

/** Opens the account's storage chat and its knock mailbox. */
async function openAccount(context: ChatContext, avatarId: string): Promise<void> {
  if (context.ports.node?.())
    return console.warn(
      '[ChatService] за контрактом узел: закрома и личный ящик окно не ведёт, а в узле этих команд ещё нет — возможности временно недоступны',
    )
  ensureAccountStorage(context).catch((error: unknown) => {
    console.warn('[ChatService] sync chat init failed (non-critical):', error)
  })
  await startKnockInbox(context, avatarId).catch((error: unknown) => {
    console.warn('[ChatService] Ящик не поднят:', error)
  })
  const lock = await sealAnchor(context.db)
  const isLocked = lock && !context.keys.keyStore.canOpen(lock)
  if (isLocked || !(await canSign(context, avatarId))) reopenAfterUnlock(context, avatarId)
}

/** The key-vault extension may be locked or missing. */
const canSign = async ({ keys }: ChatContext, avatarId: string): Promise<boolean> =>
  (await keys.hotKeys.status(avatarId).catch(() => 'absent')) === 'present'

/** With locked keys, the vault pool cannot be entered and no sync frame can be signed. */
function reopenAfterUnlock(context: ChatContext, avatarId: string): void {
  const stop = context.keys.keyStore.onOpened(() => {
    stop()
    if (avatarId !== context.identities.current()?.id) return
    openAccount(context, avatarId)
      .then(() => syncAllChats(context))
      .catch(logError('[ChatService] No sync after unlocking:'))
  })
}

/**
 * Resumes work left from the last session: pending log events, incomplete chats, the quarantine,
 * joins that were cut short, then owed key rotations and profile changes.
 */
async function catchUp(context: ChatContext): Promise<void> {
  await sweepBacklogAtStart(context).catch(logError('[ChatService] Добивка при старте не удалась:'))
  await resumeAssembly(context).catch(logError('[ChatService] Сборка чатов не продолжена:'))
  await context.seatWaits
    .startup()
    .catch(logError('[ChatService] Перепроверка карантина при старте не удалась:'))
  await finishJoins(context).catch(logError('[ChatService] Joins not finished:'))
  await settleAllKeyRotations(context).catch(
    logError('[ChatService] Долги эпох при старте не доведены:'),
  )
  await announcePendingProfiles(context).catch(logError('[ChatService] Profiles not announced:'))
  await repeatForPeers(context).catch(logError('[ChatService] Returned peer not told:'))
}

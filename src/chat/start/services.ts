import { setKeySharingPolicy } from '@/keys/epochs/key-sharing'
import { adoptDeviceId } from '@/relay/device-id'
import { firstLocalUser } from '@/storage/user/local-user'
import { type DefaultedSettings, settingOrDefault } from '@/storage/settings/defaults'
import type { ChatContext } from '../context'
import { followChatMembershipPull } from '../devices/account-watch'
import { setKeyRotationSettler } from '../rotation/debt'
import { ensureAccountStorage } from '../devices/devices'
import { sweepBacklogAtStart } from '../receive/backlog'
import { currentAvatarDid } from '../send/identity'
import { sendReactionEnvelope, sendReadReceiptEnvelope } from '../send/own'
import { sendEphemeralEnvelope } from '../send/sealing'
import { chatSignalVerdict } from '../signals/verdicts'
import { settleAllKeyRotations } from './connecting'
import { startKnockInbox } from './mailbox'
import { initializeSyncCoordinator } from './sync'

/** Wires what the chat service needs for one identity. Runs again for each change of it. */
export async function startServices(context: ChatContext, askedFor: string): Promise<void> {
  setKeySharingPolicy(() => setting(context, 'askBeforeKeySharing'))
  // Another one may have become current while this start waited for unlocked keys.
  const avatarId = (context.currentAvatarId ||= askedFor)
  adoptDeviceId((await firstLocalUser(context.db))?.deviceId)
  const avatar = await context.db.avatars.get(avatarId)
  const ownDid = avatar?.did || avatarId
  if (avatar?.did) context.avatarDidCache.set(avatarId, avatar.did)
  context.currentUserName ||= avatar?.name ?? ''
  followChatMembershipPull(context, ownDid).catch(
    failure('[ChatService] Участие в чатах с других устройств не читается:'),
  )
  await initializeSyncCoordinator(context, ownDid)
  startSignals(context, ownDid)
  context.state.readCursors.init(context.db, ownDid, avatarId)
  context.state.readCursors
    .resumeRecounts()
    .catch(failure('[ChatService] Ждущие пересчёта не подняты:'))
  await openAccount(context, avatarId)
  void catchUp(context)
  setKeyRotationSettler((chatId) => context.settleKeyRotationLater(chatId))
}

/** Reactions, receipts, read positions and activities speak as whoever is current by then. */
function startSignals(context: ChatContext, ownDid: string): void {
  const { state, permissions, reactionService, readReceiptService } = context
  const { membershipCache, readPosition, activityService } = state
  const speaker = {
    getCurrentDid: () => currentAvatarDid(context) || context.currentAvatarId,
    getCurrentName: () => context.currentUserName,
  }
  const signal = (event: Parameters<typeof sendEphemeralEnvelope>[1], chatId: string) =>
    sendEphemeralEnvelope(context, event, chatId)

  if (!reactionService.isInitialized())
    reactionService.init({
      ...speaker,
      sendEnvelope: (event, chatId) => sendReactionEnvelope(context, event, chatId),
      promiseVerdict: (chatId) => chatSignalVerdict(context, chatId, 'reactions'),
      async canSendReaction(chatId, did) {
        const { allowed, seatKnown } = await permissions.canSendReaction(chatId, did)
        return { allowed, seatKnown: seatKnown !== false }
      },
      onSeatChanged: (listener) => membershipCache.onChanged(listener),
    })
  if (!readReceiptService.isInitialized())
    readReceiptService.init({
      ...speaker,
      sendEnvelope: (event, chatId) => sendReadReceiptEnvelope(context, event, chatId),
      promiseVerdict: (chatId) => chatSignalVerdict(context, chatId, 'readReceipts'),
      isSendEnabled: () => setting(context, 'shareReadReceipts'),
    })
  if (!readPosition.isInitialized())
    readPosition.init({
      ...speaker,
      sendEnvelope: signal,
      isEnabled: () => context.ports.identity.settings()?.shareReadPosition !== false,
    })
  if (!activityService.isInitialized())
    activityService.init({
      ...speaker,
      sendEnvelope: signal,
      isEnabled: () => setting(context, 'shareActivityIndicators'),
    })
  reactionService.setMyDid(ownDid)
  readReceiptService.setMyDid(ownDid)
}

/** The account's storage, and the mailbox where strangers knock. */
async function openAccount(context: ChatContext, avatarId: string): Promise<void> {
  if (context.ports.node())
    return console.warn(
      '[ChatService] за контрактом узел: закрома и личный ящик окно не ведёт, а в узле этих команд ещё нет — возможности временно недоступны',
    )
  ensureAccountStorage(context).catch((error: unknown) => {
    console.warn('[ChatService] sync chat init failed (non-critical):', error)
  })
  await startKnockInbox(context, avatarId).catch((error: unknown) => {
    console.warn('[ChatService] Ящик не поднят:', error)
  })
}

/** Takes up what waits: logged events, then held ones, then keys that chats still owe. */
async function catchUp(context: ChatContext): Promise<void> {
  await sweepBacklogAtStart(context).catch(failure('[ChatService] Добивка при старте не удалась:'))
  await context.seatWaits
    .startup()
    .catch(failure('[ChatService] Перепроверка карантина при старте не удалась:'))
  await settleAllKeyRotations(context).catch(
    failure('[ChatService] Долги эпох при старте не доведены:'),
  )
}

const setting = <Key extends keyof DefaultedSettings>(context: ChatContext, key: Key) =>
  settingOrDefault(context.ports.identity.settings(), key)

const failure =
  (words: string) =>
  (error: unknown): void =>
    console.error(words, error)

// What the page does beside a local node: it tells the node what the user is doing, and shows what
// the node reports. Loaded only with a node.

import { currentIdentity, localUser } from '@/account/current-user'
import { logError } from '@/base/errors'
import { chatState } from '@/chat/chat-state'
import type {
  ChatRow,
  GuardValue,
  NodeClient,
  StopWatch,
  ViewValues,
} from '@/client/contract/types'
import { startFrontReporter } from '@/client/node/companions/front-reporter'
import { guardNoticeDue } from '@/client/node/companions/guard-notice'
import { type NodeNotice, startNodeInAppNotice } from '@/client/node/companions/in-app-notice'
import { whenAnnounced } from '@/client/contract/when-announced'
import { nodeFacade, nodeVault } from '@/client/node/current-node'
import { nodeGate } from '@/client/node/session/gate'
import { translate } from '@/locales'
import { pauseUnderLock } from '@/media/sound/other-tabs'
import {
  mayShowNotifications,
  noticeAllowedForChat,
  noticeSoundAllowed,
  shouldShowInAppNotice,
  showGuardMissingNotification,
  showMessageNotification,
} from '@/platform/notifications'
import {
  onWindowVisibility,
  personIsLooking,
  watchWindowVisibility,
} from '@/platform/window/window-visibility'
import { nativePlatform } from '@/platform/native/native-platform'
import { watchLostFiles } from '@/shell/files-in-flight'
import { setJournalSink } from '@/shell/navigation'
import { followMessages } from '@/shell/notices/follow-messages'
import { inAppNotice } from '@/shell/notices/in-app-notice'
import { unlockAnswered } from '@/shell/unlock-prompt'
import { watchOnce } from '@/shell/watch-once'
import { settingOrDefault } from '@/storage/settings/registry'
import { calls } from '@/stores/calls'
import { useChatStore } from '@/stores/chat'
import { withNicknames } from '@/stores/chat/contact-nicknames'
import { useContacts } from '@/stores/contacts'
import { visibleChats } from '@/stores/panes'
import { followLeftRequests } from './left-requests'
import { startNodeDownloads } from './node-file-wiring'

const AUTO = { origin: 'auto' } as const
/** Well below the shortest time after which a node locks itself, which is five minutes. */
const CALL_REPORT_MS = 60_000

/** Starts the services that run until the page closes: notices, typing reports and the node's clock. */
export function startNodeCompanions(): void {
  const node = nodeFacade()
  if (!node) return
  // The keys are in the node, so the page has no password to ask for.
  unlockAnswered.set(true)
  watchLostFiles()
  followMessages(useChatStore().rowOf)
  watchWindowVisibility()
  reportFront(node)
  announceActivity(node)
  fallSilentUnderLock()
  keepOpenDuringCalls()
  const { nicknames } = useContacts()
  startNodeInAppNotice({
    watchChats: (onRows) =>
      node.watch('chats', {}, (rows) => onRows(withNicknames(rows, nicknames.value)), AUTO),
    show: showNotice,
  })
  watchGuard(node)
  void whenAnnounced(node).then(() => installNavigationJournal(node))
  whenAnnounced(node)
    .then(() => followLeftRequests({ hasNode: true }))
    .catch(logError('[App] requests of closed pages:'))
  watchOnce(currentIdentity, () => {
    startNodeDownloads(node)
    import('./node-account')
      .then(({ startNodeAccount }) => startNodeAccount(node))
      .catch(logError('[App] account of the node:'))
  })
}

/** The node notifies the user only while nobody looks at the app. */
function reportFront(node: NodeClient): void {
  const { resend } = startFrontReporter({
    looking: personIsLooking,
    async send(on) {
      const answer = await node.command('device.front', { on }, AUTO)
      if (!answer.ok) console.warn('[Присутствие] узел не принял «смотрит»:', answer.code)
    },
    listen: onLookChange,
  })
  node.onReopen(resend)
}

function onLookChange(listener: () => void): StopWatch {
  const stop = onWindowVisibility(listener)
  document.addEventListener('visibilitychange', listener)
  for (const event of ['focus', 'blur']) addEventListener(event, listener)
  return () => {
    stop()
    document.removeEventListener('visibilitychange', listener)
    for (const event of ['focus', 'blur']) removeEventListener(event, listener)
  }
}

function announceActivity(node: NodeClient): void {
  chatState().activityService.init({
    getCurrentDid: () => currentIdentity()?.did,
    // Typing would reveal that the user is online, so it is not reported while the online status is hidden.
    isEnabled: () => {
      const settings = localUser()?.settings
      return (
        settings?.shareActivityIndicators !== false &&
        settingOrDefault(settings, 'presenceMode') === 'full'
      )
    },
    // Not AUTO: a node that locks itself when idle must stay open while the user types.
    announce: ({ chat, kind, active }) =>
      node.command('activity.announce', { chat, kind, on: active }),
  })
}

/** Pauses what plays when the node is locked: nothing on the lock screen stops a voice message. */
function fallSilentUnderLock(): void {
  nodeGate.onChange(({ kind }) => {
    if (kind === 'locked' || kind === 'sealed') pauseUnderLock()
  })
}

/** Talking counts as using the node. Otherwise it would lock itself in a long call, which ends the call. */
function keepOpenDuringCalls(): void {
  setInterval(() => {
    // What goes through the vault counts as done by the user.
    if (calls().overview().active) void nodeVault()?.command('ping', {})
  }, CALL_REPORT_MS)
}

function showNotice(notice: NodeNotice, chat: ChatRow): boolean {
  const settings = localUser()?.settings
  const isAllowed = noticeAllowedForChat(settings, chat)
  // A phone's own shell notifies the user while the app is in the background.
  if (!personIsLooking()) {
    if (!isAllowed || nativePlatform.notifications || !mayShowNotifications()) return false
    const withSound = noticeSoundAllowed(settings)
    void showMessageNotification({ ...notice, messageId: notice.key, withSound })
    return true
  }
  const isShown = shouldShowInAppNotice({
    personAllows: isAllowed,
    arrival: 'live',
    displayable: true,
    own: false,
    muted: false,
    appFocused: true,
    chatId: notice.chatId,
    onScreenChats: visibleChats.list,
  })
  if (isShown) inAppNotice.show(notice)
  return isShown
}

/** Notifies the user when nobody listens to the chats of a sleeping device any more. */
function watchGuard(node: NodeClient): void {
  let last: GuardValue | undefined
  const onConnection = ({ guard }: ViewValues['connection']): void => {
    if (guard && guardNoticeDue(last, guard))
      showGuardMissingNotification({ t: translate }).catch(
        logError('[Охрана] уведомление об ушедшем стороже не показано'),
      )
    last = guard
  }
  node.watch('connection', {}, onConnection, AUTO)
}

/** Copies the lines about the user's way through the app into the node's log. */
function installNavigationJournal(node: NodeClient): void {
  setJournalSink((line) => void sendLine(node, line))
}

async function sendLine(node: NodeClient, line: string): Promise<void> {
  const answer = await node.command('log.note', { line }, AUTO)
  if (answer.ok) return
  if (answer.code !== 'unsupported')
    return console.warn('[Навигация] строка не легла в журнал узла:', answer.code)
  setJournalSink()
  console.info('[Навигация] узел не знает log.note: путь по экранам остаётся в журнале страницы')
}
